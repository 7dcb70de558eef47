/*
 * Cuts a URL pattern given as one text into the source texts of its components, without checking
 * them, apart from the protocol, which it compiles to learn whether it fits a special scheme. The
 * state names the component being read, start_ its first token and at_ the current one. change
 * closes a component and stores its text; rewind goes back to start_ to read the same tokens in
 * another state, once a later token has told what they are. Components that stay unset are
 * inherited from a base URL or become "*" in compile.
 */
#include "support/url/pattern_constructor.h"

#include "support/url/pattern_component.h"
#include "support/url/pattern_tokens.h"

namespace quillmere {

namespace {

/// The standard's constructor string parser: a state machine over tokens, as ":" and "?" mean two things each.
class ConstructorParser {
public:
    ConstructorParser(std::string_view input, const std::vector<PatternToken>& tokens)
        : input_(input), tokens_(tokens) {}

    bool run() {
        while (at_ < tokens_.size()) {
            // change and rewind set this to 0, as they have already placed at_ on the next token
            // to read.
            step_ = 1;
            if (tokens_[at_].type == PatternToken::End) {
                if (state_ == State::Init) {
                    // No scheme: a relative pattern.
                    rewind(State::Init);
                    if (is_hash_prefix()) {
                        change(State::Hash, 1);
                    } else if (is_search_prefix()) {
                        change(State::Search, 1);
                    } else {
                        change(State::Pathname, 0);
                    }
                } else if (state_ == State::Authority) {
                    // No "@" came, so what was read is a hostname without credentials.
                    rewind(State::Hostname);
                } else {
                    change(State::Done, 0);
                    break;
                }
            } else if (tokens_[at_].type == PatternToken::Open) {
                ++group_depth_;
            } else if (group_depth_ > 0 && tokens_[at_].type != PatternToken::Close) {
                // Groups belong to one component as a whole.
            } else {
                if (group_depth_ > 0) --group_depth_;
                if (!advance()) return false;
            }
            at_ += step_;
        }
        // A hostname without a port fits just URLs that have no port of their own; left unset, the
        // port would become "*" and fit any.
        if (part(Hostname) && !part(Port)) part(Port) = "";
        return true;
    }

    UrlPatternInit result;
    std::string error;

private:
    // In the order of a URL's parts, which `change` relies on.
    enum class State { Init, Protocol, Authority, Username, Password, Hostname, Port, Pathname, Search, Hash, Done };

    std::optional<std::string>& part(UrlComponent component) { return result.components[component]; }

    bool advance() {
        switch (state_) {
            case State::Init:
                // The ":" shows that the text so far is a protocol; the Protocol state reads it
                // again up to the same token.
                if (is(at_, ":")) rewind(State::Protocol);
                break;
            case State::Protocol:
                if (is(at_, ":")) return finish_protocol();
                break;
            case State::Authority:
                // For "u:p@h" the "@" sends the parser back to u, and Username and Password then
                // split at the ":". Without an "@" the same ":" would start a port.
                if (is(at_, "@")) {
                    rewind(State::Username);
                } else if (is(at_, "/") || is_search_prefix() || is_hash_prefix()) {
                    rewind(State::Hostname);
                }
                break;
            case State::Username:
                if (is(at_, ":")) {
                    change(State::Password, 1);
                } else if (is(at_, "@")) {
                    change(State::Hostname, 1);
                }
                break;
            case State::Password:
                if (is(at_, "@")) change(State::Hostname, 1);
                break;
            case State::Hostname:
                // A ":" inside brackets belongs to the address; in "[a:b]:80" just the second one
                // starts the port.
                if (is(at_, "[")) {
                    ++bracket_depth_;
                } else if (is(at_, "]")) {
                    --bracket_depth_;
                } else if (is(at_, ":") && bracket_depth_ == 0) {
                    change(State::Port, 1);
                } else {
                    find_later_part();
                }
                break;
            case State::Port:
            case State::Pathname:
            case State::Search: find_later_part(); break;
            case State::Hash:
            case State::Done: break;
        }
        return true;
    }

    void find_later_part() {
        if (state_ < State::Pathname && is(at_, "/")) {
            // The "/" is part of the pathname and is not skipped, while "?" and "#" are mere
            // separators.
            change(State::Pathname, 0);
        } else if (state_ < State::Search && is_search_prefix()) {
            change(State::Search, 1);
        } else if (is_hash_prefix()) {
            change(State::Hash, 1);
        }
    }

    /// The scheme tells whether "//" must follow for an authority.
    bool finish_protocol() {
        const auto protocol = compile_component(text(), plain_syntax, canonicalize_protocol, false);
        if (!protocol) return error = protocol.error(), false;
        special_ = matches_special_scheme(*protocol);
        // token answers the last token for an index past the end, so looking ahead may pass it.
        // Without "//", "https:h" goes on with an authority and "data:x" with a pathname.
        if (is(at_ + 1, "/") && is(at_ + 2, "/")) {
            change(State::Authority, 3);
        } else {
            change(special_ ? State::Authority : State::Pathname, 1);
        }
        return true;
    }

    void rewind(State state) {
        at_ = start_;
        step_ = 0;
        state_ = state;
    }

    /// Ends a component; those between it and the next one are empty.
    void change(State next, std::size_t skip) {
        static constexpr std::optional<UrlComponent> components[] = {std::nullopt, Protocol, std::nullopt, Username,
                                                                     Password,     Hostname, Port,         Pathname,
                                                                     Search,       Hash,     std::nullopt};
        if (const auto component = components[static_cast<int>(state_)]) part(*component) = std::string(text());
        // From Init nothing is filled in, so that a relative pattern can inherit; before Done,
        // what follows the last component stays unset. Otherwise a special scheme with "h#x" goes
        // from Hostname to Hash and gets the pathname "/" and an empty search.
        if (state_ != State::Init && next != State::Done) {
            const auto skips = [&](State state) { return state_ < state && next > state; };
            if (skips(State::Hostname) && !part(Hostname)) part(Hostname) = "";
            if (skips(State::Pathname) && !part(Pathname)) part(Pathname) = special_ ? "/" : "";
            if (skips(State::Search) && !part(Search)) part(Search) = "";
        }
        state_ = next;
        at_ += skip;
        start_ = at_;
        step_ = 0;
    }

    std::string_view text() const {
        // Cuts the source and does not join token values, so escapes and groups stay as written
        // for the later parse. The current token is left out.
        const std::size_t start = token(start_).index;
        return input_.substr(start, tokens_[at_].index - start);
    }

    const PatternToken& token(std::size_t index) const {
        return index < tokens_.size() ? tokens_[index] : tokens_.back();
    }

    bool is(std::size_t index, std::string_view value) const {
        const PatternToken& found = token(index);
        // An escaped character counts too, so a delimiter behind a backslash still ends its
        // component.
        return found.value == value && (found.type == PatternToken::Char || found.type == PatternToken::EscapedChar ||
                                        found.type == PatternToken::InvalidChar);
    }
    bool is_hash_prefix() const { return is(at_, "#"); }
    // In "/a?x" the "?" starts the search, in "/:id?x" it makes the group optional.
    bool is_search_prefix() const {
        if (is(at_, "?")) return true;
        if (tokens_[at_].value != "?") return false;
        if (at_ == 0) return true;
        // Behind a group the question mark is its modifier.
        const PatternToken::Type previous = tokens_[at_ - 1].type;
        return previous != PatternToken::Name && previous != PatternToken::Regexp && previous != PatternToken::Close &&
               previous != PatternToken::Asterisk;
    }

    std::string_view input_;
    const std::vector<PatternToken>& tokens_;
    std::size_t at_ = 0, start_ = 0, step_ = 1;  // the token, the first one of the component, how far to go on
    int group_depth_ = 0, bracket_depth_ = 0;
    bool special_ = false;
    State state_ = State::Init;
};

}

std::expected<UrlPatternInit, std::string> parse_constructor_string(std::string_view input) {
    const auto tokens = tokenize_pattern(input, true);
    ConstructorParser parser(input, *tokens);
    if (!parser.run()) return std::unexpected(std::move(parser.error));
    // The result owns copies of the texts, so it does not depend on the tokens, which end with
    // this function.
    return std::move(parser.result);
}

}
