#include "engine/syntax/parse.h"

namespace quor::syntax {

std::uint32_t ParsedSource::hops(const Identifier& name) const {
    std::uint32_t count = 0;
    for (ScopeId scope = name.scope; scope != symbols[name.symbol].scope; scope = scopes[scope].parent) {
        count += scopes[scope].enters_environment();
    }
    return count;
}

}
