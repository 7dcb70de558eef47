// 20.4 Symbol Objects

#include "engine/execution/builtin_table.h"
#include "engine/objects/object.h"
#include "engine/objects/primitive_object.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

/// 20.4.1.1 Symbol ( [ description ] )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (new_target) return agent.throw_type_error("Symbol is not a constructor");
    if (arguments[0].is_undefined()) return make_symbol(agent, undefined);
    return make_symbol(agent, TRY(ToString(agent, arguments[0], gc)));
}

Value description_of(const Agent& agent, Value symbol) { return agent.heap[Index<SymbolHeapData>(symbol)].description; }

}

ThrowOr<String> SymbolDescriptiveString(Agent& agent, Value symbol) {
    const Value description = description_of(agent, symbol);
    const String text(description.is_undefined() ? String() : String(description));
    return concat(agent, TRY(concat(agent, String("Symbol("), text)), String(")"));
}

namespace {

/// 20.4.2.2 Symbol.for ( key )
ThrowOr<> symbol_for(Agent& agent, Value, Arguments arguments, Gc gc) {
    const String key = TRY(ToString(agent, arguments[0], gc));
    Heap& heap = agent.heap;
    std::vector<Value>& symbols = heap.registered_symbols;
    const auto text = [&](std::uint32_t position) { return String(description_of(agent, symbols[position])); };
    const std::uint64_t hash = hash_text(heap, key);
    const std::uint32_t found =
        heap.registered_texts.find(hash, [&](std::uint32_t at) { return same_text(heap, text(at), key); });
    if (found != quillmere::HashIndex::none) return symbols[found];
    const Value symbol = make_symbol(agent, key);
    heap.edit(Index<SymbolHeapData>(symbol)).registered = true;
    symbols.push_back(symbol);
    heap.registered_texts.insert(hash, static_cast<std::uint32_t>(symbols.size()) - 1);
    return symbol;
}

/// 20.4.2.6 Symbol.keyFor ( sym )
ThrowOr<> key_for(Agent& agent, Value, Arguments arguments, Gc) {
    const Value symbol = arguments[0];
    if (!symbol.is_symbol()) return agent.throw_type_error("Symbol.keyFor argument is not a symbol");
    const SymbolHeapData& record = agent.heap[Index<SymbolHeapData>(symbol)];
    return record.registered ? record.description : undefined;
}

/// 20.4.3.4.1 ThisSymbolValue ( value )
ThrowOr<> ThisSymbolValue(Agent& agent, Value value) {
    if (value.tag() == Tag::PrimitiveObject) value = agent.heap[Index<PrimitiveObjectHeapData>(value)].primitive;
    if (!value.is_symbol()) return agent.throw_type_error("this is not a symbol");
    return value;
}

/// 20.4.3.2 get Symbol.prototype.description
ThrowOr<> description(Agent& agent, Value this_value, Arguments, Gc) {
    return description_of(agent, TRY(ThisSymbolValue(agent, this_value)));
}

/// 20.4.3.3 Symbol.prototype.toString ( )
ThrowOr<> to_string(Agent& agent, Value this_value, Arguments, Gc) {
    return SymbolDescriptiveString(agent, TRY(ThisSymbolValue(agent, this_value)));
}

/// 20.4.3.4 Symbol.prototype.valueOf ( ) and 20.4.3.5 Symbol.prototype [ %Symbol.toPrimitive% ] ( hint )
ThrowOr<> value_of(Agent& agent, Value this_value, Arguments, Gc) { return ThisSymbolValue(agent, this_value); }

constexpr BuiltinProperty prototype_properties[] = {
    link("constructor", Intrinsic::Symbol),
    getter("description", description),
    {"toString", 0, to_string},
    {"valueOf", 0, value_of},
    with_attributes({"[Symbol.toPrimitive]", 1, value_of}, Configurable),
    tag("Symbol"),
};
constexpr BuiltinProperty properties[] = {
    symbol_constant("asyncIterator", WellKnownSymbol::AsyncIterator),
    {"for", 1, symbol_for},
    symbol_constant("hasInstance", WellKnownSymbol::HasInstance),
    symbol_constant("isConcatSpreadable", WellKnownSymbol::IsConcatSpreadable),
    symbol_constant("iterator", WellKnownSymbol::Iterator),
    {"keyFor", 1, key_for},
    symbol_constant("match", WellKnownSymbol::Match),
    symbol_constant("matchAll", WellKnownSymbol::MatchAll),
    link("prototype", Intrinsic::SymbolPrototype, Attributes(0)),
    symbol_constant("replace", WellKnownSymbol::Replace),
    symbol_constant("search", WellKnownSymbol::Search),
    symbol_constant("species", WellKnownSymbol::Species),
    symbol_constant("split", WellKnownSymbol::Split),
    symbol_constant("toPrimitive", WellKnownSymbol::ToPrimitive),
    symbol_constant("toStringTag", WellKnownSymbol::ToStringTag),
    symbol_constant("unscopables", WellKnownSymbol::Unscopables),
};

}

const BuiltinObject builtins::symbol_prototype{Intrinsic::SymbolPrototype, prototype_properties};
const BuiltinConstructor builtins::symbol{Intrinsic::Symbol, "Symbol", 0, construct, properties};

}
