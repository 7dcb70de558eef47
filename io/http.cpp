#include "io/http.h"

#include <curl/curl.h>
#include <dlfcn.h>

#include <cstdlib>
#include <functional>
#include <memory>
#include <new>

#include "io/tls.h"

namespace quillmere {

namespace {

/// The library with its many dependencies is loaded at the first request: programs that make none start faster.
struct Curl {
    decltype(&curl_easy_init) easy_init;
    decltype(&curl_easy_cleanup) easy_cleanup;
    decltype(&curl_easy_reset) easy_reset;
    decltype(&curl_easy_setopt) easy_setopt;
    decltype(&curl_easy_perform) easy_perform;
    decltype(&curl_easy_getinfo) easy_getinfo;
    decltype(&curl_easy_strerror) easy_strerror;
    bool loaded;

    Curl() {
        void* library = dlopen("libcurl.so.4", RTLD_NOW | RTLD_LOCAL);
        const auto find = [&](auto& function, const char* name) {
            function =
                library ? reinterpret_cast<std::remove_reference_t<decltype(function)>>(dlsym(library, name)) : nullptr;
            return function != nullptr;
        };
        loaded = find(easy_init, "curl_easy_init") && find(easy_cleanup, "curl_easy_cleanup") &&
                 find(easy_reset, "curl_easy_reset") && find(easy_setopt, "curl_easy_setopt") &&
                 find(easy_perform, "curl_easy_perform") && find(easy_getinfo, "curl_easy_getinfo") &&
                 find(easy_strerror, "curl_easy_strerror");
    }
};

struct Body {
    std::string text;
    std::size_t most_bytes;
    std::function<bool()> is_redirect;  // what it carries is of no interest
};

std::size_t take(char* data, std::size_t size, std::size_t count, void* target) {
    auto& body = *static_cast<Body*>(target);
    if (body.is_redirect()) return size * count;
    if (size * count > body.most_bytes - body.text.size()) return 0;  // ends the transfer
    try {
        body.text.append(data, size * count);
    } catch (const std::bad_alloc&) {  // must not pass through the library
        return 0;
    }
    return size * count;
}

/// libcurl itself reads no HTTP_PROXY, since the clients of a CGI program can set that.
const char* proxy_for(std::string_view url) { return url.starts_with("http:") ? std::getenv("HTTP_PROXY") : nullptr; }

}

std::expected<std::string, HttpFailure> http_get(const HttpRequest& request) {
    static const Curl curl;
    if (!curl.loaded) return std::unexpected(HttpFailure{"libcurl.so.4 cannot be loaded"});
    // A thread's requests share one handle, and with it their connections: many modules come from one server.
    thread_local const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> handle(curl.easy_init(), curl.easy_cleanup);
    if (!handle) return std::unexpected(HttpFailure{"the HTTP client cannot be set up"});

    curl.easy_reset(handle.get());
    const auto status = [&] {
        long code = 0;
        curl.easy_getinfo(handle.get(), CURLINFO_RESPONSE_CODE, &code);
        return code;
    };
    Body body{.text = {}, .most_bytes = request.most_bytes, .is_redirect = [&] { return status() / 100 == 3; }};
    char detail[CURL_ERROR_SIZE] = "";
    const char* const protocols = request.only_encrypted ? "https" : "http,https";
    const auto set = [&](CURLoption option, auto value) { curl.easy_setopt(handle.get(), option, value); };
    set(CURLOPT_PROTOCOLS_STR, protocols);
    set(CURLOPT_FAILONERROR, 1L);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_CONNECTTIMEOUT, 30L);
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);  // nothing for a minute: give up
    set(CURLOPT_LOW_SPEED_TIME, 60L);
    set(CURLOPT_ERRORBUFFER, detail);
    set(CURLOPT_WRITEFUNCTION, &take);
    set(CURLOPT_WRITEDATA, &body);
    if (!request.user_agent.empty()) set(CURLOPT_USERAGENT, request.user_agent.c_str());
    set(CURLOPT_SSLVERSION, static_cast<long>(CURL_SSLVERSION_TLSv1_2));
    set(CURLOPT_TLS13_CIPHERS, tls::suites_13);
    set(CURLOPT_SSL_CIPHER_LIST, tls::suites_12);
    set(CURLOPT_SSL_EC_CURVES, tls::groups);
    if (const char* certificates = std::getenv("SSL_CERT_FILE")) set(CURLOPT_CAINFO, certificates);

    // Redirects are followed here, since each may need another proxy.
    CURLcode result = CURLE_TOO_MANY_REDIRECTS;
    std::string url = request.url;
    for (int redirects = 0; redirects <= 10; ++redirects) {
        set(CURLOPT_URL, url.c_str());
        set(CURLOPT_PROXY, proxy_for(url));
        const char* next = nullptr;
        result = curl.easy_perform(handle.get());
        if (result == CURLE_OK) curl.easy_getinfo(handle.get(), CURLINFO_REDIRECT_URL, &next);
        if (!next) break;
        url = next;
        result = CURLE_TOO_MANY_REDIRECTS;
    }
    // A redirect without an address is no empty text.
    if (result == CURLE_OK && !body.is_redirect()) return std::move(body.text);

    HttpFailure failure{.message = *detail ? detail : curl.easy_strerror(result), .status = status()};
    failure.in_body = failure.status >= 200 && failure.status < 300;
    if (result == CURLE_HTTP_RETURNED_ERROR || result == CURLE_OK)
        failure.message = "http status: " + std::to_string(failure.status);
    if (result == CURLE_WRITE_ERROR) {
        failure.too_long = true;
        failure.message = "the response is longer than " + std::to_string(request.most_bytes) + " bytes";
    }
    return std::unexpected(std::move(failure));
}

}
