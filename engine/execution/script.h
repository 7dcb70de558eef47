#pragma once

#include "engine/bytecode/code.h"
#include "engine/execution/agent.h"

namespace quor {

/// Parses and runs a script in the running realm. A syntax error is thrown as SyntaxError.
ThrowOr<> evaluate_script(Agent& agent, std::string_view code, std::string name, Gc gc);

/// 19.2.1.1 PerformEval. A direct one sees the names of the running code.
ThrowOr<> PerformEval(Agent& agent, Value x, bool strict_caller, bool direct, Gc gc);

/// 20.2.1.1.1 CreateDynamicFunction: the last argument is the body. `new_target`: word 0 when there is none.
enum class DynamicFunction : std::uint8_t { Normal, Generator, Async, AsyncGenerator };
ThrowOr<Object> CreateDynamicFunction(Agent& agent, Value new_target, DynamicFunction kind, Arguments arguments, Gc gc);

/// The SyntaxError of a source that doesn't parse, or the RangeError of one that is nested too deeply.
Threw throw_diagnostic(Agent& agent, const syntax::ParsedSource& source, std::string_view before);

/// Takes a parsed source into the heap; answers its program. `module`: word 0 for scripts.
Index<FunctionCode> add_source(Agent& agent, std::shared_ptr<const syntax::ParsedSource> parsed, std::string name,
                               Index<RealmRecord> realm, Word module);

/// Asks for the memory that parsing a source of scripts takes: see Heap::demand.
inline void demand_tree(const Agent& agent, std::size_t source_bytes) { agent.heap.demand(source_bytes * 40); }

/// The running realm.
Index<RealmRecord> realm_index(Agent& agent);

}
