// localStorage and sessionStorage: two stores of texts, the first in a file that all programs of the user share.

#include "engine/objects/array.h"
#include "extensions/profile.h"
#include "io/sqlite.h"
#include "runtime/host_data.h"

namespace quillmere {

namespace {

constexpr std::size_t most_bytes = (10 << 20) - 1, most_items = 10'000;

/// The first argument of each operation: anything but `false` means the store that lasts.
struct Persistent {
    bool value;
    operator bool() const { return value; }
};

struct Stores {
    std::optional<sqlite::Connection> local, session;

    /// Opens the store when it is first needed. Null: that failed; the next time it may work.
    sqlite::Connection* open(Persistent persistent) {
        constexpr std::string_view schema = "CREATE TABLE IF NOT EXISTS data (key VARCHAR UNIQUE, value VARCHAR)";
        std::optional<sqlite::Connection>& store = persistent ? local : session;
        if (store) return &*store;
        if (persistent) {
            store = sqlite::Connection::open_store("quillmere_storage", "local_storage", schema);
        } else if (store = sqlite::Connection::open(":memory:"); store && !store->execute(schema)) {
            store.reset();
        }
        return store ? &*store : nullptr;
    }

    /// The texts that a query finds; none: it failed.
    std::optional<std::vector<std::string>> find(Persistent persistent, std::string_view sql,
                                                 std::initializer_list<sqlite::Field> values = {}) {
        sqlite::Connection* const store = open(persistent);
        return store ? store->texts(sql, values) : std::nullopt;
    }
    std::optional<std::size_t> count(Persistent persistent) {
        std::optional<std::size_t> count;
        sqlite::Connection* const store = open(persistent);
        const auto take = [&](const sqlite::Statement& row) { count = std::get<std::int64_t>(row[0]); };
        if (!store || !store->query("SELECT COUNT(*) FROM data", {}, take)) return {};
        return count;
    }
};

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
struct Parameter<Persistent> : Parameter<Value> {
    Persistent get(Agent&, Arguments arguments, std::uint32_t at) { return {arguments[at] != quor::boolean(false)}; }
};
template <>
struct Parameter<Position> : ConvertedParameter<Position, read_position> {};

namespace {

quor::Threw fail(Agent& agent, std::string_view message) { return agent.throw_error(quor::ErrorType::Error, message); }

/// The one text that was found, or null.
ThrowOr<> first(Agent& agent, const std::optional<std::vector<std::string>>& found) {
    return found && !found->empty() ? to_value(agent, found->front()) : quor::null;
}

ThrowOr<bool> storage_new(Agent& agent, Stores& stores, Persistent persistent) {
    if (!stores.open(persistent)) return fail(agent, "LocalStorage is not supported in this context");
    return persistent;
}

double storage_length(Stores& stores, Persistent persistent) {
    return static_cast<double>(stores.count(persistent).value_or(0));
}

ThrowOr<> storage_key(Agent& agent, Stores& stores, Persistent persistent, Position position) {
    if (!position) return quor::null;
    return first(agent, stores.find(persistent, "SELECT key FROM data LIMIT 1 OFFSET ?", {*position}));
}

ThrowOr<> storage_get_item(Agent& agent, Stores& stores, Persistent persistent, GivenText key) {
    if (!key) return quor::null;
    return first(agent, stores.find(persistent, "SELECT value FROM data WHERE key = ?", {*key}));
}

ThrowOr<void> storage_set_item(Agent& agent, Stores& stores, Persistent persistent, GivenText key, GivenText value) {
    if (!key || !value) return {};
    if (key->size() + value->size() > most_bytes) return fail(agent, "Exceeded maximum storage size");
    const std::optional<std::size_t> count = stores.count(persistent);
    if (count && *count > most_items) return fail(agent, "Exceeded maximum storage size");
    if (!count || !stores.find(persistent, "INSERT OR REPLACE INTO data (key, value) VALUES (?, ?)", {*key, *value}))
        return fail(agent, "Failed to store item");
    return {};
}

void storage_remove_item(Stores& stores, Persistent persistent, GivenText key) {
    if (key) stores.find(persistent, "DELETE FROM data WHERE key = ?", {*key});
}

void storage_clear(Stores& stores, Persistent persistent) { stores.find(persistent, "DELETE FROM data"); }

ThrowOr<> storage_iterate_keys(Agent& agent, Stores& stores, Persistent persistent) {
    std::vector<Value> keys;
    for (const std::string& key : stores.find(persistent, "SELECT key FROM data").value_or(std::vector<std::string>()))
        keys.push_back(TRY(to_value(agent, key)));
    return quor::create_array(agent, keys);
}

constexpr Op ops[] = {
    {"storage_new", op<storage_new>, 1},          {"storage_length", op<storage_length>, 1},
    {"storage_key", op<storage_key>, 2},          {"storage_getItem", op<storage_get_item>, 2},
    {"storage_setItem", op<storage_set_item>, 3}, {"storage_removeItem", op<storage_remove_item>, 2},
    {"storage_clear", op<storage_clear>, 1},      {"storage_iterate_keys", op<storage_iterate_keys>, 1},
};

}

extern const ScriptSource local_storage_scripts[];

constinit const Extension local_storage_extension{
    .name = "quillmere:local-storage",
    .ops = ops,
    .scripts = local_storage_scripts,
    .init = [](HostData& host) { host.make_state<Stores>(); },
};

}
