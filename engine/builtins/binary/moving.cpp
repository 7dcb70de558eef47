// The methods that copy or move elements as runs of bytes.

#include "engine/builtins/binary/binary.h"

namespace quor {

namespace {

// Implements the typed array methods that shift, fill, reverse or copy elements in bulk. Most of
// them start with `begin`, which validates the array and gives its length, and then convert their
// arguments. A conversion can call script, and script can shrink or detach the buffer, so a method
// that converts arguments looks at the array again afterwards and limits its work to what is still
// there. `to_reversed` and `with` leave the receiver alone and work on the result of `copy_of`.
ThrowOr<std::int64_t> begin(Agent& agent, Value this_value) {
    return static_cast<std::int64_t>(TRY(ValidateTypedArray(agent, this_value)).length());
}

Threw throw_no_memory(Agent& agent) { return agent.throw_range_error("Failed to allocate ArrayBuffer"); }

/// A new array of the same type with the first `length` elements. Vanished ones read as undefined, which is converted.
ThrowOr<Object> copy_of(Agent& agent, Object array, std::uint64_t length) {
    // The views are taken after the allocation, so both describe the arrays as they are when the
    // copy starts.
    const Object made = TRY(create_typed_array(agent, element_of(array), length));
    const View from = view(agent, array), to = view(agent, made);
    // If the caller read a length of 8 and the array has since shrunk to 5, five elements are
    // copied and the last three are left to the step below.
    const std::uint64_t present = std::min(length, from.length());
    copy_elements(to, from, present);
    with_run(to, [&]<class T>(auto run) {
        // ToNumber(undefined) is NaN, so the missing part of a float array must be filled with it.
        // Number types without NaN would convert it to 0, which a new array already holds.
        if constexpr (std::floating_point<T>) std::ranges::fill(run.subspan(present), static_cast<T>(std::nan("")));
    });
    return made;
}

}

namespace typed_array_builtins {

/// 23.2.3.6 %TypedArray%.prototype.copyWithin ( target, start [ , end ] )
ThrowOr<> copy_within(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    // All relative positions are resolved against this first length, even if a conversion below
    // changes the array.
    const std::int64_t length = TRY(begin(agent, this_value));
    const Scoped array(agent, Object(this_value));
    const std::int64_t to = TRY(relative_index(agent, arguments[0], length, gc));
    const std::int64_t from = TRY(relative_index(agent, arguments[1], length, gc));
    const std::int64_t end = TRY(relative_end(agent, arguments[2], length, gc));
    const View elements = TRY(revalidate(agent, *array));
    const auto now = static_cast<std::int64_t>(elements.length());
    // The terms are the range asked for, the room by the first length, and what is left now after
    // each position. For length 10, to 2, from 5 and end 10 they are 5, 8, 5 and 8, so 5 elements
    // move. Had the array shrunk to 7, they would be 5, 8, 2 and 5, and only 2 would move.
    const std::int64_t count = std::min({end - from, length - to, now - from, now - to});
    // The count is negative when `end` lies before `from` or the array shrank below a position, so
    // it has to be tested before the casts to unsigned.
    if (count > 0 && !copy_elements_at_once(elements.from(std::uint64_t(to)), elements.from(std::uint64_t(from)),
                                            std::uint64_t(count)))
        return throw_no_memory(agent);
    return *array;
}

/// 23.2.3.9 %TypedArray%.prototype.fill ( value [ , start [ , end ] ] )
ThrowOr<> fill(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const std::int64_t length = TRY(begin(agent, this_value));
    const Scoped array(agent, Object(this_value));
    // The value is converted once and before the positions, an order that script can observe
    // through its valueOf calls.
    const Scoped content(agent, TRY(to_content(agent, element_of(*array), arguments[0], gc)));
    const std::int64_t start = TRY(relative_index(agent, arguments[1], length, gc));
    std::int64_t end = TRY(relative_end(agent, arguments[2], length, gc));
    const View elements = TRY(revalidate(agent, *array));
    // With length 8 and no end given, a shrink to 5 during the conversions lowers `end` from 8 to
    // 5. A `start` of 6 then makes the range empty and nothing is written.
    end = std::min(end, static_cast<std::int64_t>(elements.length()));
    if (start >= end) return *array;
    with_run(elements, [&]<class T>(auto run) {
        const T x = element_from<T>(agent, *content);
        std::fill_n(run.data() + start, end - start, x);
    });
    return *array;
}

/// 23.2.3.25 %TypedArray%.prototype.reverse ( )
ThrowOr<> reverse(Agent& agent, Value this_value, Arguments, Gc) {
    // No argument is converted here, so no script comes between the validation and the swaps, and
    // the validated view can be used directly.
    with_run(TRY(ValidateTypedArray(agent, this_value)),
             []<class T>(auto run) { std::reverse(run.begin(), run.end()); });
    return this_value;
}

/// 23.2.3.32 %TypedArray%.prototype.toReversed ( )
ThrowOr<> to_reversed(Agent& agent, Value this_value, Arguments, Gc) {
    const std::int64_t length = TRY(begin(agent, this_value));
    // Without any conversion since `begin`, the length is still the present one and the copy is
    // complete.
    const Object made = TRY(copy_of(agent, Object(this_value), std::uint64_t(length)));
    with_run(view(agent, made), []<class T>(auto run) { std::reverse(run.begin(), run.end()); });
    return made;
}

/// 23.2.3.36 %TypedArray%.prototype.with ( index, value )
ThrowOr<> with(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const std::int64_t length = TRY(begin(agent, this_value));
    const Scoped array(agent, Object(this_value));
    const double relative = TRY(ToIntegerOrInfinity(agent, arguments[0], gc));
    // The sum is done in doubles so that infinities survive: with length 4, -1 becomes 3, while
    // -Infinity stays negative and fails the check below.
    const double index = relative >= 0 ? relative : static_cast<double>(length) + relative;
    const Scoped content(agent, TRY(to_content(agent, element_of(*array), arguments[1], gc)));
    // The index is checked only after the value was converted, against the present length. A
    // conversion that throws therefore wins over the range error.
    if (!(index >= 0 && index < static_cast<double>(view(agent, *array).length())))
        return agent.throw_range_error("Index out of bounds");
    // The copy has the length read at the start. If the array shrank meanwhile, `copy_of` fills in
    // for the vanished elements.
    const Object made = TRY(copy_of(agent, *array, std::uint64_t(length)));
    set_typed_element(agent, made, static_cast<std::int64_t>(index), *content);
    return made;
}

/// 23.2.3.26 %TypedArray%.prototype.set ( source [ , offset ] )
ThrowOr<> set(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    // Only the type is checked at first. Whether the array is still in bounds is decided after the
    // offset was converted, since that can run script.
    if (!this_value.is_typed_array()) return agent.throw_type_error("Expected this to be TypedArray");
    const Scoped array(agent, Object(this_value));
    const double offset = TRY(ToIntegerOrInfinity(agent, arguments[1], gc));
    // Positive infinity passes this test and is turned down in `check_room`, once the source is
    // known.
    if (offset < 0) return agent.throw_range_error("invalid array length");
    const std::uint64_t length = TRY(revalidate(agent, *array)).length();
    const auto check_room = [&](std::uint64_t count) -> ThrowOr<void> {
        if (std::isinf(offset)) return agent.throw_range_error("targetOffset must be less than infinity");
        // `count > length` must come first, or the unsigned subtraction would wrap. With length 10
        // and count 4, offsets up to 6 fit and 7 throws.
        if (count > length || offset > static_cast<double>(length - count))
            return agent.throw_range_error("source length out of target bounds");
        return {};
    };
    if (arguments[0].is_typed_array()) {  // 23.2.3.26.1 SetTypedArrayFromTypedArray
        const View source = TRY(revalidate(agent, Object(arguments[0])));
        TRY(check_room(source.length()));
        // Numbers and BigInts don't convert into each other, so such a mix is refused before
        // anything is written.
        if (holds_bigints(source.type) != holds_bigints(element_of(*array)))
            return agent.throw_type_error("source elements are incompatible with target");
        const View target = view(agent, *array).from(static_cast<std::uint64_t>(offset));
        // Both arrays may be views of one buffer. Where they overlap, the result must be as if the
        // whole source had been read before the first write.
        if (!copy_elements_at_once(target, source, source.length())) return throw_no_memory(agent);
        return undefined;
    }
    // 23.2.3.26.2 SetTypedArrayFromArrayLike
    const Scoped source(agent, TRY(ToObject(agent, arguments[0])));
    const std::int64_t count = TRY(length_of(agent, *source, gc));
    TRY(check_room(std::uint64_t(count)));
    const auto first = static_cast<std::int64_t>(offset);
    // Reading or converting an element can call script, so elements go one at a time. Those stored
    // before an exception stay stored.
    for (std::int64_t k = 0; k < count; ++k) {
        const Value element = TRY(read_element(agent, *source, k, gc));
        TRY(TypedArraySetElement(agent, *array, first + k, element, gc));
    }
    return undefined;
}

/// 23.2.3.27 %TypedArray%.prototype.slice ( start, end )
ThrowOr<> slice(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const std::int64_t length = TRY(begin(agent, this_value));
    const Scoped array(agent, Object(this_value));
    const std::int64_t start = TRY(relative_index(agent, arguments[0], length, gc));
    std::int64_t end = TRY(relative_end(agent, arguments[1], length, gc));
    const std::int64_t count = std::max(end - start, std::int64_t{0});
    const Object made = TRY(TypedArraySpeciesCreate(agent, *array, std::uint64_t(count), gc));
    // An empty result returns before the revalidation, so it doesn't matter here whether the
    // species constructor detached the source.
    if (count == 0) return made;
    const View from = TRY(revalidate(agent, *array)), to = view(agent, made);
    // For slice(2, 8) the new array was asked to hold 6. If the source is down to 5 elements by
    // now, `end` becomes 5, three are copied, and the rest of the new array stays as it was
    // created.
    end = std::min(end, static_cast<std::int64_t>(from.length()));
    if (start >= end) return made;
    // A species constructor may return an array of another length than asked for, so the target
    // limits the copy too.
    const std::uint64_t present = std::min(std::uint64_t(end - start), to.length());
    const View source = from.from(std::uint64_t(start));
    if (from.shared && to.shared && from.type == to.type) {
        if (!copy_elements_at_once(to, source, present)) return throw_no_memory(agent);
    } else {
        copy_elements(to, source, present);
    }
    return made;
}

/// 23.2.3.30 %TypedArray%.prototype.subarray ( start, end )
ThrowOr<> subarray(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!this_value.is_typed_array()) return agent.throw_type_error("Expected this to be TypedArray");
    const Scoped array(agent, Object(this_value));
    const Element type = element_of(*array);
    const auto length = static_cast<std::int64_t>(view(agent, *array).length());
    const std::int64_t start = TRY(relative_index(agent, arguments[0], length, gc));
    const std::int64_t end = TRY(relative_end(agent, arguments[1], length, gc));
    // The record is read after the argument conversions and no longer used once SpeciesConstructor
    // runs, as both can run script.
    const ViewHeapData& record = agent.heap[Index<ViewHeapData>(*array)];
    // A length-tracking array with no end given yields a subarray that tracks the buffer as well,
    // so no length is passed on.
    const bool follows = record.length == tracking && arguments[1].is_undefined();
    const std::int64_t count = std::max(end - start, std::int64_t{0});
    // The offset counts bytes from the start of the buffer: a view at byte 8 with 4-byte elements
    // and start 3 gives 8 + 3 * 4 = 20.
    const std::uint64_t offset = record.offset + std::uint64_t(start) * size_of(type);
    const Object constructor = TRY(SpeciesConstructor(agent, *array, constructor_of(type), gc));
    const Value values[] = {viewed_buffer(agent.heap, *array), Value::integer(static_cast<std::int64_t>(offset)),
                            Value::integer(count)};
    // Faster than ECMA-262's steps because the intrinsic constructor would do just this.
    if (constructor == agent.realm()[constructor_of(type)])
        return create_over_buffer(agent, type, Object(values[0]), values[1], follows ? undefined : values[2], gc);
    // When the result tracks its buffer, the constructor gets two arguments rather than a third
    // that is undefined, which script could tell apart.
    const Object made = TRY(Construct(agent, constructor, std::span(values, follows ? 2 : 3), {}, gc));
    const auto wanted = follows ? std::nullopt : std::optional(std::uint64_t(count));
    // Without a length there is nothing to compare with.
    TRY(check_constructed(agent, made, wanted));
    if (holds_bigints(element_of(made)) != holds_bigints(type))
        return agent.throw_type_error("can't convert BigInt to number");
    return made;
}

}

}
