// The operations of fetch that scripts see: decoders of HTTP's content codings, for which bytes come and go as
// hexadecimal text, and the choice of a proxy.

#include <mutex>
#include <unordered_map>

#include "extensions/profile.h"
#include "io/process.h"
#include "runtime/bytes.h"
#include "support/ascii.h"
#include "support/base64.h"
#include "support/content_coding.h"
#include "support/proxy.h"
#include "support/utf.h"

namespace quillmere {

namespace {

/// The decoders of all runtimes of the process, numbered from 1.
class Decoders {
public:
    static Decoders& shared() {
        static Decoders& decoders = *new Decoders;
        return decoders;
    }
    std::uint32_t add(std::unique_ptr<Decompressor> decoder) {
        const std::lock_guard lock(mutex_);
        const std::uint32_t id = next_id_++;
        decoders_.insert_or_assign(id, std::move(decoder));
        return id;
    }
    /// While it is taken out nobody else finds it.
    std::unique_ptr<Decompressor> take(std::uint32_t id) {
        const std::lock_guard lock(mutex_);
        const auto found = decoders_.extract(id);
        return found ? std::move(found.mapped()) : nullptr;
    }
    void put_back(std::uint32_t id, std::unique_ptr<Decompressor> decoder) {
        const std::lock_guard lock(mutex_);
        decoders_.emplace(id, std::move(decoder));
    }

private:
    std::mutex mutex_;
    std::unordered_map<std::uint32_t, std::unique_ptr<Decompressor>> decoders_;
    std::uint32_t next_id_ = 1;
};

std::string error(std::string_view message) { return "Error: " + std::string(message); }

std::string decompress(Text digits, Text coding) {
    const auto bytes = hex_decode(digits);
    if (!bytes) return error("invalid hex input");
    const auto decoded = decode_content(*bytes, coding);
    return decoded ? hex_encode(*decoded) : error(decoded.error());
}

std::string start(AnyText given) {
    const std::string coding = given.value_or("");
    const auto format = compression_of(coding);
    if (!format) return error("unsupported streaming coding: " + coding_name(coding));
    return std::to_string(Decoders::shared().add(make_content_decoder(*format)));
}

std::string push(AnyText id_text, AnyText digits) {
    const auto id = read_integer<std::uint32_t>(id_text.value_or(""));
    if (!id) return error("bad id");
    const auto bytes = hex_decode(digits.value_or(""));
    if (!bytes) return error("invalid hex input");
    auto decoder = Decoders::shared().take(*id);
    if (!decoder) return error("unknown decoder");
    std::string output;
    const Decompressor::Outcome outcome = decoder->decompress(*bytes, false, output);
    if (outcome != Decompressor::Outcome::Good) return error(describe(outcome));
    Decoders::shared().put_back(*id, std::move(decoder));
    return hex_encode(output);
}

std::string finish(AnyText id_text) {
    const auto id = read_integer<std::uint32_t>(id_text.value_or(""));
    const auto decoder = id ? Decoders::shared().take(*id) : nullptr;
    if (!decoder) return "";
    std::string output;
    const Decompressor::Outcome outcome = decoder->decompress({}, true, output);
    return outcome == Decompressor::Outcome::Good ? hex_encode(output) : error(describe(outcome));
}

/// A variable under its name in capitals, or else in lower case.
std::optional<std::string> setting(const std::string& name) {
    const auto valid = [](std::optional<std::string> value) {
        return value && utf::is_valid_utf8(*value) ? value : std::nullopt;
    };
    if (auto value = valid(environment::get(name))) return value;
    return valid(environment::get(to_lower(name)));
}

ThrowOr<> resolve_proxy(Agent& agent, GivenText protocol, GivenText host, Value port) {
    if (!protocol || !host || !port.is_integer() || port.as_integer() < 0 || port.as_integer() > 65535)
        return quor::undefined;
    // Read each time: scripts may change the environment.
    const ProxySettings settings{setting("HTTP_PROXY"), setting("HTTPS_PROXY"), setting("NO_PROXY")};
    const auto proxy = choose_proxy(settings, *protocol, *host, static_cast<std::uint16_t>(port.as_integer()));
    return proxy ? to_value(agent, *proxy) : quor::undefined;
}

/// The place of a text in bytes, from a place on; -1: none.
double find_bytes(Bytes bytes, Text wanted, U32 from) {
    const std::size_t place = bytes.text().find(wanted, from);
    return place == std::string_view::npos ? -1 : static_cast<double>(place);
}

constexpr Op ops[] = {
    {"internal_fetch_resolve_proxy", op<resolve_proxy>, 3}, {"internal_decompress", op<decompress>, 2},
    {"internal_decompress_stream_new", op<start>, 1},       {"internal_decompress_stream_push", op<push>, 2},
    {"internal_decompress_stream_finish", op<finish>, 1},
};
constexpr Op native_ops[] = {{"findBytes", op<find_bytes>, 3}};
constexpr std::string_view needs[] = {"quillmere:file", "quillmere:url", "quillmere:time", "quillmere:net",
                                      "quillmere:tls"};

}

extern const ScriptSource fetch_modules[];

constinit const Extension fetch_extension{
    .name = "quillmere:fetch",
    .needs = needs,
    .ops = ops,
    .native_ops = native_ops,
    .modules = fetch_modules,
};

}
