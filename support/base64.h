#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace quillmere {

/// RFC 4648's two alphabets. The standard one is filled up with "="; the one for URLs is not.
enum class Base64 { Standard, Url };

std::string base64_encode(std::string_view bytes, Base64 alphabet = Base64::Standard);

/// The Infra Standard's forgiving-base64 decode: ASCII white space and missing "=" are fine, spare bits are dropped.
/// With the URL alphabet the standard one's characters are accepted, too.
std::optional<std::string> base64_decode(std::string_view text, Base64 alphabet = Base64::Standard);

/// Two lower-case digits a byte.
std::string hex_encode(std::string_view bytes);

/// Nothing when a digit is missing or foreign.
std::optional<std::string> hex_decode(std::string_view digits);

}
