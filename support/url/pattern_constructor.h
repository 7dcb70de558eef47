#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "support/url/pattern.h"

namespace quillmere {

/// Cuts the pattern of a whole URL into the patterns of its components.
std::expected<UrlPatternInit, std::string> parse_constructor_string(std::string_view input);

}
