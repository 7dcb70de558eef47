#include "engine/execution/realm.h"

#include <algorithm>

#include "engine/execution/builtin_table.h"
#include "engine/objects/array.h"
#include "engine/objects/inline_cache.h"
#include "engine/objects/operations.h"
#include "engine/objects/primitive_object.h"
#include "engine/values/number.h"

namespace quor {

namespace {

/// Global properties after globalThis, Infinity, NaN and undefined, in order.
constexpr std::pair<std::string_view, Intrinsic> global_bindings[] = {
#define GLOBAL(name) \
    { #name, Intrinsic::name }
    GLOBAL(eval),
    GLOBAL(isFinite),
    GLOBAL(isNaN),
    GLOBAL(parseFloat),
    GLOBAL(parseInt),
    GLOBAL(decodeURI),
    GLOBAL(decodeURIComponent),
    GLOBAL(encodeURI),
    GLOBAL(encodeURIComponent),
    GLOBAL(escape),
    GLOBAL(unescape),
    GLOBAL(AggregateError),
    GLOBAL(Array),
    GLOBAL(ArrayBuffer),
    GLOBAL(BigInt),
    GLOBAL(BigInt64Array),
    GLOBAL(BigUint64Array),
    GLOBAL(Boolean),
    GLOBAL(DataView),
    GLOBAL(Date),
    GLOBAL(Error),
    GLOBAL(EvalError),
    GLOBAL(FinalizationRegistry),
    GLOBAL(Float32Array),
    GLOBAL(Float64Array),
    GLOBAL(Function),
    GLOBAL(Int8Array),
    GLOBAL(Int16Array),
    GLOBAL(Int32Array),
    GLOBAL(Iterator),
    GLOBAL(Map),
    GLOBAL(Number),
    GLOBAL(Object),
    GLOBAL(Promise),
    GLOBAL(Proxy),
    GLOBAL(RangeError),
    GLOBAL(ReferenceError),
    GLOBAL(RegExp),
    GLOBAL(Set),
    GLOBAL(SharedArrayBuffer),
    GLOBAL(String),
    GLOBAL(Symbol),
    GLOBAL(SyntaxError),
    GLOBAL(TypeError),
    GLOBAL(Uint8Array),
    GLOBAL(Uint8ClampedArray),
    GLOBAL(Uint16Array),
    GLOBAL(Uint32Array),
    GLOBAL(URIError),
    GLOBAL(WeakMap),
    GLOBAL(WeakRef),
    GLOBAL(WeakSet),
    GLOBAL(Atomics),
    GLOBAL(JSON),
    GLOBAL(Math),
    GLOBAL(Reflect),
    GLOBAL(Temporal)
#undef GLOBAL
};

PropertyKey key_of(Heap& heap, const BuiltinKey& key) {
    return key.symbol ? PropertyKey(static_cast<WellKnownSymbol>(key.symbol)) : to_key(heap, key.text);
}

class RealmBuilder {
public:
    RealmBuilder(Agent& agent, RealmRecord& realm, Index<RealmRecord> index)
        : agent_(agent), realm_(realm), index_(index) {}

    /// All objects exist before the first is filled, since the tables link forward.
    void build() {
        for_each_table([&](const auto& table) { reserve(table); });
        realm_.object_shape = root_shape(agent_, realm_[Intrinsic::ObjectPrototype]);
        for_each_table([&](const auto& table) { fill(table); });
        set_integrity(agent_, backing_object(agent_, realm_[Intrinsic::ThrowTypeError]), Integrity::Frozen);
    }

private:
    static void for_each_table(auto&& visit) {
#define OBJECT(name) visit(builtins::name);
#define CONSTRUCTOR(name) visit(builtins::name);
#include "engine/builtins/builtins.def"
    }

    Value& intrinsic(Intrinsic which) { return realm_.intrinsics[std::size_t(which)]; }

    Object make_function(NativeFunction code, std::uint8_t length, Value name) {
        BuiltinFunctionHeapData record;
        record.function = code, record.length = length, record.name = name, record.realm = index_;
        return Object(Tag::BuiltinFunction, agent_.heap.make(record).number());
    }

    void reserve(const BuiltinObject& table) {
        intrinsic(table.object) = make_object_for(table.object);
        reserve_functions(table.properties);
    }
    void reserve(const BuiltinConstructor& table) {
        BuiltinFunctionHeapData record;
        record.constructor = true, record.construct = table.construct, record.length = table.length,
        record.realm = index_;
        record.name = intern(agent_.heap, table.name);
        intrinsic(table.function) = Object(Tag::BuiltinConstructorFunction, agent_.heap.make(record).number());
        reserve_functions(table.properties);
    }
    void reserve_functions(std::span<const BuiltinProperty> properties) {
        for (const BuiltinProperty& row : properties) {
            if (row.kind == BuiltinProperty::Method && row.intrinsic != Intrinsic::None) {
                intrinsic(row.intrinsic) =
                    make_function(row.function, row.length, key_of(agent_.heap, row.key).value());
            }
        }
    }
    /// Most intrinsics are ordinary objects; a few are of the kind whose prototype they are.
    Value make_object_for(Intrinsic which) {
        const auto primitive_object = [&](Value primitive) {
            PrimitiveObjectHeapData record;
            record.primitive = primitive;
            return Value(agent_.heap.make(record).word());
        };
        switch (which) {
            case Intrinsic::FunctionPrototype:
                return make_function([](Agent&, Value, Arguments, Gc) -> ThrowOr<> { return undefined; }, 0, String());
            case Intrinsic::ArrayPrototype: return Value(agent_.heap.make(ArrayHeapData()).word());
            case Intrinsic::BooleanPrototype: return primitive_object(boolean(false));
            case Intrinsic::NumberPrototype: return primitive_object(Value::integer(0));
            case Intrinsic::StringPrototype: return primitive_object(String());
            case Intrinsic::None: return {};
            default: return Value(make_object(agent_, Index<ObjectShape>(1)).word());
        }
    }

    void fill(const BuiltinObject& table) {
        if (table.object == Intrinsic::None) return;
        const Object object = realm_[table.object];
        const Value prototype = table.prototype == Intrinsic::None ? Value() : Value(realm_[table.prototype]);
        set_prototype(agent_, backing_object(agent_, object), prototype);
        define_builtins(agent_, object, table.properties);
    }
    void fill(const BuiltinConstructor& table) {
        const Object function = realm_[table.function];
        set_prototype(agent_, backing_object(agent_, function), realm_[table.prototype]);
        define_builtins(agent_, function, table.properties);
    }

    Agent& agent_;
    RealmRecord& realm_;
    Index<RealmRecord> index_;
};

/// 9.3.3 SetDefaultGlobalBindings
void set_default_global_bindings(Agent& agent, RealmRecord& realm) {
    const Index<ObjectRecord> global = backing_object(agent, realm.global_object);
    add_property(agent, global, "globalThis", realm.global_object, HiddenAttributes);
    add_property(agent, global, "Infinity", Value::inline_number(HUGE_VAL), 0);
    add_property(agent, global, "NaN", Value::inline_number(std::nan("")), 0);
    add_property(agent, global, "undefined", undefined, 0);
    for (const auto& [name, which] : global_bindings) {
        if (realm[which]) add_property(agent, global, to_key(agent.heap, name), realm[which], HiddenAttributes);
    }
}

}

Value builtin_named(const RealmRecord& realm, std::string_view name) {
    const auto* const found = std::ranges::find(global_bindings, name, &std::pair<std::string_view, Intrinsic>::first);
    return found == std::end(global_bindings) ? Value() : Value(realm[found->second]);
}

ThrowOr<> return_this(Agent&, Value this_value, Arguments, Gc) { return this_value; }

void define_builtins(Agent& agent, Object object, std::span<const BuiltinProperty> properties) {
    const Index<ObjectRecord> record = backing_object(agent, object);
    const RealmRecord& realm = agent.realm();
    expect_properties(agent, record, static_cast<std::uint32_t>(properties.size()));
    const auto half = [&](NativeFunction code, std::uint8_t length, std::string prefix, const BuiltinKey& key) {
        return code ? create_builtin_function(agent, code, length, intern(agent.heap, prefix.append(key.text)))
                    : Object();
    };
    for (const BuiltinProperty& row : properties) {
        const PropertyKey key = key_of(agent.heap, row.key);
        Value value;
        switch (row.kind) {
            case BuiltinProperty::Method:
                value = row.intrinsic == Intrinsic::None
                            ? create_builtin_function(agent, row.function, row.length, key.value())
                            : realm[row.intrinsic];
                if (row.quick) agent.heap.edit(Index<BuiltinFunctionHeapData>(value)).quick = row.quick;
                break;
            case BuiltinProperty::Accessor:
                value = Value(agent.heap
                                  .make(AccessorHeapData{half(row.function, 0, "get ", row.key),
                                                         half(row.setter, 1, "set ", row.key)})
                                  .word());
                break;
            case BuiltinProperty::Link: value = realm[row.intrinsic]; break;
            case BuiltinProperty::AccessorLink:
                value = Value(agent.heap.make(AccessorHeapData{realm[row.intrinsic], realm[row.intrinsic]}).word());
                break;
            case BuiltinProperty::NumberValue: value = make_number(agent.heap, row.number); break;
            case BuiltinProperty::TextValue: value = intern(agent.heap, row.text); break;
            case BuiltinProperty::SymbolValue: value = symbol(static_cast<WellKnownSymbol>(row.number)); break;
            case BuiltinProperty::TrueValue: value = boolean(true); break;
        }
        QUOR_CHECK(value);
        add_property(agent, record, key, value, row.attributes);
    }
}

Index<RealmRecord> create_realm(Agent& agent) {
    const Index<RealmRecord> index = agent.heap.make(RealmRecord());
    agent.realms.push_back(index);
    RealmRecord& realm = agent.heap.edit(index);
    agent.run_in_realm(index, [&](Gc) {
        RealmBuilder(agent, realm, index).build();
        realm.iterator_result_shape =
            child_shape(agent, child_shape(agent, realm.object_shape, "value", AllAttributes), "done", AllAttributes);

        realm.global_object = create_object(agent);
        hold_globals(agent, backing_object(agent, realm.global_object));
        realm.global_lexicals = make_object(agent, Index<ObjectShape>(1));
        hold_globals(agent, realm.global_lexicals);
        set_default_global_bindings(agent, realm);
    });
    return index;
}

}
