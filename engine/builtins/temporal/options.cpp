// The options of the Temporal builtins. Each is read, converted and checked before the next one is read.

#include "engine/builtins/temporal/temporal.h"

namespace quor {

namespace {

/// An option that is one of several names.
template <class T>
ThrowOr<std::optional<T>> get_named_option(Agent& agent, Value options, PropertyKey key,
                                           temporal::Result<T> (*parse)(std::string_view), Gc gc) {
    const Value value = TRY(get_option(agent, options, key, gc));
    // An absent option comes back as nullopt, which leaves the default to the caller. Any other
    // value is converted to text and must satisfy the parser, so null is treated as the name
    // "null" and not as absent.
    if (value.is_undefined()) return std::nullopt;
    const String text = TRY(ToString(agent, value, gc));
    return std::optional(TRY(value_or_throw(agent, parse(text_of(agent, text)))));
}

ThrowOr<temporal::RoundingMode> get_rounding_mode(Agent& agent, Value options, temporal::RoundingMode fallback, Gc gc) {
    // The fallback replaces an absent option only. A bad name has already left through TRY.
    return TRY(get_named_option(agent, options, "roundingMode", temporal::parse_rounding_mode, gc)).value_or(fallback);
}

ThrowOr<std::int64_t> get_rounding_increment(Agent& agent, Value options, Gc gc) {
    const Value value = TRY(get_option(agent, options, "roundingIncrement", gc));
    if (value.is_undefined()) return 1;
    const double increment = TRY(ToIntegerWithTruncation(agent, value, gc));
    // The test follows truncation, so 1.9 counts as 1 and passes, while 0.9 becomes 0 and throws.
    // The upper bound also keeps the cast below exact.
    if (increment < 1 || increment > 1e9)
        return agent.throw_range_error("roundingIncrement cannot be less that 1 or bigger than 10**9");
    return static_cast<std::int64_t>(increment);
}

ThrowOr<std::optional<int>> get_fractional_second_digits(Agent& agent, Value options, Gc gc) {
    constexpr std::string_view neither = "fractionalSecondDigits must be a finite number or \"auto\"";
    const Value value = TRY(get_option(agent, options, "fractionalSecondDigits", gc));
    if (value.is_undefined()) return std::nullopt;
    // A string is never converted to a number here: "auto" means the same as leaving the option
    // out, and "3" throws.
    if (!value.is_number()) {
        const String text = TRY(ToString(agent, value, gc));
        if (text_of(agent, text) == "auto") return std::nullopt;
        return agent.throw_range_error(neither);
    }
    // Rounds down and not towards zero, which matters just below zero: -0.5 becomes -1 and is
    // refused, where truncation would let it pass as 0. 9.9 becomes 9 and is accepted.
    const double digits = std::floor(number_of(agent.heap, value));
    // This has to come before the range test, because NaN is neither below 0 nor above 9 and would
    // reach the cast.
    if (!std::isfinite(digits)) return agent.throw_range_error(neither);
    if (digits < 0 || digits > 9) return agent.throw_range_error("fractionalSecondDigits must be between 0 and 9");
    return std::optional(static_cast<int>(digits));
}

}

// Cuts fractions towards zero, so -1.5 gives -1. NaN and the infinities throw, so callers can
// compare and cast the result without testing for them again.
ThrowOr<double> ToIntegerWithTruncation(Agent& agent, Value value, Gc gc) {
    const double number = TRY(ToNumber(agent, value, gc));
    if (!std::isfinite(number))
        return agent.throw_range_error("Number cannot be NaN, positive infinity, or negative infinity");
    return std::trunc(number);
}

ThrowOr<> GetOptionsObject(Agent& agent, Value options) {
    // Undefined is passed on as it is and no empty object is made for it, which get_option allows
    // for. Null is not an object and throws.
    if (options.is_undefined() || options.is_object()) return options;
    return agent.throw_type_error("options provided to GetOptionsObject is not an object");
}

ThrowOr<> get_option(Agent& agent, Value options, PropertyKey key, Gc gc) {
    // Missing options act like an object without properties. Anything else must already be an
    // object, as GetOptionsObject ensures, because the value is treated as one without a test.
    if (options.is_undefined()) return undefined;
    return Get(agent, Object(options), key, gc);
}

ThrowOr<std::optional<temporal::Unit>> get_unit_option(Agent& agent, Value options, PropertyKey key, Gc gc) {
    return get_named_option(agent, options, key, temporal::parse_unit, gc);
}

ThrowOr<temporal::Rounding> get_rounding(Agent& agent, Value options, temporal::RoundingMode mode, Gc gc) {
    // Reading an option may run a getter or a conversion, so the options stay in a Scoped and are
    // fetched from it for every read.
    const Scoped bag(agent, options);
    temporal::Rounding rounding;
    // The three reads follow the alphabetical order of the option names, which getters make
    // visible. Reordering them would also change which error is thrown when several options are
    // bad.
    rounding.increment = TRY(get_rounding_increment(agent, *bag, gc));
    rounding.mode = TRY(get_rounding_mode(agent, *bag, mode, gc));
    rounding.smallest = TRY(get_unit_option(agent, *bag, "smallestUnit", gc));
    return rounding;
}

ThrowOr<temporal::Rounding> get_round_argument(Agent& agent, Value round_to, std::string_view when_undefined, Gc gc) {
    if (round_to.is_undefined()) return agent.throw_type_error(when_undefined);
    // A string names the smallest unit directly. No property is read, and the increment keeps the
    // default of Rounding.
    if (round_to.is_string()) {
        const String text(round_to);
        temporal::Rounding rounding;
        rounding.smallest = TRY(value_or_throw(agent, temporal::parse_unit(text_of(agent, text))));
        return rounding;
    }
    const Value options = TRY(GetOptionsObject(agent, round_to));
    // Rounding to a unit defaults to the nearest value with halves going away from zero, whereas
    // difference passes Trunc to the same function.
    return get_rounding(agent, options, temporal::RoundingMode::HalfExpand, gc);
}

ThrowOr<temporal::Precision> get_precision(Agent& agent, Value options, Gc gc) {
    const Scoped bag(agent, options);
    temporal::Precision precision;
    // Digits come back empty both for "auto" and for an absent option, so the two can't be told
    // apart later. As in get_rounding, the reads are in alphabetical order and each is checked
    // before the next.
    precision.digits = TRY(get_fractional_second_digits(agent, *bag, gc));
    precision.mode = TRY(get_rounding_mode(agent, *bag, temporal::RoundingMode::Trunc, gc));
    precision.smallest = TRY(get_unit_option(agent, *bag, "smallestUnit", gc));
    return precision;
}

}
