#include "engine/syntax/parse.h"

namespace quor::syntax {

std::uint32_t ParsedSource::hops(ScopeId from, SymbolId symbol) const {
    std::uint32_t count = 0;
    for (ScopeId scope = from; scope != symbols[symbol].scope; scope = scopes[scope].parent) {
        count += scopes[scope].enters_environment();
    }
    return count;
}

}
