// TypeScript: what it adds to JavaScript leaves nothing in the tree but the JavaScript that it stands for.

#include "engine/syntax/parser.h"

namespace quor::syntax {

namespace {
constexpr const char* missing = "This TypeScript syntax is not supported yet";
}

void Parser::skip_type_annotation() { fail(lexer_.current.span, missing); }
void Parser::skip_return_type() { fail(lexer_.current.span, missing); }
void Parser::skip_type_parameters() { fail(lexer_.current.span, missing); }
bool Parser::try_type_arguments() { return false; }
void Parser::skip_heritage_types() {}
void Parser::skip_type_operator() { fail(lexer_.current.span, missing); }
void Parser::skip_parameter_modifiers(Function*) {}
bool Parser::try_arrow_return_type() { return false; }
Expression* Parser::parse_angle_bracket(std::uint32_t) { return fail(lexer_.current.span, missing); }
Expression* Parser::try_generic_async_arrow(std::uint32_t) { return nullptr; }
Statement* Parser::try_typescript_statement() { return nullptr; }
Statement* Parser::try_typescript_import(std::uint32_t) { return nullptr; }
Statement* Parser::try_typescript_export(std::uint32_t) { return nullptr; }
bool Parser::try_type_specifier() { return false; }
Parser::Modifiers Parser::parse_class_modifiers() { return {.is_static = eat_modifier(name_static)}; }
bool Parser::try_index_signature() { return false; }

}
