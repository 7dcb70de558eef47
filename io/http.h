#pragma once

#include <cstddef>
#include <expected>
#include <string>

namespace quillmere {

struct HttpRequest {
    std::string url;
    std::string user_agent;       // empty: none is sent
    std::size_t most_bytes;       // a longer body is a failure
    bool only_encrypted = false;  // refuse everything but https, also behind redirects
};

struct HttpFailure {
    std::string message;
    long status = 0;        // of the response, when there was one
    bool in_body = false;   // the response had begun well
    bool too_long = false;  // more than `most_bytes`
};

/// The body that a GET request answers with; redirects are followed, certificates checked, and the proxy variables of
/// the environment hold, in capitals and small letters. A status of 400 or above is a failure. Blocks; SSL_CERT_FILE
/// names other trusted certificates.
std::expected<std::string, HttpFailure> http_get(const HttpRequest& request);

}
