// Destructuring, in declarations, parameters and assignments alike.

#include <algorithm>

#include "engine/bytecode/compiler/compiler.h"

namespace quor {

using namespace syntax;

// Takes the value to be taken apart from the result. Plain names are written at once; patterns and
// property targets first move it to a register, because their own code needs the result.
void Compiler::destructure(const Pattern& pattern, bool declares) {
    if (too_deep()) return;
    const Temporaries saved(*this);
    switch (pattern.kind) {
        case Kind::BindingIdentifier: return initialise(pattern.as<BindingIdentifier>());
        case Kind::Identifier:
            if (!pattern.as<Identifier>().dynamic) return write(pattern.as<Identifier>(), false);
            // A dynamic name is handled like a property below: its place is found first and
            // written afterwards.
            break;
        case Kind::Default: {
            // Leaves the chosen value in the result, where the inner target expects it.
            default_value(pattern.as<Default>());
            return destructure(*pattern.as<Default>().target, declares);
        }
        case Kind::ObjectPattern: {
            const Register source = allocate();
            store_result(source);
            return object_pattern(pattern.as<ObjectPattern>(), source, declares);
        }
        case Kind::ArrayPattern: {
            // The iterator takes three neighbouring registers, of which only the first is named
            // from here on. GetIterator finds the iterable in the result.
            const Register iterator = allocate(3);
            at(pattern);
            emit(Op::GetIterator, iterator);
            return array_pattern(pattern.as<ArrayPattern>(), iterator, declares);
        }
        default: break;
    }
    const Register value = allocate();
    // Finding the place may run code, as in [f().x] = list, and that would overwrite the value in
    // the result.
    store_result(value);
    const Place found = place(pattern);
    emit(Op::Load, value);
    put(found, false);
}

void Compiler::destructure(const Expression& source, const Pattern& pattern, bool declares) {
    const Temporaries saved(*this);
    if (pattern.kind == Kind::ObjectPattern)
        return object_pattern(pattern.as<ObjectPattern>(), operand(source, &pattern), declares);
    if (pattern.kind == Kind::ArrayPattern && source.kind == Kind::Array && is_plain(source.as<Array>())) {
        const List<Expression*> elements = source.as<Array>().elements;  // [a, b] = [b, a] needs no Array
        // All elements are computed into neighbouring registers before the first target is
        // written. That is why [a, b] = [b, a] swaps the two.
        const Register first = build_elements(elements), iterator = allocate(3);
        at(pattern);
        emit(Op::GetIteratorOf, iterator, first, static_cast<std::uint32_t>(elements.size()));
        return array_pattern(pattern.as<ArrayPattern>(), iterator, declares);
    }
    value(source);
    destructure(pattern, declares);
}

/// An undefined result becomes the value behind `=`.
void Compiler::default_value(const Default& choice) {
    Label present;
    // Only undefined is replaced, so null stays. On either path the value ends up in the result.
    jump(Op::JumpIfNotUndefined, present, result_register());
    const Pattern& target = *choice.target;
    // An anonymous function behind `=` is named after its target, but only if that is a bare
    // identifier. Properties and parenthesised names give it no name.
    const NameId name = target.kind == Kind::BindingIdentifier                     ? target.as<BindingIdentifier>().name
                        : target.kind == Kind::Identifier && !target.parenthesised ? target.as<Identifier>().name
                                                                                   : NameId{name_empty};
    named_value(*choice.initialiser, text(name));
    bind(present);
}

void Compiler::object_pattern(const ObjectPattern& pattern, Register source, bool declares) {
    // Reading a property of null or undefined throws by itself, see Code::patterns.
    if (pattern.properties.empty() || pattern.properties[0].computed) {
        // With no property there is no read that could throw, and a computed first key would run
        // its code before the first read. Both cases need an explicit check.
        emit(Op::Load, source);
        at(pattern);
        emit(Op::ToObjectOrThrow);
    }
    Register keys = none;
    if (pattern.rest) {  // CopyRest wants the keys behind the object
        // The object is followed by one register for each key, so two properties take three
        // registers. They are allocated ahead of the loop, whose temporaries end with each
        // property.
        const Register object = allocate(1 + static_cast<std::uint32_t>(pattern.properties.size()));
        emit(Op::Move, object, source);
        source = object, keys = object + 1;
    }
    const auto at_key = [&](const Expression& key) {
        // Records the position of the next instruction, so this has to be called directly before
        // the one that reads the property.
        code_.patterns.push_back(position());
        at(key);
    };
    for (const PatternProperty& property : pattern.properties) {
        const Temporaries saved(*this);
        const Register key = keys == none ? none : keys++;
        if (property.computed) {
            const Register own = key == none ? allocate() : key;
            build(*property.key, own);
            at(*property.key);
            // Converts the key in its register before the read, so a key object is converted just
            // once and CopyRest finds the finished key there.
            emit(Op::ToPropertyKey, own);
            at_key(*property.key);
            emit(Op::GetElement, source, own, nowhere);
        } else {
            const Value name = literal_key(*property.key);
            const std::uint32_t name_constant = constant(name);
            if (key != none) emit_wide(Op::LoadConstantTo, key, name_constant);
            // GetNamed has 16 bits for its constant, so a constant past 65535 goes through a
            // register, and so does an integer key. With a rest element the key is already in one.
            if (name.is_integer() || name_constant > 0xFFFF) {
                const Register own = key == none ? allocate() : key;
                if (key == none) emit_wide(Op::LoadConstantTo, own, name_constant);
                at_key(*property.key);
                emit(Op::GetElement, source, own, nowhere);
            } else {
                at_key(*property.key);
                emit(Op::GetNamed, source, nowhere, name_constant);
            }
        }
        destructure(*property.target, declares);
    }
    if (!pattern.rest) return;
    at(pattern);
    // The keys read above lie right behind the object, so their number is all that CopyRest needs
    // to leave them out.
    emit(Op::CopyRest, source, static_cast<std::uint32_t>(pattern.properties.size()));
    destructure(*pattern.rest, declares);
}

/// Takes a target's value from the iterator. `[object().key] = ...`: the object comes before the iterator's step.
void Compiler::array_element(const Pattern& target, Op step, Register iterator, bool declares) {
    const Temporaries saved(*this);
    const Pattern& inner = target.kind == Kind::Default ? *target.as<Default>().target : target;
    const bool is_property =
        inner.kind == Kind::Member || inner.kind == Kind::Index || inner.kind == Kind::PrivateMember;
    // Other targets have no place to find in advance and leave everything, their default included,
    // to destructure().
    const Place found = is_property ? place(inner, &target) : Place{};
    at(target);
    emit(step, iterator);
    if (!is_property) return destructure(target, declares);
    // Property targets bypass destructure(), so the default is applied here, between the
    // iterator's step and the write.
    if (&inner != &target) default_value(target.as<Default>());
    put(found, false);
}

void Compiler::array_pattern(const ArrayPattern& pattern, Register iterator, bool declares) {
    // Holes and plain locals run no code that could throw. An error from the iterator itself
    // doesn't call for closing it, so such patterns do without a protected region.
    const auto cannot_throw = [&](const Pattern* target) {
        return !target || assignable_local(*target) != none || local_to_initialise(*target) != none;
    };
    const bool safe = std::ranges::all_of(pattern.elements, cannot_throw) && cannot_throw(pattern.rest);
    const auto elements = [&] {
        for (const Pattern* element : pattern.elements) {
            if (element) {
                array_element(*element, Op::IteratorStep, iterator, declares);
            } else {
                at(pattern);
                // A hole still takes a value from the iterator and drops it.
                emit(Op::IteratorStep, iterator);
            }
        }
        if (pattern.rest) array_element(*pattern.rest, Op::IteratorRest, iterator, declares);
    };
    if (safe) {
        elements();
        // A rest element runs the iterator to its end, after which there is nothing to close.
        if (!pattern.rest) emit(Op::IteratorClose, iterator);
        return;
    }
    const Register scope = allocate();
    Label failed, end;
    Region region;
    emit(Op::SaveScope, scope);
    begin_region(region, failed);
    {
        const Inside control(*this, {.kind = Control::Iterator, .iterator = iterator, .region = &region});
        elements();
    }
    end_region(region);
    // Closing lies behind the end of the region, so an error thrown by it doesn't arrive at
    // `failed` and close the iterator a second time.
    if (!pattern.rest) emit(Op::IteratorClose, iterator);
    jump(Op::Jump, end);
    bind(failed);
    close_and_throw(iterator, scope, false);
    bind(end);
}

}
