#include "tests/engine/syntax/scope_listing.h"

namespace quor::syntax {

namespace {

std::string describe(const ParsedSource& source, const Symbol& symbol) {
    std::string text(source.names.text(symbol.name));
    if (text.empty()) text = "key";
    switch (symbol.home) {
        case Home::Stack: text += ":r" + std::to_string(symbol.slot); break;
        case Home::Environment: text += ":e" + std::to_string(symbol.slot); break;
        case Home::Module: text += ":m" + std::to_string(symbol.slot); break;
        case Home::Global: text += ":global"; break;
    }
    if (symbol.checked) text += '?';
    if (symbol.early) text += '!';
    if (symbol.dynamic) text += '*';
    if (symbol.written) text += '=';
    return text;
}

void list(const ParsedSource& source, ScopeId id, std::string& text) {
    static constexpr const char* kinds[] = {"script", "module", "eval",  "function", "arrow", "parameters",   "block",
                                            "loop",   "switch", "catch", "class",    "with",  "static-block", "fields"};
    const Scope& scope = source.scopes[id];
    if (!text.empty() && text.back() != '{') text += ' ';
    text += kinds[static_cast<std::size_t>(scope.kind)];
    const Function& function = *source.functions[scope.function];
    if (id == function.scope) text += '/' + std::to_string(function.registers);
    text += '{';
    for (const SymbolId symbol : scope.symbols) {
        if (text.back() != '{') text += ' ';
        text += describe(source, source.symbols[symbol]);
    }
    for (ScopeId inner = id + 1; inner < source.scopes.size(); ++inner) {
        if (source.scopes[inner].parent == id) list(source, inner, text);
    }
    text += '}';
}

}

std::string list_scopes(const ParsedSource& source) {
    std::string text;
    list(source, 1, text);
    return text;
}

}
