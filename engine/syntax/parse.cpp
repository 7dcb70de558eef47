#include "engine/syntax/parse.h"

#include <algorithm>

#include "engine/syntax/parser.h"

namespace quor::syntax {

std::unique_ptr<ParsedSource> parse(std::string text, const ParseOptions& options) {
    auto source = std::make_unique<ParsedSource>();
    const std::size_t body_length = text.size();
    if (options.goal == Goal::FunctionParts) {
        source->text = options.async ? "async function" : "function";
        if (options.generator) source->text += '*';
        source->text += " anonymous(";
        source->text.append(options.parameters).append("\n) {\n").append(text).append("\n}");
    } else {
        source->text = std::move(text);
    }
    if (source->text.size() >= ~std::uint32_t{0}) {
        source->diagnostics.push_back({"The source text is too large", {{}}});
        return source;
    }
    source->tree.expect(source->text.size());
    Parser(*source, options).parse_program(body_length);
    source->names.close();
    if (source->diagnostics.empty()) analyse_scopes(*source, options);
    return source;
}

bool ParsedSource::declares_type(std::string_view name) const {
    return std::ranges::any_of(declared_types, [&](NameId type) { return names.text(type) == name; });
}

std::uint32_t ParsedSource::hops(ScopeId from, SymbolId symbol) const {
    std::uint32_t count = 0;
    for (ScopeId scope = from; scope != symbols[symbol].scope; scope = scopes[scope].parent) {
        count += scopes[scope].enters_environment();
    }
    return count;
}

}
