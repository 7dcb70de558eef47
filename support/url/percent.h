#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace quillmere {

/// The URL Standard's percent-encode sets: which bytes are written as "%" and two digits.
enum class EncodeSet : std::uint16_t {
    C0Control = 1,
    Fragment = 2,
    Query = 4,
    SpecialQuery = 8,
    Path = 16,
    Userinfo = 32,
    Component = 64,
    Form = 128,
    FilePath = 256,  // for a path of the file system that becomes part of a URL: "%", "\" and "|" mean nothing there
};

void append_percent_encoded(std::string& result, std::string_view text, EncodeSet set);
std::string percent_encode(std::string_view text, EncodeSet set);

/// The bytes behind the text; a "%" without two digits stays as it is.
std::string percent_decode(std::string_view text);

}
