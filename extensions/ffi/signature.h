#pragma once

// How values of scripts become arguments of native functions, and what those answer becomes a value.

#include <ffi.h>

#include <array>

#include "engine/objects/buffer.h"
#include "engine/objects/object.h"
#include "runtime/op.h"

namespace quillmere {

/// An argument or result. Small integers are widened to all 8 bytes, with their sign; fractions stand as they are.
union NativeValue {
    std::uint64_t bits;
    const void* address;
};

/// One of the types that scripts know by name.
struct NativeType {
    enum Kind : std::uint8_t { Void, Bool, Number, Address };

    std::string_view name;
    ffi_type* type;
    Kind kind;
    quor::Element element;  // of the typed array that converts numbers in the same way

    /// A script's value as native code takes it; undefined and null are 0. Addresses are numbers, BigInts, or buffers
    /// and views, whose memory the caller must keep.
    ThrowOr<NativeValue> from_script(Agent& agent, Value value, Gc gc) const;
    /// Always a Number.
    Value to_script(Agent& agent, const void* place) const;
};

/// The parameters and the result of a native function. It can't be moved, since libffi points into it.
class Signature {
public:
    /// As many as the C standard asks of compilers.
    static constexpr std::size_t most_parameters = 127;

    Signature() = default;
    Signature(const Signature&) = delete;

    /// Reads `{ parameters: ["i32"], result: "i32" }`; these are also the defaults. False: the definition is wrong.
    ThrowOr<bool> read(Agent& agent, quor::Object definition, Gc gc);

    std::uint32_t size() const { return interface_.nargs; }
    const NativeType& parameter(std::size_t at) const;
    const NativeType& result() const;
    /// For libffi, which doesn't change it.
    ffi_cif* interface() const { return &interface_; }

private:
    mutable ffi_cif interface_;
    std::uint8_t result_;  // an index in the table of types, as are the next
    std::array<std::uint8_t, most_parameters> parameters_;
    std::array<ffi_type*, most_parameters> types_;
};

}
