/*
 * Compiles the text or the init of a URL pattern into one matcher for each component, and runs
 * these against a URL. An init goes through InitProcessor for patterns and URLs alike, while a
 * pattern text is first cut into an init; a URL text goes to the URL parser instead. What a
 * pattern leaves open becomes "*", what a URL leaves open an empty text. Arrays and tables here
 * are indexed by UrlComponent, so their order has to follow that enum, and the protocol has to be
 * ready before port and pathname are handled.
 */
#include "support/url/pattern.h"

#include <algorithm>

#include "support/url/pattern_component.h"
#include "support/url/pattern_constructor.h"
#include "support/url/scheme.h"
#include "support/url/url.h"

namespace quillmere {

namespace {

constexpr const char* two_bases = "specifying both an init object, and a separate base URL is not valid";

using Components = std::array<std::optional<std::string>, UrlComponentCount>;

/// The components of an init with what it takes from its base URL. For a pattern they stay as written; a URL's are
/// brought to their canonical form.
class InitProcessor {
public:
    // Keeps references to the components and the base URL of the init, so the init has to outlive
    // the processor.
    InitProcessor(const UrlPatternInit& init, bool is_pattern)
        : init_(init.components), base_text_(init.base_url), is_pattern_(is_pattern) {}

    // Goes through the components in the order of the enum, as process reads the finished protocol
    // for the port and the pathname. On false, error holds the reason and result may be half
    // filled.
    bool run() {
        if (base_text_ && !inherit()) return false;
        for (int i = 0; i < UrlComponentCount; ++i) {
            if (init_[i] && !process(static_cast<UrlComponent>(i), *init_[i])) return false;
        }
        return true;
    }

    Components result;
    std::string error;

private:
    // Asks the init and not result, so what inherit has taken already does not count as given.
    bool has_any(std::initializer_list<UrlComponent> components) const {
        return std::ranges::any_of(components, [&](UrlComponent component) { return init_[component].has_value(); });
    }

    /// Takes from the base URL the components before the first one that the init has itself.
    bool inherit() {
        const auto base = Url::parse(*base_text_);
        if (!base) return error = base.error(), false;
        // In a pattern the base URL's text has to stand for itself: a path "/a(b" is taken as
        // "/a\(b".
        const auto take = [&](UrlComponent component, std::string_view value) {
            result[component] = is_pattern_ ? escape_pattern(value) : std::string(value);
        };
        if (!init_[Protocol]) take(Protocol, base->scheme());
        // A pattern takes no credentials from its base URL; compile makes them "*" unless the init
        // names them.
        if (!is_pattern_ && !has_any({Protocol, Hostname, Port, Username})) take(Username, base->username());
        if (!is_pattern_ && !has_any({Protocol, Hostname, Port, Username, Password})) take(Password, base->password());
        if (!has_any({Protocol, Hostname})) take(Hostname, base->host());
        if (!has_any({Protocol, Hostname, Port})) take(Port, base->port());
        if (!has_any({Protocol, Hostname, Port, Pathname})) take(Pathname, base->path());
        if (!has_any({Protocol, Hostname, Port, Pathname, Search})) take(Search, base->query());
        if (!has_any({Protocol, Hostname, Port, Pathname, Search, Hash})) take(Hash, base->fragment());
        // For the base path "/a/b" the folder is "/a/", which process puts before a relative
        // pathname. Without a slash rfind gives npos, and npos + 1 is 0, so the folder is empty;
        // it also stays empty for an opaque path.
        if (!base->has_opaque_path()) {
            const std::string path = is_pattern_ ? escape_pattern(base->path()) : std::string(base->path());
            folder_ = path.substr(0, path.rfind('/') + 1);
        }
        return true;
    }

    bool is_absolute(std::string_view path) const {
        return path.starts_with('/') || (is_pattern_ && (path.starts_with("\\/") || path.starts_with("{/")));
    }

    bool process(UrlComponent component, std::string value) {
        const std::string protocol = result[Protocol].value_or("");
        const SpecialScheme* const special = find_special_scheme(protocol);
        if (component == Protocol && value.ends_with(':')) value.pop_back();
        if ((component == Search && value.starts_with('?')) || (component == Hash && value.starts_with('#'))) {
            value.erase(0, 1);
        }
        if (component == Pathname && !is_absolute(value)) value.insert(0, folder_);
        // A pattern is left as written because parse_pattern canonicalizes its literal pieces
        // later, when the groups are known.
        if (is_pattern_) return result[component] = std::move(value), true;

        const bool opaque = special == nullptr && !protocol.empty();
        const Canonicalize canonicalize[] = {
            canonicalize_protocol,    canonicalize_credentials,
            canonicalize_credentials, canonicalize_hostname,
            canonicalize_port,        opaque ? canonicalize_opaque_pathname : canonicalize_pathname,
            canonicalize_search,      canonicalize_hash};
        std::string canonical;
        error = canonicalize[component](canonical, value);
        // A default port counts as none: "443" under "https" becomes empty. compile does the same
        // to a pattern, so both sides agree.
        if (component == Port && special != nullptr && canonical == std::to_string(special->port)) canonical.clear();
        result[component] = std::move(canonical);
        return error.empty();
    }

    const Components& init_;
    const std::optional<std::string>& base_text_;
    std::string folder_;  // of the base URL
    bool is_pattern_;
};

// In such a hostname a literal piece can be a mere fragment, like "[" before a group, which is no
// host by itself; compile then picks the canonicalizer that checks single characters.
bool is_ipv6_pattern(std::string_view hostname) {
    return hostname.starts_with('[') || hostname.starts_with("{[") || hostname.starts_with("\\[");
}

}

std::expected<UrlPattern, std::string> UrlPattern::compile(const UrlPatternInput& input,
                                                           const std::optional<std::string>& base_url,
                                                           bool ignore_case) {
    UrlPatternInit init;
    if (const auto* const text = std::get_if<std::string>(&input)) {
        auto parsed = parse_constructor_string(*text);
        if (!parsed) return std::unexpected(parsed.error());
        init = std::move(*parsed);
        if (!base_url && !init.components[Protocol]) {
            return std::unexpected("a relative input without a base URL is not valid");
        }
        init.base_url = base_url;
    } else {
        if (base_url) return std::unexpected(two_bases);
        init = std::get<UrlPatternInit>(input);
    }
    InitProcessor processor(init, true);
    if (!processor.run()) return std::unexpected(std::move(processor.error));
    std::array<std::string, UrlComponentCount> patterns;
    for (int i = 0; i < UrlComponentCount; ++i) patterns[i] = processor.result[i].value_or("*");
    // The lookup takes the pattern's text as a scheme name, so "http{s}?" finds none and keeps its
    // port as written.
    const SpecialScheme* const special = find_special_scheme(patterns[Protocol]);
    if (special != nullptr && patterns[Port] == std::to_string(special->port)) patterns[Port].clear();

    struct {
        PatternSyntax syntax;
        Canonicalize canonicalize;
    } kinds[] = {
        {plain_syntax, canonicalize_protocol},    {plain_syntax, canonicalize_credentials},
        {plain_syntax, canonicalize_credentials}, {hostname_syntax, canonicalize_hostname},
        {plain_syntax, canonicalize_port},        {pathname_syntax, canonicalize_pathname},
        {plain_syntax, canonicalize_search},      {plain_syntax, canonicalize_hash},
    };
    if (is_ipv6_pattern(patterns[Hostname])) kinds[Hostname].canonicalize = canonicalize_ipv6_hostname;
    UrlPattern result;
    for (int i = 0; i < UrlComponentCount; ++i) {
        // Needs the compiled protocol, which the loop has made by then as Protocol comes first in
        // the enum. "http{s}?" fits a special scheme and keeps the pathname syntax, "data" fits
        // none and gets the opaque form.
        if (i == Pathname && !matches_special_scheme(result.components_[Protocol])) {
            kinds[i] = {plain_syntax, canonicalize_opaque_pathname};
        }
        // ignore_case reaches just pathname, search and hash.
        auto component =
            compile_component(patterns[i], kinds[i].syntax, kinds[i].canonicalize, ignore_case && i >= Pathname);
        if (!component) return std::unexpected(std::move(component.error()));
        result.components_[i] = std::move(*component);
    }
    return result;
}

std::expected<std::optional<UrlPattern::Match>, std::string> UrlPattern::match(
    const UrlPatternInput& input, const std::optional<std::string>& base_url) const {
    std::array<std::string, UrlComponentCount> values;
    if (const auto* const text = std::get_if<std::string>(&input)) {
        const auto base = Url::parse(base_url.value_or(""));
        // Without base_url the parse of the empty text is ignored; a base that is given but is no
        // URL means no match, not an error.
        if (base_url && !base) return std::nullopt;
        const auto url = Url::parse(*text, base_url ? &*base : nullptr);
        if (!url) return std::nullopt;
        const std::string_view parts[] = {url->scheme(), url->username(), url->password(), url->host(),
                                          url->port(),   url->path(),     url->query(),    url->fragment()};
        std::ranges::copy(parts, values.begin());
    } else {
        if (base_url) return std::unexpected(two_bases);
        InitProcessor processor(std::get<UrlPatternInit>(input), false);
        if (!processor.run()) return std::nullopt;
        for (int i = 0; i < UrlComponentCount; ++i) values[i] = processor.result[i].value_or("");
    }
    Match match;
    for (int i = 0; i < UrlComponentCount; ++i) {
        auto component = match_component(components_[i], std::move(values[i]));
        if (!component) return std::nullopt;
        match[i] = std::move(*component);
    }
    return match;
}

}
