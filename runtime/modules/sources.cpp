/*
 * Makes module records out of source texts, by one route for sources embedded in the program and
 * another for users' texts. Embedded sources are parsed once under a lock, and the resulting tree
 * is shared by all agents. A user's text is treated according to its name: JSON becomes a value,
 * anything else goes through the parser, with a second attempt for JavaScript that holds types.
 * Problems end either as an exception pending in the agent or as a CoreError built from the
 * parser's diagnostics.
 */
#include "runtime/modules/sources.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>

#include "engine/builtins/json/json.h"
#include "engine/execution/script.h"
#include "engine/objects/primitive_object.h"
#include "runtime/modules/resolution.h"

namespace quillmere {

namespace syntax = quor::syntax;
using quor::ErrorType;

// Each extension's list ends with an entry whose name is empty, and may be null when it has none.
// If two extensions offer the same name, the earlier one wins. The prefix test spares other
// specifiers the search.
const ScriptSource* find_builtin_module(std::span<const Extension> extensions, std::string_view specifier) {
    if (!specifier.starts_with("quillmere")) return nullptr;
    for (const Extension& extension : extensions) {
        for (const ScriptSource* module = extension.modules; module && !module->name.empty(); ++module) {
            if (module->name == specifier) return module;
        }
    }
    return nullptr;
}

// The cache is keyed by the address of the text, not its content, so a source must stay at its
// address, unchanged, for as long as the process runs.
quor::ModuleIndex create_embedded_module(Agent& agent, const ScriptSource& source, const std::string& name) {
    static std::mutex mutex;
    static std::unordered_map<const char*, std::shared_ptr<const syntax::ParsedSource>> parsed;
    std::shared_ptr<const syntax::ParsedSource> tree;
    {
        const std::lock_guard lock(mutex);
        // Parsing happens while the lock is held, so a second thread that wants the same source
        // waits for the tree instead of building its own. The copy in `tree` is what gets used
        // once the lock is released.
        auto& known = parsed[source.text.data()];
        if (!known) known = syntax::parse(std::string(source.text), {.goal = syntax::Goal::Module});
        tree = known;
    }
    QUOR_CHECK(tree->diagnostics.empty());  // a unit test parses every source
    const quor::ModuleIndex module = quor::create_module(agent, std::move(tree), name, quor::realm_index(agent));
    agent.heap.edit(agent.heap[agent.heap[module].program].source).embedded = true;
    return module;
}

namespace {

/// Some editors begin a file with it. Behind it "#!" would begin no comment.
void remove_byte_order_mark(std::string& text) {
    // The mark takes three bytes in UTF-8, hence the 3.
    if (text.starts_with("\uFEFF")) text.erase(0, 3);
}

}

std::shared_ptr<const syntax::ParsedSource> parse_user_source(const Agent& agent, std::string_view name,
                                                              std::string text, const std::string& jsx_import_source) {
    // Names without a JavaScript extension, including those with no extension at all, are parsed
    // as TypeScript from the start.
    syntax::ParseOptions options{.goal = syntax::Goal::Module,
                                 .typescript = !has_extension(name, {".js", ".mjs", ".cjs", ".jsx"}),
                                 .jsx = has_extension(name, {".jsx", ".tsx"}),
                                 .jsx_import_source = jsx_import_source,
                                 .stack_limit = agent.native_stack_limit};
    remove_byte_order_mark(text);
    auto parsed = syntax::parse(std::move(text), options);
    if (options.typescript || parsed->diagnostics.empty()) return parsed;
    // JavaScript may have types, too. But where it has none, `a < b > (c)` compares.
    options.typescript = true;
    // The first attempt's diagnostics are dropped: `let a: number = 1` in a .js file fails once,
    // then parses here. If this attempt fails too, the caller sees its diagnostics.
    return syntax::parse(std::move(parsed->text), options);
}

CoreError describe_diagnostics(const syntax::ParsedSource& source, const std::string& name, ErrorKind kind) {
    CoreError error = make_error(kind, {name});
    for (const syntax::Diagnostic& diagnostic : source.diagnostics) {
        // A message that occurs several times is listed once. The span comes from the first
        // diagnostic that has one, which need not be the first in the list.
        const bool is_new = std::ranges::find(error.causes, diagnostic.message) == error.causes.end();
        if (is_new) error.causes.push_back(diagnostic.message);
        if (!error.span && !diagnostic.spans.empty())
            error.span = {diagnostic.spans[0].span.start, diagnostic.spans[0].span.end};
    }
    error.source = {name, source.text};
    return error;
}

ThrowOr<quor::ModuleIndex> parse_module(Agent& agent, const std::string& name, std::string text,
                                        const std::string& jsx_import_source) {
    const quor::Index<quor::RealmRecord> realm = quor::realm_index(agent);
    const auto refuse = [&](std::string_view message) {
        return agent.throw_error(ErrorType::SyntaxError, "Parse error in module " + name + ": " + std::string(message));
    };
    if (has_extension(name, {".json"})) {
        remove_byte_order_mark(text);
        const ThrowOr<> value = quor::parse_json(agent, text);
        if (!value.threw()) return quor::create_json_module(agent, value.take(), name, realm);
        // The pending exception is read before `refuse` replaces it with a SyntaxError that names
        // the module and repeats its message. This relies on parse_json throwing an error object.
        const quor::ErrorHeapData& error = agent.heap[quor::Index<quor::ErrorHeapData>(agent.thrown)];
        const quor::String message(error.message);
        return refuse(quor::to_utf8(agent, message));
    }
    std::shared_ptr<const syntax::ParsedSource> parsed =
        parse_user_source(agent, name, std::move(text), jsx_import_source);
    if (parsed->diagnostics.empty()) return quor::create_module(agent, std::move(parsed), name, realm);

    // A copy, because `parsed` is moved into the heap below while the spans are still needed.
    const syntax::Diagnostic first = parsed->diagnostics[0];
    // Running out of stack says nothing about the syntax, so it becomes a RangeError.
    if (first.stack_exhausted) return agent.throw_range_error(first.message);
    std::string messages;
    for (const syntax::Diagnostic& diagnostic : parsed->diagnostics) {
        // Two messages "x" and "y" are joined as "x; y"; repeated ones stay.
        messages += (messages.empty() ? "" : "; ") + diagnostic.message;
    }
    (void)refuse(messages);
    // `refuse` has already left the exception in the agent, so Threw only signals it.
    if (first.spans.empty()) return quor::Threw{};
    // Reports show the place in the source that doesn't parse, not the import.
    const auto source = agent.heap.make(quor::SourceCodeHeapData{.parsed = std::move(parsed), .name = name});
    agent.blame({source, first.spans[0].span.start, first.spans[0].span.end});
    return quor::Threw{};
}

}
