#include "extensions/cache_storage/records.h"

#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/params.h>

#include <array>
#include <charconv>
#include <cstring>

#include "support/crypto.h"
#include "support/json.h"

namespace quillmere::cached {

namespace {

/// An integer that takes fewer bits than those of the source.
template <class Small>
bool read_small(RecordSource& source, Small& value) {
    std::uint64_t number;
    if (!source.read(number)) return false;
    value = static_cast<Small>(number);
    return value == number;
}
}

bool read_value(RecordSource& source, Status& status) { return read_small(source, status.code); }
bool read_value(RecordSource& source, ByteList& bytes) {
    return source.read_list([&] {
        std::uint8_t byte;
        return read_small(source, byte) && (bytes += static_cast<char>(byte), true);
    });
}

namespace {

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
/// A byte as an item of a list: its digits, and the comma behind them.
struct Item {
    char text[4];
    std::uint8_t size;
};
constexpr auto items = [] {
    std::array<Item, 256> items{};
    for (int byte = 0; byte < 256; ++byte) {
        auto& [text, size] = items[byte];
        if (byte > 99) text[size++] = static_cast<char>('0' + byte / 100);
        if (byte > 9) text[size++] = static_cast<char>('0' + byte / 10 % 10);
        text[size++] = static_cast<char>('0' + byte % 10);
        text[size++] = ',';
    }
    return items;
}();
void append_json(std::string& json, const ByteList& bytes) {
    const std::size_t size = json.size();
    json.resize_and_overwrite(size + sizeof Item::text * bytes.size() + 2, [&](char* text, std::size_t) {
        char* at = text + size;
        *at++ = '[';
        for (const char byte : bytes) {
            const Item& item = items[static_cast<std::uint8_t>(byte)];
            std::memcpy(at, item.text, sizeof item.text);
            at += item.size;
        }
        at -= !bytes.empty();  // the last comma
        *at++ = ']';
        return static_cast<std::size_t>(at - text);
    });
}
template <class Record>
std::string write_record(const Record& record) {
    std::string json = "{";
    Record::for_each_field(record, [&](std::string_view name, const auto& field) {
        if (json.size() > 1) json += ',';
        append_json_string(json, name);
        json += ':';
        append_json(json, field);
    });
    json += '}';
    return json;  // moved: it may be long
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
    crypto::need(EVP_Q_mac(nullptr, "SIPHASH", nullptr, nullptr, parameters, key, sizeof key,
                           reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
                           reinterpret_cast<unsigned char*>(&hash), sizeof hash, nullptr));
    return hash;
}

}

std::string to_json_text(const Request& request) { return write_record(request); }
std::string to_json_text(const Response& response) { return write_record(response); }

std::string request_key(const std::string& url) {
    char digits[16];
    char* const end = std::to_chars(digits, std::end(digits), hash(url + "\xFFGET\xFF"), 16).ptr;
    return "GET:" + url + ':' + std::string(digits, end);
}

}
