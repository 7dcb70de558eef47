// localStorage and sessionStorage: two stores of texts, the first in a file that all programs of the user share.

#include "extensions/profile.h"
#include "io/sqlite.h"
#include "runtime/host_data.h"

namespace quillmere {

namespace {

constexpr std::size_t most_bytes = (10 << 20) - 1, most_items = 10'000;

struct Stores {
    static constexpr const char* schema = "CREATE TABLE IF NOT EXISTS data (key VARCHAR UNIQUE, value VARCHAR)";
    sqlite::Store local{"quillmere_storage", "local_storage", schema}, session{"", ":memory:", schema};
};

/// The store that the first argument of each operation names: the one that lasts, unless it is `false`.
struct ChosenStore {
    sqlite::Store& store;
    bool lasts;
    sqlite::Store* operator->() const { return &store; }
};

/// None: the store can't be read.
std::optional<std::size_t> count_items(sqlite::Store& store) {
    std::optional<std::size_t> count;
    store.query("SELECT COUNT(*) FROM data", {},
                [&](const sqlite::Statement& row) { count = std::get<std::int64_t>(row[0]); });
    return count;
}

/// An index that may name an item.
struct Position : std::optional<std::int64_t> {};
ThrowOr<Position> read_position(Agent& agent, Value value, Gc gc) {
    ThrowOr<double> converted = quor::ToNumber(agent, value, gc);
    if (converted.threw()) return agent.thrown = {}, Position();
    const double number = converted.take();
    return number >= 0 && number <= 4294967295.0 ? Position{static_cast<std::int64_t>(number)} : Position();
}

}

template <>
struct Parameter<ChosenStore> : Parameter<Value> {
    ChosenStore get(Agent& agent, Arguments arguments, std::uint32_t at) {
        const bool lasts = arguments[at] != quor::boolean(false);
        Stores& stores = storage<Stores>(agent);
        return {lasts ? stores.local : stores.session, lasts};
    }
};
template <>
struct Parameter<Position> : ConvertedParameter<Position, read_position> {};

namespace {

ThrowOr<bool> storage_new(Agent& agent, ChosenStore store) {
    if (!store->open()) return agent.throw_error("LocalStorage is not supported in this context");
    return store.lasts;
}

// Where there is no storage, there are no items, and none to remove. But what can't be read must not seem to be missing:
// scripts would put something else in its place.

ThrowOr<double> storage_length(Agent& agent, ChosenStore store) {
    if (!store->open()) return 0;
    const std::optional<std::size_t> count = count_items(store.store);
    return count ? ThrowOr<double>(static_cast<double>(*count)) : agent.throw_error("Failed to read items");
}

using Texts = std::vector<std::string>;
ThrowOr<Texts> read(Agent& agent, ChosenStore store, std::string_view sql,
                    std::initializer_list<sqlite::Field> values) {
    if (!store->open()) return Texts();
    std::optional<Texts> texts = store->texts(sql, values);
    return texts ? ThrowOr<Texts>(*std::move(texts)) : agent.throw_error("Failed to read items");
}
/// The one text that is found, or null.
ThrowOr<> read_one(Agent& agent, ChosenStore store, std::string_view sql, const sqlite::Field& value) {
    const Texts found = TRY(read(agent, store, sql, {value}));
    return found.empty() ? quor::null : to_value(agent, found.front());
}

ThrowOr<> storage_key(Agent& agent, ChosenStore store, Position position) {
    return position ? read_one(agent, store, "SELECT key FROM data LIMIT 1 OFFSET ?", *position) : quor::null;
}
ThrowOr<> storage_get_item(Agent& agent, ChosenStore store, GivenText key) {
    return key ? read_one(agent, store, "SELECT value FROM data WHERE key = ?", *key) : quor::null;
}
ThrowOr<Texts> storage_iterate_keys(Agent& agent, ChosenStore store) {
    return read(agent, store, "SELECT key FROM data", {});
}

ThrowOr<void> remove(Agent& agent, ChosenStore store, std::string_view sql,
                     std::initializer_list<sqlite::Field> values) {
    if (!store->open() || store->query(sql, values)) return {};
    return agent.throw_error("Failed to remove items");
}
ThrowOr<void> storage_remove_item(Agent& agent, ChosenStore store, GivenText key) {
    return key ? remove(agent, store, "DELETE FROM data WHERE key = ?", {*key}) : ThrowOr<void>();
}
ThrowOr<void> storage_clear(Agent& agent, ChosenStore store) { return remove(agent, store, "DELETE FROM data", {}); }

ThrowOr<void> storage_set_item(Agent& agent, ChosenStore store, GivenText key, GivenText value) {
    if (!key || !value) return {};
    if (key->size() + value->size() > most_bytes) return agent.throw_error("Exceeded maximum storage size");
    const std::optional<std::size_t> count = count_items(store.store);
    if (count && *count > most_items) return agent.throw_error("Exceeded maximum storage size");
    if (!count || !store->query("INSERT OR REPLACE INTO data (key, value) VALUES (?, ?)", {*key, *value}))
        return agent.throw_error("Failed to store item");
    return {};
}

constexpr Op ops[] = {
    {"storage_new", op<storage_new>, 1},          {"storage_length", op<storage_length>, 1},
    {"storage_key", op<storage_key>, 2},          {"storage_getItem", op<storage_get_item>, 2},
    {"storage_setItem", op<storage_set_item>, 3}, {"storage_removeItem", op<storage_remove_item>, 2},
    {"storage_clear", op<storage_clear>, 1},      {"storage_iterate_keys", op<storage_iterate_keys>, 1},
};

}

extern const ScriptSource local_storage_modules[];

constinit const Extension local_storage_extension{
    .name = "quillmere:local-storage",
    .ops = ops,
    .modules = local_storage_modules,
};

}
