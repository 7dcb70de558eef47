#include "extensions/ffi/signature.h"

#include <cstring>

#include "engine/objects/operations.h"
#include "engine/objects/typed_array.h"
#include "runtime/bytes.h"

namespace quillmere {

using quor::Element;

namespace {

constexpr NativeType types[] = {
    {"void", &ffi_type_void, NativeType::Void, Element::Uint8},
    {"bool", &ffi_type_uint8, NativeType::Bool, Element::Uint8},
    {"u8", &ffi_type_uint8, NativeType::Number, Element::Uint8},
    {"i8", &ffi_type_sint8, NativeType::Number, Element::Int8},
    {"u16", &ffi_type_uint16, NativeType::Number, Element::Uint16},
    {"i16", &ffi_type_sint16, NativeType::Number, Element::Int16},
    {"u32", &ffi_type_uint32, NativeType::Number, Element::Uint32},
    {"i32", &ffi_type_sint32, NativeType::Number, Element::Int32},
    {"u64", &ffi_type_uint64, NativeType::Number, Element::BigUint64},
    {"i64", &ffi_type_sint64, NativeType::Number, Element::BigInt64},
    {"usize", &ffi_type_uint64, NativeType::Number, Element::BigUint64},
    {"isize", &ffi_type_sint64, NativeType::Number, Element::BigInt64},
    {"f32", &ffi_type_float, NativeType::Number, Element::Float32},
    {"f64", &ffi_type_double, NativeType::Number, Element::Float64},
    {"pointer", &ffi_type_pointer, NativeType::Address, Element::BigUint64},
    {"buffer", &ffi_type_pointer, NativeType::Address, Element::BigUint64},
    {"function", &ffi_type_pointer, NativeType::Address, Element::BigUint64},
    {"struct", &ffi_type_pointer, NativeType::Address, Element::BigUint64},
};
constexpr std::uint8_t unknown = std::size(types);

constexpr std::uint8_t find_type(std::string_view name) {
    return static_cast<std::uint8_t>(std::ranges::find(types, name, &NativeType::name) - types);
}

/// A name, or an object that describes a function or a struct; both are passed by their address.
ThrowOr<std::uint8_t> read_type(Agent& agent, Value value, Gc gc) {
    if (value.is_undefined()) return find_type("i32");
    if (value.is_string()) return find_type(quor::to_utf8(agent, quor::String(value)));
    if (!value.is_object()) return unknown;
    const quor::Scoped object(agent, quor::Object(value));
    for (const std::string_view name : {"function", "struct"})
        if (TRY(quor::HasProperty(agent, *object, quor::to_key(agent.heap, name), gc))) return find_type(name);
    return unknown;
}

}

// --- Values

ThrowOr<NativeValue> NativeType::from_script(Agent& agent, Value value, Gc gc) const {
    NativeValue native{};
    if (kind == Void || value.is_nullish()) return native;
    if (kind == Bool) {
        native.bits = quor::ToBoolean(agent, value);
        return native;
    }
    if (kind == Address && !value.is_numeric()) {
        native.address = bytes_of(agent, value).data();
        // Else a text would count as address 0.
        if (!native.address) return agent.throw_type_error("Expected a pointer, a buffer or null");
        return native;
    }
    const Value number = TRY(quor::ToNumeric(agent, value, gc));
    if (number.is_bigint()) {
        if (!quor::holds_bigints(element)) TRY(quor::ToNumber(agent, number, gc));  // throws
        native.bits = quor::bigint::to_uint64(agent, number);
        return native;
    }
    quor::with_element(element, [&]<class T>() {
        const T converted = number.is_integer() ? quor::convert<T>(number.as_integer())
                                                : quor::convert<T>(quor::number_of(agent.heap, number));
        if constexpr (std::floating_point<T>) {
            std::memcpy(&native, &converted, sizeof converted);
        } else {
            native.bits = static_cast<std::uint64_t>(static_cast<std::int64_t>(converted));
        }
    });
    return native;
}

Value NativeType::to_script(Agent& agent, const void* place) const {
    if (kind == Void) return Value::integer(0);
    return quor::with_element(element, [&]<class T>() {
        T value;
        std::memcpy(&value, place, sizeof value);
        if constexpr (std::floating_point<T>) return quor::make_number(agent.heap, double{value});
        if constexpr (std::same_as<T, std::uint64_t>) return quor::make_number(agent.heap, value);
        const auto integer = static_cast<std::int64_t>(value);
        return quor::make_number(agent.heap, kind == Bool ? std::int64_t{integer != 0} : integer);
    });
}

// --- Signatures

ThrowOr<bool> Signature::read(Agent& agent, quor::Object definition, Gc gc) {
    const quor::Scoped object(agent, definition);
    const quor::Scoped list(agent, TRY(quor::Get(agent, *object, quor::to_key(agent.heap, "parameters"), gc)));
    std::size_t size = 0;
    if (list->is_undefined()) {
        parameters_[size++] = find_type("i32");
    } else {
        if (!list->is_object()) return false;
        const double length = TRY(quor::LengthOfArrayLike(agent, quor::Object(*list), gc));
        if (length > most_parameters) return false;
        for (; size < length; ++size) {
            const auto key = quor::PropertyKey::integer(static_cast<std::int64_t>(size));
            const Value type = TRY(quor::Get(agent, quor::Object(*list), key, gc));
            parameters_[size] = TRY(read_type(agent, type, gc));
        }
    }
    const Value result = TRY(quor::Get(agent, *object, "result", gc));
    result_ = TRY(read_type(agent, result, gc));
    for (std::size_t at = 0; at < size; ++at) {
        if (parameters_[at] == unknown || parameter(at).kind == NativeType::Void) return false;
        types_[at] = types[parameters_[at]].type;
    }
    return result_ != unknown && ffi_prep_cif(&interface_, FFI_DEFAULT_ABI, static_cast<unsigned>(size),
                                              types[result_].type, types_.data()) == FFI_OK;
}

const NativeType& Signature::parameter(std::size_t at) const { return types[parameters_[at]]; }
const NativeType& Signature::result() const { return types[result_]; }

}
