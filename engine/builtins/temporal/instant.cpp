// Temporal.Instant

#include "engine/builtins/temporal/temporal.h"
#include "engine/execution/builtin_table.h"
#include "engine/values/bigint.h"

namespace quor {

namespace {

// The methods on the prototype call this before they convert arguments, so a wrong receiver throws
// first. The count is returned by value, so callers need no Scoped to keep it while script code
// runs.
ThrowOr<temporal::Instant> this_instant(Agent& agent, Value value) {
    if (value.tag() != Tag::Instant) return agent.throw_type_error("Object is not a Temporal Instant");
    return agent.heap[Index<InstantHeapData>(value)].nanoseconds;
}

InstantHeapData record_of(temporal::Instant instant) {
    InstantHeapData record;
    record.nanoseconds = instant;
    return record;
}
// Makes the object without testing the range, so the count must come from an existing instant or a
// checked result. The overload below does that check for freshly computed counts.
Value make_instant(Agent& agent, temporal::Instant instant) {
    return Value(agent.heap.make(record_of(instant)).word());
}
/// The instant, when it is within the valid range.
ThrowOr<> make_instant(Agent& agent, const temporal::Result<temporal::Instant>& instant) {
    return make_instant(agent, TRY(value_or_throw(agent, instant)));
}

ThrowOr<temporal::Instant> ToTemporalInstant(Agent& agent, Value item, Gc gc) {
    if (item.tag() == Tag::Instant) return this_instant(agent, item);
    // Objects get the chance to convert themselves to text. A primitive that isn't a string is
    // then refused instead of being converted: 0 throws a TypeError and is not parsed as "0".
    const Value primitive = TRY(ToPrimitive(agent, item, Hint::String, gc));
    if (!primitive.is_string()) return agent.throw_type_error("Item is not a String");
    const String text(primitive);
    return value_or_throw(agent, temporal::parse_instant(text_of(agent, text)));
}

/// An argument that counts nanoseconds since 1970.
ThrowOr<temporal::Instant> read_epoch_nanoseconds(Agent& agent, Value value, Gc gc) {
    // ToBigInt throws for a Number, so counts come as a BigInt or as something that converts to
    // one. For values beyond 1e22 either way, the code below passes on 2 to the power of 100,
    // about 1.27e30, which make_instant refuses, so a huge BigInt ends in the same error as one
    // just past the limit.
    const Value nanoseconds = TRY(ToBigInt(agent, value, gc));
    // Far beyond the limit, which make_instant knows exactly, a BigInt need not fit 128 bits.
    if (bigint::compare_to_double(agent.heap, nanoseconds, -1e22) < 0 ||
        bigint::compare_to_double(agent.heap, nanoseconds, 1e22) > 0)
        return value_or_throw(agent, temporal::make_instant(temporal::Instant{1} << 100));
    // A count may need more than 64 bits, since 1e22 exceeds 2 to the power of 64, so it is taken
    // out in two halves. The shift rounds down, which suits two's complement: for -1 both halves
    // are all ones and join to -1 again. For 2 to the power of 64 plus 5 the halves are 1 and 5.
    const Value high = TRY(bigint::shift_right(agent, nanoseconds, bigint::from(agent, std::int64_t{64})));
    // The high half is widened before it is shifted, as a shift by 64 is undefined for a 64-bit
    // number. The halves are joined unsigned, and the sign comes back with the cast below.
    const auto bits =
        static_cast<unsigned __int128>(bigint::to_uint64(agent, high)) << 64 | bigint::to_uint64(agent, nanoseconds);
    return value_or_throw(agent, temporal::make_instant(static_cast<temporal::Instant>(bits)));
}

/// new Temporal.Instant ( epochNanoseconds )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (!new_target)
        return agent.throw_type_error("calling a builtin Temporal.Instant constructor without new is forbidden");
    // Held in a Scoped because converting the argument may run script code before the target is
    // used.
    const Scoped target(agent, Object(new_target));
    const temporal::Instant instant = TRY(read_epoch_nanoseconds(agent, arguments[0], gc));
    return construct_record(agent, record_of(instant), *target, Intrinsic::TemporalInstantPrototype, gc);
}

ThrowOr<> from(Agent& agent, Value, Arguments arguments, Gc gc) {
    // Given an Instant, this still makes a new object, so the result is never identical to the
    // argument.
    return make_instant(agent, TRY(ToTemporalInstant(agent, arguments[0], gc)));
}
ThrowOr<> from_epoch_milliseconds(Agent& agent, Value, Arguments arguments, Gc gc) {
    const double milliseconds = TRY(ToNumber(agent, arguments[0], gc));
    // NaN, the infinities and fractions are refused here, since none of them can become a whole
    // count.
    if (!std::isfinite(milliseconds) || std::trunc(milliseconds) != milliseconds)
        return agent.throw_range_error("Can't convert number to BigInt because it isn't an integer");
    // The clamp keeps the cast defined for any finite double and the product within 128 bits. It
    // can't make a bad value good: 1e16 milliseconds are 1e22 nanoseconds, still beyond the limit,
    // so make_instant refuses them.
    const auto count = static_cast<temporal::Instant>(std::clamp(milliseconds, -1e16, 1e16));
    return make_instant(agent, temporal::make_instant(count * 1'000'000));
}
ThrowOr<> from_epoch_nanoseconds(Agent& agent, Value, Arguments arguments, Gc gc) {
    return make_instant(agent, TRY(read_epoch_nanoseconds(agent, arguments[0], gc)));
}
ThrowOr<> compare(Agent& agent, Value, Arguments arguments, Gc gc) {
    // The first argument is fully converted before the second is touched, so its error is the one
    // reported when both are bad.
    const temporal::Instant one = TRY(ToTemporalInstant(agent, arguments[0], gc));
    const temporal::Instant two = TRY(ToTemporalInstant(agent, arguments[1], gc));
    // Subtracting the two comparisons gives -1, 0 or 1 without subtracting the counts: 5 and 9
    // give 0 - 1, so -1.
    return Value::integer((one > two) - (one < two));
}

ThrowOr<> get_epoch_milliseconds(Agent& agent, Value this_value, Arguments, Gc) {
    // Milliseconds fit a Number exactly over the whole valid range.
    return Value::integer(temporal::epoch_milliseconds(TRY(this_instant(agent, this_value))));
}
ThrowOr<> get_epoch_nanoseconds(Agent& agent, Value this_value, Arguments, Gc) {
    // Nanoseconds need a BigInt: a Number holds every integer only up to 2 to the power of 53,
    // which is reached about 104 days after 1970.
    return bigint::from(agent, TRY(this_instant(agent, this_value)));
}

ThrowOr<> add(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const temporal::Instant instant = TRY(this_instant(agent, this_value));
    // The receiver is checked before the argument is converted. The sum may leave the valid range,
    // which the overload of make_instant for results turns into an exception.
    return make_instant(agent, temporal::add(instant, TRY(ToTemporalDuration(agent, arguments[0], gc))));
}
ThrowOr<> subtract(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const temporal::Instant instant = TRY(this_instant(agent, this_value));
    const temporal::Duration duration = TRY(ToTemporalDuration(agent, arguments[0], gc));
    // Subtracting is adding the negated duration, so both methods share the same range check.
    return make_instant(agent, temporal::add(instant, temporal::negated(duration)));
}

// A template argument, so that until and since become two plain functions that fit the property
// table.
enum class Way : std::uint8_t { Until, Since };
template <Way way>
ThrowOr<> difference(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    temporal::Instant start = TRY(this_instant(agent, this_value));
    temporal::Instant end = TRY(ToTemporalInstant(agent, arguments[0], gc));
    // until runs from this instant to the argument, since the other way round. With this at 10 and
    // the argument at 4, since takes 4 as the start and 10 as the end, while until keeps 10 and 4.
    if (way == Way::Since) std::swap(start, end);
    // Options are looked at after the other instant is converted. They stay in a Scoped because
    // each read may call a getter.
    const Scoped options(agent, TRY(GetOptionsObject(agent, arguments[1])));
    // largestUnit is read before the options in get_rounding, which keeps the reads alphabetical
    // as scripts see them.
    const auto largest = TRY(get_unit_option(agent, *options, "largestUnit", gc));
    const auto rounding = TRY(get_rounding(agent, *options, temporal::RoundingMode::Trunc, gc));
    return make_duration(agent, TRY(value_or_throw(agent, temporal::difference(start, end, largest, rounding))));
}

ThrowOr<> round(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const temporal::Instant instant = TRY(this_instant(agent, this_value));
    // An undefined argument throws here, since rounding needs to be told at least a unit. Both a
    // bare unit name and an options object are accepted.
    const auto rounding = TRY(get_round_argument(agent, arguments[0], "roundTo cannot be undefined", gc));
    return make_instant(agent, temporal::round_instant(instant, rounding));
}

ThrowOr<> equals(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const temporal::Instant instant = TRY(this_instant(agent, this_value));
    // Equality is that of the counts, so two separate objects for the same moment are equal.
    return boolean(instant == TRY(ToTemporalInstant(agent, arguments[0], gc)));
}

ThrowOr<> to_string(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const temporal::Instant instant = TRY(this_instant(agent, this_value));
    const Scoped options(agent, TRY(GetOptionsObject(agent, arguments[0])));
    const temporal::Precision precision = TRY(get_precision(agent, *options, gc));
    const bool names_zone = !TRY(get_option(agent, *options, "timeZone", gc)).is_undefined();
    return make_string(agent, TRY(value_or_throw(agent, temporal::instant_text(instant, precision, names_zone))));
}
ThrowOr<> to_json(Agent& agent, Value this_value, Arguments, Gc) {
    const temporal::Instant instant = TRY(this_instant(agent, this_value));
    return make_string(agent, TRY(value_or_throw(agent, temporal::instant_text(instant, {}, true))));
}

// Relational operators such as < ask an object for a number and so call valueOf first. Throwing
// makes such a comparison of instants an error instead of a comparison of their texts.
ThrowOr<> value_of(Agent& agent, Value, Arguments, Gc) {
    return agent.throw_type_error(
        "`valueOf` not supported by Temporal built-ins. See 'compare', 'equals', or `toString`");
}

ThrowOr<> to_zoned_date_time_iso(Agent& agent, Value this_value, Arguments, Gc) {
    TRY(this_instant(agent, this_value));
    return agent.throw_type_error("Temporal.ZonedDateTime is not supported");
}

// The epoch properties are getters that check their receiver, so reading them on the prototype
// itself throws. toLocaleString shares its function with toJSON and so ignores its arguments.
constexpr BuiltinProperty prototype_properties[] = {
    link("constructor", Intrinsic::TemporalInstant),
    getter("epochMilliseconds", get_epoch_milliseconds),
    getter("epochNanoseconds", get_epoch_nanoseconds),
    {"add", 1, add},
    {"subtract", 1, subtract},
    {"until", 1, difference<Way::Until>},
    {"since", 1, difference<Way::Since>},
    {"round", 1, round},
    {"equals", 1, equals},
    {"toString", 0, to_string},
    {"toLocaleString", 0, to_json},
    {"toJSON", 0, to_json},
    {"valueOf", 0, value_of},
    {"toZonedDateTimeISO", 1, to_zoned_date_time_iso},
    tag("Temporal.Instant"),
};
// These functions don't use their this value, so they work when detached: compare can be passed to
// an array's sort directly.
constexpr BuiltinProperty constructor_properties[] = {
    link("prototype", Intrinsic::TemporalInstantPrototype, Attributes(0)),
    {"from", 1, from},
    {"fromEpochMilliseconds", 1, from_epoch_milliseconds},
    {"fromEpochNanoseconds", 1, from_epoch_nanoseconds},
    {"compare", 2, compare},
};

}

const BuiltinObject builtins::instant_prototype{Intrinsic::TemporalInstantPrototype, prototype_properties};
const BuiltinConstructor builtins::instant{Intrinsic::TemporalInstant, "Instant", 1, construct, constructor_properties};

}
