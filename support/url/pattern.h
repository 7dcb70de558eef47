#pragma once

// URL patterns as the URLPattern Standard has them. All texts are well-formed UTF-8.

#include <array>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "support/regex/regex.h"

namespace quillmere {

enum UrlComponent { Protocol, Username, Password, Hostname, Port, Pathname, Search, Hash, UrlComponentCount };

inline constexpr std::array<std::string_view, UrlComponentCount> url_component_names = {
    "protocol", "username", "password", "hostname", "port", "pathname", "search", "hash"};

/// Some components of a URL or of a pattern, and a base URL for the others.
struct UrlPatternInit {
    std::array<std::optional<std::string>, UrlComponentCount> components;
    std::optional<std::string> base_url;
};

/// A whole URL or pattern as one text, or its components.
using UrlPatternInput = std::variant<std::string, UrlPatternInit>;

class UrlPattern {
public:
    struct Component {
        std::string pattern;  // in its canonical form
        std::vector<std::string> group_names;
        bool has_regexp_groups = false;
        regex::Program program;
        std::vector<std::uint32_t> groups;  // of the program, one for each name
    };

    struct ComponentMatch {
        std::string input;
        std::vector<std::optional<std::string>> groups;  // one for each group name; nothing for a group without part
    };
    using Match = std::array<ComponentMatch, UrlComponentCount>;

    /// The compiled pattern, or why it is none.
    static std::expected<UrlPattern, std::string> compile(const UrlPatternInput& input,
                                                          const std::optional<std::string>& base_url, bool ignore_case);

    const std::array<Component, UrlComponentCount>& components() const { return components_; }

    /// What the components captured, nothing when the URL does not match or the input is no URL. The error is a base
    /// URL beside an input that has its own place for one.
    std::expected<std::optional<Match>, std::string> match(const UrlPatternInput& input,
                                                           const std::optional<std::string>& base_url) const;

private:
    std::array<Component, UrlComponentCount> components_;
};

}
