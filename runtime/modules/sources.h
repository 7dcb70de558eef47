#pragma once

// Source texts on their way to module records.

#include <memory>
#include <span>

#include "engine/execution/module.h"
#include "runtime/extension.h"
#include "support/error.h"

namespace quillmere {

/// The embedded module that scripts import under `specifier`, or null.
const ScriptSource* find_builtin_module(std::span<const Extension> extensions, std::string_view specifier);

/// The module of an embedded source in the running realm. The source is parsed once a process: all runtimes share the
/// tree.
quor::ModuleIndex create_embedded_module(Agent& agent, const ScriptSource& source, const std::string& name);

/// A user's source. TypeScript is accepted everywhere, JSX where the name says so. `diagnostics` tells what is wrong.
std::shared_ptr<const quor::syntax::ParsedSource> parse_user_source(const Agent& agent, std::string_view name,
                                                                    std::string text,
                                                                    const std::string& jsx_import_source);
/// The module of a text: JSON by its name, else a script. Throws SyntaxError.
ThrowOr<quor::ModuleIndex> parse_module(Agent& agent, const std::string& name, std::string text,
                                        const std::string& jsx_import_source);

/// What is wrong with a source, with its place.
CoreError describe_diagnostics(const quor::syntax::ParsedSource& source, const std::string& name, ErrorKind kind);

}
