// 25.4 The Atomics Object

#include "engine/builtins/binary/atomics.h"

namespace quor {

// The kind of array is judged after ValidateTypedArray, so a value that is no typed array, or one
// out of bounds, throws its own error first. With `waitable` just Int32 and BigInt64 pass; without
// it Uint8Clamped, Float32 and Float64 are refused.
ThrowOr<View> ValidateIntegerTypedArray(Agent& agent, Value array, bool waitable) {
    const View elements = TRY(ValidateTypedArray(agent, array));
    const bool usable = waitable ? elements.type == Element::Int32 || elements.type == Element::BigInt64
                                 : elements.type != Element::Uint8Clamped && elements.type != Element::Float32 &&
                                       elements.type != Element::Float64;
    if (!usable) return agent.throw_type_error("cannot use TypedArray in Atomics");
    return elements;
}

// Converting the index can run script, so `length` may be out of date by the comparison. Whoever
// goes on to touch the element must test the index once more, as Place::change does.
ThrowOr<std::uint64_t> ValidateAtomicAccess(Agent& agent, std::uint64_t length, Value index_value, Gc gc) {
    const std::uint64_t index = TRY(to_index(agent, index_value, gc));
    if (index >= length) return agent.throw_range_error("accessIndex out of bounds");
    return index;
}

namespace {

/// An element of a typed array, found before the conversion of a value may have changed the buffer.
class Place {
public:
    static ThrowOr<Place> find(Agent& agent, Arguments arguments, Gc gc) {
        const std::uint64_t length = TRY(ValidateIntegerTypedArray(agent, arguments[0], false)).length();
        return Place(arguments, TRY(ValidateAtomicAccess(agent, length, arguments[1], gc)));
    }
    Element type() const { return element_of(arguments_[0]); }

    /// What `operation(std::atomic_ref<T>)` answers, as a value. The operands have been converted.
    ThrowOr<> change(Agent& agent, auto&& operation) const {
        // A fresh View is needed because converting an operand may have detached or shrunk the
        // buffer since find.
        const View elements = TRY(revalidate(agent, Object(arguments_[0])));
        // With index 5 found in an array of 8 elements, a valueOf that shrinks it to 4 ends here
        // in a RangeError instead of an access past the end.
        if (index_ >= elements.length()) return agent.throw_range_error("accessIndex out of bounds");
        return with_element(elements.type, [&]<class T>() -> Value {
            // with_element instantiates the lambda for floating types too, for which the bitwise
            // operations would not compile.
            if constexpr (std::integral<T>) {
                std::atomic_ref<T> element(reinterpret_cast<T*>(elements.data)[index_]);
                return element_value<T>(agent, operation(element));
            } else {
                return undefined;  // refused before
            }
        });
    }

private:
    Place(Arguments arguments, std::uint64_t index) : arguments_(arguments), index_(index) {}
    // The arguments and the index are kept rather than a View, whose pointer and length could go
    // stale while script runs.
    Arguments arguments_;
    std::uint64_t index_;
};

/// A Number without fraction, or a BigInt.
ThrowOr<> to_operand(Agent& agent, Element type, Value value, Gc gc) {
    // The fraction is dropped here, but the narrowing to the element's width waits for
    // element_from, so that store can still answer the unnarrowed number.
    if (holds_bigints(type)) return ToBigInt(agent, value, gc);
    return make_number(agent.heap, TRY(ToIntegerOrInfinity(agent, value, gc)));
}

/// 25.4.3.17 AtomicReadModifyWrite: Atomics.add, and, exchange, or, sub and xor ( typedArray, index, value )
template <auto operation>
ThrowOr<> modify(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Place place = TRY(Place::find(agent, arguments, gc));
    const Value operand = TRY(to_operand(agent, place.type(), arguments[2], gc));
    // Script runs in the two conversions above and not after change has checked the place.
    // Overflow wraps: adding 1 to an Int8 element of 127 stores -128 and answers 127.
    return place.change(agent, [&]<class T>(std::atomic_ref<T> element) {
        return static_cast<T>(operation(element, element_from<T>(agent, operand)));
    });
}

/// 25.4.6 Atomics.compareExchange ( typedArray, index, expectedValue, replacementValue )
ThrowOr<> compare_exchange(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Place place = TRY(Place::find(agent, arguments, gc));
    // Scoped because converting the replacement may run script while this operand, possibly a
    // BigInt on the heap, is still needed.
    const Scoped expected(agent, TRY(to_operand(agent, place.type(), arguments[2], gc)));
    const Value replacement = TRY(to_operand(agent, place.type(), arguments[3], gc));
    return place.change(agent, [&]<class T>(std::atomic_ref<T> element) {
        T found = element_from<T>(agent, *expected);
        // On failure this writes the element's value into `found`; on success `found` equals it
        // already. Expecting 5 and replacing with 9, an element of 5 becomes 9 and the answer is
        // 5, while an element of 7 stays and the answer is 7.
        element.compare_exchange_strong(found, element_from<T>(agent, replacement));
        return found;
    });
}

/// 25.4.8 Atomics.isLockFree ( size )
ThrowOr<> is_lock_free(Agent& agent, Value, Arguments arguments, Gc gc) {
    // A missing size converts to 0 and answers false.
    const double size = TRY(ToIntegerOrInfinity(agent, arguments[0], gc));
    return boolean(size == 1 || size == 2 || size == 4 || size == 8);
}

/// 25.4.9 Atomics.load ( typedArray, index )
ThrowOr<> load(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Place place = TRY(Place::find(agent, arguments, gc));
    // Reading needs the second check as well, since the index's own conversion may have shrunk the
    // buffer.
    return place.change(agent, []<class T>(std::atomic_ref<T> element) { return element.load(); });
}

/// 25.4.11 Atomics.store ( typedArray, index, value )
ThrowOr<> store(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Place place = TRY(Place::find(agent, arguments, gc));
    const Value operand = TRY(to_operand(agent, place.type(), arguments[2], gc));
    TRY(place.change(agent, [&]<class T>(std::atomic_ref<T> element) {
        const T x = element_from<T>(agent, operand);
        element.store(x);
        return x;
    }));
    // The answer is the converted operand, not what the element holds: storing 300.5 in a
    // Uint8Array answers 300.
    return operand;
}

// The operations are captureless lambdas given as template arguments, so that modify becomes a
// separate plain function for each of them.
constexpr BuiltinProperty properties[] = {
    {"add", 3, modify<[](auto element, auto x) { return element.fetch_add(x); }>},
    {"and", 3, modify<[](auto element, auto x) { return element.fetch_and(x); }>},
    {"compareExchange", 4, compare_exchange},
    {"exchange", 3, modify<[](auto element, auto x) { return element.exchange(x); }>},
    {"isLockFree", 1, is_lock_free},
    {"load", 2, load},
    {"or", 3, modify<[](auto element, auto x) { return element.fetch_or(x); }>},
    {"store", 3, store},
    {"sub", 3, modify<[](auto element, auto x) { return element.fetch_sub(x); }>},
    {"wait", 4, atomics_wait},
    {"waitAsync", 4, atomics_wait_async},
    {"notify", 3, atomics_notify},
    {"xor", 3, modify<[](auto element, auto x) { return element.fetch_xor(x); }>},
    tag("Atomics"),
};

}

const BuiltinObject builtins::atomics{Intrinsic::Atomics, properties};

}
