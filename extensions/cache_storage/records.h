#pragma once

#include <map>

#include "support/record_source.h"

/// What the file of the caches keeps of a request and its response, as JSON.
namespace quillmere::cached {

using Headers = std::map<std::string, std::string>;
struct Status {
    std::uint16_t code;
};
struct ByteList : std::string {};

struct Request {
    std::string url, method;
    Headers headers;

    static constexpr std::string_view description = "struct CachedRequest";
    static constexpr bool needs_all_fields = true;
    static void for_each_field(auto& self, auto&& visit) {
        visit("url", self.url), visit("method", self.method), visit("headers", self.headers);
    }
};

struct Response {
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

bool read_value(RecordSource& source, Status& status);
bool read_value(RecordSource& source, ByteList& bytes);

std::string to_json_text(const Request& request);
std::string to_json_text(const Response& response);

/// The key of a URL's request in the database. URLs that differ at all are different requests.
std::string request_key(const std::string& url);

}
