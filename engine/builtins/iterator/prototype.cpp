// 27.1.4 The %Iterator.prototype% Object: the methods that consume an iterator. And 27.1.5, %AsyncIteratorPrototype%.

#include "engine/execution/builtin_table.h"
#include "engine/execution/iteration.h"
#include "engine/objects/array.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

/// How all methods begin: the receiver is an object, the callback (if there is a `complaint` about it) a function.
ThrowOr<IteratorRecord> open(Agent& agent, Value this_value, Arguments arguments, std::string_view complaint, Gc gc) {
    if (!this_value.is_object()) return agent.throw_type_error("'this' is not an object");
    if (!complaint.empty() && !is_callable(agent, arguments[0])) {
        const Threw threw = agent.throw_type_error(complaint);
        close_after_throw(agent, Scoped(agent, IteratorRecord{this_value, undefined}), gc);
        return threw;
    }
    const IteratorRecord record = TRY(GetIteratorDirect(agent, Object(this_value), gc));
    if (!is_callable(agent, record.next)) return agent.throw_type_error("Not a callable object");
    return record;
}

/// Calls the callback with each value and its number. `step(result, value)` answers false to stop, which closes the
/// iterator.
ThrowOr<void> each(Agent& agent, Value this_value, Arguments arguments, std::string_view complaint, auto&& step,
                   Gc gc) {
    Scoped record(agent, TRY(open(agent, this_value, arguments, complaint, gc)));
    Scoped<Value> value(agent, undefined);
    for (std::int64_t counter = 0;; ++counter) {
        const std::optional<Value> next = TRY(IteratorStepValue(agent, record, gc));
        if (!next) return {};
        value = *next;
        const ThrowOr<> result = Call(agent, arguments[0], undefined, {*value, Value::integer(counter)}, gc);
        if (result.threw()) return close_after_throw(agent, record, gc);
        if (!step(result.take(), value)) return IteratorClose(agent, record, gc);
    }
}

/// 27.1.4.3 Iterator.prototype.every ( predicate )
ThrowOr<> every(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    bool all = true;
    const auto step = [&](Value result, auto&) { return all = ToBoolean(agent, result); };
    TRY(each(agent, this_value, arguments, "'predicate' is not callable", step, gc));
    return boolean(all);
}

/// 27.1.4.5 Iterator.prototype.find ( predicate )
ThrowOr<> find(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    Scoped<Value> found(agent, undefined);
    const auto step = [&](Value result, const Scoped<Value>& value) {
        if (!ToBoolean(agent, result)) return true;
        found = *value;
        return false;
    };
    TRY(each(agent, this_value, arguments, "'predicate' is not callable", step, gc));
    return *found;
}

/// 27.1.4.7 Iterator.prototype.forEach ( procedure )
ThrowOr<> for_each(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    TRY(each(
        agent, this_value, arguments, "'procedure' is not callable", [](auto&&...) { return true; }, gc));
    return undefined;
}

/// 27.1.4.10 Iterator.prototype.some ( predicate )
ThrowOr<> some(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    bool found = false;
    const auto step = [&](Value result, auto&) { return !(found = ToBoolean(agent, result)); };
    TRY(each(agent, this_value, arguments, "'predicate' is not callable", step, gc));
    return boolean(found);
}

/// 27.1.4.9 Iterator.prototype.reduce ( reducer [ , initialValue ] )
ThrowOr<> reduce(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    Scoped record(agent, TRY(open(agent, this_value, arguments, "'reducer' is not callable", gc)));
    Scoped accumulator(agent, arguments[1]);
    std::int64_t counter = 0;
    if (arguments.size() < 2) {
        const std::optional<Value> first = TRY(IteratorStepValue(agent, record, gc));
        if (!first) return agent.throw_type_error("'this' was done");
        accumulator = *first;
        counter = 1;
    }
    for (;; ++counter) {
        const std::optional<Value> value = TRY(IteratorStepValue(agent, record, gc));
        if (!value) return *accumulator;
        const ThrowOr<> result =
            Call(agent, arguments[0], undefined, {*accumulator, *value, Value::integer(counter)}, gc);
        if (result.threw()) return close_after_throw(agent, record, gc);
        accumulator = result.take();
    }
}

/// 27.1.4.12 Iterator.prototype.toArray ( )
ThrowOr<> to_array(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    Scoped record(agent, TRY(open(agent, this_value, arguments, "", gc)));
    const Scoped made(agent, create_array(agent));
    for (;;) {
        const std::optional<Value> value = TRY(IteratorStepValue(agent, record, gc));
        if (!value) return *made;
        push_element(agent, *made, *value);
    }
}

/// 27.1.4.14.1 get Iterator.prototype [ %Symbol.toStringTag% ]
ThrowOr<> get_tag(Agent&, Value, Arguments, Gc) { return builtin("Iterator"); }

/// 27.1.4.14.2 set Iterator.prototype [ %Symbol.toStringTag% ]: SetterThatIgnoresPrototypeProperties
ThrowOr<> set_tag(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!this_value.is_object()) return agent.throw_type_error("this value is not an object");
    if (this_value == agent.realm()[Intrinsic::IteratorPrototype])
        return agent.throw_type_error("Could not create property");
    const Scoped object(agent, Object(this_value));
    constexpr PropertyKey key = WellKnownSymbol::ToStringTag;
    if (TRY(get_own_property(agent, *object, key, gc))) {
        TRY(Set(agent, *object, key, arguments[0], OnRefusal::Throw, gc));
    } else {
        TRY(CreateDataPropertyOrThrow(agent, *object, key, arguments[0], gc));
    }
    return undefined;
}

constexpr BuiltinProperty properties[] = {
    {"[Symbol.iterator]", 0, return_this},
    {"every", 1, every},
    {"find", 1, find},
    {"forEach", 1, for_each},
    {"some", 1, some},
    {"reduce", 1, reduce},
    {"toArray", 0, to_array},
    accessor("[Symbol.toStringTag]", get_tag, set_tag),
};
constexpr BuiltinProperty async_properties[] = {{"[Symbol.asyncIterator]", 0, return_this}};

}

const BuiltinObject builtins::iterator_prototype{Intrinsic::IteratorPrototype, properties};
const BuiltinObject builtins::async_iterator_prototype{Intrinsic::AsyncIteratorPrototype, async_properties};

}
