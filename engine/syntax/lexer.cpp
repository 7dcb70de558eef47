/*
 * Turns source text into tokens on demand. next() passes over white space and comments, then goes
 * by the class of the first byte to read_word() or read_token(), and the result builds up in
 * `current` while `position_` moves behind the token. Plain ASCII takes table lookups and
 * block-wise scans; words with escapes or other characters go to read_escaped_word(), which
 * decodes one code point at a time. The scans rely on the zero byte behind the text: it stops them
 * without a bounds check at each byte, and its position tells it from a zero inside the text.
 */
#include "engine/syntax/lexer.h"

#include <unicode/uchar.h>

#include <array>

#include "support/utf.h"

namespace quor::syntax {

namespace utf = quillmere::utf;

namespace {

enum : std::uint8_t { word_start = 1, word_part = 2, line_end = 4, space = 8, slow_word = 16 };

/// What a byte may be. Bytes above 0x7F belong to longer characters, which take the slow way.
constexpr auto classes = [] {
    std::array<std::uint8_t, 256> table{};
    for (int c = 'a'; c <= 'z'; ++c) table[c] = table[c - 'a' + 'A'] = word_start | word_part;
    for (int c = '0'; c <= '9'; ++c) table[c] = word_part;
    table['$'] = table['_'] = word_start | word_part;
    // Such a byte may begin a space such as U+00A0 or a letter, so it gets both bits and the
    // decoded character decides.
    for (int c = 0x80; c <= 0xFF; ++c) table[c] = space | slow_word;
    // What may begin white space or a comment.
    for (const char c : {' ', '\t', '\v', '\f', '/', '<', '-'}) table[c] = space;
    table['\n'] = table['\r'] = table[0] = line_end | space;
    // Adds to the bits set above, since other characters begin with 0xE2 too; is_line_separator()
    // must confirm.
    table[0xE2] |= line_end;  // begins U+2028 and U+2029
    table['\\'] = slow_word;  // an escape sequence
    return table;
}();

/// The tokens of one character that begins no other.
constexpr auto lone_characters = [] {
    std::array<Token, 256> table{};
    table['('] = Token::ParenOpen, table[')'] = Token::ParenClose;
    table['['] = Token::BracketOpen, table[']'] = Token::BracketClose;
    table['{'] = Token::BraceOpen, table['}'] = Token::BraceClose;
    table[';'] = Token::Semicolon, table[','] = Token::Comma, table[':'] = Token::Colon;
    table['~'] = Token::Tilde, table['`'] = Token::Backtick, table['@'] = Token::At;
    return table;
}();

bool is(char c, std::uint8_t wanted) { return classes[static_cast<unsigned char>(c)] & wanted; }

bool is_line_separator(const char* position) {
    return position[0] == '\xE2' && position[1] == '\x80' && (position[2] == '\xA8' || position[2] == '\xA9');
}

bool is_word_start(char32_t point) {
    return point < 0x80 ? is(static_cast<char>(point), word_start) : u_hasBinaryProperty(point, UCHAR_ID_START);
}
bool is_word_part(char32_t point) {
    if (point < 0x80) return is(static_cast<char>(point), word_part);
    // The zero width non-joiner and joiner may stand inside a name but not begin one.
    return u_hasBinaryProperty(point, UCHAR_ID_CONTINUE) || point == 0x200C || point == 0x200D;
}

}

char32_t Lexer::code_point(const char*& position) const {
    std::size_t index = position - text_.data();
    const char32_t point = utf::next(text_, index);
    position = text_.data() + index;
    return point;
}

void Lexer::next() {
    previous_end = current.span.end;
    // span.end still belongs to the previous token here. 0 means that nothing was read yet, and
    // the start of the text counts as the start of a line, which `-->` depends on.
    current.newline_before = current.span.end == 0;
    current.escaped = current.legacy_octal = false;
    position_ += *position_ == ' ';  // most often there is just one
    if (is(*position_, space)) skip_space();
    current.span.start = offset(position_);
    current.token = is(*position_, word_start) ? read_word() : read_token();
    current.span.end = offset(position_);
}

Lexeme Lexer::peek() {
    // Reads ahead for real and goes back; words interned on the way stay interned, as State does
    // not cover the names.
    const State state = save();
    next();
    const Lexeme result = current;
    restore(state);
    return result;
}

void Lexer::stop() {
    position_ = end();
    current.token = Token::End;
}

Token Lexer::invalid(const char* problem) { return invalid(problem, position_, position_ + (position_ < end())); }

Token Lexer::invalid(const char* problem, const char* start, const char* end) {
    current.problem = problem;
    // next() has already set the start, which is moved here to the faulty part; reading goes on
    // behind that part, and next() derives the same span.end from position_.
    current.span.start = offset(start);
    position_ = end;
    current.span.end = offset(end);
    return Token::Invalid;
}

// --- White space and comments

void Lexer::skip_hashbang() {
    if (text_.starts_with("#!")) skip_line();
}

void Lexer::skip_line() {
    // A full block without a stop character gives the whole count and the scan goes on; a smaller
    // result lands on the stop.
    for (unsigned count = Characters::count; count == Characters::count && has_characters(position_);) {
        position_ += count = Characters(position_).before('\n', '\r', '\0', '\xE2');
    }
    // Steps over zeros inside the text and 0xE2 bytes of other characters, such as `€` (E2 82 AC).
    // The line end itself is not consumed, so skip_space() can see it.
    while (!is(*position_, line_end) || (*position_ == '\0' && position_ < end()) ||
           (*position_ == '\xE2' && !is_line_separator(position_))) {
        ++position_;
    }
}

/// Answers whether the comment is closed; if not, the position stays.
bool Lexer::skip_block_comment() {
    for (const char* p = position_ + 2;; ++p) {
        if (has_characters(p)) p += Characters(p).before('*', '\n', '\r', '\0', '\xE2');
        if (*p == '*') {
            if (p[1] == '/') return position_ = p + 2, true;
        } else if (is(*p, line_end)) {
            if (*p == '\0' && p >= end()) return false;
            if (*p == '\n' || *p == '\r' || is_line_separator(p)) current.newline_before = true;
        }
    }
}

void Lexer::skip_space() {
    // Each case leaves the position on the last character it consumed, as the loop steps past it;
    // hence the `--position_` after the skips.
    for (;; ++position_) {
        switch (*position_) {
            case ' ':
            case '\t':
            case '\v':
            case '\f': break;
            case '\n':
            case '\r':
                current.newline_before = true;
                if (has_characters(position_ + 1)) position_ += Characters(position_ + 1).run_of(' ');
                break;
            case '/':
                if (position_[1] == '/') {
                    skip_line();
                } else if (position_[1] != '*' || !skip_block_comment()) {
                    // The `/` begins a token or an unclosed comment, which read_token() reports.
                    return;
                }
                --position_;
                break;
            case '<':
                if (!html_comments_ || !std::string_view(position_, end()).starts_with("<!--")) return;
                skip_line(), --position_;
                break;
            case '-':
                // Counts as a comment only at the start of a line: in `x-->0` it stays `--` and
                // `>`.
                if (!html_comments_ || !current.newline_before || position_[1] != '-' || position_[2] != '>') return;
                skip_line(), --position_;
                break;
            default: {
                if (static_cast<signed char>(*position_) >= 0) return;
                const char* behind = position_;
                const char32_t point = code_point(behind);
                if (point == 0x2028 || point == 0x2029) {
                    current.newline_before = true;
                } else if (point != 0xFEFF && u_charType(point) != U_SPACE_SEPARATOR) {
                    return;
                }
                position_ = behind - 1;
            }
        }
    }
}

// --- Tokens

Token Lexer::read_token() {
    const char* p = position_;
    const Token lone = lone_characters[static_cast<unsigned char>(*p)];
    if (lone != Token::End) return found(lone, 1);
    switch (*p) {
        case '\0': return p >= end() ? Token::End : invalid("Invalid character");
        case '.':
            if (p[1] >= '0' && p[1] <= '9') return read_number();
            return p[1] == '.' && p[2] == '.' ? found(Token::Ellipsis, 3) : found(Token::Dot, 1);
        case '?':
            if (p[1] == '?') return p[2] == '=' ? found(Token::CoalesceAssign, 3) : found(Token::Coalesce, 2);
            // `a?.5:b` is a conditional with the number .5, so a digit after `?.` rules this token
            // out.
            if (p[1] == '.' && !(p[2] >= '0' && p[2] <= '9')) return found(Token::QuestionDot, 2);
            return found(Token::Question, 1);
        case '=':
            if (p[1] == '=') return p[2] == '=' ? found(Token::StrictEqual, 3) : found(Token::Equal, 2);
            return p[1] == '>' ? found(Token::Arrow, 2) : found(Token::Assign, 1);
        case '!':
            if (p[1] == '=') return p[2] == '=' ? found(Token::StrictNotEqual, 3) : found(Token::NotEqual, 2);
            return found(Token::Not, 1);
        case '+':
            if (p[1] == '+') return found(Token::Increment, 2);
            return p[1] == '=' ? found(Token::PlusAssign, 2) : found(Token::Plus, 1);
        case '-':
            if (p[1] == '-') return found(Token::Decrement, 2);
            return p[1] == '=' ? found(Token::MinusAssign, 2) : found(Token::Minus, 1);
        case '*':
            if (p[1] == '*') return p[2] == '=' ? found(Token::StarStarAssign, 3) : found(Token::StarStar, 2);
            return p[1] == '=' ? found(Token::StarAssign, 2) : found(Token::Star, 1);
        case '/':
            if (p[1] == '*') return invalid("The comment is not closed: `*/` is missing", p, p + 2);
            return p[1] == '=' ? found(Token::SlashAssign, 2) : found(Token::Slash, 1);
        case '%': return p[1] == '=' ? found(Token::PercentAssign, 2) : found(Token::Percent, 1);
        case '^': return p[1] == '=' ? found(Token::CaretAssign, 2) : found(Token::Caret, 1);
        case '&':
            if (p[1] == '&') return p[2] == '=' ? found(Token::AndAssign, 3) : found(Token::And, 2);
            return p[1] == '=' ? found(Token::AmpersandAssign, 2) : found(Token::Ampersand, 1);
        case '|':
            if (p[1] == '|') return p[2] == '=' ? found(Token::OrAssign, 3) : found(Token::Or, 2);
            return p[1] == '=' ? found(Token::BarAssign, 2) : found(Token::Bar, 1);
        case '<':
            if (p[1] == '<') return p[2] == '=' ? found(Token::ShiftLeftAssign, 3) : found(Token::ShiftLeft, 2);
            return p[1] == '=' ? found(Token::LessEqual, 2) : found(Token::Less, 1);
        case '>':
            if (p[1] == '>' && p[2] == '>') {
                return p[3] == '=' ? found(Token::ShiftRightZeroFillAssign, 4) : found(Token::ShiftRightZeroFill, 3);
            }
            if (p[1] == '>') return p[2] == '=' ? found(Token::ShiftRightAssign, 3) : found(Token::ShiftRight, 2);
            return p[1] == '=' ? found(Token::GreaterEqual, 2) : found(Token::Greater, 1);
        case '"':
        case '\'': return read_string(*p);
        case '#':
            if (!is(p[1], word_start)) {
                ++position_;
                // Behind `#` only an escape or a character outside ASCII can still begin a name
                // here; otherwise the position returns to the `#` so that the error covers it.
                if (*position_ != '\\' && static_cast<signed char>(*position_) >= 0) {
                    return --position_, invalid("Invalid character");
                }
                return read_escaped_word("#");
            }
            return read_word();
        default:
            if (*p >= '0' && *p <= '9') return read_number();
            if (*p == '\\' || static_cast<signed char>(*p) < 0) return read_escaped_word("");
            return invalid("Invalid character");
    }
}

NameId Lexer::intern_word(std::string_view word) {
    // A block load must not reach past the text, so words near its end, like long ones, bypass the
    // cache.
    if (word.size() > Characters::count || !has_characters(word.data())) return names_.intern(word);
    const ShortWord characters = Characters(word.data()).first(word.size());
    const std::uint64_t mixed = (characters.low ^ characters.high) * 0x9E3779B97F4A7C15;
    // The top 8 bits of the product give a place from 0 to 255. Words that share a place replace
    // each other, so the full characters are compared before the name is used.
    KnownWord& known = known_words_[mixed >> 56];
    if (known.characters != characters) known = {characters, names_.intern(word)};
    return known.name;
}

/// A name or reserved word; a private name begins with its `#`.
Token Lexer::read_word() {
    // The first character is already known to be right: a word start, or `#` with one behind it.
    const char *start = position_, *p = start + 1;
    if (has_characters(start)) p = start + Characters(start).word();
    while (is(*p, word_part)) ++p;
    position_ = p;
    if (is(*p, slow_word)) return read_escaped_word(std::string(start, p));
    current.name = intern_word({start, p});
    // Reserved words have NameIds equal to their Token values, so the id itself gives the token.
    // `#if` is interned with its `#` and stays a private name.
    if (current.name <= last_reserved_word) return static_cast<Token>(current.name);
    return *start == '#' ? Token::PrivateName : Token::Identifier;
}

/// A word with escape sequences or characters outside ASCII; `text` is what was read of it.
Token Lexer::read_escaped_word(std::string text) {
    const bool is_private = text.starts_with('#');
    for (;;) {
        const char* start = position_;
        char32_t point = 0;
        if (*start == '\\') {
            ++position_;
            if (*position_ != 'u') return invalid("Invalid escape sequence in a name", start, position_);
            ++position_;
            if (const char* problem = read_unicode_escape(point)) return invalid(problem, start, position_);
            current.escaped = true;
        } else if (position_ < end()) {
            point = code_point(position_);
        }
        // The bool counts as 0 or 1, the length of `text` before its first real character: "" or
        // "#".
        const bool first = text.size() == is_private;
        if (first ? !is_word_start(point) : !is_word_part(point)) {
            if (point >= 0x2018 && point <= 0x201F)
                return invalid("Strings stand between straight quotes: \" or '", start, position_);
            if (first || *start == '\\') return invalid("Invalid character", start, position_);
            position_ = start;
            break;
        }
        utf::append(text, point);
    }
    current.name = names_.intern(text);
    if (current.name <= last_reserved_word) {
        return current.escaped ? Token::EscapedWord : static_cast<Token>(current.name);
    }
    return is_private ? Token::PrivateName : Token::Identifier;
}

}
