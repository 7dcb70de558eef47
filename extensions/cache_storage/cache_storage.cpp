// The Cache API: named caches of requests and their responses, in a file that all programs of the user share.

#include "engine/objects/array.h"
#include "engine/objects/operations.h"
#include "extensions/cache_storage/records.h"
#include "extensions/profile.h"
#include "io/sqlite.h"
#include "runtime/bytes.h"
#include "runtime/host_data.h"
#include "support/json_source.h"

namespace quillmere {

namespace {

constexpr const char* schema =
    "CREATE TABLE IF NOT EXISTS caches (name TEXT PRIMARY KEY, created_at INTEGER DEFAULT (strftime('%s', 'now')));"
    "CREATE TABLE IF NOT EXISTS cache_entries (cache_name TEXT, request_key TEXT, request_data TEXT,"
    " response_data TEXT, created_at INTEGER DEFAULT (strftime('%s', 'now')), PRIMARY KEY (cache_name, request_key),"
    " FOREIGN KEY (cache_name) REFERENCES caches(name) ON DELETE CASCADE);"
    "CREATE INDEX IF NOT EXISTS idx_cache_entries_cache_name ON cache_entries(cache_name)";

struct Caches : sqlite::Store {
    Caches() : Store("quillmere_cache_storage", "cache_storage.db", schema) {}

    /// Runs a DELETE. Answers whether it has deleted anything.
    bool remove(std::string_view sql, std::initializer_list<sqlite::Field> values) {
        return query(sql, values) && open()->changes() > 0;
    }
};

/// A cache that has been deleted meanwhile keeps nothing. False: the database failed.
bool store(Caches& caches, const std::string& name, const cached::Response& response) {
    return caches.query(
        "INSERT OR REPLACE INTO cache_entries (cache_name, request_key, request_data, response_data)"
        " SELECT name, ?2, ?3, ?4 FROM caches WHERE name = ?1",
        {name, cached::request_key(response.url),
         cached::to_json_text(cached::Request{.url = response.url, .method = "GET"}), cached::to_json_text(response)});
}

// --- The operations. They fetch nothing, and answer as if nothing were there when the database fails.

constexpr std::string_view one_response =
    "SELECT response_data FROM cache_entries WHERE cache_name = ? AND request_key = ?";
constexpr std::string_view all_responses =
    "SELECT response_data FROM cache_entries WHERE cache_name = ? ORDER BY rowid";
constexpr std::string_view any_response = "SELECT response_data FROM cache_entries WHERE request_key = ? LIMIT 1";

/// The records that can be read.
template <class Record>
std::vector<Record> records(const std::optional<std::vector<std::string>>& texts) {
    std::vector<Record> records;
    for (const std::string& text : texts.value_or(std::vector<std::string>())) {
        if (auto record = record_from_json<Record>(text)) records.push_back(*std::move(record));
    }
    return records;
}

/// The responses that a cache has for an address, or all of them.
std::vector<cached::Response> responses(Caches& caches, const std::string& name,
                                        const std::optional<std::string>& url) {
    return records<cached::Response>(url ? caches.texts(one_response, {name, cached::request_key(*url)})
                                         : caches.texts(all_responses, {name}));
}

Value true_or_undefined(bool found) { return found ? quor::boolean(true) : quor::undefined; }

ThrowOr<void> storage_open(Agent& agent, Caches& caches, GivenText name) {
    if (!name || caches.texts("INSERT OR IGNORE INTO caches (name) VALUES (?)", {*name})) return {};
    return agent.throw_error("Failed to open cache");
}
bool storage_has(Caches& caches, GivenText name) {
    bool found = false;
    const auto take = [&](const sqlite::Statement&) { found = true; };
    return name && caches.query("SELECT 1 FROM caches WHERE name = ?", {*name}, take) && found;
}
bool storage_delete(Caches& caches, GivenText name) {
    return name && caches.remove("DELETE FROM caches WHERE name = ?", {*name});
}
std::vector<std::string> storage_keys(Caches& caches) {
    return caches.texts("SELECT name FROM caches ORDER BY name").value_or(std::vector<std::string>());
}
Value storage_match(Caches& caches, GivenText url) {
    const auto found = url ? caches.texts(any_response, {cached::request_key(*url)}) : std::nullopt;
    return true_or_undefined(found && !found->empty());
}

Value cache_match(Caches& caches, GivenText name, GivenText url) {
    return true_or_undefined(name && url && !responses(caches, *name, url).empty());
}
Value cache_match_all(Agent& agent, Caches& caches, GivenText name, GivenText url) {
    const std::size_t count = name ? responses(caches, *name, url).size() : 0;
    return quor::create_array(agent, std::vector<Value>(count, quor::boolean(true)));
}
void store_text(Caches& caches, const GivenText& name, const std::string& url, const std::string& body) {
    if (name) store(caches, *name, {.status = {200}, .status_text = "OK", .body = {body}, .url = url});
}
void cache_add(Caches& caches, GivenText name, GivenText url) {
    if (url) store_text(caches, name, *url, "Fetched content from " + *url);
}
void cache_add_all(Caches& caches, GivenText name, Value requests) {
    const std::string url = "https://quillmere.invalid/multiple";
    if (requests.tag() == quor::Tag::Object) store_text(caches, name, url, "Fetched content from " + url);
}
void cache_put(Caches& caches, GivenText name, GivenText url) {
    store_text(caches, name, url.value_or("https://quillmere.invalid/default"), "cached data");
}
bool cache_delete(Caches& caches, GivenText name, GivenText url) {
    return name && url &&
           caches.remove("DELETE FROM cache_entries WHERE cache_name = ? AND request_key = ?",
                         {*name, cached::request_key(*url)});
}
std::vector<std::string> cache_keys(Caches& caches, GivenText name) {
    std::vector<std::string> urls;
    if (!name) return urls;
    const auto texts =
        caches.texts("SELECT request_data FROM cache_entries WHERE cache_name = ? ORDER BY rowid", {*name});
    for (cached::Request& request : records<cached::Request>(texts)) urls.push_back(std::move(request.url));
    return urls;
}

// --- What the classes use: whole responses, as [body, status, status text, headers]

ThrowOr<> response_value(Agent& agent, const cached::Response& response) {
    const quor::Object headers = quor::create_object(agent);
    for (const auto& [name, value] : response.headers) {
        quor::put_property(agent, quor::Index<quor::ObjectRecord>(headers), quor::to_key(agent.heap, name),
                           TRY(to_value(agent, value)));
    }
    const Value body = TRY(to_byte_array(agent, response.body)), text = TRY(to_value(agent, response.status_text));
    const Value parts[] = {body, Value::integer(response.status.code), text, headers};
    return quor::create_array(agent, parts);
}

ThrowOr<> response_list(Agent& agent, const std::vector<cached::Response>& responses) {
    std::vector<Value> values;
    for (const cached::Response& response : responses) values.push_back(TRY(response_value(agent, response)));
    return quor::create_array(agent, values);
}
/// cachedResponses(name, url): of the whole cache without a URL.
ThrowOr<> cached_responses(Agent& agent, Caches& caches, GivenText name, GivenText url) {
    return response_list(agent, name ? responses(caches, *name, url) : std::vector<cached::Response>());
}
/// cachedAnywhere(url): of one of the caches that have it.
ThrowOr<> cached_anywhere(Agent& agent, Caches& caches, Text url) {
    return response_list(agent, records<cached::Response>(caches.texts(any_response, {cached::request_key(url)})));
}
/// cacheResponse(name, url, body, status, statusText, headers): the headers are names and values in turn.
ThrowOr<void> cache_response(Agent& agent, Caches& caches, GivenText name, Text url, Bytes body, U32 status,
                             Text status_text, Value headers) {
    if (!name) return {};
    cached::Response response{.status = {static_cast<std::uint16_t>(status)},
                              .status_text = status_text,
                              .body = {std::string(body.text())},
                              .url = url};
    const std::span<const Value> texts = quor::plain_slots(agent, quor::Object(headers));
    const auto text_at = [&](std::size_t index) { return quor::to_utf8(agent, quor::String(texts[index])); };
    for (std::size_t index = 0; index < texts.size(); index += 2) response.headers[text_at(index)] = text_at(index + 1);
    if (store(caches, *name, response)) return {};
    return agent.throw_error("Failed to store the response");
}

constexpr Op ops[] = {
    {"cacheStorage_open", op<storage_open>, 1},     {"cacheStorage_has", op<storage_has>, 1},
    {"cacheStorage_delete", op<storage_delete>, 1}, {"cacheStorage_keys", op<storage_keys>, 0},
    {"cacheStorage_match", op<storage_match>, 1},   {"cache_match", op<cache_match>, 2},
    {"cache_matchAll", op<cache_match_all>, 2},     {"cache_add", op<cache_add>, 2},
    {"cache_addAll", op<cache_add_all>, 2},         {"cache_put", op<cache_put>, 3},
    {"cache_delete", op<cache_delete>, 2},          {"cache_keys", op<cache_keys>, 1},
};
constexpr Op native_ops[] = {
    {"cachedResponses", op<cached_responses>, 2},
    {"cachedAnywhere", op<cached_anywhere>, 1},
    {"cacheResponse", op<cache_response>, 6},
};

}

extern const ScriptSource cache_storage_modules[];

constinit const Extension cache_storage_extension{
    .name = "quillmere:cache-storage",
    .ops = ops,
    .native_ops = native_ops,
    .modules = cache_storage_modules,
};

}
