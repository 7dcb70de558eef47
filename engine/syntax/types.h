#pragma once

// TypeScript's types. Nothing of them stays in the tree, so they are only read over, by a grammar that accepts a little
// more than the language: the parameters of a function type and the elements of a tuple are one kind of list.

#include "engine/syntax/lexer.h"

namespace quor::syntax {

/// Each function begins at the current token and answers false where no such thing stands. The lexer is then somewhere
/// before the fault: who only tries must restore it.
class Types {
public:
    /// `mentioned` collects the names that types refer to.
    Types(Lexer& lexer, std::uintptr_t stack_limit, std::vector<NameId>& mentioned)
        : lexer_(lexer), stack_limit_(stack_limit), mentioned_(mentioned) {}

    bool type() { return type(true); }
    bool return_type();      // also `x is T` and `asserts x`
    bool type_parameters();  // <T extends U = V>
    bool type_arguments();   // <A, B>
    bool too_deep() const { return too_deep_; }

private:
    bool type(bool conditional);
    bool at(Token wanted) const { return lexer_.current.token == wanted; }
    bool at_word(NameId word) const { return at(Token::Identifier) && lexer_.current.name == word; }
    bool at_name() const { return lexer_.current.token <= last_word && !at(Token::End); }
    bool eat(Token wanted) { return at(wanted) && (lexer_.next(), true); }
    bool begins_type(Token token) const;

    bool operand(bool conditional);
    bool primary();
    bool infer(bool conditional);
    bool entity();  // a.b.c<T>
    bool began_parameters(const Lexer::State& start);
    bool import_type();
    bool list(Token close);  // parameters and tuples
    bool members();
    bool template_type();
    bool close_angle();

    static constexpr Token last_word = Token::EscapedWord;

    Lexer& lexer_;
    const std::uintptr_t stack_limit_;
    std::vector<NameId>& mentioned_;
    bool too_deep_ = false;
};

}
