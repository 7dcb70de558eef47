#pragma once

#include <algorithm>
#include <string_view>

#include "engine/values/value.h"

namespace quor {

/// The texts of more than 7 bytes that the engine itself names: strings 1 to n of every heap, interned and never freed.
inline constexpr std::string_view builtin_strings[] = {
#define BUILTIN_STRING(text) text,
#include "engine/values/builtin_strings.def"
};

void no_such_builtin_string();  // declared, never defined: add the text to builtin_strings.def

/// A string that is known when compiling.
consteval String builtin(std::string_view text) {
    if (text.size() <= String::max_inline_bytes) return String(text);
    const auto found = std::ranges::lower_bound(builtin_strings, text);
    if (found == std::end(builtin_strings) || *found != text) no_such_builtin_string();
    return String(Word(Tag::String, static_cast<std::uint32_t>(found - builtin_strings) + 1));
}

}
