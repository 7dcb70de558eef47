#include "engine/objects/exotic.h"

#include "engine/heap/records.h"
#include "engine/objects/operations.h"

namespace quor {

namespace {

ExoticKind::Answer found(PropertySlot& slot, Value value, std::uint8_t attributes) {
    slot.kind = PropertySlot::Data;
    slot.value = value, slot.attributes = attributes;
    return ExoticKind::Found;
}

/// The own names of a function while it has no backing object.
struct FunctionNames {
    Value length, name;
};

/// A method whose key is a symbol is called by its description in brackets.
Value name_of(Agent& agent, Value name) {
    if (!name) return String();
    if (!name.is_symbol()) return name;
    const Value description = agent.heap[Index<SymbolHeapData>(name)].description;
    if (description.is_undefined()) return String();
    const String text(description);
    return make_string(agent, "[" + std::string(text_of(agent, text)) + "]");
}

FunctionNames function_names(Agent& agent, Object function) {
    const Heap& heap = agent.heap;
    switch (function.tag()) {
        case Tag::BuiltinFunction:
        case Tag::BuiltinConstructorFunction: {
            const BuiltinFunctionHeapData& record = heap[Index<BuiltinFunctionHeapData>(function)];
            return {Value::integer(record.length), name_of(agent, record.name)};
        }
        case Tag::ECMAScriptFunction: {
            const ECMAScriptFunctionHeapData& record = heap[Index<ECMAScriptFunctionHeapData>(function)];
            const FunctionCode& code = heap[record.code];
            const Value name = record.parts && heap[record.parts].name ? heap[record.parts].name : code.name;
            return {Value::integer(code.node ? code.node->length : 0), name_of(agent, name)};
        }
        case Tag::BoundFunction: {
            const BoundFunctionHeapData& record = heap[Index<BoundFunctionHeapData>(function)];
            return {record.length ? record.length : Value::integer(0), name_of(agent, record.name)};
        }
        case Tag::BuiltinPromiseResolvingFunction: return {Value::integer(1), String()};
        case Tag::BuiltinPromiseFinallyFunction: {
            const auto kind = heap[Index<PromiseFinallyFunctionHeapData>(function)].kind;
            const bool handler =
                kind == PromiseFinallyFunctionHeapData::Then || kind == PromiseFinallyFunctionHeapData::Catch;
            return {Value::integer(handler), String()};
        }
        default: return {Value::integer(0), String()};
    }
}

ExoticKind::Answer function_own(Agent& agent, Object function, PropertyKey key, PropertySlot& slot) {
    const bool length = key == PropertyKey("length");
    if (!length && key != PropertyKey("name")) return ExoticKind::Ordinary;
    if (existing_backing_object(agent.heap, function)) return ExoticKind::Ordinary;
    const FunctionNames names = function_names(agent, function);
    return found(slot, length ? names.length : names.name, Configurable);
}

void function_keys(Agent& agent, Object function, std::vector<PropertyKey>& keys) {
    if (!existing_backing_object(agent.heap, function)) keys = {"length", "name"};
}

void materialise_function(Agent& agent, Object function, Index<ObjectRecord> backing) {
    const FunctionNames names = function_names(agent, function);
    add_property(agent, backing, "length", names.length, Configurable);
    add_property(agent, backing, "name", names.name, Configurable);
}

// --- Closures: `prototype` stands in the record for ever.

std::uint8_t prototype_attributes(const Heap& heap, const ECMAScriptFunctionHeapData& closure) {
    const syntax::Function* node = heap[closure.code].node;
    const bool of_class = !node || node->kind == syntax::FunctionKind::Constructor ||
                          node->kind == syntax::FunctionKind::DerivedConstructor;
    return closure.prototype_fixed || of_class ? 0 : Writable;
}

ExoticKind::Answer closure_own(Agent& agent, Object function, PropertyKey key, PropertySlot& slot) {
    if (key != PropertyKey("prototype")) return function_own(agent, function, key, slot);
    const Value prototype = function_prototype(agent, function);
    if (!prototype) return ExoticKind::NotNow;
    return found(slot, prototype,
                 prototype_attributes(agent.heap, agent.heap[Index<ECMAScriptFunctionHeapData>(function)]));
}

ThrowOr<std::optional<bool>> closure_define(Agent& agent, Object function, PropertyKey key,
                                            const PropertyDescriptor& descriptor, Gc) {
    PropertySlot slot;
    if (key != PropertyKey("prototype") || closure_own(agent, function, key, slot) != ExoticKind::Found)
        return std::optional<bool>();
    const PropertyDescriptor current = PropertyDescriptor::data(slot.value, slot.attributes);
    if (!IsCompatiblePropertyDescriptor(agent.heap, true, descriptor, current)) return std::optional(false);
    auto& closure = agent.heap.edit(Index<ECMAScriptFunctionHeapData>(function));
    if (descriptor.value) closure.prototype = descriptor.value, closure.construct_shape = {};
    if (descriptor.writable == false) closure.prototype_fixed = true;
    return std::optional(true);
}

std::optional<bool> closure_remove(Agent& agent, Object function, PropertyKey key) {
    if (key != PropertyKey("prototype") || !function_prototype(agent, function)) return {};
    return false;
}

void closure_keys(Agent& agent, Object function, std::vector<PropertyKey>& keys) {
    function_keys(agent, function, keys);
    if (!function_prototype(agent, function)) return;
    // Where it would stand had it been made with the function: behind `length` and `name`.
    auto place = end_of_indexes(keys);
    for (const PropertyKey name : {PropertyKey("length"), PropertyKey("name")}) {
        if (place != keys.end() && *place == name) ++place;
    }
    keys.insert(place, "prototype");
}

// --- Error

ExoticKind::Answer error_own(Agent& agent, Object error, PropertyKey key, PropertySlot& slot) {
    const bool message = key == PropertyKey("message");
    if ((!message && key != PropertyKey("cause")) || existing_backing_object(agent.heap, error))
        return ExoticKind::Ordinary;
    const ErrorHeapData& record = agent.heap[Index<ErrorHeapData>(error)];
    const Value value = message ? record.message : record.cause;
    return value ? found(slot, value, HiddenAttributes) : ExoticKind::NotNow;
}

/// An assignment to `message` or `cause` goes into the record, whatever the prototypes say.
ThrowOr<std::optional<bool>> error_set(Agent& agent, Object error, PropertyKey key, Value value, Gc) {
    if (existing_backing_object(agent.heap, error)) return std::optional<bool>();
    ErrorHeapData& record = agent.heap.edit(Index<ErrorHeapData>(error));
    if (key == PropertyKey("message") && value.is_string()) return record.message = value, std::optional(true);
    if (key == PropertyKey("cause")) return record.cause = value, std::optional(true);
    return std::optional<bool>();
}

void error_keys(Agent& agent, Object error, std::vector<PropertyKey>& keys) {
    if (existing_backing_object(agent.heap, error)) return;
    const ErrorHeapData& record = agent.heap[Index<ErrorHeapData>(error)];
    if (record.message) keys.push_back("message");
    if (record.cause) keys.push_back("cause");
}

void materialise_error(Agent& agent, Object error, Index<ObjectRecord> backing) {
    const ErrorHeapData record = agent.heap[Index<ErrorHeapData>(error)];
    if (record.message) add_property(agent, backing, "message", record.message, HiddenAttributes);
    if (record.cause) add_property(agent, backing, "cause", record.cause, HiddenAttributes);
}

// --- RegExp

ExoticKind::Answer regexp_own(Agent& agent, Object regexp, PropertyKey key, PropertySlot& slot) {
    if (key != PropertyKey("lastIndex")) return ExoticKind::Ordinary;
    const RegExpHeapData& record = agent.heap[Index<RegExpHeapData>(regexp)];
    return found(slot, record.last_index, record.last_index_writable ? Writable : 0);
}

ThrowOr<std::optional<bool>> regexp_define(Agent& agent, Object regexp, PropertyKey key,
                                           const PropertyDescriptor& descriptor, Gc) {
    PropertySlot slot;
    if (regexp_own(agent, regexp, key, slot) != ExoticKind::Found) return std::optional<bool>();
    const PropertyDescriptor current = PropertyDescriptor::data(slot.value, slot.attributes);
    if (!IsCompatiblePropertyDescriptor(agent.heap, true, descriptor, current)) return std::optional(false);
    RegExpHeapData& record = agent.heap.edit(Index<RegExpHeapData>(regexp));
    if (descriptor.value) record.last_index = descriptor.value;
    if (descriptor.writable == false) record.last_index_writable = false;
    return std::optional(true);
}

ThrowOr<std::optional<bool>> regexp_set(Agent& agent, Object regexp, PropertyKey key, Value value, Gc) {
    if (key != PropertyKey("lastIndex")) return std::optional<bool>();
    RegExpHeapData& record = agent.heap.edit(Index<RegExpHeapData>(regexp));
    if (record.last_index_writable) record.last_index = value;
    return std::optional(record.last_index_writable);
}

std::optional<bool> regexp_remove(Agent&, Object, PropertyKey key) {
    return key == PropertyKey("lastIndex") ? std::optional(false) : std::nullopt;
}

void regexp_keys(Agent&, Object, std::vector<PropertyKey>& keys) { keys.insert(end_of_indexes(keys), "lastIndex"); }

// --- String objects. The other primitive objects have no names of their own.

ExoticKind::Answer primitive_own(Agent& agent, Object object, PropertyKey key, PropertySlot& slot) {
    if (!key.is_integer() && key != PropertyKey("length")) return ExoticKind::Ordinary;
    const Value primitive = agent.heap[Index<PrimitiveObjectHeapData>(object)].primitive;
    if (!primitive.is_string()) return ExoticKind::NotNow;
    const String text(primitive);
    const std::uint32_t length = utf16_length(agent, text);
    if (!key.is_integer()) return found(slot, Value::integer(length), 0);
    if (std::uint64_t(key.as_integer()) >= length) return ExoticKind::NotNow;
    return found(slot, unit_string(unit_at(agent, text, static_cast<std::uint32_t>(key.as_integer()))), Enumerable);
}

ThrowOr<std::optional<bool>> primitive_define(Agent& agent, Object object, PropertyKey key,
                                              const PropertyDescriptor& descriptor, Gc) {
    PropertySlot slot;
    if (primitive_own(agent, object, key, slot) != ExoticKind::Found) return std::optional<bool>();
    const PropertyDescriptor current = PropertyDescriptor::data(slot.value, slot.attributes);
    return std::optional(IsCompatiblePropertyDescriptor(agent.heap, true, descriptor, current));
}

std::optional<bool> primitive_remove(Agent& agent, Object object, PropertyKey key) {
    PropertySlot slot;
    return primitive_own(agent, object, key, slot) == ExoticKind::Found ? std::optional(false) : std::nullopt;
}

void primitive_keys(Agent& agent, Object object, std::vector<PropertyKey>& keys) {
    const Value primitive = agent.heap[Index<PrimitiveObjectHeapData>(object)].primitive;
    if (!primitive.is_string()) return;
    const std::uint32_t length = utf16_length(agent, String(primitive));
    keys.insert(end_of_indexes(keys), "length");
    std::vector<PropertyKey> characters(length);
    for (std::uint32_t i = 0; i < length; ++i) characters[i] = PropertyKey::integer(i);
    keys.insert(keys.begin(), characters.begin(), characters.end());
}

constexpr ExoticKind plain_kind = {};
constexpr ExoticKind function_kind = {.own = function_own, .keys = function_keys, .materialise = materialise_function};
constexpr ExoticKind closure_kind = {.own = closure_own,
                                     .define = closure_define,
                                     .remove = closure_remove,
                                     .keys = closure_keys,
                                     .materialise = materialise_function};
constexpr ExoticKind error_kind = {
    .own = error_own, .set = error_set, .keys = error_keys, .materialise = materialise_error};
constexpr ExoticKind regexp_kind = {
    .own = regexp_own, .define = regexp_define, .set = regexp_set, .remove = regexp_remove, .keys = regexp_keys};
constexpr ExoticKind primitive_kind = {
    .own = primitive_own, .define = primitive_define, .remove = primitive_remove, .keys = primitive_keys};

Intrinsic default_prototype(const Agent& agent, Object object) {
    static constexpr Intrinsic errors[] = {Intrinsic::ErrorPrototype,          Intrinsic::AggregateErrorPrototype,
                                           Intrinsic::EvalErrorPrototype,      Intrinsic::RangeErrorPrototype,
                                           Intrinsic::ReferenceErrorPrototype, Intrinsic::SyntaxErrorPrototype,
                                           Intrinsic::TypeErrorPrototype,      Intrinsic::URIErrorPrototype};
    if (object.tag() == Tag::Error) return errors[std::size_t(agent.heap[Index<ErrorHeapData>(object)].type)];
    if (object.tag() == Tag::PrimitiveObject)
        return prototype_of_primitive(agent.heap[Index<PrimitiveObjectHeapData>(object)].primitive);
    return kind_prototype(object.tag());
}

}

Intrinsic kind_prototype(Tag tag) {
    static constexpr auto prototypes = [] {
        std::array<Intrinsic, 256> table{};
#define TAG(number, Name, pool, prototype) table[number] = Intrinsic::prototype;
#include "engine/heap/kinds.def"
        table[std::size_t(Tag::Generator)] = Intrinsic::GeneratorPrototype;
        table[std::size_t(Tag::AsyncGenerator)] = Intrinsic::AsyncGeneratorPrototype;
        return table;
    }();
    return prototypes[std::size_t(tag)];
}

const ExoticKind& exotic_kind(Tag tag) {
    const Value word(tag, 0);
    if (tag == Tag::Array) return array_kind;
    if (tag == Tag::ECMAScriptFunction) return closure_kind;
    if (word.is_function_kind()) return function_kind;
    if (word.is_typed_array()) return typed_array_kind;
    switch (tag) {
        case Tag::Error: return error_kind;
        case Tag::RegExp: return regexp_kind;
        case Tag::PrimitiveObject: return primitive_kind;
        default: return plain_kind;
    }
}

Value function_prototype(Agent& agent, Object function) {
    Heap& heap = agent.heap;
    const Index<ECMAScriptFunctionHeapData> index(function);
    if (heap[index].prototype) return heap[index].prototype;
    const FunctionCode& code = heap[heap[index].code];
    if (!code.node) return {};
    const bool constructor =
        (code.node->kind == syntax::FunctionKind::Declaration || code.node->kind == syntax::FunctionKind::Expression) &&
        !code.node->async;
    if (!constructor && !code.node->generator) return {};
    const RealmRecord& realm = heap[heap[code.source].realm];
    Object prototype;
    if (code.node->generator) {
        prototype = create_object_with_prototype(
            agent, realm[code.node->async ? Intrinsic::AsyncGeneratorPrototype : Intrinsic::GeneratorPrototype]);
    } else {
        prototype = create_object_with_prototype(agent, realm[Intrinsic::ObjectPrototype]);
        add_property(agent, Index<ObjectRecord>(prototype), "constructor", function, HiddenAttributes);
    }
    heap.edit(index).prototype = prototype;
    return prototype;
}

Intrinsic prototype_of_primitive(Value primitive) {
    if (primitive.is_string()) return Intrinsic::StringPrototype;
    if (primitive.is_number()) return Intrinsic::NumberPrototype;
    if (primitive.is_boolean()) return Intrinsic::BooleanPrototype;
    if (primitive.is_symbol()) return Intrinsic::SymbolPrototype;
    return Intrinsic::BigIntPrototype;
}

Value ordinary_prototype(const Agent& agent, Object object) {
    if (object.tag() == Tag::Module) return {};
    if (const Index<ObjectRecord> record = existing_backing_object(agent.heap, object))
        return agent.heap[agent.heap[record].shape].prototype;
    return agent.realm()[default_prototype(agent, object)];
}

namespace {

Index<ObjectRecord> make_backing_object(Agent& agent, Object object, Value prototype) {
    const Index<ObjectRecord> backing = make_object(agent, root_shape(agent, prototype, object.tag()));
    if (const auto materialise = exotic_kind(object.tag()).materialise) materialise(agent, object, backing);
    *static_cast<Index<ObjectRecord>*>(agent.heap.record_address(object)) = backing;
    return backing;
}

}

Index<ObjectRecord> backing_object(Agent& agent, Object object) {
    QUOR_CHECK(!answers_itself(object));
    if (const Index<ObjectRecord> record = existing_backing_object(agent.heap, object)) return record;
    const Value prototype = ordinary_prototype(agent, object);
    return make_backing_object(agent, object, prototype == object ? Value() : prototype);  // a new realm's own
}

void adopt_prototype(Agent& agent, Object object, Value prototype) {
    if (prototype.is_null()) prototype = Value();
    if (const Index<ObjectRecord> record = existing_backing_object(agent.heap, object)) {
        set_prototype(agent, record, prototype);
    } else if (prototype != ordinary_prototype(agent, object) || agent.realms.size() > 1) {
        make_backing_object(agent, object, prototype);
    }
}

}
