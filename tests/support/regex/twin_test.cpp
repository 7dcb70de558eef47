// Random patterns, matched by the engine and by a slow twin: ECMA-262's matchers, 22.2.2, as they stand.

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <optional>
#include <random>

#include "support/regex/folding.h"
#include "support/regex/regex.h"
#include "support/utf.h"

using namespace quillmere;

namespace {

struct Part {
    enum Kind { Set, Sequence, Either, Group, Repeat, Look, Reference, Start, End, Boundary } kind;
    std::vector<Part> parts;
    std::u32string members;
    bool inverted = false, lazy = false, backward = false;
    unsigned min = 0, max = 0, group = 0, first_group = 0, last_group = 0;
};

struct State {
    std::size_t end;
    std::vector<std::optional<std::pair<std::size_t, std::size_t>>> captures;
};
using Result = std::optional<State>;
using Continuation = std::function<Result(const State&)>;

struct Twin {
    std::u32string input;
    bool ignore_case, multiline, points;
    int steps = 0;

    char32_t canonical(char32_t character) const {
        return ignore_case ? regex::Canonicalize(character, points) : character;
    }
    bool is_word(std::size_t at) const {
        if (at >= input.size()) return false;
        return (input[at] | 32) == 'a' || (input[at] | 32) == 'b' || (input[at] == 0x17F && points && ignore_case);
    }

    Result match(const Part& part, const State& x, bool backward, const Continuation& c) {
        if (++steps > 100'000) return std::nullopt;
        switch (part.kind) {
            case Part::Set: {
                if (backward ? x.end == 0 : x.end == input.size()) return std::nullopt;
                const std::size_t f = backward ? x.end - 1 : x.end + 1;
                const char32_t cc = canonical(input[std::min(x.end, f)]);
                const bool found = std::ranges::any_of(part.members, [&](char32_t a) { return canonical(a) == cc; });
                return found == part.inverted ? std::nullopt : c({f, x.captures});
            }
            case Part::Sequence: return match_sequence(part, 0, x, backward, c);
            case Part::Either: {
                Result r = match(part.parts[0], x, backward, c);
                return r ? r : match(part.parts[1], x, backward, c);
            }
            case Part::Group:
                return match(part.parts[0], x, backward, [&](const State& y) {
                    State z = y;
                    z.captures[part.group] = std::minmax({x.end, y.end});
                    return c(z);
                });
            case Part::Repeat: return repeat(part, part.min, part.max, x, backward, c);
            case Part::Look: {
                const Result r = match(part.parts[0], x, part.backward, [](const State& y) { return Result(y); });
                if (part.inverted) return r ? std::nullopt : c(x);
                return r ? c({x.end, r->captures}) : std::nullopt;
            }
            case Part::Reference: {
                const auto capture = x.captures[part.group];
                if (!capture) return c(x);
                const std::size_t length = capture->second - capture->first;
                if (backward ? x.end < length : x.end + length > input.size()) return std::nullopt;
                const std::size_t f = backward ? x.end - length : x.end + length, g = std::min(x.end, f);
                for (std::size_t i = 0; i < length; ++i) {
                    if (canonical(input[capture->first + i]) != canonical(input[g + i])) return std::nullopt;
                }
                return c({f, x.captures});
            }
            case Part::Start: return x.end == 0 || (multiline && input[x.end - 1] == '\n') ? c(x) : std::nullopt;
            case Part::End: return x.end == input.size() || (multiline && input[x.end] == '\n') ? c(x) : std::nullopt;
            case Part::Boundary: return is_word(x.end - 1) != is_word(x.end) ? c(x) : std::nullopt;
        }
        return std::nullopt;
    }

    Result match_sequence(const Part& part, std::size_t done, const State& x, bool backward, const Continuation& c) {
        if (done == part.parts.size()) return c(x);
        const Part& next = part.parts[backward ? part.parts.size() - 1 - done : done];
        return match(next, x, backward,
                     [&, done](const State& y) { return match_sequence(part, done + 1, y, backward, c); });
    }

    /// 22.2.2.3.1 RepeatMatcher
    Result repeat(const Part& part, unsigned min, unsigned max, const State& x, bool backward, const Continuation& c) {
        if (max == 0) return c(x);
        const Continuation d = [&, min, max](const State& y) -> Result {
            if (min == 0 && y.end == x.end) return std::nullopt;
            return repeat(part, min ? min - 1 : 0, max == ~0u ? max : max - 1, y, backward, c);
        };
        State xr = x;
        for (unsigned k = part.first_group; k < part.last_group; ++k) xr.captures[k].reset();
        if (min) return match(part.parts[0], xr, backward, d);
        if (part.lazy) {
            const Result z = c(x);
            return z ? z : match(part.parts[0], xr, backward, d);
        }
        const Result z = match(part.parts[0], xr, backward, d);
        return z ? z : c(x);
    }
};

/// Makes patterns, as parts and as text.
struct Maker {
    std::mt19937 random;
    std::u32string alphabet;
    unsigned groups = 0;
    bool references = false;

    unsigned any(unsigned count) { return random() % count; }
    static std::string braces(const std::string& text) { return "(?:" + text + ")"; }

    std::string character(char32_t character) {
        std::string text;
        utf::append(text, character);
        return character == '\n' ? "\\n" : text;
    }

    Part part(int depth, std::string& text) {
        const unsigned choice = any(depth > 0 ? 16 : 4);
        if (choice < 5) {
            Part set = {.kind = Part::Set, .members = {alphabet[any(alphabet.size())]}};
            if (any(3)) {
                text += character(set.members[0]);
                return set;
            }
            set.members += alphabet[any(alphabet.size())];
            set.inverted = any(2);
            text += set.inverted ? "[^" : "[";
            for (const char32_t member : set.members) text += character(member);
            text += "]";
            return set;
        }
        if (choice < 8) {
            Part sequence = {.kind = Part::Sequence};
            std::string inside;
            for (unsigned i = any(4); i > 0; --i) sequence.parts.push_back(part(depth - 1, inside));
            text += any(2) ? inside : braces(inside);
            return sequence;
        }
        if (choice < 10) {
            Part either = {.kind = Part::Either};
            std::string one, other;
            either.parts.push_back(part(depth - 1, one));
            either.parts.push_back(part(depth - 1, other));
            text += braces(one + "|" + other);
            return either;
        }
        if (choice == 10) {
            Part group = {.kind = Part::Group, .group = ++groups};
            text += "(";
            group.parts.push_back(part(depth - 1, text));
            text += ")";
            return group;
        }
        if (choice < 14) {
            Part repeat = {.kind = Part::Repeat, .lazy = !any(3), .first_group = groups + 1};
            std::string inside;
            repeat.parts.push_back(part(depth - 1, inside));
            repeat.last_group = groups + 1;
            constexpr std::tuple<unsigned, unsigned, const char*> kinds[] = {
                {0, ~0u, "*"},   {1, ~0u, "+"},    {0, 1, "?"},        {2, 2, "{2}"},
                {1, 3, "{1,3}"}, {2, ~0u, "{2,}"}, {0, 300, "{0,300}"}};
            const auto [min, max, quantifier] = kinds[any(std::size(kinds))];
            repeat.min = min, repeat.max = max;
            const bool is_set = repeat.parts[0].kind == Part::Set;
            text += (is_set ? inside : braces(inside)) + quantifier + (repeat.lazy ? "?" : "");
            return repeat;
        }
        if (choice == 14) {
            Part look = {.kind = Part::Look, .inverted = any(2) == 0, .backward = any(2) == 0};
            text += std::string("(?") + (look.backward ? "<" : "") + (look.inverted ? "!" : "=");
            look.parts.push_back(part(depth - 1, text));
            text += ")";
            return look;
        }
        const unsigned kind = any(references && groups ? 6 : 3);
        text += kind == 0 ? "^" : kind == 1 ? "$" : kind == 2 ? "\\b" : "";
        if (kind < 3) return {.kind = kind == 0 ? Part::Start : kind == 1 ? Part::End : Part::Boundary};
        Part reference = {.kind = Part::Reference, .group = 1 + any(groups)};
        text += braces("\\" + std::to_string(reference.group));
        return reference;
    }
};

/// The position in WTF-8 text behind so many characters.
std::size_t position_of(const std::u32string& input, std::size_t count) {
    std::string before;
    std::size_t half = 0;
    for (std::size_t i = 0; i < count; ++i) {
        if (input[i] > 0xFFFF)
            before.append(4, ' ');
        else
            utf::append_unit(before, static_cast<char16_t>(input[i]));
    }
    if (count < input.size() && utf::is_trail_surrogate(input[count]) && count &&
        utf::is_lead_surrogate(input[count - 1])) {
        half = 1;  // the lead alone took three bytes
    }
    return before.size() - half;
}

}

TEST(RegexTwin, agrees_on_random_patterns) {
#ifdef QUILLMERE_CHECKED
    constexpr unsigned patterns = 5'000;
#else
    constexpr unsigned patterns = 60'000;
#endif
    regex::Matcher matcher, marking(0);
    unsigned compared = 0;
    for (unsigned seed = 0; seed < patterns; ++seed) {
        Maker maker = {.random = std::mt19937(seed)};
        const bool points = maker.any(2);
        maker.references = maker.any(4) == 0;
        maker.alphabet = points ? U"abAB\n\u00E9\u017F\U0001F600" : U"abAB\n\u00E9\xD83D\xDE00";
        if (maker.any(2)) maker.alphabet = U"ab";
        std::string pattern;
        const Part root = {.kind = Part::Group, .parts = {maker.part(5, pattern)}, .group = 0};
        Twin twin = {.ignore_case = maker.any(3) == 0, .multiline = maker.any(2) == 0, .points = points};
        if (maker.any(4) == 0) twin.input.assign(maker.any(40), '-');  // starts are looked for in 16 bytes at once
        for (unsigned i = maker.any(9); i > 0; --i) twin.input += maker.alphabet[maker.any(maker.alphabet.size())];

        std::vector<std::uint32_t> expected;
        for (std::size_t start = 0; start <= twin.input.size() && expected.empty(); ++start) {
            const State begin = {start, decltype(State::captures)(maker.groups + 1)};
            const Result found = twin.match(root, begin, false, [](const State& y) { return Result(y); });
            if (!found) continue;
            for (const auto& capture : found->captures) {
                expected.push_back(capture ? position_of(twin.input, capture->first) : regex::Matcher::none);
                expected.push_back(capture ? position_of(twin.input, capture->second) : regex::Matcher::none);
            }
        }
        if (twin.steps > 100'000) continue;
        ++compared;

        std::string text;
        for (const char32_t character : twin.input) {
            if (character > 0xFFFF)
                utf::append(text, character);
            else
                utf::append_unit(text, static_cast<char16_t>(character));
        }
        const regex::Flags flags = (twin.ignore_case ? regex::ignore_case : 0) |
                                   (twin.multiline ? regex::multiline : 0) | (points ? regex::unicode : 0);
        pattern = utf::from_utf16(utf::to_utf16(pattern));  // joins surrogates that met
        const auto program = regex::compile(pattern, flags);
        ASSERT_TRUE(program) << pattern;
        for (regex::Matcher* engine : {&matcher, &marking}) {
            std::vector<std::uint32_t> found;
            if (engine->run(*program, text, 0, false) == regex::Matcher::Outcome::Match) {
                found.assign(engine->captures().begin(), engine->captures().end());
            }
            ASSERT_EQ(found, expected) << '/' << pattern << "/ " << int(flags) << " on " << testing::PrintToString(text)
                                       << (engine == &marking ? " with marks" : "") << " seed " << seed;
        }
    }
    EXPECT_GT(compared, patterns / 10 * 9);
}
