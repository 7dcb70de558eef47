// Variables of other modules. Code is compiled when its module is linked: each is known by then, and stands among the
// constants as an import_reference().

#include "engine/bytecode/compiler/compiler.h"
#include "engine/execution/environment.h"
#include "engine/execution/module.h"

namespace quor {

using namespace syntax;

void Compiler::read_import(const Identifier& name) {
    const SourceTextModuleRecord& module = agent_.heap[ModuleIndex(agent_.heap[source_].module)];
    const Value reference = agent_.heap.slots[module.environment][slot_of(parsed_.symbols[name.symbol])];
    emit_wide(Op::GetImport, nowhere, constant(reference));
}

bool Compiler::read_export(const Member& node) {
    if (node.object->kind != Kind::Identifier) return false;
    const Identifier& name = node.object->as<Identifier>();
    if (name.dynamic || parsed_.symbols[name.symbol].kind != SymbolKind::Import) return false;
    const SourceTextModuleRecord& module = agent_.heap[ModuleIndex(agent_.heap[source_].module)];
    const auto import = std::ranges::find(module.imports, name.symbol, &ImportEntry::local);
    if (import == module.imports.end() || import->imported) return false;
    const quor::Object name_space = agent_.heap[module.loaded_modules[import->request]].name_space;
    const NamespaceHeapData::Export* found = find_export(agent_, name_space, PropertyKey(Word(key(node.name))));
    if (!found || !found->slot) return false;
    const Slots environment = agent_.heap[found->module].environment;
    at(node);
    emit_wide(Op::GetImport, nowhere, constant(Value(import_reference(environment, found->slot))));
    return true;
}

}
