// Temporal.Duration, and the Temporal object itself. Durations have no members: the other classes take and give them.

#include "engine/builtins/temporal/temporal.h"
#include "engine/execution/builtin_table.h"

namespace quor {

namespace {

// Refuses a fraction such as 1.5 instead of cutting it, unlike ToIntegerWithTruncation. The test
// for finite numbers is needed besides the other, because truncating infinity gives infinity and
// would pass.
ThrowOr<double> ToIntegerIfIntegral(Agent& agent, Value value, Gc gc) {
    const double number = TRY(ToNumber(agent, value, gc));
    if (!std::isfinite(number) || std::trunc(number) != number)
        return agent.throw_range_error("Number must be integral");
    return number;
}

DurationHeapData record_of(const temporal::Duration& duration) {
    DurationHeapData record;
    record.parts = duration;
    return record;
}

/// new Temporal.Duration ( [ years [ , months ... [ , nanoseconds ] ] ] )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    // Without new there is no target. This is checked before any argument is converted, so no
    // script code of the arguments runs in that case.
    if (!new_target)
        return agent.throw_type_error("calling a builtin Temporal.Duration constructor without new is forbidden");
    // Held in a Scoped because converting the arguments may run script code, while the target is
    // needed after that to construct the object.
    const Scoped target(agent, Object(new_target));
    // Parts that are left out or undefined stay zero: the arguments 1, undefined, 2 give one year,
    // no months and two weeks. The argument positions must agree with the DurationPart values, by
    // which ToTemporalDuration fills an array of the same kind for make_duration.
    std::array<double, 10> parts = {};
    for (std::uint32_t i = 0; i < parts.size(); ++i) {
        if (!arguments[i].is_undefined()) parts[i] = TRY(ToIntegerIfIntegral(agent, arguments[i], gc));
    }
    // The parts are checked together before the object exists, so a refused combination throws and
    // no object is made.
    const temporal::Duration duration = TRY(value_or_throw(agent, temporal::make_duration(parts)));
    return construct_record(agent, record_of(duration), *target, Intrinsic::TemporalDurationPrototype, gc);
}

constexpr BuiltinProperty prototype_properties[] = {
    link("constructor", Intrinsic::TemporalDuration),
    tag("Temporal.Duration"),
};
// No attributes are set: the prototype link can't be written, enumerated or reconfigured.
constexpr BuiltinProperty constructor_properties[] = {
    link("prototype", Intrinsic::TemporalDurationPrototype, Attributes(0)),
};
constexpr BuiltinProperty temporal_properties[] = {
    link("Instant", Intrinsic::TemporalInstant),
    link("PlainTime", Intrinsic::TemporalPlainTime),
    link("Duration", Intrinsic::TemporalDuration),
    tag("Temporal"),
};

}

// For durations the engine has computed itself. It doesn't check the parts, so callers pass a
// duration that has come through a checked result. Unlike construct it has no new target to
// consider.
Value make_duration(Agent& agent, const temporal::Duration& duration) {
    return Value(agent.heap.make(record_of(duration)).word());
}

// Accepts a Duration, a text or an object with unit properties. A number is refused with a
// TypeError and is not turned into text first.
ThrowOr<temporal::Duration> ToTemporalDuration(Agent& agent, Value item, Gc gc) {
    // A real Duration is copied from its record without reading properties, so no script code
    // runs.
    if (item.tag() == Tag::Duration) return agent.heap[Index<DurationHeapData>(item)].parts;
    if (item.is_string()) {
        const String text(item);
        return value_or_throw(agent, temporal::parse_duration(text_of(agent, text)));
    }
    if (!item.is_object()) return agent.throw_type_error("item is not a string");

    struct Property {
        PropertyKey key;
        temporal::DurationPart part;
    };
    // Listed alphabetically because scripts can observe the order of the reads: for an object with
    // hours and days, days is read first. The part beside each key gives its place in the array,
    // which keeps the reading order apart from the storage order. A new entry must keep the
    // alphabetical order.
    static constexpr Property properties[] = {
        {"days", temporal::Days},
        {"hours", temporal::Hours},
        {"microseconds", temporal::Microseconds},
        {"milliseconds", temporal::Milliseconds},
        {"minutes", temporal::Minutes},
        {"months", temporal::Months},
        {"nanoseconds", temporal::Nanoseconds},
        {"seconds", temporal::Seconds},
        {"weeks", temporal::Weeks},
        {"years", temporal::Years},
    };
    const Scoped object(agent, Object(item));
    std::array<double, 10> parts = {};
    // Tells an object with no known unit from one whose units are all zero, as parts looks the
    // same for both: { hours: 0 } is a valid duration, { hour: 1 } throws.
    bool any = false;
    for (const auto& [key, part] : properties) {
        // A property is read and converted before the next is read, so a bad value for days throws
        // before hours is looked at. The object is fetched from its Scoped again each time, since
        // getters and conversions may run script code.
        const Value value = TRY(Get(agent, *object, key, gc));
        if (value.is_undefined()) continue;
        parts[part] = TRY(ToIntegerIfIntegral(agent, value, gc));
        any = true;
    }
    if (!any) return agent.throw_type_error("Duration must have at least one unit");
    return value_or_throw(agent, temporal::make_duration(parts));
}

const BuiltinObject builtins::temporal_object{Intrinsic::Temporal, temporal_properties};
const BuiltinObject builtins::duration_prototype{Intrinsic::TemporalDurationPrototype, prototype_properties};
// The length is 0 because every argument is optional.
const BuiltinConstructor builtins::duration{Intrinsic::TemporalDuration, "Duration", 0, construct,
                                            constructor_properties};

}
