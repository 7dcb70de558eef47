#pragma once

// What the Temporal builtins share: the conversions of arguments and options around support/temporal.h.

#include "engine/objects/operations.h"
#include "engine/objects/temporal.h"
#include "engine/values/convert.h"
#include "support/temporal.h"

namespace quor {

namespace temporal = quillmere::temporal;

/// The result, or its error thrown.
template <class T>
ThrowOr<T> value_or_throw(Agent& agent, temporal::Result<T> result) {
    if (!result) return agent.throw_range_error(result.error().message);
    return std::move(*result);
}

/// A new object with the prototype that `new_target` asks for.
template <class Record>
ThrowOr<> construct_record(Agent& agent, const Record& record, Object new_target, Intrinsic default_prototype, Gc gc) {
    const Object prototype = TRY(GetPrototypeFromConstructor(agent, new_target, default_prototype, gc));
    const Object object(agent.heap.make(record).word());
    adopt_prototype(agent, object, prototype);
    return object;
}

/// A finite number without its fraction.
ThrowOr<double> ToIntegerWithTruncation(Agent& agent, Value value, Gc gc);

ThrowOr<temporal::Duration> ToTemporalDuration(Agent& agent, Value item, Gc gc);
Value make_duration(Agent& agent, const temporal::Duration& duration);

/// An object or undefined.
ThrowOr<> GetOptionsObject(Agent& agent, Value options);
/// Undefined when there are no options.
ThrowOr<> get_option(Agent& agent, Value options, PropertyKey key, Gc gc);
ThrowOr<std::optional<temporal::Unit>> get_unit_option(Agent& agent, Value options, PropertyKey key, Gc gc);
/// roundingIncrement, roundingMode and smallestUnit; `mode` is that of missing ones.
ThrowOr<temporal::Rounding> get_rounding(Agent& agent, Value options, temporal::RoundingMode mode, Gc gc);
/// The same from the argument of a `round`, which may be the smallest unit itself.
ThrowOr<temporal::Rounding> get_round_argument(Agent& agent, Value round_to, std::string_view when_undefined, Gc gc);
/// fractionalSecondDigits, roundingMode and smallestUnit
ThrowOr<temporal::Precision> get_precision(Agent& agent, Value options, Gc gc);

}
