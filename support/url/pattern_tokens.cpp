#include "support/url/pattern_tokens.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "support/utf.h"

namespace quillmere {

namespace {

class Tokenizer {
public:
    Tokenizer(std::string_view pattern, bool lenient) : pattern_(pattern), lenient_(lenient) {}

    bool run() {
        while (at_ < pattern_.size()) {
            if (!add_next()) return false;
        }
        return add(PatternToken::End, at_, at_, at_);
    }

    std::vector<PatternToken> tokens;
    std::string error;

private:
    bool add_next() {
        std::size_t end = at_;
        utf::next(pattern_, end);
        switch (pattern_[at_]) {
            case '*': return add(PatternToken::Asterisk, end, at_, end);
            case '+':
            case '?': return add(PatternToken::OtherModifier, end, at_, end);
            case '{': return add(PatternToken::Open, end, at_, end);
            case '}': return add(PatternToken::Close, end, at_, end);
            case '(': return add_regexp(end);
            case '\\': {
                const std::size_t start = end;
                if (start == pattern_.size()) return fail("incomplete escape code", end);
                utf::next(pattern_, end);
                return add(PatternToken::EscapedChar, end, start, end);
            }
            case ':': {
                const std::size_t start = end;
                while (starts_with_name_character(pattern_.substr(end), end == start)) utf::next(pattern_, end);
                if (end == start) return fail("invalid name; must be at least length 1", end);
                return add(PatternToken::Name, end, start, end);
            }
            default: return add(PatternToken::Char, end, at_, end);
        }
    }

    bool add_regexp(std::size_t start) {
        const auto refuse = [&](const char* detail) { return fail(std::string("invalid regex: ") + detail, start); };
        const auto is_ascii = [&](std::size_t i) { return static_cast<unsigned char>(pattern_[i]) < 0x80; };
        std::size_t depth = 1, i = start;
        while (depth > 0) {
            if (i == pattern_.size()) return refuse("missing closing ')'");
            if (!is_ascii(i)) return refuse("only ASCII characters may stand here");
            const char character = pattern_[i++];
            if (character == '?' && i == start + 1) return refuse("must not begin with '?'");
            if (character == '\\') {
                if (i == pattern_.size() || !is_ascii(i)) return refuse("no ASCII character behind '\\'");
                ++i;
            } else if (character == ')') {
                --depth;
            } else if (character == '(') {
                ++depth;
                if (i == pattern_.size() || pattern_[i] != '?') return refuse("groups in it must not capture");
            }
        }
        if (i == start + 1) return refuse("must not be empty");
        return add(PatternToken::Regexp, i, start, i - 1);
    }

    bool add(PatternToken::Type type, std::size_t end, std::size_t value_start, std::size_t value_end) {
        tokens.push_back({type, at_, pattern_.substr(value_start, value_end - value_start)});
        at_ = end;
        return true;
    }

    bool fail(const std::string& fault, std::size_t end) {
        if (lenient_) return add(PatternToken::InvalidChar, end, at_, end);
        const auto characters = std::ranges::count_if(
            pattern_.substr(0, at_), [](char byte) { return (static_cast<unsigned char>(byte) & 0xC0) != 0x80; });
        error = "tokenizer error: " + fault + " (at char " + std::to_string(characters) + ")";
        return false;
    }

    std::string_view pattern_;
    bool lenient_;
    std::size_t at_ = 0;
};

}

std::string_view name_of(PatternToken::Type type) {
    constexpr std::string_view names[] = {"open",         "close",          "regexp",   "name", "char",
                                          "escaped-char", "other-modifier", "asterisk", "end",  "invalid-char"};
    return names[type];
}

std::expected<std::vector<PatternToken>, std::string> tokenize_pattern(std::string_view pattern, bool lenient) {
    Tokenizer tokenizer(pattern, lenient);
    if (!tokenizer.run()) return std::unexpected(std::move(tokenizer.error));
    return std::move(tokenizer.tokens);
}

bool starts_with_name_character(std::string_view text, bool first) {
    if (text.empty()) return false;
    std::size_t position = 0;
    const auto point = static_cast<UChar32>(utf::next(text, position));
    if (point == '$' || point == '_') return true;
    if (first) return u_hasBinaryProperty(point, UCHAR_ID_START);
    return u_hasBinaryProperty(point, UCHAR_ID_CONTINUE) || point == 0x200C || point == 0x200D;
}

}
