// Pointers, and the memory behind them. The system does the copying, so that a wrong address is an error and no crash.
// Single numbers are read without it where that works (io/guarded_read.h), which is much faster.

#include <sys/uio.h>
#include <unistd.h>

#include "extensions/profile.h"
#include "io/guarded_read.h"
#include "io/io_error.h"
#include "runtime/bytes.h"

namespace quillmere {

/// A BigInt or what ToNumber makes of a value, cut to 64 bits. 0 when it can't be converted, whatever was thrown.
struct Integer {
    std::int64_t value;
    operator std::int64_t() const { return value; }
};
inline ThrowOr<Integer> convert_integer(Agent& agent, Value value, Gc gc) {
    if (value.is_bigint()) return Integer{static_cast<std::int64_t>(quor::bigint::to_uint64(agent, value))};
    ThrowOr<double> number = quor::ToNumber(agent, value, gc);
    if (number.threw()) return Integer{0};
    const double given = number.take();
    if (given >= 0x1p63) return Integer{std::numeric_limits<std::int64_t>::max()};
    if (given < -0x1p63) return Integer{std::numeric_limits<std::int64_t>::min()};
    return Integer{given == given ? static_cast<std::int64_t>(given) : 0};
}
template <>
struct Parameter<Integer> : ConvertedParameter<Integer, convert_integer> {};
/// A pointer, and what the script gave for it.
struct Pointer : Integer {
    Value given;
    /// BigInts beyond 56 bits are nobody's address, and stay as they are.
    bool is_far() const { return given.tag() == quor::Tag::BigInt; }
    std::uint64_t at(Integer offset) const { return static_cast<std::uint64_t>(value) + offset.value; }
};
template <>
struct Parameter<Pointer> : Parameter<Integer> {
    Pointer get(Agent&, Arguments arguments, std::uint32_t at) { return {value, arguments[at]}; }
};

namespace {

// --- Pointers: BigInts

ThrowOr<> ffi_pointer_create(Agent& agent, Value, Arguments arguments, Gc gc) {
    ThrowOr<double> number = quor::ToNumber(agent, arguments[0], gc);
    if (number.threw()) return agent.throw_type_error("Pointer value must be a number");
    const double given = number.take();
    if (given >= 0x1p64) return quor::bigint::from(agent, std::numeric_limits<std::uint64_t>::max());
    return quor::bigint::from(agent, given > 0 ? static_cast<std::uint64_t>(given) : 0);
}

/// Numbers are pointers, too: native functions answer them.
bool ffi_pointer_equals(Agent& agent, Value a, Value b) {
    if (a.is_null() && b.is_null()) return true;
    if (a.is_bigint() && b.is_bigint()) return quor::bigint::equal(agent.heap, a, b);
    if (a.is_bigint()) std::swap(a, b);
    if (!a.is_number() || !b.is_numeric()) return false;
    const double number = quor::number_of(agent.heap, a);
    if (b.is_number()) return number == quor::number_of(agent.heap, b);
    return number == number && quor::bigint::compare_to_double(agent.heap, b, number) == 0;
}

Value ffi_pointer_offset(Agent& agent, Pointer pointer, Integer offset) {
    return pointer.is_far() ? pointer.given : quor::bigint::from(agent, __int128{pointer.value} + offset.value);
}
Value ffi_pointer_value(Agent& agent, Pointer pointer) {
    return pointer.is_far() ? pointer.given : quor::bigint::from(agent, pointer.value);
}
Value ffi_pointer_of(Agent& agent, Bytes buffer) {
    return buffer.data() ? quor::bigint::from(agent, reinterpret_cast<std::uint64_t>(buffer.data())) : quor::null;
}

// --- Memory

/// `copy` is process_vm_readv or process_vm_writev, used on the own process. It may stop in front of a bad address.
ThrowOr<void> transfer(Agent& agent, decltype(process_vm_readv)* copy, std::span<std::byte> own,
                       std::uint64_t address) {
    static const pid_t self = getpid();
    while (!own.empty()) {
        const iovec here{own.data(), own.size()}, there{reinterpret_cast<void*>(address), own.size()};
        const ssize_t count = copy(self, &here, 1, &there, 1, 0);
        if (count <= 0) return agent.throw_error("Memory can't be accessed: " + system_error().text);
        own = own.subspan(static_cast<std::size_t>(count)), address += static_cast<std::uint64_t>(count);
    }
    return {};
}

/// The bytes of a buffer or view. Anything else is an error, since nothing would be copied.
ThrowOr<Bytes> given_bytes(Agent& agent, Value value) {
    if (!holds_bytes(value)) return agent.throw_type_error("Expected a buffer");
    return bytes_of(agent, value);
}

/// An ArrayBuffer with a copy.
ThrowOr<> ffi_read_memory(Agent& agent, Pointer pointer, Integer offset, Integer length) {
    const auto size = static_cast<std::uint64_t>(std::max<std::int64_t>(length, 0));
    const quor::Object buffer = TRY(quor::AllocateArrayBuffer(agent, size));
    TRY(transfer(agent, process_vm_readv, bytes_of(agent, buffer), pointer.at(offset)));
    return buffer;
}
ThrowOr<void> ffi_write_memory(Agent& agent, Pointer pointer, Integer offset, Value data) {
    return transfer(agent, process_vm_writev, TRY(given_bytes(agent, data)), pointer.at(offset));
}

/// Fills a buffer or view, and answers how many bytes that are.
ThrowOr<double> copy_memory(Agent& agent, Pointer pointer, Integer offset, Value destination) {
    const Bytes bytes = TRY(given_bytes(agent, destination));
    if (!read_guarded(pointer.at(offset), bytes)) TRY(transfer(agent, process_vm_readv, bytes, pointer.at(offset)));
    return static_cast<double>(bytes.size());
}
/// The bytes up to the first 0.
ThrowOr<ByteString> read_c_string(Agent& agent, Pointer pointer, Integer offset) {
    ByteString text;
    for (std::uint64_t address = pointer.at(offset);;) {
        std::array<char, 4096> page;  // the next one may not exist
        const std::size_t size = page.size() - address % page.size();
        TRY(transfer(agent, process_vm_readv, std::as_writable_bytes(std::span(page).first(size)), address));
        const auto end = std::find(page.data(), page.data() + size, '\0');
        text.append(page.data(), end);
        if (end != page.data() + size) return text;
        address += size;
    }
}

constexpr Op ops[] = {
    {"ffi_pointer_create", ffi_pointer_create, 1},     {"ffi_pointer_equals", op<ffi_pointer_equals>, 2},
    {"ffi_pointer_offset", op<ffi_pointer_offset>, 2}, {"ffi_pointer_value", op<ffi_pointer_value>, 1},
    {"ffi_pointer_of", op<ffi_pointer_of>, 1},         {"ffi_read_memory", op<ffi_read_memory>, 3},
    {"ffi_write_memory", op<ffi_write_memory>, 3},
};
constexpr Op native_ops[] = {
    {"copyMemory", op<copy_memory>, 3},
    {"readCString", op<read_c_string>, 2},
};

}

constinit const Extension ffi_memory_extension{.name = "quillmere:ffi/memory", .ops = ops, .native_ops = native_ops};

}
