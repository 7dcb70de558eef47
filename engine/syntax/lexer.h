#pragma once

// The lexer reads one token at a time, when the parser asks for it. What only the parser can tell apart (a division or
// a regular expression, `}` or the rest of a template) it reads on demand, from the end of the current token.

#include <array>
#include <string>
#include <string_view>

#include "engine/syntax/characters.h"
#include "engine/syntax/tree.h"

namespace quor::syntax {

enum class Token : std::uint8_t {
    End,
#define RESERVED(token, word) token,
#include "engine/syntax/names.def"
#define TOKEN(name, text) name,
#include "engine/syntax/tokens.def"
};

constexpr auto last_reserved_word = static_cast<NameId>(Token::With);
static_assert(last_reserved_word == name_with);
constexpr bool is_reserved_word(Token token) { return token > Token::End && token <= Token::With; }

/// The current token with all that the parser may want to know of it.
struct Lexeme {
    Token token = Token::End;
    bool newline_before = false;
    bool escaped = false;       // a name or string with an escape sequence
    bool legacy_octal = false;  // 017, 09, "\1", "\8": not in strict code
    Span span;
    NameId name = no_name;  // the text of names and reserved words, strings and BigInts (digits only)
    union {
        double number = 0;    // Number
        std::uint8_t radix;   // BigInt
        const char* problem;  // Invalid: what is wrong
    };
};

class Lexer {
public:
    /// `text` ends with a zero byte behind its last character, as the text of a std::string does.
    Lexer(std::string_view text, Names& names, bool html_comments)
        : text_(text), position_(text.data()), names_(names), html_comments_(html_comments) {
        skip_hashbang();
    }

    Lexeme current;
    std::uint32_t previous_end = 0;  // end of the token before the current one

    /// Makes the next token the current one.
    void next();

    /// The token behind the current one.
    Lexeme peek();

    /// After an error: every further token is `End`, so that all productions come to their end by themselves.
    void stop();

    /// All that changes while reading: for a parser that tries something and may have to come back.
    struct State {
        Lexeme current;
        std::uint32_t previous_end;
        const char* position;
    };
    State save() const { return {current, previous_end, position_}; }
    void restore(const State& state) {
        current = state.current, previous_end = state.previous_end, position_ = state.position;
    }
    void go_to(std::uint32_t offset) { position_ = text_.data() + offset; }  // the next token begins there

    /// Cuts the current token, an operator such as `>>`, after its first character.
    void split(Token first) {
        position_ = text_.data() + current.span.start + 1, current.token = first;
        current.span.end = current.span.start + 1;
    }

    /// The current token is "`" or the `}` behind an expression: reads to the next `${` or to the closing "`". A part
    /// with a bad escape sequence has no cooked text; `current.problem` then tells why.
    struct TemplateText {
        TemplatePart part;
        bool last;
        const char* problem;  // of the cooked text, or null
    };
    TemplateText template_part();

    /// The current token is `/` or `/=` where an expression begins: reads the regular expression. After an error the
    /// current token is Invalid.
    struct RegularExpression {
        std::string_view pattern, flags;
    };
    RegularExpression regular_expression();

    std::string_view text() const { return text_; }
    std::string_view text(Span span) const { return text_.substr(span.start, span.end - span.start); }

private:
    std::uint32_t offset(const char* position) const { return static_cast<std::uint32_t>(position - text_.data()); }
    const char* end() const { return text_.data() + text_.size(); }
    bool has_characters(const char* position) const { return end() - position >= std::ptrdiff_t{Characters::count}; }
    char32_t code_point(const char*& position) const;

    void skip_hashbang();
    void skip_space();
    void skip_line();
    bool skip_block_comment();
    Token read_token();
    Token read_word();
    NameId intern_word(std::string_view word);
    Token read_escaped_word(std::string text);
    Token read_number();
    Token read_radix_number(int radix);
    Token read_string(char quote);
    /// Appends the character that the escape sequence at `position_` stands for; answers what is wrong, or null.
    const char* read_escape(std::string& text, bool in_template);
    const char* read_unicode_escape(char32_t& point);
    Token invalid(const char* problem);
    Token invalid(const char* problem, const char* start, const char* end);
    Token found(Token token, int length) { return position_ += length, token; }

    std::string_view text_;
    const char* position_;
    Names& names_;
    bool html_comments_;
    // The short words read last, each at a place that follows from its text: most come again soon.
    struct KnownWord {
        ShortWord characters;
        NameId name;
    };
    std::array<KnownWord, 256> known_words_{};
};

}
