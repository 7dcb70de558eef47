// The Cache API: named caches of requests and their responses, in a file that all programs of the user share.

#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/params.h>

#include "engine/objects/array.h"
#include "engine/objects/object.h"
#include "extensions/profile.h"
#include "io/sqlite.h"
#include "runtime/bytes.h"
#include "runtime/host_data.h"
#include "support/json.h"
#include "support/json_source.h"

namespace quillmere {

namespace {

constexpr std::string_view schema =
    "CREATE TABLE IF NOT EXISTS caches (name TEXT PRIMARY KEY, created_at INTEGER DEFAULT (strftime('%s', 'now')));"
    "CREATE TABLE IF NOT EXISTS cache_entries (cache_name TEXT, request_key TEXT, request_data TEXT, response_data "
    "TEXT,"
    " created_at INTEGER DEFAULT (strftime('%s', 'now')), PRIMARY KEY (cache_name, request_key),"
    " FOREIGN KEY (cache_name) REFERENCES caches(name) ON DELETE CASCADE);"
    "CREATE INDEX IF NOT EXISTS idx_cache_entries_cache_name ON cache_entries(cache_name)";

struct Caches {
    std::optional<sqlite::Connection> connection;

    /// Opens the database when it is first needed. False: that or the query failed.
    bool query(std::string_view sql, std::initializer_list<sqlite::Field> values, auto&& take_row) {
        return open() && connection->query(sql, values, take_row);
    }
    std::optional<std::vector<std::string>> texts(std::string_view sql, std::initializer_list<sqlite::Field> values) {
        return open() ? connection->texts(sql, values) : std::nullopt;
    }
    /// Whether the query, which deletes, has found anything.
    bool remove(std::string_view sql, std::initializer_list<sqlite::Field> values) {
        return query(sql, values, [](const sqlite::Statement&) {}) && connection->changes() > 0;
    }

private:
    bool open() {
        if (!connection)
            connection = sqlite::Connection::open_store("quillmere_cache_storage", "cache_storage.db", schema);
        return connection.has_value();
    }
};

// --- What the database keeps of an entry, as JSON

using Headers = std::map<std::string, std::string>;
struct Status {
    std::uint16_t code;
};
struct ByteList : std::string {};

struct CachedRequest {
    std::string url, method;
    Headers headers;

    static constexpr std::string_view description = "struct CachedRequest";
    static constexpr bool needs_all_fields = true;
    static void for_each_field(auto& self, auto&& visit) {
        visit("url", self.url), visit("method", self.method), visit("headers", self.headers);
    }
};

struct CachedResponse {
    Status status;
    std::string status_text;
    Headers headers;
    ByteList body;
    std::string url;

    static constexpr std::string_view description = "struct CachedResponse";
    static constexpr bool needs_all_fields = true;
    static void for_each_field(auto& self, auto&& visit) {
        visit("status", self.status), visit("status_text", self.status_text), visit("headers", self.headers);
        visit("body", self.body), visit("url", self.url);
    }
};

/// An integer that takes fewer bits than those of the source.
template <class Small>
bool read_small(RecordSource& source, Small& value) {
    std::uint64_t number;
    if (!source.read(number)) return false;
    value = static_cast<Small>(number);
    return value == number;
}
bool read_value(RecordSource& source, Status& status) { return read_small(source, status.code); }
bool read_value(RecordSource& source, ByteList& bytes) {
    return source.read_list([&] {
        std::uint8_t byte;
        return read_small(source, byte) && (bytes += static_cast<char>(byte), true);
    });
}

void append_json(std::string& json, Status status) { json += std::to_string(status.code); }
void append_json(std::string& json, const std::string& text) { append_json_string(json, text); }
void append_json(std::string& json, const Headers& headers) {
    json += '{';
    for (const auto& [name, value] : headers) {
        if (json.back() != '{') json += ',';
        append_json_string(json, name);
        json += ':';
        append_json_string(json, value);
    }
    json += '}';
}
void append_json(std::string& json, const ByteList& bytes) {
    const std::size_t size = json.size();
    // Each byte takes three digits at most, and something in front of them.
    json.resize_and_overwrite(size + 4 * bytes.size() + 2, [&](char* text, std::size_t) {
        char* at = text + size;
        *at = '[';
        for (const char byte : bytes) {
            at = std::to_chars(at + 1, at + 4, static_cast<std::uint8_t>(byte)).ptr;
            *at = ',';
        }
        at += bytes.empty();
        *at++ = ']';
        return static_cast<std::size_t>(at - text);
    });
}
template <class Record>
std::string to_json_text(const Record& record) {
    std::string json = "{";
    Record::for_each_field(record, [&](std::string_view name, const auto& field) {
        if (json.size() > 1) json += ',';
        append_json_string(json, name);
        json += ':';
        append_json(json, field);
    });
    return json + '}';
}

/// SipHash-1-3 without a key
std::uint64_t hash(const std::string& bytes) {
    unsigned rounds[] = {1, 3};
    std::size_t size = 8;
    const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_uint(OSSL_MAC_PARAM_C_ROUNDS, &rounds[0]),
                                     OSSL_PARAM_construct_uint(OSSL_MAC_PARAM_D_ROUNDS, &rounds[1]),
                                     OSSL_PARAM_construct_size_t(OSSL_MAC_PARAM_SIZE, &size),
                                     OSSL_PARAM_construct_end()};
    constexpr unsigned char key[16] = {};
    std::uint64_t hash = 0;
    QUOR_CHECK(EVP_Q_mac(nullptr, "SIPHASH", nullptr, nullptr, parameters, key, sizeof key,
                         reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
                         reinterpret_cast<unsigned char*>(&hash), sizeof hash, nullptr));
    return hash;
}

/// Under which an address is found: texts that differ at all are different requests.
std::string key_of(const std::string& url) {
    char digits[16];
    return "GET:" + url + ':' +
           std::string(digits, std::to_chars(digits, std::end(digits), hash(url + "\xFFGET\xFF"), 16).ptr);
}

/// A cache that has been deleted meanwhile keeps nothing. False: the database failed.
bool store(Caches& caches, const std::string& name, const CachedResponse& response) {
    return caches.query(
        "INSERT OR REPLACE INTO cache_entries (cache_name, request_key, request_data, response_data)"
        " SELECT name, ?2, ?3, ?4 FROM caches WHERE name = ?1",
        {name, key_of(response.url), to_json_text(CachedRequest{.url = response.url, .method = "GET"}),
         to_json_text(response)},
        [](const sqlite::Statement&) {});
}

// --- The operations. They fetch nothing, and answer as if nothing were there when the database fails.

constexpr std::string_view one_response =
    "SELECT response_data FROM cache_entries WHERE cache_name = ? AND request_key = ?";
constexpr std::string_view all_responses =
    "SELECT response_data FROM cache_entries WHERE cache_name = ? ORDER BY created_at";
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
std::vector<CachedResponse> responses(Caches& caches, const std::string& name, const std::optional<std::string>& url) {
    return records<CachedResponse>(url ? caches.texts(one_response, {name, key_of(*url)})
                                       : caches.texts(all_responses, {name}));
}

ThrowOr<> list_of(Agent& agent, const std::vector<std::string>& texts) {
    std::vector<Value> values;
    for (const std::string& text : texts) values.push_back(TRY(to_value(agent, text)));
    return quor::create_array(agent, values);
}
Value true_or_undefined(bool found) { return found ? quor::boolean(true) : quor::undefined; }

ThrowOr<void> storage_open(Agent& agent, Caches& caches, GivenText name) {
    if (!name || caches.texts("INSERT OR IGNORE INTO caches (name) VALUES (?)", {*name})) return {};
    return agent.throw_error(quor::ErrorType::Error, "Failed to open cache");
}
bool storage_has(Caches& caches, GivenText name) {
    bool found = false;
    const auto take = [&](const sqlite::Statement&) { found = true; };
    return name && caches.query("SELECT 1 FROM caches WHERE name = ?", {*name}, take) && found;
}
bool storage_delete(Caches& caches, GivenText name) {
    return name && caches.remove("DELETE FROM caches WHERE name = ?", {*name});
}
ThrowOr<> storage_keys(Agent& agent, Caches& caches) {
    return list_of(agent,
                   caches.texts("SELECT name FROM caches ORDER BY name", {}).value_or(std::vector<std::string>()));
}
Value storage_match(Caches& caches, GivenText url) {
    const auto found = url ? caches.texts(any_response, {key_of(*url)}) : std::nullopt;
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
           caches.remove("DELETE FROM cache_entries WHERE cache_name = ? AND request_key = ?", {*name, key_of(*url)});
}
ThrowOr<> cache_keys(Agent& agent, Caches& caches, GivenText name) {
    std::vector<std::string> urls;
    if (name) {
        const auto texts =
            caches.texts("SELECT request_data FROM cache_entries WHERE cache_name = ? ORDER BY created_at", {*name});
        for (CachedRequest& request : records<CachedRequest>(texts)) urls.push_back(std::move(request.url));
    }
    return list_of(agent, urls);
}

// --- What the classes use: whole responses, as [body, status, status text, headers]

ThrowOr<> response_value(Agent& agent, const CachedResponse& response) {
    const quor::Object headers = quor::create_object(agent);
    for (const auto& [name, value] : response.headers) {
        quor::put_property(agent, quor::Index<quor::ObjectRecord>(headers), quor::to_key(agent.heap, name),
                           TRY(to_value(agent, value)));
    }
    const Value parts[] = {TRY(to_byte_array(agent, response.body)), Value::integer(response.status.code),
                           TRY(to_value(agent, response.status_text)), headers};
    return quor::create_array(agent, parts);
}

ThrowOr<> response_list(Agent& agent, const std::vector<CachedResponse>& responses) {
    std::vector<Value> values;
    for (const CachedResponse& response : responses) values.push_back(TRY(response_value(agent, response)));
    return quor::create_array(agent, values);
}
/// cachedResponses(name, url): of the whole cache without a URL.
ThrowOr<> cached_responses(Agent& agent, Caches& caches, GivenText name, GivenText url) {
    return response_list(agent, name ? responses(caches, *name, url) : std::vector<CachedResponse>());
}
/// cachedAnywhere(url): of one of the caches that have it.
ThrowOr<> cached_anywhere(Agent& agent, Caches& caches, Text url) {
    return response_list(agent, records<CachedResponse>(caches.texts(any_response, {key_of(url)})));
}
/// cacheResponse(name, url, body, status, statusText, headers): the headers are names and values in turn.
ThrowOr<void> cache_response(Agent& agent, Caches& caches, GivenText name, Text url, Bytes body, U32 status,
                             Text status_text, Value headers) {
    if (!name) return {};
    CachedResponse response{.status = {static_cast<std::uint16_t>(status)},
                            .status_text = status_text,
                            .body = {std::string(body.text())},
                            .url = url};
    const std::span<const Value> texts = quor::plain_slots(agent, quor::Object(headers));
    const auto text_at = [&](std::size_t index) { return quor::to_utf8(agent, quor::String(texts[index])); };
    for (std::size_t index = 0; index < texts.size(); index += 2) response.headers[text_at(index)] = text_at(index + 1);
    if (store(caches, *name, response)) return {};
    return agent.throw_error(quor::ErrorType::Error, "Failed to store the response");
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

extern const ScriptSource cache_storage_scripts[];

constinit const Extension cache_storage_extension{
    .name = "quillmere:cache-storage",
    .ops = ops,
    .native_ops = native_ops,
    .scripts = cache_storage_scripts,
    .init = [](HostData& host) { host.make_state<Caches>(); },
};

}
