/*
 * Decides whether typed REPL text is ready to run and splits it into coloured parts. Both jobs
 * check the trimmed text against the REPL's own commands, then turn UTF-8 into code points, so
 * that an index is a character. The completeness check walks the text once and counts brackets
 * outside strings, comments and regular expressions. The colouring hands the text to a
 * Highlighter, which takes a token at its position, appends a part and moves on until the text is
 * used up.
 */
#include "cli/entry_text.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <utility>

#include "support/utf.h"

namespace quillmere {

namespace {

bool is_space(char32_t c) { return u_isUWhiteSpace(static_cast<UChar32>(c)); }
bool is_digit(char32_t c) { return c >= '0' && c <= '9'; }
bool is_letter(char32_t c) { return u_isUAlphabetic(static_cast<UChar32>(c)); }
bool is_capital(char32_t c) { return u_isUUppercase(static_cast<UChar32>(c)); }
bool is_alphanumeric(char32_t c) {
    return is_letter(c) || (U_MASK(u_charType(static_cast<UChar32>(c))) & (U_GC_ND_MASK | U_GC_NL_MASK | U_GC_NO_MASK));
}
bool is_word_start(char32_t c) { return is_letter(c) || c == '$' || c == '_'; }
bool is_word_part(char32_t c) { return is_alphanumeric(c) || c == '$' || c == '_'; }
bool is_any_of(char32_t c, std::string_view characters) {
    // The bound comes first because the cast keeps the low byte alone: U+0128 would become 0x28
    // and pass for "(".
    return c < 0x80 && characters.contains(static_cast<char>(c));
}

std::u32string code_points(std::string_view text) {
    std::u32string points;
    for (std::size_t at = 0; at < text.size();) points += utf::next(text, at);
    return points;
}

/// Where the regular expression that begins at `start` ends; it never leaves its line.
std::size_t regex_end(std::u32string_view text, std::size_t start) {
    // Inside a class such as [/] a slash is an ordinary character and does not end the expression.
    bool in_class = false;
    for (std::size_t at = start + 1; at < text.size() && text[at] != '\n'; ++at) {
        if (text[at] == '\\') {
            ++at;
        } else if (text[at] == '/' && !in_class) {
            return at + 1;
        } else if (text[at] == '[' || text[at] == ']') {
            in_class = text[at] == '[';
        }
    }
    // Without a closing slash the "/" counts as a single character, so the caller still moves
    // forward.
    return start + 1;
}

/// Whether a "/" at `at` divides: it stands behind a value, which a word other than an operator or keyword is, too.
bool is_division(std::u32string_view text, std::size_t at) {
    while (at > 0 && is_space(text[at - 1])) --at;
    if (at == 0) return false;
    // Behind ")", "]" or a quote the slash divides, as in f(x) / 2; behind another sign, as in x =
    // /a/, it starts an expression.
    if (!is_word_part(text[at - 1])) return is_any_of(text[at - 1], ")]\"'`");
    std::size_t start = at;
    while (start > 0 && is_word_part(text[start - 1])) --start;
    // These words want an operand after them: return /a/ holds an expression, while total / 2
    // divides because total is not in the list.
    constexpr std::u32string_view operators[] = {U"return", U"typeof",     U"case",  U"in",   U"of",
                                                 U"delete", U"void",       U"throw", U"new",  U"do",
                                                 U"else",   U"instanceof", U"yield", U"await"};
    return std::ranges::find(operators, text.substr(start, at - start)) == std::end(operators);
}

/// Words that look the same, with blanks around each.
struct WordClass {
    Style style;
    // Starts and ends with a blank, so that a search for " in " cannot hit the middle of a word
    // such as instanceof.
    std::string_view words;
};

// The first class that has the word decides its style. Each joined literal must keep its last
// blank, or two words would run together.
constexpr WordClass word_classes[] = {
    {{.color = color::magenta, .bold = true},
     " if do as in of is let var for try new out else case this from void type enum const while break catch "
     "throw super class async await yield keyof infer using return switch import export typeof delete module "
     "public static default finally extends declare private asserts function continue abstract readonly "
     "override accessor interface namespace protected satisfies instanceof implements "},
    {{.color = color::blue, .bold = true}, " any never string number object bigint symbol boolean unknown undefined "},
    {{.color = color::red, .bold = true}, " true null false "},
    {{.color = color::blue},
     " Pick Omit Record Partial Exclude Extract NoInfer Awaited Required Readonly ThisType Uppercase Lowercase "
     "ReturnType Parameters Capitalize NonNullable InstanceType Uncapitalize ThisParameterType "
     "OmitThisParameter ConstructorParameters "},
    {{.color = color::magenta},
     " Map Set Math Date JSON Event Array Error isNaN Object String Number RegExp console Boolean Promise "
     "WeakMap WeakSet parseInt isFinite DataView Quillmere Int8Array parseFloat Uint8Array Int16Array "
     "Int32Array ArrayBuffer Uint16Array Uint32Array Float32Array Float64Array BigInt64Array BigUint64Array "
     "OffscreenCanvas encodeURIComponent decodeURIComponent "},
};

/// Takes one token after the other. It knows the text only, no grammar: what a character means is guessed from its
/// neighbours, so that half-typed entries have colours, too.
class Highlighter {
public:
    explicit Highlighter(std::string_view text) : text_(code_points(text)) {}

    std::vector<StyledText> run() {
        while (at_ < text_.size()) take_token();
        return std::move(parts_);
    }

private:
    char32_t at(std::size_t position) const { return position < text_.size() ? text_[position] : 0; }

    // Every part is made here, which keeps the joined parts equal to the text. `length` must not
    // run past the end, since at_ grows by the full amount.
    void take(std::size_t length, Style style) {
        std::string text;
        for (const char32_t point : std::u32string_view(text_).substr(at_, length)) utf::append(text, point);
        parts_.push_back({style, std::move(text)});
        at_ += length;
    }
    void take_until(std::size_t end, std::string_view color) {
        // Cuts `end` back to the text, so callers may pass npos for all that is left.
        take(std::min(end, text_.size()) - at_, {.color = color});
    }

    // The order of the tests matters: comments come before operators because both can begin with
    // "/", and numbers before punctuation so that .5 is a number. A character that fits nothing is
    // taken without style, so each call moves on.
    void take_token() {
        const char32_t c = text_[at_], next = at(at_ + 1);
        if (is_space(c)) return take(1, {});
        if (is_any_of(c, "\"'`")) return take_string(c);
        if (is_digit(c) || (c == '.' && is_digit(next))) {
            std::size_t end = at_;
            while (is_digit(at(end)) || at(end) == '.') ++end;
            return take_until(end, color::blue);
        }
        if (c == '/' && next == '*') {
            const std::size_t end = text_.find(U"*/", at_ + 2);
            // npos is passed on as it is, because adding 2 would wrap it round to 1.
            return take_until(end == text_.npos ? end : end + 2, color::gray);
        }
        if (c == '/' && next == '/') return take_until(text_.npos, color::gray);
        if (is_any_of(c, ".,;")) return take(1, {.color = color::gray});
        if (is_any_of(c, "()[]{}")) return take(1, {.color = color::yellow});
        if (c == ':') return take(1, {.color = color::cyan});
        if (is_any_of(c, "!%&*+-/<=>?^|~")) return take_operator(c, next);
        if (is_word_start(c)) return take_word();
        take(1, {});
    }

    void take_string(char32_t quote) {
        // A backslash takes the character behind it along, so an escaped quote does not end the
        // string. `end` can pass the end of the text here; take_until corrects that.
        std::size_t end = at_ + 1;
        while (end < text_.size() && text_[end] != quote) end += text_[end] == '\\' ? 2 : 1;
        take_until(end + 1, quote == '`' ? color::cyan : color::green);
    }

    void take_operator(char32_t c, char32_t next) {
        if (c == '=' && next == '>') return take(2, {.color = color::magenta});
        const bool pair = (c == '!' && next == '!') || (c == '?' && (next == '.' || next == '?'));
        take(pair ? 2 : 1, {.color = !pair && is_type_operator(c, next) ? color::cyan : color::red});
    }

    /// Brackets of type arguments, and the signs between the members of a union or an intersection.
    bool is_type_operator(char32_t c, char32_t next) const {
        if (c == '<') return is_word_part(before(at_));
        if (c == '>') return next != 0 && (is_space(next) || next == '(');
        if ((c != '&' && c != '|') || at_ == 0 || (c == '&' && next == '&')) return false;
        // In A | B the neighbours are A and B, so the sign is cyan. In a || b each bar has the
        // other as a neighbour, so both stay red.
        std::size_t behind = at_ + 1, ahead = at_;
        while (behind < text_.size() && is_space(text_[behind])) ++behind;
        while (ahead > 0 && is_space(text_[ahead - 1])) --ahead;
        const char32_t left = ahead > 0 ? text_[ahead - 1] : 0, right = at(behind);
        return left && right && (is_alphanumeric(left) || is_any_of(left, "]>")) &&
               (is_alphanumeric(right) || is_any_of(right, "({<"));
    }

    /// The nearest character in front of `position` that is no white space; the text's first one does not count.
    char32_t before(std::size_t position) const {
        while (position > 1 && is_space(text_[position - 1])) --position;
        return position > 1 ? text_[position - 1] : 0;
    }

    void take_word() {
        std::size_t end = at_;
        while (end < text_.size() && is_word_part(text_[end])) ++end;
        std::string word;
        for (std::size_t position = at_; position < end; ++position) utf::append(word, text_[position]);
        for (const auto& [style, words] : word_classes) {
            if (words.contains(" " + word + " ")) return take(end - at_, style);
        }
        // Names in no list are blue with a capital or behind a colon, as foo in x: foo, and
        // otherwise have no colour.
        take_until(end, before(at_) == ':' || is_capital(text_[at_]) ? color::blue : "");
    }

    const std::u32string text_;
    std::size_t at_ = 0;
    std::vector<StyledText> parts_;
};

}

// Returns a view into `text`, which must outlive it. For " ab " start becomes 1 and end 3, which
// gives ab; blank text leaves both at 0 and gives an empty view.
std::string_view trim(std::string_view text) {
    std::size_t start = 0, end = 0;
    bool found = false;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t here = at;
        if (is_space(utf::next(text, at))) continue;
        if (!std::exchange(found, true)) start = here;
        end = at;
    }
    return text.substr(start, end - start);
}

bool is_repl_command(std::string_view trimmed) {
    constexpr std::string_view commands[] = {"gc", "help", "exit", "quit", "clear", "history"};
    return std::ranges::find(commands, trimmed) != std::end(commands);
}

bool is_complete_entry(std::string_view entry) {
    if (const std::string_view trimmed = trim(entry); trimmed.empty() || is_repl_command(trimmed)) return true;
    const std::u32string text = code_points(entry);
    int round = 0, square = 0, curly = 0;
    for (std::size_t at = 0; at < text.size();) {
        const char32_t c = text[at];
        const char32_t next = at + 1 < text.size() ? text[at + 1] : 0;
        if (is_any_of(c, "\"'`")) {
            // A backslash adds one more step over the character behind it, so an escaped quote
            // does not close the string.
            for (++at; at < text.size() && text[at] != c; ++at) at += text[at] == '\\';
            if (at++ >= text.size()) return false;
        } else if (c == '/' && next == '/') {
            at = std::min(text.find(U'\n', at), text.size());
        } else if (c == '/' && next == '*') {
            const std::size_t end = text.find(U"*/", at + 2);
            if (end == text.npos) return false;
            at = end + 2;
        } else if (c == '/' && !is_division(text, at)) {
            // Passes the expression as a whole, so the bracket in /[(]/ opens nothing.
            at = regex_end(text, at);
        } else {
            round += (c == '(') - (c == ')');
            square += (c == '[') - (c == ']');
            curly += (c == '{') - (c == '}');
            ++at;
        }
    }
    // A surplus closing bracket makes a count negative, which further typing behind it cannot
    // mend, so it does not hold the entry back. f(a, [1 leaves round and square at 1 and is
    // incomplete.
    return round <= 0 && square <= 0 && curly <= 0;
}

std::vector<StyledText> highlight_entry(std::string_view text) {
    const std::string_view trimmed = trim(text);
    if (is_repl_command(trimmed)) return {{{.color = color::yellow}, std::string(trimmed)}};
    return Highlighter(text).run();
}

}
