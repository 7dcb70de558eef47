#include "engine/syntax/parser.h"
namespace quor::syntax {
Expression* Parser::parse_jsx(std::uint32_t) { return fail(lexer_.current.span, "JSX is not supported yet"); }
}
