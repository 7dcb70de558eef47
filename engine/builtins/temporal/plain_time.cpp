// Temporal.PlainTime

#include "engine/builtins/temporal/temporal.h"
#include "engine/execution/builtin_table.h"

namespace quor {

namespace {

ThrowOr<temporal::PlainTime> this_time(Agent& agent, Value value) {
    if (value.tag() != Tag::PlainTime) return agent.throw_type_error("Object is not a Temporal PlainTime");
    return agent.heap[Index<PlainTimeHeapData>(value)].nanoseconds;
}

PlainTimeHeapData record_of(temporal::PlainTime time) {
    PlainTimeHeapData record;
    record.nanoseconds = time;
    return record;
}
Value make_time(Agent& agent, temporal::PlainTime time) { return Value(agent.heap.make(record_of(time)).word()); }

/// new Temporal.PlainTime ( [ hour [ , minute ... [ , nanosecond ] ] ] )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (!new_target)
        return agent.throw_type_error("calling a builtin Temporal.PlainTime constructor without new is forbidden");
    const Scoped target(agent, Object(new_target));
    std::array<double, 6> fields = {};
    for (std::uint32_t i = 0; i < fields.size(); ++i) {
        if (!arguments[i].is_undefined()) fields[i] = TRY(ToIntegerWithTruncation(agent, arguments[i], gc));
    }
    const temporal::PlainTime time = TRY(value_or_throw(agent, temporal::make_time(fields)));
    return construct_record(agent, record_of(time), *target, Intrinsic::TemporalPlainTimePrototype, gc);
}

template <temporal::Unit unit>
ThrowOr<> get(Agent& agent, Value this_value, Arguments, Gc) {
    return Value::integer(temporal::time_field(TRY(this_time(agent, this_value)), unit));
}

ThrowOr<> add(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const temporal::PlainTime time = TRY(this_time(agent, this_value));
    return make_time(agent, temporal::add_to_time(time, TRY(ToTemporalDuration(agent, arguments[0], gc))));
}
ThrowOr<> subtract(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const temporal::PlainTime time = TRY(this_time(agent, this_value));
    const temporal::Duration duration = TRY(ToTemporalDuration(agent, arguments[0], gc));
    return make_time(agent, temporal::add_to_time(time, temporal::negated(duration)));
}

ThrowOr<> round(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const temporal::PlainTime time = TRY(this_time(agent, this_value));
    const auto rounding = TRY(get_round_argument(agent, arguments[0], "rountTo cannot be undefined", gc));
    return make_time(agent, TRY(value_or_throw(agent, temporal::round_time(time, rounding))));
}

ThrowOr<> to_string(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const temporal::PlainTime time = TRY(this_time(agent, this_value));
    const Value options = TRY(GetOptionsObject(agent, arguments[0]));
    const temporal::Precision precision = TRY(get_precision(agent, options, gc));
    return make_string(agent, TRY(value_or_throw(agent, temporal::time_text(time, precision))));
}
ThrowOr<> to_json(Agent& agent, Value this_value, Arguments, Gc) {
    const temporal::PlainTime time = TRY(this_time(agent, this_value));
    return make_string(agent, TRY(value_or_throw(agent, temporal::time_text(time, {}))));
}

ThrowOr<> value_of(Agent& agent, Value, Arguments, Gc) {
    return agent.throw_type_error(
        "can't convert PlainTime to primitive type. Use PlainTime.prototype.equals() or PlainTime.compare() instead.");
}

constexpr BuiltinProperty prototype_properties[] = {
    link("constructor", Intrinsic::TemporalPlainTime),
    getter("hour", get<temporal::Unit::Hour>),
    getter("minute", get<temporal::Unit::Minute>),
    getter("second", get<temporal::Unit::Second>),
    getter("microsecond", get<temporal::Unit::Microsecond>),
    getter("nanosecond", get<temporal::Unit::Nanosecond>),
    getter("millisecond", get<temporal::Unit::Millisecond>),
    {"add", 1, add},
    {"round", 1, round},
    {"subtract", 1, subtract},
    {"toJSON", 0, to_json},
    {"toLocaleString", 0, to_json},
    {"toString", 0, to_string},
    {"valueOf", 0, value_of},
    tag("Temporal.PlainTime"),
};
constexpr BuiltinProperty constructor_properties[] = {
    link("prototype", Intrinsic::TemporalPlainTimePrototype, Attributes(0)),
};

}

const BuiltinObject builtins::plain_time_prototype{Intrinsic::TemporalPlainTimePrototype, prototype_properties};
const BuiltinConstructor builtins::plain_time{Intrinsic::TemporalPlainTime, "PlainTime", 0, construct,
                                              constructor_properties};

}
