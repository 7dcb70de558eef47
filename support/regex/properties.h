#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "support/regex/code_points.h"

namespace quillmere::regex {

/// What \p{...} names: code points and, with the flag v, longer strings.
struct Property {
    CodePoints points;
    std::vector<std::u32string> strings;
    bool of_strings = false;
};

/// The property `name` or `name=value`, spelt exactly as ECMA-262 has it; nothing when there is none. Without
/// `contents` only the names are looked up.
std::optional<Property> find_property(std::string_view name, std::optional<std::string_view> value, bool sets,
                                      bool contents);

}
