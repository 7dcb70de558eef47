#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "support/url/pattern.h"
#include "support/url/pattern_parts.h"

namespace quillmere {

// Each appends the canonical form of a component, or of a piece of its pattern, and answers an empty text or an error.

std::string_view canonicalize_protocol(std::string& result, std::string_view value);
std::string_view canonicalize_credentials(std::string& result, std::string_view value);
std::string_view canonicalize_hostname(std::string& result, std::string_view value);
std::string_view canonicalize_ipv6_hostname(std::string& result, std::string_view value);
std::string_view canonicalize_port(std::string& result, std::string_view value);
std::string_view canonicalize_pathname(std::string& result, std::string_view value);
std::string_view canonicalize_opaque_pathname(std::string& result, std::string_view value);
std::string_view canonicalize_search(std::string& result, std::string_view value);
std::string_view canonicalize_hash(std::string& result, std::string_view value);

std::expected<UrlPattern::Component, std::string> compile_component(std::string_view pattern, PatternSyntax syntax,
                                                                    Canonicalize canonicalize, bool ignore_case);

/// The captures of a match, the whole text first; nothing without a match.
std::optional<UrlPattern::ComponentMatch> match_component(const UrlPattern::Component& component, std::string input);

/// Whether the compiled pattern of the protocol fits a special scheme.
bool matches_special_scheme(const UrlPattern::Component& protocol);

}
