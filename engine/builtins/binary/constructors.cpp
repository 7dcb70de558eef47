// 23.2.1 The %TypedArray% Intrinsic Object and 23.2.5 The TypedArray Constructors

#include "engine/builtins/binary/binary.h"
#include "engine/execution/iteration.h"

namespace quor {

// The object must already be known to be a typed array, as its tag is not tested here. A View
// taken before script ran must be replaced by the one answered here, because its bounds may have
// changed.
ThrowOr<View> revalidate(Agent& agent, Object array) {
    const View elements = view(agent, array);
    if (!elements.in_bounds) return agent.throw_type_error("TypedArray out of bounds");
    return elements;
}

ThrowOr<View> ValidateTypedArray(Agent& agent, Value value) {
    if (!value.is_typed_array()) return agent.throw_type_error("Expected this to be TypedArray");
    return revalidate(agent, Object(value));
}

// Without `length` the size is not tested. With it a longer array passes: asked for 4 elements, 6
// are accepted and 3 throw.
ThrowOr<Object> check_constructed(Agent& agent, Object made, std::optional<std::uint64_t> length) {
    const View elements = TRY(ValidateTypedArray(agent, made));
    if (length && elements.length() < *length) return agent.throw_type_error("TypedArray out of bounds");
    return made;
}

namespace {

/// 23.2.4.2 TypedArrayCreateFromConstructor ( constructor, « length » )
ThrowOr<Object> TypedArrayCreateFromConstructor(Agent& agent, Object constructor, std::uint64_t length, Gc gc) {
    const Value argument = make_number(agent.heap, length);
    return check_constructed(agent, TRY(Construct(agent, constructor, {&argument, 1}, {}, gc)), length);
}

}

ThrowOr<Object> TypedArraySpeciesCreate(Agent& agent, Object exemplar, std::uint64_t length, Gc gc) {
    // Read before SpeciesConstructor runs script, so that the unscoped exemplar is not needed
    // afterwards.
    const Element type = element_of(exemplar);
    const Object constructor = TRY(SpeciesConstructor(agent, exemplar, constructor_of(type), gc));
    // Faster than ECMA-262's steps because the intrinsic constructor would do just this.
    if (constructor == agent.realm()[constructor_of(type)]) return create_typed_array(agent, type, length);
    const Object made = TRY(TypedArrayCreateFromConstructor(agent, constructor, length, gc));
    // A species may choose another element type but not cross between numbers and BigInts: an
    // Int8Array may yield a Float64Array, not a BigInt64Array.
    if (holds_bigints(element_of(made)) != holds_bigints(type))
        return agent.throw_type_error("TypedArray species did not match exemplar");
    return made;
}

ThrowOr<Object> create_over_buffer(Agent& agent, Element type, Object buffer_, Value offset_value, Value length_value,
                                   Gc gc) {
    const std::uint64_t size = size_of(type);
    const Scoped buffer(agent, buffer_);
    // Scoped because converting the offset may run script before the length is looked at.
    const Scoped given_length(agent, length_value);
    const std::uint64_t offset = TRY(to_index(agent, offset_value, gc));
    if (offset % size != 0) return agent.throw_range_error("offset is not a multiple of the element size");
    // The 0 for an undefined length is a filler; the branches below test `given_length` again and
    // do not use `count` in that case.
    const std::uint64_t count = given_length->is_undefined() ? 0 : TRY(to_index(agent, *given_length, gc));
    const Index<BufferHeapData> index(*buffer);
    // The record is looked up after the last conversion, since either conversion could have
    // detached or resized the buffer. No script runs from here to create_view.
    const BufferHeapData& record = agent.heap[index];
    if (!record.block) return agent.throw_type_error("attempting to access detached ArrayBuffer");
    const std::uint64_t have = record.block->length;
    // This value survives just for a resizable buffer with no length given; the other branches
    // replace it with a count of bytes.
    std::uint64_t length = tracking;
    if (!given_length->is_undefined()) {
        // The first test keeps the subtraction from wrapping, and dividing avoids the overflow
        // that count * size could have. With 16 bytes, offset 8 and size 4, (16 - 8) / 4 = 2, so a
        // count of 2 passes and 3 throws.
        if (offset > have || count > (have - offset) / size)
            return agent.throw_range_error("offset is outside the bounds of the buffer");
        length = count * size;
    } else if (record.resizable) {
        // An offset equal to the buffer's length is allowed and gives a view that is empty for
        // now.
        if (offset > have) return agent.throw_range_error("offset is outside the bounds of the buffer");
    } else {
        // The offset is a multiple of the size already, so this makes the rest a whole number of
        // elements. A buffer of 10 bytes is refused for Int32.
        if (have % size != 0) return agent.throw_range_error("buffer length is not a multiple of the element size");
        if (offset > have) return agent.throw_range_error("new byte length is negative");
        // In bytes, not elements: 16 bytes with offset 4 leave 12, which is 3 elements of Int32.
        length = have - offset;
    }
    return create_view(agent, array_tag(type), index, offset, length);
}

namespace {

/// 23.2.5.1.2 InitializeTypedArrayFromTypedArray
ThrowOr<Object> create_from_typed_array(Agent& agent, Element type, Object source) {
    const View from = TRY(revalidate(agent, source));
    if (holds_bigints(type) != holds_bigints(from.type))
        return agent.throw_type_error("bigint elements are incompatible with number elements");
    const Object made = TRY(create_typed_array(agent, type, from.length()));
    // The new array is viewed after its creation, and `from` still holds because no script runs
    // between the check and the copy.
    copy_elements(view(agent, made), from, from.length());
    return made;
}

/// IteratorToList of what `method` answers for `iterable`; a plain Array is walked by its indexes.
ThrowOr<std::vector<Value>> list_from_iterator(Agent& agent, Value iterable, Value method, Gc gc) {
    const bool plainly = iterates_plainly(agent, iterable);
    if (plainly) {
        // An empty span falls through to the iterator, which gives the right list for an empty
        // array as well.
        if (const std::span<Value> elements = plain_slots(agent, Object(iterable)); !elements.empty())
            return std::vector(elements.begin(), elements.end());
    }
    // When iteration is not plain, the method that the caller fetched is used, because fetching it
    // again could run a getter a second time.
    Scoped record(agent,
                  TRY(plainly ? GetIterator(agent, iterable, gc) : GetIteratorFromMethod(agent, iterable, method, gc)));
    if (!plainly && !is_callable(agent, record->next)) return agent.throw_type_error("Not a callable object");
    // The list is scoped because each further step may run script while the earlier values are
    // still held.
    ScopedList list(agent);
    while (const std::optional<Value> value = TRY(IteratorStepValue(agent, record, gc))) list.push_back(*value);
    // The vector leaves the scope's protection here, so callers put it into a ScopedList at once,
    // before anything else can run.
    return std::move(list.items());
}

ThrowOr<Object> create_from_list(Agent& agent, Element type, const ScopedList<>& values, Gc gc) {
    const Scoped made(agent, TRY(create_typed_array(agent, type, values.size())));
    // Storing converts the value, which may run script or throw; the array is therefore scoped,
    // and a throw abandons it half filled.
    for (std::size_t k = 0; k < values.size(); ++k)
        TRY(TypedArraySetElement(agent, *made, static_cast<std::int64_t>(k), values[k], gc));
    return *made;
}

/// 23.2.5.1.5 InitializeTypedArrayFromArrayLike
ThrowOr<Object> create_from_array_like(Agent& agent, Element type, Object source_, Gc gc) {
    const Scoped source(agent, source_);
    // The length is read once and the array is made before the first element is read. Elements
    // that a getter adds to the source later are not taken.
    const std::int64_t length = TRY(length_of(agent, *source, gc));
    const Scoped made(agent, TRY(create_typed_array(agent, type, std::uint64_t(length))));
    for (std::int64_t k = 0; k < length; ++k) {
        const Value element = TRY(read_element(agent, *source, k, gc));
        TRY(TypedArraySetElement(agent, *made, k, element, gc));
    }
    return *made;
}

ThrowOr<Object> create_from_object(Agent& agent, Element type, Arguments arguments, Gc gc) {
    const Object first(arguments[0]);
    // The order of these cases matters: buffers and typed arrays are recognized before
    // Symbol.iterator is looked up, so an iterator set on them by a script has no effect here.
    if (first.tag() == Tag::ArrayBuffer || first.tag() == Tag::SharedArrayBuffer)
        return create_over_buffer(agent, type, first, arguments[1], arguments[2], gc);
    if (first.is_typed_array()) return create_from_typed_array(agent, type, first);
    const Value method = TRY(GetMethod(agent, first, WellKnownSymbol::Iterator, gc));
    // The source is read from the arguments again instead of from `first`, because GetMethod may
    // have run script in between. An object without an iterator counts as array-like.
    if (method.is_undefined()) return create_from_array_like(agent, type, Object(arguments[0]), gc);
    const ScopedList values(agent, TRY(list_from_iterator(agent, arguments[0], method, gc)));
    return create_from_list(agent, type, values, gc);
}

/// 23.2.5.1 TypedArray ( ...args )
template <Element type>
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target_, Gc gc) {
    // Chosen at compile time by using the element type as an index, so the rows of elements.def
    // must stand in the order of Element.
    constexpr auto default_prototype = [] {
        constexpr Intrinsic prototypes[] = {
#define ELEMENT(Name, type) Intrinsic::Name##ArrayPrototype,
#include "engine/values/elements.def"
        };
        return prototypes[std::size_t(type)];
    }();
    if (!new_target_)
        return agent.throw_type_error("calling a builtin TypedArray constructor without new is forbidden");
    const Scoped new_target(agent, Object(new_target_));
    // Scripts can observe the order of steps: a length is converted before the prototype is looked
    // up, while for an object the prototype comes first. With no argument the length converts to 0
    // and the array is empty.
    if (!arguments[0].is_object()) {
        const std::uint64_t length = TRY(to_index(agent, arguments[0], gc));
        const Object prototype = TRY(GetPrototypeFromConstructor(agent, *new_target, default_prototype, gc));
        const Object made = TRY(create_typed_array(agent, type, length));
        // The array is made with its ordinary prototype and then given the one found through
        // new.target, which differs for subclasses.
        adopt_prototype(agent, made, prototype);
        return made;
    }
    // Scoped, unlike the prototype in the branch above, because create_from_object can run script
    // before it is used.
    const Scoped prototype(agent, TRY(GetPrototypeFromConstructor(agent, *new_target, default_prototype, gc)));
    const Object made = TRY(create_from_object(agent, type, arguments, gc));
    adopt_prototype(agent, made, *prototype);
    return made;
}

// --- %TypedArray%

/// 23.2.1.1 %TypedArray% ( )
ThrowOr<> construct_abstract(Agent& agent, Value, Arguments, Value, Gc) {
    return agent.throw_type_error("Abstract class TypedArray not directly constructable");
}

/// 23.2.2.1 %TypedArray%.from ( source [ , mapper [ , thisArg ] ] )
ThrowOr<> from(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!is_constructor(agent, this_value)) return agent.throw_type_error("Not a constructor");
    const Scoped constructor(agent, Object(this_value));
    const bool mapping = !arguments[1].is_undefined();
    if (mapping && !is_callable(agent, arguments[1]))
        return agent.throw_type_error("The map function of Array.from is not callable");
    // Mapping and storing alternate, so the mapper for element k runs after element k - 1 has been
    // converted and stored. The mapper gets the value and its index.
    const auto store = [&](const Scoped<Object>& target, Value value, std::int64_t k) -> ThrowOr<void> {
        if (mapping) value = TRY(Call(agent, arguments[1], arguments[2], {value, Value::integer(k)}, gc));
        return TypedArraySetElement(agent, *target, k, value, gc);
    };
    const Value method = TRY(GetMethod(agent, arguments[0], WellKnownSymbol::Iterator, gc));
    if (!method.is_undefined()) {
        // The iterator is run to its end before the constructor is called, because the constructor
        // needs the length.
        const ScopedList values(agent, TRY(list_from_iterator(agent, arguments[0], method, gc)));
        // The constructor may answer a longer array than asked for; its elements past the list are
        // left as they are.
        const Scoped target(agent, TRY(TypedArrayCreateFromConstructor(agent, *constructor, values.size(), gc)));
        for (std::size_t k = 0; k < values.size(); ++k) TRY(store(target, values[k], static_cast<std::int64_t>(k)));
        return *target;
    }
    const Scoped source(agent, TRY(ToObject(agent, arguments[0])));
    const std::int64_t length = TRY(length_of(agent, *source, gc));
    // Unlike in the iterator path, the target exists before the first element is read, so reading,
    // mapping and storing interleave.
    const Scoped target(agent, TRY(TypedArrayCreateFromConstructor(agent, *constructor, std::uint64_t(length), gc)));
    for (std::int64_t k = 0; k < length; ++k) {
        const Value element = TRY(read_element(agent, *source, k, gc));
        TRY(store(target, element, k));
    }
    return *target;
}

/// 23.2.2.2 %TypedArray%.of ( ...items )
ThrowOr<> of(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!is_constructor(agent, this_value)) return agent.throw_type_error("Not a constructor");
    const Scoped made(agent, TRY(TypedArrayCreateFromConstructor(agent, Object(this_value), arguments.size(), gc)));
    // Items are converted one at a time, so when one throws, those before it have been stored
    // already.
    for (std::uint32_t k = 0; k < arguments.size(); ++k) TRY(TypedArraySetElement(agent, *made, k, arguments[k], gc));
    return *made;
}

constexpr BuiltinProperty properties[] = {
    {"from", 1, from},
    {"of", 0, of},
    link("prototype", Intrinsic::TypedArrayPrototype, Attributes(0)),
    species(),
};

// Templates because the size differs by element type; it is found on both the constructor and the
// prototype, for example 2 for Int16.
template <Element type, Intrinsic prototype>
constexpr BuiltinProperty constructor_properties[] = {
    constant("BYTES_PER_ELEMENT", size_of(type)),
    link("prototype", prototype, Attributes(0)),
};
template <Element type, Intrinsic constructor>
constexpr BuiltinProperty prototype_properties[] = {
    constant("BYTES_PER_ELEMENT", size_of(type)),
    link("constructor", constructor),
};

}

// Its constructor function throws with or without `new`; the object serves as the parent of the
// concrete constructors below and as the home of from and of.
const BuiltinConstructor builtins::typed_array{Intrinsic::TypedArray, "TypedArray", 0, construct_abstract, properties};

// Defines a constructor and a prototype for each row of elements.def. ELEMENT had another body
// earlier in this file and is not undefined here, so elements.def has to undefine it at its end. A
// new row also needs its two Intrinsic names and the two declarations in builtins.
#define ELEMENT(Name, type)                                                                                          \
    const BuiltinConstructor builtins::Name##Array{                                                                  \
        Intrinsic::Name##Array,                                                                                      \
        #Name "Array",                                                                                               \
        3,                                                                                                           \
        construct<Element::Name>,                                                                                    \
        constructor_properties<Element::Name, Intrinsic::Name##ArrayPrototype>,                                      \
        Intrinsic::TypedArray};                                                                                      \
    const BuiltinObject builtins::Name##Array_prototype{Intrinsic::Name##ArrayPrototype,                             \
                                                        prototype_properties<Element::Name, Intrinsic::Name##Array>, \
                                                        Intrinsic::TypedArrayPrototype};
#include "engine/values/elements.def"

}
