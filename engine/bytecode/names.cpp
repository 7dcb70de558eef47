// Names that are looked up while the code runs: globals, and whatever a `with` or a sloppy direct eval may bind.

#include "engine/bytecode/operations.h"
#include "engine/execution/module.h"

namespace quor {

const syntax::Symbol* find_symbol(const Agent& agent, Slots environment, std::string_view name) {
    const Value info = agent.heap.slots[environment][1];
    const syntax::ParsedSource& source = *agent.heap[Index<SourceCodeHeapData>(info)].parsed;
    for (const syntax::SymbolId id : source.scopes[scope_of(info)].symbols) {
        const syntax::Symbol& symbol = source.symbols[id];
        if (symbol.home != syntax::Home::Stack && symbol.home != syntax::Home::Global &&
            source.names.text(symbol.name) == name) {
            return &symbol;
        }
    }
    return nullptr;
}

namespace {

std::string text(Agent& agent, PropertyKey name) { return to_utf8(agent, key_text(agent, name)); }

Threw throw_reference_error(Agent& agent, std::string_view before, PropertyKey name, std::string_view behind) {
    return agent.throw_error(ErrorType::ReferenceError, std::string(before).append(text(agent, name)).append(behind));
}

/// What a name is bound to.
struct Binding {
    enum Kind : std::uint8_t {
        Unbound,
        Variable,  // `place` in an environment
        Property,  // of `object`: of a `with`, or what a sloppy eval has declared
        Global,
    } kind = Unbound;
    bool with = false;
    bool constant = false, silent = false;  // silent: assignments are ignored in sloppy code
    Slots environment;
    std::uint32_t slot = 0;
    std::uint32_t hops = 0;  // environments between the code and that one
    Object object;
};

void note_constant(Binding& binding, const syntax::Symbol& symbol) {
    using enum syntax::SymbolKind;
    binding.silent = symbol.kind == FunctionSelf;
    binding.constant = binding.silent || symbol.kind == Const || symbol.kind == ClassSelf || symbol.kind == Import;
}

/// 9.1.1.2.1 HasBinding of a `with` environment
ThrowOr<bool> with_has(Agent& agent, Object object, const Scoped<PropertyKey>& name, Gc gc) {
    const Scoped kept(agent, object);
    if (!TRY(HasProperty(agent, object, name, gc))) return false;
    const Value hidden = TRY(Get(agent, *kept, WellKnownSymbol::Unscopables, gc));
    if (!hidden.is_object()) return true;
    return !ToBoolean(agent, TRY(Get(agent, Object(hidden), name, gc)));
}

ThrowOr<Binding> find_binding(Agent& agent, Slots environment, const Scoped<PropertyKey>& name, Gc gc) {
    const Scoped outermost(agent, Value(Tag::Environment, environment.number()));
    std::string name_text;
    for (std::uint32_t hops = 0; environment; environment = outer_environment(agent.heap, environment), ++hops) {
        const Value* slots = agent.heap.slots[environment];
        const EnvironmentKind kind = environment_kind(agent.heap, environment);
        if (kind == EnvironmentKind::Plain) continue;
        if (kind == EnvironmentKind::With) {
            if (*name == PropertyKey("this") || !TRY(with_has(agent, Object(slots[1]), name, gc))) continue;
            return Binding{.kind = Binding::Property, .with = true, .object = Object(agent.heap.slots[environment][1])};
        }
        if (slots[2] && lookup_own(agent, Object(slots[2]), name).kind != PropertySlot::Absent)
            return Binding{.kind = Binding::Property, .object = Object(slots[2])};
        if (name_text.empty()) {
            const String key = key_text(agent, name);
            name_text = text_of(agent, key);
        }
        if (const syntax::Symbol* symbol = find_symbol(agent, environment, name_text)) {
            Binding binding{.kind = Binding::Variable,
                            .environment = environment,
                            .slot = first_variable(true) + symbol->slot,
                            .hops = hops};
            note_constant(binding, *symbol);
            return binding;
        }
    }
    return Binding{.kind = Binding::Global};
}

/// Sites of variables hold {0, hops and slot}. Evals may yet hide a function's own name where it stands.
void remember_variable(const Binding& binding, Site& site) {
    if (!binding.silent && (binding.hops | binding.slot) < 1 << 16) site = {0, binding.hops << 16 | binding.slot};
}

Value& place_of(Agent& agent, const Binding& binding) { return agent.heap.slots[binding.environment][binding.slot]; }

ThrowOr<> read_binding(Agent& agent, const Binding& binding, const Scoped<PropertyKey>& name, bool or_undefined,
                       Site& site, Gc gc) {
    switch (binding.kind) {
        case Binding::Variable: {
            Value value = place_of(agent, binding);
            if (value.tag() == Tag::Environment)  // an import
                value = agent.heap.slots[Slots(value.index())][imported_slot(value)];
            if (!value) return throw_uninitialised(agent, name);
            remember_variable(binding, site);
            return value;
        }
        case Binding::Property: {
            const Scoped object(agent, binding.object);
            if (binding.with && !TRY(HasProperty(agent, *object, name, gc))) {  // @@unscopables may have deleted it
                if (!is_strict(*agent.frame)) return undefined;
                return throw_reference_error(agent, "Property '", name, "' does not exist in object.");
            }
            return Get(agent, *object, name, gc);
        }
        default: break;
    }
    // Outside of all functions.
    const String key = key_text(agent, name);
    const std::string_view hidden = text_of(agent, key);
    if (hidden == "this") {
        const Frame& frame = *agent.frame;
        const Word module =
            frame.code ? agent.heap[agent.heap[code_of(agent.heap, frame.registers[-1])].source].module : Word();
        return module ? undefined : Value(agent.realm().global_object);
    }
    if (hidden == "new.target") return undefined;
    return get_global_at(agent, name, or_undefined, site, gc);
}

/// Where a name was bound here before: in an environment, or 0 for a global. None: look in full. The scopes around an
/// instruction are always the same, so only what `with` and sloppy evals add can come between.
std::optional<Slots> remembered_environment(Agent& agent, PropertyKey name, Site site) {
    const bool variable = !site.shape && site.slot;
    if (!variable && site.shape != agent.realm().global_epoch) return {};
    Slots environment = agent.frame->environment;
    for (std::uint32_t hops = 0; environment; environment = outer_environment(agent.heap, environment), ++hops) {
        if (variable && hops == site.slot >> 16) return environment;
        const EnvironmentKind kind = environment_kind(agent.heap, environment);
        if (kind == EnvironmentKind::With) return {};
        const Value added = kind == EnvironmentKind::Named ? agent.heap.slots[environment][2] : Value();
        if (added && lookup_own(agent, Object(added), name).kind != PropertySlot::Absent) return {};
    }
    return environment;
}

/// What a name is bound to, if that is remembered; else word 0.
Value remembered_name(Agent& agent, PropertyKey name, Site site) {
    const auto environment = remembered_environment(agent, name, site);
    if (!environment) return {};
    if (!*environment) return remembered_global(agent, agent.realm(), site);
    const Value value = agent.heap.slots[*environment][site.slot & 0xFFFF];
    return value.tag() == Tag::Environment ? Value() : value;  // an import
}

ThrowOr<void> write_binding(Agent& agent, const Binding& binding, const Scoped<PropertyKey>& name, Value value,
                            bool strict, Site& site, Gc gc) {
    switch (binding.kind) {
        case Binding::Variable: {
            Value& place = place_of(agent, binding);
            if (!place) return throw_assigned_too_early(agent, name);
            if (binding.constant) {
                if (binding.silent && !strict) return {};
                if (place.tag() == Tag::Environment)  // an import
                    return agent.throw_type_error("Cannot assign to immutable binding '" + text(agent, name) + "'.");
                throw_constant_assignment(agent, name);
                return Threw{};
            }
            place = value;
            return {};
        }
        case Binding::Property: {
            const Scoped object(agent, binding.object);
            const Scoped kept(agent, value);
            if (binding.with) {  // 9.1.1.2.5 SetMutableBinding: it may be gone by now
                const bool exists = TRY(HasProperty(agent, *object, name, gc));
                if (!exists && strict)
                    return throw_reference_error(agent, "Property '", name, "' does not exist in object.");
            }
            if (TRY(set(agent, *object, name, *kept, *object, gc)) || !strict) return {};
            return agent.throw_type_error("Could not set property '" + text(agent, name) + "'.");
        }
        default: return put_global_at(agent, name, value, strict, site, gc);
    }
}

}

Threw throw_uninitialised_name(Agent& agent) {
    const Frame& frame = *agent.frame;
    const auto instruction = static_cast<std::uint32_t>(frame.ip - 1 - frame.code->instructions.data());
    const syntax::Span span = frame.code->position_of(instruction);
    const SourceCodeHeapData& source = agent.heap[agent.heap[code_of(agent.heap, frame.registers[-1])].source];
    std::string_view name = std::string_view(source.parsed->text).substr(span.start, span.end - span.start);
    name.remove_prefix(name.rfind('.') + 1);  // of a namespace
    const ModuleIndex module = running_module(agent);
    const Instruction& read = frame.code->instructions[instruction];
    if (static_cast<Op>(read.opcode) == Op::GetImport ||
        (module && agent.heap[module].environment == environment_at(agent.heap, frame.environment, read.b))) {
        return agent.throw_error(ErrorType::ReferenceError,
                                 "attempted to access uninitialized binding " + std::string(name));
    }
    return throw_uninitialised(agent, to_key(agent.heap, name));
}

Threw throw_assigned_too_early(Agent& agent, PropertyKey name) {
    return throw_reference_error(agent, "Identifier '", name, "' has not been initialized.");
}
Threw throw_uninitialised(Agent& agent, PropertyKey name) {
    if (name == PropertyKey("this")) return agent.throw_error(ErrorType::ReferenceError, "Uninitialized this binding");
    return throw_reference_error(agent, "Could not get value of binding '", name, "': binding is uninitialized.");
}
void throw_constant_assignment(Agent& agent, PropertyKey name) {
    (void)agent.throw_type_error("invalid assignment to const '" + text(agent, name) + "'");
}
void throw_constant_error(Agent& agent, ErrorType type, Value message) {
    const String words(message);
    (void)agent.throw_error(type, text_of(agent, words));
}

// --- Globals: first the top-level let, const and class of all scripts, then the global object

namespace {

/// Whether the global object lacks a name that `lookup` answered so. A proxy among its prototypes is asked.
ThrowOr<bool> lacks(Agent& agent, const PropertySlot& found, PropertyKey name, Gc gc) {
    if (found.kind != PropertySlot::Exotic) return found.kind == PropertySlot::Absent;
    return !TRY(HasProperty(agent, agent.realm().global_object, name, gc));
}

}

ThrowOr<> get_global_at(Agent& agent, PropertyKey name, bool or_undefined, Site& site, Gc gc) {
    RealmRecord& realm = agent.realm();
    const ObjectRecord& lexicals = agent.heap[realm.global_lexicals];
    if (const auto position = position_of(agent.heap, lexicals.shape, name)) {
        const Value value = agent.heap.slots[lexicals.slots][*position];
        if (!value) return throw_uninitialised(agent, name);
        site = {realm.global_epoch, *position << 1 | 1};
        return value;
    }
    const PropertySlot found = lookup(agent, realm.global_object, name);
    if (found.kind == PropertySlot::Data) {
        if (found.stored && found.holder == realm.global_object) site = {realm.global_epoch, found.slot << 1};
        return found.value;
    }
    const Scoped kept(agent, name);
    if (TRY(lacks(agent, found, name, gc))) {
        if (or_undefined) return undefined;
        return throw_reference_error(agent, "Cannot access undeclared variable '", *kept, "'.");
    }
    return Get(agent, agent.realm().global_object, *kept, gc);
}

ThrowOr<void> put_global_at(Agent& agent, PropertyKey name, Value value, bool strict, Site& site, Gc gc) {
    RealmRecord& realm = agent.realm();
    const ObjectRecord& lexicals = agent.heap[realm.global_lexicals];
    if (const auto position = position_of(agent.heap, lexicals.shape, name)) {
        Value& place = agent.heap.slots[lexicals.slots][*position];
        if (!place) return throw_assigned_too_early(agent, name);
        if (!(attributes_at(agent.heap, lexicals.shape, *position) & Writable)) {
            throw_constant_assignment(agent, name);
            return Threw{};
        }
        place = value;
        site = {realm.global_epoch, *position << 1 | 1};
        return {};
    }
    const PropertySlot found = lookup(agent, realm.global_object, name);
    if (found.kind == PropertySlot::Data && found.stored && found.holder == realm.global_object &&
        found.attributes & Writable) {
        site = {realm.global_epoch, found.slot << 1};
    }
    const Scoped kept(agent, value);
    const Scoped key(agent, name);
    if (strict && TRY(lacks(agent, found, name, gc)))
        return throw_reference_error(agent, "Cannot assign to undeclared variable '", *key, "'.");
    const Object global = agent.realm().global_object;
    if (TRY(set(agent, global, *key, *kept, global, gc)) || !strict) return {};
    return agent.throw_type_error("Could not set property '" + text(agent, *key) + "'.");
}

void initialise_global(Agent& agent, PropertyKey name, Value value) {
    const ObjectRecord& lexicals = agent.heap[agent.realm().global_lexicals];
    const auto position = position_of(agent.heap, lexicals.shape, name);
    QUOR_CHECK(position);
    agent.heap.slots[lexicals.slots][*position] = value;
}

// --- Environments

void enter_named_scope(Agent& agent, std::uint32_t variables, Value info) {
    const Slots entered = agent.heap.make_slots(first_variable(true) + variables);
    Value* slots = agent.heap.slots[entered];
    slots[0] = Value(environment_header(agent.frame->environment, EnvironmentKind::Named));
    slots[1] = info;
    agent.frame->environment = entered;
}

ThrowOr<void> enter_with(Agent& agent, Value value) {
    const Object object = TRY(ToObject(agent, value));
    const Slots entered = agent.heap.make_slots(2);
    Value* slots = agent.heap.slots[entered];
    slots[0] = Value(environment_header(agent.frame->environment, EnvironmentKind::With));
    slots[1] = object;
    agent.frame->environment = entered;
    return {};
}

void copy_scope(Agent& agent) {
    const Slots old = agent.frame->environment;
    const std::size_t count = agent.heap.slots.capacity(old);
    const Slots copy = agent.heap.make_slots(count);
    std::copy_n(agent.heap.slots[old], count, agent.heap.slots[copy]);
    agent.frame->environment = copy;
}

ThrowOr<> get_name(Agent& agent, PropertyKey name_, bool or_undefined, Site& site, Gc gc) {
    if (const Value known = remembered_name(agent, name_, site)) return known;
    const Scoped name(agent, name_);
    const Binding binding = TRY(find_binding(agent, agent.frame->environment, name, gc));
    return read_binding(agent, binding, name, or_undefined, site, gc);
}

ThrowOr<void> put_name(Agent& agent, Slots environment, PropertyKey name_, Value value, bool strict, Gc gc) {
    const Scoped kept(agent, value);
    const Scoped name(agent, name_);
    const Binding binding = TRY(find_binding(agent, environment, name, gc));
    Site unused;
    return write_binding(agent, binding, name, *kept, strict, unused, gc);
}

/// 9.1.1.3.1 BindThisValue, for a constructor that has handed `this` to a direct eval.
ThrowOr<void> bind_this(Agent& agent, Value value, Gc gc) {
    const Scoped kept(agent, value);
    const Scoped name(agent, PropertyKey("this"));
    const Binding binding = TRY(find_binding(agent, agent.frame->environment, name, gc));
    Value& place = place_of(agent, binding);
    if (place) return throw_super_called_twice(agent), Threw{};
    place = *kept;
    return {};
}

ThrowOr<void> get_name_and_this(Agent& agent, Value* place, PropertyKey name_, Site& site, Gc gc) {
    if (const Value known = remembered_name(agent, name_, site)) {
        place[0] = known, place[1] = undefined;
        return {};
    }
    const Scoped name(agent, name_);
    const Binding binding = TRY(find_binding(agent, agent.frame->environment, name, gc));
    place[1] = undefined;
    if (binding.with) place[1] = binding.object;
    place[0] = TRY(read_binding(agent, binding, name, false, site, gc));
    return {};
}

// Where a name was found, in one word: an import_reference() for a variable, whose lowest two bits say whether it is
// constant and silent; the object of a `with` or of eval's variables, undefined for a global, null for one that doesn't
// exist.

ThrowOr<void> resolve_name(Agent& agent, Value* place, PropertyKey name_, Site& site, Gc gc) {
    if (const auto environment = remembered_environment(agent, name_, site)) {
        *place = *environment ? Value(import_reference(*environment, (site.slot & 0xFFFF) << 2)) : undefined;
        return {};
    }
    const Scoped name(agent, name_);
    const Binding binding = TRY(find_binding(agent, agent.frame->environment, name, gc));
    switch (binding.kind) {
        case Binding::Variable: {
            const std::uint32_t slot = binding.slot << 2 | binding.silent << 1 | binding.constant;
            *place = Value(import_reference(binding.environment, slot));
            if (!binding.constant) remember_variable(binding, site);
            return {};
        }
        case Binding::Property: *place = binding.object; return {};
        default: break;
    }
    const RealmRecord& realm = agent.realm();
    *place = undefined;
    if (position_of(agent.heap, agent.heap[realm.global_lexicals].shape, name) ||
        lookup_own(agent, realm.global_object, name).kind != PropertySlot::Absent) {
        site = {realm.global_epoch, 0};
    } else if (!TRY(HasProperty(agent, realm.global_object, name, gc))) {
        *place = null;
    }
    return {};
}

namespace {

Binding resolved_binding(Value where) {
    if (where.is_object()) return {.kind = Binding::Property, .with = true, .object = Object(where)};
    if (where.tag() != Tag::Environment) return {.kind = Binding::Global};
    const std::uint32_t slot = imported_slot(where);
    return {.kind = Binding::Variable,
            .constant = (slot & 1) != 0,
            .silent = (slot & 2) != 0,
            .environment = Slots(where.index()),
            .slot = slot >> 2};
}

}

// Variables and objects are at hand in `where`. The sites of these two remember where globals are.
ThrowOr<> get_resolved(Agent& agent, Value where, PropertyKey name_, Site& site, Gc gc) {
    if (where.is_undefined()) {
        if (const Value known = remembered_global(agent, agent.realm(), site)) return known;
    }
    const Scoped name(agent, name_);
    return read_binding(agent, resolved_binding(where), name, false, site, gc);
}

ThrowOr<void> put_resolved(Agent& agent, Value where, PropertyKey name_, Value value, Site& site, Gc gc) {
    if (where.is_undefined() && put_remembered_global(agent, agent.realm(), value, site)) return {};
    const bool strict = is_strict(*agent.frame);
    if (where.is_null() && strict)
        return throw_reference_error(agent, "Cannot assign to undeclared variable '", name_, "'.");
    const Scoped name(agent, name_);
    return write_binding(agent, resolved_binding(where), name, value, strict, site, gc);
}

ThrowOr<> delete_name(Agent& agent, Slots environment, PropertyKey name_, Gc gc) {
    const Scoped name(agent, name_);
    const Binding binding = TRY(find_binding(agent, environment, name, gc));
    switch (binding.kind) {
        case Binding::Variable: return boolean(false);
        case Binding::Property: return boolean(TRY(delete_property(agent, binding.object, name, gc)));
        default: {
            const RealmRecord& realm = agent.realm();
            if (position_of(agent.heap, agent.heap[realm.global_lexicals].shape, name)) return boolean(false);
            return boolean(TRY(delete_property(agent, realm.global_object, name, gc)));
        }
    }
}

}
