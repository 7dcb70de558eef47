// Random graphs of records against a plain model of what can be reached, through thousands of collections.

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <map>
#include <random>
#include <set>

#include "engine/execution/script.h"
#include "engine/objects/array.h"
#include "engine/objects/collection.h"
#include "engine/objects/operations.h"
#include "engine/values/bigint.h"
#include "engine/values/string.h"
#include "tests/engine/plain_host.h"
#include "tests/engine/print_value.h"

namespace quor {
namespace {

enum class Kind { Object, Array, Map, Set, WeakMap, WeakSet, WeakRef, Registry, Symbol, Text, BigInt };

/// A record as the model has it. Nodes are known by their numbers.
struct Node {
    Kind kind;
    int prototype = -1;
    std::map<int, int> properties;
    /// Maps: key and value. Sets and WeakRef: only the first. Registry: target, and the number that the held text
    /// names.
    std::vector<std::pair<int, int>> entries;

    bool is_object() const { return kind < Kind::Symbol; }
    bool can_be_held_weakly() const { return kind <= Kind::Symbol; }
};

std::vector<std::string> finalized;

/// The callback of every FinalizationRegistry.
ThrowOr<> note_finalized(Agent& agent, Value, Arguments arguments, Gc) {
    const String held(arguments[0]);
    finalized.push_back(to_utf8(agent, held));
    return undefined;
}

class Graph : public testing::Test {
protected:
    Graph() : agent(host), realm(create_realm(agent)) {
        agent.run_in_realm(realm, [&](Gc) {
            callback = Global<Value>(agent, create_builtin_function(agent, note_finalized, 1, String("noted")));
        });
    }

    // --- The model

    /// The slow and obvious way: over all nodes until nothing changes.
    std::set<int> reachable() const {
        std::set<int> found;
        for (const auto& [number, root] : roots) found.insert(number);
        for (std::size_t before = 0; before != found.size();) {
            before = found.size();
            for (const auto& [number, node] : nodes) {
                if (!found.contains(number)) continue;
                if (node.prototype >= 0) found.insert(node.prototype);
                for (const auto& [key, value] : node.properties) found.insert(value);
                for (const auto& [first, second] : node.entries) {
                    if (node.kind == Kind::Map || node.kind == Kind::Set) found.insert(first);
                    if (node.kind == Kind::Map || (node.kind == Kind::WeakMap && found.contains(first)))
                        found.insert(second);
                }
            }
        }
        return found;
    }

    /// Forgets what can't be reached; answers what the registries held for targets that are gone.
    std::vector<std::string> forget_dead() {
        const std::set<int> living = reachable();
        std::vector<std::string> held;
        std::erase_if(nodes, [&](const auto& entry) { return !living.contains(entry.first); });
        for (auto& [number, node] : nodes) {
            std::erase_if(node.entries, [&](const auto& entry) {
                if (living.contains(entry.first)) return false;
                if (node.kind == Kind::Registry) held.push_back(text_of_node(entry.second));
                return true;
            });
        }
        return held;
    }

    // --- The same in the heap

    /// Texts of every size class, all different.
    static std::string text_of_node(int number) {
        std::string text = std::to_string(number) + ":";
        text.resize(std::array{5, 14, 100, 700}[number % 4], static_cast<char>('a' + number % 26));
        return text;
    }
    PropertyKey key_of(int property) {
        return to_key(agent.heap, (property % 2 ? "p" : "a longer name of a property ") + std::to_string(property));
    }

    template <class Record>
    Value make_record(Tag tag, Record record = {}) {
        return Value(tag, agent.heap.make(std::move(record)).number());
    }
    Value make(int number) {
        const Node& node = nodes.at(number);
        switch (node.kind) {
            case Kind::Object:
                return create_object_with_prototype(agent, node.prototype < 0 ? null : places.at(node.prototype));
            case Kind::Array: return create_array(agent);
            case Kind::Map: return make_record<MapHeapData>(Tag::Map);
            case Kind::Set: return make_record<SetHeapData>(Tag::Set);
            case Kind::WeakMap: return make_record<WeakMapHeapData>(Tag::WeakMap);
            case Kind::WeakSet: return make_record<WeakSetHeapData>(Tag::WeakSet);
            case Kind::WeakRef: return make_record<WeakRefHeapData>(Tag::WeakRef);
            case Kind::Registry:
                return make_record(Tag::FinalizationRegistry, FinalizationRegistryHeapData{{}, *callback});
            case Kind::Symbol: return make_symbol(agent, make_string(agent, text_of_node(number)));
            case Kind::Text: return make_string(agent, text_of_node(number));
            case Kind::BigInt: return bigint::from(agent, __int128{number + 1} << 70);
        }
        return {};
    }

    template <class Record>
    auto& table_of(Value value) {
        return agent.heap.edit(Index<Record>(value)).table;
    }

    // --- Changes of both

    int any(std::mt19937& random, auto&& suits) {
        std::vector<int> found;
        for (const auto& [number, place] : places) {
            if (suits(nodes.at(number))) found.push_back(number);
        }
        return found.empty() ? -1 : found[random() % found.size()];
    }

    void put(int object, int property, int value, Gc gc) {
        const Object place(places.at(object));
        nodes.at(object).properties[property] = value;
        EXPECT_TRUE(
            MUST(define_own_property(agent, place, key_of(property), PropertyDescriptor::data(places.at(value)), gc)));
    }

    void change_entries(std::mt19937& random, int container, int key, int value) {
        Node& node = nodes.at(container);
        const Value place = places.at(container);
        const auto known = std::ranges::find(node.entries, key, &std::pair<int, int>::first);
        const bool remove = known != node.entries.end() && random() % 2;
        const auto change = [&](auto& table) {
            if (remove) {
                EXPECT_TRUE(table.erase(agent.heap, places.at(key)));
                return;
            }
            auto& entry = table.entries[table.find_or_insert(agent.heap, places.at(key))];
            if constexpr (requires { entry.value; }) entry.value = places.at(value);
        };
        switch (node.kind) {
            case Kind::Map: change(table_of<MapHeapData>(place)); break;
            case Kind::Set: change(table_of<SetHeapData>(place)); break;
            case Kind::WeakMap: change(table_of<WeakMapHeapData>(place)); break;
            case Kind::WeakSet: change(table_of<WeakSetHeapData>(place)); break;
            case Kind::WeakRef:
                node.entries = {{key, 0}};
                agent.heap.edit(Index<WeakRefHeapData>(place)).target = places.at(key);
                return;
            case Kind::Registry:
                if (node.entries.size() == 8) return;
                node.entries.emplace_back(key, value);
                agent.heap.edit(Index<FinalizationRegistryHeapData>(place))
                    .cells.push_back({places.at(key), make_string(agent, text_of_node(value)), places.at(key)});
                return;
            default: return;
        }
        if (remove) {
            node.entries.erase(known);
        } else if (known == node.entries.end()) {
            node.entries.emplace_back(key, value);
        } else {
            known->second = value;
        }
    }

    void change(std::mt19937& random, Gc gc) {
        const auto is_any = [](const Node&) { return true; };
        const int object = any(random, [](const Node& node) { return node.is_object(); });
        const int container =
            any(random, [](const Node& node) { return node.kind >= Kind::Map && node.kind <= Kind::Registry; });
        const auto any_key = [&] {
            const bool is_strong = nodes.at(container).kind <= Kind::Set;
            return any(random, [&](const Node& node) { return is_strong || node.can_be_held_weakly(); });
        };
        const auto what = random() % 16;
        if (object < 0 || (what < 7 && nodes.size() < 80)) {
            const int number = next++;
            Node node{static_cast<Kind>(random() % 11)};
            if (node.kind == Kind::Object && random() % 2) node.prototype = object;
            nodes.emplace(number, node);
            places[number] = make(number);
            if (object < 0 || random() % 16 == 0) {
                roots.emplace(number, Global<Value>(agent, places[number]));
            } else if (container >= 0 && random() % 2) {
                change_entries(random, container, any_key(), number);
            } else {
                put(object, static_cast<int>(random() % 6), number, gc);
            }
        } else if (what < 8) {
            put(object, static_cast<int>(random() % 6), any(random, is_any), gc);
        } else if (what < 11) {
            auto& properties = nodes.at(object).properties;
            if (properties.empty()) return;
            const int property = std::next(properties.begin(), random() % properties.size())->first;
            EXPECT_TRUE(MUST(delete_property(agent, Object(places.at(object)), key_of(property), gc)));
            properties.erase(property);
        } else if (what < 15) {
            if (container >= 0) change_entries(random, container, any_key(), any(random, is_any));
        } else if (random() % 2 && roots.size() > 1) {
            roots.erase(std::next(roots.begin(), random() % roots.size()));
        } else {
            roots.emplace(object, Global<Value>(agent, places.at(object)));
        }
    }

    // --- Both are equal. Walks the heap from the roots; finds out where the records are now.

    /// A node was found at `place`.
    void meet(int number, Value place) {
        const auto [known, is_new] = places.emplace(number, place);
        if (is_new) {
            found.push_back(number);
        } else if (nodes.at(number).can_be_held_weakly()) {
            EXPECT_EQ(known->second, place);
        }
    }

    void compare_content(int number) {
        const Node& node = nodes.at(number);
        const Value place = places.at(number);
        if (node.kind == Kind::BigInt) {
            EXPECT_TRUE(bigint::equal(agent.heap, place, make(number)));
        } else if (!node.is_object()) {
            const String text(node.kind == Kind::Text ? place : agent.heap[Index<SymbolHeapData>(place)].description);
            EXPECT_EQ(text_of(agent, text), text_of_node(number));
        } else {
            for (const auto& [property, value] : node.properties)
                meet(value, lookup_own(agent, Object(place), key_of(property)).value);
            if (node.prototype >= 0) meet(node.prototype, ordinary_prototype(agent, Object(place)));
        }
        const auto compare_entries = [&](const auto& table) {
            ASSERT_EQ(table.live, node.entries.size());
            std::uint32_t at = 0;
            for (const auto& [key, value] : node.entries) {
                at = table.next_live(at);
                meet(key, table.entries[at].key);
                if constexpr (requires { table.entries[at].value; }) meet(value, table.entries[at].value);
                ++at;
            }
        };
        if (node.kind == Kind::Map) compare_entries(table_of<MapHeapData>(place));
        if (node.kind == Kind::Set) compare_entries(table_of<SetHeapData>(place));
    }

    /// Weak handles lead to records that were met on other ways.
    void compare_weak(int number) {
        const Node& node = nodes.at(number);
        const Value place = places.at(number);
        const auto compare_keys = [&](auto& table) {
            EXPECT_EQ(table.entries.size(), node.entries.size());
            for (const auto& [key, value] : node.entries) EXPECT_NE(table.find(agent.heap, places.at(key)), table.none);
        };
        switch (node.kind) {
            case Kind::Map:
                for (const auto& [key, value] : node.entries)
                    EXPECT_NE(table_of<MapHeapData>(place).find(agent.heap, places.at(key)), ~0u);
                break;
            case Kind::WeakMap: compare_keys(table_of<WeakMapHeapData>(place)); break;
            case Kind::WeakSet: compare_keys(table_of<WeakSetHeapData>(place)); break;
            case Kind::WeakRef:
                EXPECT_EQ(agent.heap[Index<WeakRefHeapData>(place)].target,
                          node.entries.empty() ? Value() : places.at(node.entries[0].first));
                break;
            case Kind::Registry: {
                const auto& cells = agent.heap[Index<FinalizationRegistryHeapData>(place)].cells;
                ASSERT_EQ(cells.size(), node.entries.size());
                for (std::size_t i = 0; i < cells.size(); ++i) {
                    EXPECT_EQ(cells[i].target, places.at(node.entries[i].first));
                    EXPECT_EQ(cells[i].token, cells[i].target);
                    const String held(cells[i].held);
                    EXPECT_EQ(text_of(agent, held), text_of_node(node.entries[i].second));
                }
                break;
            }
            default: break;
        }
    }

    void compare() {
        places.clear();
        for (const auto& [number, root] : roots) meet(number, *root);
        while (!found.empty()) {
            for (const int number : std::exchange(found, {})) compare_content(number);
            // Values of weak maps may lead on.
            for (const auto& [number, node] : nodes) {
                if (node.kind != Kind::WeakMap || !places.contains(number)) continue;
                auto& table = table_of<WeakMapHeapData>(places[number]);
                for (const auto& [key, value] : node.entries) {
                    if (!places.contains(key)) continue;
                    const std::uint32_t at = table.find(agent.heap, places[key]);
                    ASSERT_NE(at, table.none);
                    meet(value, table.entries[at].value);
                }
            }
        }
        ASSERT_EQ(places.size(), nodes.size());
        for (const auto& [number, node] : nodes) compare_weak(number);
    }

    void run(std::uint32_t seed, int collections) {
        agent.run_in_realm(realm, [&](Gc gc) {
            std::mt19937 random(seed);
            for (int turn = 0; turn < collections && !HasFailure(); ++turn) {
                for (auto changes = random() % 40; changes > 0; --changes) change(random, gc);
                agent.stress = random() % 4 != 0;  // records move
                agent.collect();
                std::vector<std::string> held = forget_dead();
                for (const Job& job : std::exchange(host.jobs, {})) MUST(run_job(agent, job, gc));
                std::ranges::sort(held), std::ranges::sort(finalized);
                EXPECT_EQ(std::exchange(finalized, {}), held);
                compare();
            }
        });
    }

    PlainHost host;
    Agent agent;
    Index<RealmRecord> realm;
    Global<Value> callback;
    std::map<int, Node> nodes;
    std::map<int, Global<Value>> roots;
    std::map<int, Value> places;  // good until the next collection
    std::vector<int> found;       // met, and not yet compared
    int next = 0;
};

TEST_F(Graph, SurvivesCollections) {
    for (std::uint32_t seed = 1; seed <= 3; ++seed) run(seed, 1000);
}

/// Chains of weak entries, each value the next one's key, in both orders: linear time, and no recursion.
TEST_F(Graph, LongChainsOfWeakEntries) {
    agent.run_in_realm(realm, [&](Gc) {
        constexpr int length = 300'000;
        for (const bool forwards : {true, false}) {
            const Scoped map(agent, make_record<WeakMapHeapData>(Tag::WeakMap));
            ScopedList<Value> chain(agent);
            for (int i = 0; i <= length; ++i) chain.push_back(create_object(agent));
            for (int i = 0; i < length; ++i) {
                const int at = forwards ? i : length - 1 - i;
                auto& table = table_of<WeakMapHeapData>(*map);
                table.entries[table.find_or_insert(agent.heap, chain[at])].value = chain[at + 1];
            }
            chain.items().resize(1);
            agent.collect();
            EXPECT_EQ(table_of<WeakMapHeapData>(*map).entries.size(), length);
            chain.clear();
            agent.collect();
            EXPECT_TRUE(table_of<WeakMapHeapData>(*map).entries.empty());
        }
    });
}

TEST_F(Graph, FractionsNeedNoMemory) {
    agent.run_in_realm(realm, [&](Gc gc) {
        constexpr std::string_view loops =
            "function f(n) { let sum = 0.1; for (let y = 0; y < n; y++)"
            " for (let x = 0; x < n; x++) sum = sum * 0.9999 + x / 3 - Math.sqrt(y + 0.5); return sum } f(3)";
        MUST(evaluate_script(agent, loops, "", gc));
        const std::int64_t before = agent.heap.used();
        MUST(evaluate_script(agent, "f(300)", "", gc));
        EXPECT_LT(agent.heap.used() - before, 20'000);
    });
}

/// Holds an object across a call of script, once as it should and once not.
bool bare_value_went_stale = false;
ThrowOr<> careless(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Scoped rooted(agent, create_object(agent));
    const Value bare = *rooted;
    TRY(Call(agent, arguments[0], undefined, {}, gc));
    bare_value_went_stale = bare != *rooted;
    return undefined;
}

/// What stress mode is for: a builtin that forgets a root doesn't get away with it.
TEST_F(Graph, StressModeShowsMissingRoots) {
#ifndef QUILLMERE_CHECKED
    GTEST_SKIP() << "only the checked build collects between instructions";
#endif
    agent.stress = true;
    agent.run_in_realm(realm, [&](Gc gc) {
        const Scoped function(agent, create_builtin_function(agent, careless, 1, String("f")));
        const Object global = agent.realm().global_object;
        MUST(set(agent, global, to_key(agent.heap, "careless"), *function, global, gc));
        MUST(evaluate_script(agent, "careless(() => { let sum = 0; for (let i = 0; i < 3; i++) sum += i; })", "", gc));
    });
    EXPECT_TRUE(bare_value_went_stale);
}

#ifndef QUILLMERE_CHECKED  // whose shadow memory takes more than any limit
/// Runs a script with so much address space, which ends long before the machine's memory does. The process ends with 0
/// unless the script throws.
[[noreturn]] void run_within(rlim_t bytes, const std::string& script) {
    const rlimit limit{bytes, bytes};
    if (setrlimit(RLIMIT_AS, &limit) != 0) std::_Exit(2);
    PlainHost host;
    Agent agent(host);
    std::_Exit(
        agent.run_in_realm(create_realm(agent), [&](Gc gc) { return evaluate_script(agent, script, "", gc).threw(); }));
}

TEST(Pool, HasRoomForTheErrorThatTellsOfItsEnd) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process of its own, which has reserved nothing yet
    for (const std::string endless : {"new Error", "'text ' + all.length"}) {
        const std::string script = "const all = []; try { for (;;) all.push(" + endless + ") } catch {}";
        EXPECT_EXIT(run_within(1 << 30, script), testing::ExitedWithCode(0), "");
    }
}

TEST(Heap, EndsWithoutMoreMemory) {
    const auto use = [] {
        static GrowingRange others[100000];
        {
            PlainHost host;
            Agent agent(host);
            create_realm(agent);
            const rlimit none{1, 1};
            if (setrlimit(RLIMIT_AS, &none) != 0) std::_Exit(2);
            try {
                for (GrowingRange& range : others) range.open(std::size_t{1} << 36);
                std::_Exit(3);
            } catch (const std::bad_alloc&) {}
        }
        std::_Exit(0);
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(use(), testing::ExitedWithCode(0), "");
}

TEST(Heap, LeavesTheStackItsRoom) {
    const std::string script =
        "const deep = JSON.parse('['.repeat(2e5) + ']'.repeat(2e5)), all = [];"
        "try { for (;;) all.push(new Uint8Array(1e6)) } catch {}"
        "try { JSON.stringify(deep) } catch {}";
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    for (const rlim_t megabytes : {400, 1000, 2000})
        EXPECT_EXIT(run_within(megabytes << 20, script), testing::ExitedWithCode(0), "") << megabytes;
}
#endif

}
}
