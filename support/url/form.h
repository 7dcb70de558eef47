#pragma once

#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace quillmere {

using NameValuePair = std::pair<std::string, std::string>;

/// The pairs of an application/x-www-form-urlencoded text.
std::vector<NameValuePair> parse_form(std::string_view text);
std::string serialize_form(std::span<const NameValuePair> pairs);

}
