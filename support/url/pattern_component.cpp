/*
 * Turns the pattern of one component into a regular expression and matches a component's value
 * against it. The canonicalizers serve two callers: InitProcessor passes them whole components of
 * a URL, and parse_pattern passes them literal pieces of a pattern, so they have to cope with
 * fragments. Compiling parses the pattern into parts, and both the program and the canonical
 * pattern are made from these same parts. Matching then finds its captures through the group
 * numbers recorded while compiling.
 */
#include "support/url/pattern_component.h"

#include <algorithm>

#include "support/url/host.h"
#include "support/url/parser.h"
#include "support/url/percent.h"
#include "support/url/scheme.h"

namespace quillmere {

namespace {

std::string_view encode(std::string& result, std::string_view value, EncodeSet set) {
    std::string storage;
    append_percent_encoded(result, UrlParser::without_breaks(value, storage), set);
    return {};
}

}

std::string_view canonicalize_protocol(std::string& result, std::string_view value) {
    if (value.empty()) return {};
    // The scheme of a made-up URL is read back, so "HTTPS" yields "https" and an invalid scheme
    // fails as it does in a URL. An empty value returns before, as nothing would stand before the
    // colon.
    const auto url = Url::parse(std::string(value) + "://dummy.invalid");
    if (!url) return url.error();
    result += url->scheme();
    return {};
}

std::string_view canonicalize_credentials(std::string& result, std::string_view value) {
    append_percent_encoded(result, value, EncodeSet::Userinfo);
    return {};
}

std::string_view canonicalize_hostname(std::string& result, std::string_view value) {
    std::string storage;
    value = UrlParser::without_breaks(value, storage);
    if (value.empty()) return {};
    // A host ends at the first of these characters, so "a.b/c" yields "a.b".
    return append_host(result, value.substr(0, value.find_first_of("/\\?#")), true);
}

std::string_view canonicalize_ipv6_hostname(std::string& result, std::string_view value) {
    for (const char byte : value) {
        // Setting the bit 0x20 makes "A" (0x41) an "a" (0x61). The range check keeps it from the
        // brackets: "[" (0x5B) would become "{" (0x7B).
        const char lower = static_cast<char>(byte >= 'A' && byte <= 'F' ? byte | 0x20 : byte);
        if (std::string_view("0123456789abcdef[]:").find(lower) == std::string_view::npos)
            return "invalid IPv6 address";
        result += lower;
    }
    return {};
}

std::string_view canonicalize_port(std::string& result, std::string_view value) {
    std::string storage, port;
    value = UrlParser::without_breaks(value, storage);
    if (value.empty()) return {};
    const std::string_view digits = value.substr(0, value.find_first_not_of("0123456789"));
    if (!UrlParser::append_port(port, digits, nullptr)) return "invalid port number";
    // Copies from index 1 on, without the first character that append_port has written.
    result.append(port, 1);
    return {};
}

std::string_view canonicalize_pathname(std::string& result, std::string_view value) {
    if (value.empty()) return {};
    std::string storage, path;
    value = UrlParser::without_breaks(value, storage);
    const SpecialScheme* const scheme = find_special_scheme("https");
    if (value.starts_with('/')) {
        // "/a/../b" passes "a/../b" on and comes back as "/b".
        UrlParser::append_path(path, 0, value.substr(1), scheme);
        result += path;
    } else {
        // A piece from within a path: dots at its start mean nothing by themselves.
        UrlParser::append_path(path, 0, "-" + std::string(value), scheme);
        // Drops the "/" that append_path puts first and the "-" added above: ".." becomes "/-.."
        // and then ".." again.
        result.append(path, 2);
    }
    return {};
}

std::string_view canonicalize_opaque_pathname(std::string& result, std::string_view value) {
    return encode(result, value.substr(0, value.find_first_of("?#")), EncodeSet::C0Control);
}

std::string_view canonicalize_search(std::string& result, std::string_view value) {
    return encode(result, value, EncodeSet::SpecialQuery);
}

std::string_view canonicalize_hash(std::string& result, std::string_view value) {
    return encode(result, value, EncodeSet::Fragment);
}

namespace {

std::expected<UrlPattern::Component, std::string> compile_anew(std::string_view pattern, PatternSyntax syntax,
                                                               Canonicalize canonicalize, bool ignore_case) {
    const auto parts = parse_pattern(pattern, syntax, canonicalize);
    if (!parts) return std::unexpected(parts.error());
    const auto flags = static_cast<regex::Flags>(regex::unicode_sets | (ignore_case ? regex::ignore_case : 0));
    auto program = regex::compile(to_regexp(*parts, syntax), flags);
    if (!program) return std::unexpected("regexp error");
    UrlPattern::Component component;
    component.pattern = to_pattern(*parts, syntax);
    component.program = std::move(*program);
    // Regular expressions within the pattern can have groups with names, but no others.
    std::vector<bool> foreign(component.program.capture_count());
    // For "/:id/((?<y>a))" the captures are 1 for id, 2 for the unnamed group and 3 for y; groups
    // becomes 1 and 2, group_names "id" and "0".
    for (const regex::GroupName& name : component.program.names()) {
        for (const std::uint32_t group : name.groups) foreign[group] = true;
    }
    for (std::uint32_t group = 1; group < foreign.size(); ++group) {
        if (!foreign[group]) component.groups.push_back(group);
    }
    // to_regexp writes exactly one unnamed capture for each part that is not fixed text, in the
    // same order, so group_names and groups pair up by index.
    for (const PatternPart& part : *parts) {
        if (part.type != PatternPart::FixedText) component.group_names.push_back(part.name);
        component.has_regexp_groups |= part.type == PatternPart::Regexp;
    }
    return component;
}

}

std::expected<UrlPattern::Component, std::string> compile_component(std::string_view pattern, PatternSyntax syntax,
                                                                    Canonicalize canonicalize, bool ignore_case) {
    if (pattern != "*") return compile_anew(pattern, syntax, canonicalize, ignore_case);
    // Most components of a pattern take anything; that means the same in all of them.
    static const auto anything = compile_anew(pattern, syntax, canonicalize, ignore_case);
    // Compiled once, with the arguments of the first caller, and copied for each call. Those
    // arguments do not matter, as "*" holds no literal text to canonicalize or compare.
    return anything;
}

std::optional<UrlPattern::ComponentMatch> match_component(const UrlPattern::Component& component, std::string input) {
    static thread_local regex::Matcher matcher;
    if (matcher.run(component.program, input, 0, false) != regex::Matcher::Outcome::Match) return std::nullopt;
    UrlPattern::ComponentMatch match;
    match.input = std::move(input);
    const auto captures = matcher.captures();
    for (const std::uint32_t group : component.groups) {
        // Each group has its start and end offset side by side, group 2 at 4 and 5. A group that
        // took no part, like an absent ":x?", gives nothing, which differs from an empty capture.
        const std::uint32_t start = captures[2 * group], end = captures[2 * group + 1];
        match.groups.push_back(start != regex::Matcher::none ? std::optional(match.input.substr(start, end - start))
                                                             : std::nullopt);
    }
    return match;
}

bool matches_special_scheme(const UrlPattern::Component& protocol) {
    return std::ranges::any_of(special_schemes, [&](const SpecialScheme& scheme) {
        return match_component(protocol, std::string(scheme.name)).has_value();
    });
}

}
