// Random changes of objects against a plain model, with collections that move everything in between.

#include <gtest/gtest.h>

#include <random>

#include "engine/objects/array.h"
#include "engine/objects/inline_cache.h"
#include "engine/objects/operations.h"
#include "engine/values/string.h"
#include "tests/engine/plain_host.h"
#include "tests/engine/print_value.h"

namespace quor {
namespace {

/// A property as the model has it.
struct Modelled {
    std::string key;
    std::int64_t value;
    std::uint8_t attributes;
};
struct ModelledObject {
    std::vector<Modelled> properties;  // in order of creation
    int prototype = -1;
    bool extensible = true;

    Modelled* find(const std::string& key) {
        const auto found = std::ranges::find(properties, key, &Modelled::key);
        return found == properties.end() ? nullptr : &*found;
    }
};

class ObjectModel : public testing::Test {
protected:
    static constexpr int count = 12;

    ObjectModel() : agent(host), objects(agent) {
        realm = create_realm(agent);
        // Two classes of objects that begin alike, and some whose prototypes change.
        for (int i = 0; i < count; ++i) {
            const Value prototype = i ? objects[i / 4] : Object();
            objects.push_back(create_object_with_prototype(agent, prototype));
            model.push_back({{}, i ? i / 4 : -1, true});
        }
    }

    static std::string random_key(std::mt19937& random, int variety) {
        const int number = static_cast<int>(random() % variety);
        return number % 5 == 0 ? std::to_string(number)
                               : (number % 2 ? "key" : "a longer key ") + std::to_string(number);
    }

    PropertyKey key_of(const std::string& text) { return to_key(agent.heap, text); }

    std::optional<std::int64_t> expected(int object, const std::string& key) {
        for (; object >= 0; object = model[object].prototype) {
            if (const Modelled* found = model[object].find(key)) return found->value;
        }
        return {};
    }

    void change(std::mt19937& random, int variety, Gc gc) {
        const int which = static_cast<int>(random() % count);
        ModelledObject& plain = model[which];
        const std::string text = random_key(random, variety);
        const auto value = static_cast<std::int64_t>(random() % 1000);
        Modelled* const existing = plain.find(text);
        switch (random() % 16) {
            case 0: {  // delete
                const bool may = !existing || existing->attributes & Configurable;
                EXPECT_EQ(MUST(delete_property(agent, objects[which], key_of(text), gc)), may);
                if (existing && may)
                    plain.properties.erase(plain.properties.begin() + (existing - plain.properties.data()));
                break;
            }
            case 1: {  // redefine with other attributes
                const auto attributes = static_cast<std::uint8_t>(random() % 8);
                const bool may = existing ? existing->attributes & Configurable : plain.extensible;
                if (!may) break;
                EXPECT_TRUE(MUST(define_own_property(agent, objects[which], key_of(text),
                                                     PropertyDescriptor::data(Value::integer(value), attributes), gc)));
                if (existing) {
                    existing->value = value, existing->attributes = attributes;
                } else {
                    plain.properties.push_back({text, value, attributes});
                }
                break;
            }
            case 2: {  // another prototype, never in a circle
                const int prototype = static_cast<int>(random() % (which + 1)) - 1;
                const bool may = plain.extensible || prototype == plain.prototype;
                Value wanted = null;
                if (prototype >= 0) wanted = objects[prototype];
                EXPECT_EQ(MUST(set_prototype_of(agent, objects[which], wanted, gc)), may);
                if (may) plain.prototype = prototype;
                break;
            }
            case 3: {
                if (random() % 8) break;
                const auto level = static_cast<Integrity>(random() % 3);
                set_integrity(agent, Index<ObjectRecord>(objects[which]), level);
                plain.extensible = false;
                for (Modelled& property : plain.properties) {
                    if (level >= Integrity::Sealed) property.attributes &= ~Configurable;
                    if (level == Integrity::Frozen) property.attributes &= ~Writable;
                }
                break;
            }
            default: {  // assign
                bool may = true;
                for (int object = which; object >= 0; object = model[object].prototype) {
                    if (const Modelled* found = model[object].find(text)) {
                        may = found->attributes & Writable;
                        break;
                    }
                }
                may = may && (existing || plain.extensible);
                Site* const site = put_sites[text].data();
                if (!put_remembered(agent, objects[which], Value::integer(value), site))
                    (void)put_named(agent, objects[which], key_of(text), Value::integer(value), false, site, gc);
                if (!may) break;
                if (existing) {
                    existing->value = value;
                } else {
                    plain.properties.push_back({text, value, AllAttributes});
                }
            }
        }
    }

    void compare(int which, Gc gc) {
        std::vector<std::string> numbers, names;
        for (const Modelled& property : model[which].properties)
            (std::isdigit(property.key[0]) ? numbers : names).push_back(property.key);
        std::ranges::sort(numbers, {}, [](const std::string& text) { return std::stoi(text); });
        numbers.insert(numbers.end(), names.begin(), names.end());
        std::vector<std::string> found;
        for (const PropertyKey key : MUST(own_property_keys(agent, objects[which], gc)))
            found.push_back(display_text(agent, key));
        EXPECT_EQ(found, numbers);
        for (const Modelled& property : model[which].properties) {
            const PropertySlot slot = lookup_own(agent, objects[which], key_of(property.key));
            EXPECT_EQ(slot.attributes, property.attributes);
            EXPECT_EQ(slot.value.as_integer(), property.value);
        }
    }

    /// The same question in every way that remembers.
    void ask(std::mt19937& random, int variety, Gc gc) {
        const std::string text = random_key(random, variety);
        const int which = static_cast<int>(random() % count);
        const std::optional<std::int64_t> wanted = expected(which, text);
        const Value expected_value = wanted ? Value::integer(*wanted) : undefined;
        Site& site = get_sites[text];
        Value found = remembered_value(agent.heap, objects[which], site);
        if (!found) found = MUST(get_named(agent, objects[which], key_of(text), site, gc));
        EXPECT_EQ(found, expected_value) << text << " of " << which;
        EXPECT_EQ(MUST(get_element(agent, objects[which], key_of(text), gc)), expected_value);
        EXPECT_EQ(MUST(Get(agent, objects[which], key_of(text), gc)), expected_value);
        EXPECT_EQ(MUST(HasProperty(agent, objects[which], key_of(text), gc)), wanted.has_value());
    }

    void run(std::uint32_t seed, int steps, int variety) {
        agent.run_in_realm(realm, [&](Gc gc) {
            std::mt19937 random(seed);
            for (int step = 0; step < steps && !HasFailure(); ++step) {
                change(random, variety, gc);
                for (int question = 0; question < 4; ++question) ask(random, variety, gc);
                if (step % 64 == 0) {
                    agent.stress = random() % 2;
                    agent.collect();
                    put_sites.clear(), get_sites.clear();  // the collector knows only those in code
                    for (int which = 0; which < count; ++which) compare(which, gc);
                }
            }
        });
    }

    PlainHost host;
    Agent agent;
    Index<RealmRecord> realm;
    ScopedList<Object> objects;
    std::vector<ModelledObject> model;
    std::map<std::string, std::array<Site, 2>> put_sites;
    std::map<std::string, Site> get_sites;
};

TEST_F(ObjectModel, FewKeys) {
    for (std::uint32_t seed = 1; seed <= 3; ++seed) run(seed, 8000, 14);
}
TEST_F(ObjectModel, ManyKeys) { run(7, 20000, 300); }

/// Functions on prototypes: what a call remembers follows every change of them.
TEST_F(ObjectModel, Methods) {
    agent.run_in_realm(realm, [&](Gc gc) {
        std::mt19937 random(5);
        const auto make = [&] { return create_builtin_function(agent, nullptr, 0, String("f")); };
        Site sites[3][2] = {};
        const PropertyKey names[] = {"a", "b", "c"};
        for (int step = 0; step < 20000; ++step) {
            const int which = static_cast<int>(random() % count);
            const int name = static_cast<int>(random() % 3);
            if (random() % 4 == 0) {
                if (random() % 2) {
                    MUST(set(agent, objects[which], names[name], make(), objects[which], gc));
                } else {
                    MUST(delete_property(agent, objects[which], names[name], gc));
                }
            }
            const Value wanted = MUST(Get(agent, objects[which], names[name], gc));
            Value found = remembered_method(agent, agent.realm(), objects[which], sites[name]);
            if (!found) found = MUST(get_method(agent, objects[which], names[name], sites[name], gc));
            ASSERT_EQ(found, wanted);
        }
    });
}

/// A bare object of another kind and an ordinary one with the same prototype never share an answer.
TEST_F(ObjectModel, KindsAnswerTheirOwnNames) {
    agent.run_in_realm(realm, [&](Gc gc) {
        const Scoped function(agent, create_builtin_function(agent, nullptr, 3, String("f")));
        const Scoped plain(agent, create_object_with_prototype(agent, agent.realm()[Intrinsic::FunctionPrototype]));
        for (int turn = 0; turn < 3; ++turn) {
            Site site;
            EXPECT_EQ(MUST(get_named(agent, *plain, "length", site, gc)), Value::integer(0));
            EXPECT_EQ(MUST(get_named(agent, *function, "length", site, gc)), Value::integer(turn ? 0 : 3));
            if (!turn) { EXPECT_TRUE(MUST(delete_property(agent, *function, "length", gc))); }
        }
        const Scoped array(agent, create_array(agent, std::array{Value::integer(1)}));
        EXPECT_EQ(MUST(get_element(agent, *array, PropertyKey::integer(0), gc)), Value::integer(1));
        EXPECT_EQ(MUST(Get(agent, *array, "length", gc)), Value::integer(1));
    });
}

/// Work that must be linear: with anything else this test takes minutes.
TEST_F(ObjectModel, Dictionary) {
    agent.run_in_realm(realm, [&](Gc gc) {
        constexpr int keys = 1'000'000;
        const Scoped object(agent, create_object(agent));
        const auto key = [&](int number) { return to_key(agent.heap, "key number " + std::to_string(number)); };
        for (int i = 0; i < keys; ++i) MUST(set(agent, *object, key(i), Value::integer(i), *object, gc));
        for (int i = 0; i < keys; ++i) ASSERT_EQ(MUST(get_element(agent, *object, key(i), gc)), Value::integer(i));
        for (int i = 0; i < keys; i += 2) ASSERT_TRUE(MUST(delete_property(agent, *object, key(i), gc)));
        for (int i = keys - 1; i > 0; i -= 2) ASSERT_TRUE(MUST(delete_property(agent, *object, key(i), gc)));
        EXPECT_TRUE(MUST(own_property_keys(agent, *object, gc)).empty());
    });
}

TEST_F(ObjectModel, LongPrototypeChain) {
    agent.run_in_realm(realm, [&](Gc gc) {
        Scoped object(agent, create_object(agent, {{"x", Value::integer(1)}}));
        for (int i = 0; i < 1'000'000; ++i) object = create_object_with_prototype(agent, *object);
        EXPECT_EQ(MUST(Get(agent, *object, "x", gc)), Value::integer(1));
        EXPECT_FALSE(MUST(HasProperty(agent, *object, "y", gc)));
        agent.collect();
        EXPECT_TRUE(MUST(set(agent, *object, "x", Value::integer(2), *object, gc)));
        EXPECT_EQ(MUST(Get(agent, *object, "x", gc)), Value::integer(2));
    });
}

/// Arrays against a map from index to value.
TEST_F(ObjectModel, Arrays) {
    agent.run_in_realm(realm, [&](Gc gc) {
        std::mt19937 random(11);
        for (int turn = 0; turn < 30; ++turn) {
            const Scoped array(agent, create_array(agent));
            std::map<std::uint32_t, std::int64_t> model;
            std::uint32_t length = 0;
            const auto near = [&] { return static_cast<std::uint32_t>(random() % (std::min(length, 1000u) + 3)); };
            for (int step = 0; step < 600; ++step) {
                const std::uint32_t index = turn % 3 == 0 && random() % 50 == 0 ? 4294967294u - random() % 3 : near();
                const auto value = Value::integer(step);
                switch (random() % 8) {
                    case 0:
                        MUST(delete_property(agent, *array, PropertyKey::integer(index), gc));
                        model.erase(index);
                        break;
                    case 1: {
                        if (random() % 4) break;
                        const std::uint32_t shorter = near();
                        MUST(set(agent, *array, "length", Value::integer(shorter), *array, gc));
                        length = shorter;
                        model.erase(model.lower_bound(length), model.end());
                        break;
                    }
                    case 2:
                        if (const Value first = shift_fast(agent, *array)) {
                            EXPECT_EQ(first, model.contains(0) ? Value::integer(model[0]) : undefined);
                            std::map<std::uint32_t, std::int64_t> moved;
                            for (const auto& [key, kept] : model) {
                                if (key) moved[key - 1] = kept;
                            }
                            model.swap(moved);
                            --length;
                        }
                        break;
                    case 3:
                        if (push_fast(agent, *array, std::array{value, value})) {
                            model[length++] = step, model[length++] = step;
                        }
                        break;
                    default:
                        EXPECT_TRUE(MUST(set(agent, *array, PropertyKey::integer(index), value, *array, gc)));
                        model[index] = step;
                        length = std::max(length, index + 1);
                }
                if (step % 97 == 0) agent.collect();
                ASSERT_EQ(MUST(Get(agent, *array, "length", gc)), Value::integer(length));
                if (step % 20) continue;
                const std::vector<PropertyKey> keys = MUST(own_property_keys(agent, *array, gc));
                ASSERT_EQ(keys.size(), model.size() + 1);
                std::size_t place = 0;
                for (const auto& [key, kept] : model) {
                    ASSERT_EQ(keys[place++], PropertyKey::integer(key));
                    ASSERT_EQ(MUST(Get(agent, *array, PropertyKey::integer(key), gc)), Value::integer(kept));
                }
                ASSERT_EQ(keys.back(), PropertyKey("length"));
            }
        }
    });
}

}
}
