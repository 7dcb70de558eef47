#include "support/temporal.h"

#include <algorithm>
#include <cmath>

#include "support/date.h"

namespace quillmere::temporal {

namespace {

/// The lengths of the parts of a duration from days on, in nanoseconds.
constexpr std::int64_t lengths[] = {
    86'400'000'000'000, 3'600'000'000'000, 60'000'000'000, 1'000'000'000, 1'000'000, 1000, 1};
constexpr std::int64_t length_of_part(int part) { return lengths[part - Days]; }

constexpr int part_of(Unit unit) { return static_cast<int>(Unit::Year) - static_cast<int>(unit); }
constexpr std::int64_t length_of(Unit unit) { return length_of_part(part_of(unit)); }
constexpr std::int64_t day = length_of(Unit::Day);
constexpr bool is_time_unit(Unit unit) { return unit != Unit::Auto && unit < Unit::Day; }

/// How many of the unit make the next larger one.
constexpr std::int64_t count_in_next(Unit unit) { return length_of_part(part_of(unit) - 1) / length_of(unit); }

constexpr Instant latest_instant = Instant{100'000'000} * day;  // and as far back
constexpr __int128 longest = __int128{1} << 53;                 // seconds of a duration, exclusive

constexpr std::unexpected<RangeError> error(const char* message) { return std::unexpected(RangeError{message}); }

constexpr __int128 modulo(__int128 value, __int128 divisor) {
    const __int128 rest = value % divisor;
    return rest < 0 ? rest + divisor : rest;
}

/// Rounds to a multiple of `step` as if the value were positive: Trunc and Expand mean earlier and later.
__int128 round(__int128 value, __int128 step, RoundingMode mode) {
    const __int128 rest = modulo(value, step), below = value - rest;
    if (rest == 0) return value;
    const auto goes_up = [&] {
        switch (mode) {
            case RoundingMode::Ceil:
            case RoundingMode::Expand: return true;
            case RoundingMode::Floor:
            case RoundingMode::Trunc: return false;
            default: break;
        }
        if (rest * 2 != step) return rest * 2 > step;
        if (mode == RoundingMode::HalfEven) return below / step % 2 != 0;
        return mode == RoundingMode::HalfCeil || mode == RoundingMode::HalfExpand;
    };
    return goes_up() ? below + step : below;
}

RoundingMode mirrored(RoundingMode mode) {
    switch (mode) {
        case RoundingMode::Ceil: return RoundingMode::Floor;
        case RoundingMode::Floor: return RoundingMode::Ceil;
        case RoundingMode::HalfCeil: return RoundingMode::HalfFloor;
        case RoundingMode::HalfFloor: return RoundingMode::HalfCeil;
        default: return mode;
    }
}

/// What is wrong with an increment of which a whole number must make `maximum`.
std::optional<RangeError> check_increment(std::int64_t increment, std::int64_t maximum, bool may_be_maximum) {
    if (increment > maximum || (increment == maximum && !may_be_maximum))
        return RangeError{"roundingIncrement exceeds maximum"};
    if (maximum % increment != 0) return RangeError{"dividend is not divisible by roundingIncrement"};
    return std::nullopt;
}

/// What a precision means for a text.
struct Layout {
    std::int64_t step;
    std::optional<int> digits;
    bool shows_seconds;
};

std::optional<Layout> layout_of(const Precision& precision) {
    if (precision.smallest) {
        const Unit unit = *precision.smallest;
        if (!is_time_unit(unit) || unit == Unit::Hour) return std::nullopt;
        const int digits = unit == Unit::Minute ? 0 : 3 * (static_cast<int>(Unit::Second) - static_cast<int>(unit));
        return Layout{length_of(unit), digits, unit != Unit::Minute};
    }
    std::int64_t step = 1;
    if (precision.digits) {
        for (int i = *precision.digits; i < 9; ++i) step *= 10;
    }
    return Layout{step, precision.digits, true};
}

void append_clock(std::string& text, PlainTime time, const Layout& layout) {
    append_padded(text, time_field(time, Unit::Hour), 2);
    text += ':';
    append_padded(text, time_field(time, Unit::Minute), 2);
    if (!layout.shows_seconds) return;
    text += ':';
    append_padded(text, time_field(time, Unit::Second), 2);
    std::string fraction;
    append_padded(fraction, time % length_of(Unit::Second), 9);
    fraction.resize(layout.digits.value_or(fraction.find_last_not_of('0') + 1));
    if (!fraction.empty()) text.append(".").append(fraction);
}

/// The parts from `first` on as nanoseconds.
__int128 total(const Duration& duration, int first) {
    __int128 sum = 0;
    for (int part = first; part <= Nanoseconds; ++part) sum += duration[part] * length_of_part(part);
    return sum;
}

}

Result<Unit> parse_unit(std::string_view text) {
    constexpr std::string_view names[] = {"auto", "nanosecond", "microsecond", "millisecond", "second", "minute",
                                          "hour", "day",        "week",        "month",       "year"};
    for (int unit = 0; unit <= static_cast<int>(Unit::Year); ++unit) {
        const std::string_view name = names[unit];
        if (text == name || (unit > 0 && text.ends_with('s') && text.substr(0, text.size() - 1) == name))
            return static_cast<Unit>(unit);
    }
    return error("provided string was not a valid Unit");
}

Result<RoundingMode> parse_rounding_mode(std::string_view text) {
    constexpr std::string_view names[] = {"ceil",      "floor",      "expand",    "trunc",   "halfCeil",
                                          "halfFloor", "halfExpand", "halfTrunc", "halfEven"};
    const auto found = std::ranges::find(names, text);
    if (found == std::end(names)) return error("Invalid roundingMode option provided");
    return static_cast<RoundingMode>(found - names);
}

Result<Duration> make_duration(const std::array<double, 10>& parts) {
    Duration duration;
    for (int part = Years; part <= Nanoseconds; ++part) {
        if (!(std::abs(parts[part]) < 0x1p90)) return error("Duration was not valid.");
        duration[part] = static_cast<__int128>(parts[part]);
    }
    return make_duration(duration);
}

Result<Duration> make_duration(const Duration& parts) {
    bool positive = false, negative = false, fits = true;
    for (int part = Years; part <= Nanoseconds; ++part) {
        positive |= parts[part] > 0;
        negative |= parts[part] < 0;
        const __int128 limit =
            part < Days ? __int128{1} << 32 : longest * length_of(Unit::Second) / length_of_part(part) + 1;
        fits &= parts[part] < limit && parts[part] > -limit;
    }
    if ((positive && negative) || !fits) return error("Duration was not valid.");
    const __int128 time = total(parts, Days), limit = longest * length_of(Unit::Second);
    if (time >= limit || time <= -limit) return error("Duration was not valid.");
    return parts;
}

Duration negated(Duration duration) {
    for (__int128& part : duration) part = -part;
    return duration;
}

void spread(Duration& duration, __int128 nanoseconds, int first) {
    for (int part = first; part <= Nanoseconds; ++part) {
        duration[part] = nanoseconds / length_of_part(part);
        nanoseconds %= length_of_part(part);
    }
}

Result<Instant> make_instant(Instant instant) {
    if (instant > latest_instant || instant < -latest_instant)
        return error("Instant nanoseconds are not within a valid epoch range.");
    return instant;
}

std::int64_t epoch_milliseconds(Instant instant) {
    constexpr std::int64_t length = length_of(Unit::Millisecond);
    return static_cast<std::int64_t>((instant - modulo(instant, length)) / length);
}

Result<Instant> add(Instant instant, const Duration& duration) {
    for (int part = Years; part <= Days; ++part) {
        if (duration[part] != 0) return error("Largest unit cannot be a date unit");
    }
    return make_instant(instant + total(duration, Hours));
}

Result<Instant> round_instant(Instant instant, const Rounding& rounding) {
    if (!rounding.smallest) return error("Unit is required");
    if (!is_time_unit(*rounding.smallest)) return error("Unit was not part of the time unit group.");
    const std::int64_t length = length_of(*rounding.smallest);
    if (const auto wrong = check_increment(rounding.increment, day / length, true)) return std::unexpected(*wrong);
    return make_instant(round(instant, rounding.increment * length, rounding.mode));
}

Result<std::string> instant_text(Instant instant, const Precision& precision, bool names_zone) {
    const auto layout = layout_of(precision);
    if (!layout)
        return error(precision.smallest == Unit::Hour ? "smallestUnit is hour"
                                                      : "smallestUnit is not a valid time unit");
    const auto rounded = make_instant(round(instant, layout->step, precision.mode));
    if (!rounded) return std::unexpected(rounded.error());
    const auto time = static_cast<PlainTime>(modulo(*rounded, day));
    const DateFields date = date_fields(static_cast<double>((*rounded - time) / day) * ms_per_day);
    std::string text;
    append_iso_year(text, static_cast<std::int64_t>(date[0]));
    text += '-';
    append_padded(text, static_cast<std::int64_t>(date[1]) + 1, 2);
    text += '-';
    append_padded(text, static_cast<std::int64_t>(date[2]), 2);
    text += 'T';
    append_clock(text, time, *layout);
    return text += names_zone ? "+00:00" : "Z";
}

Result<Duration> difference(Instant from, Instant to, std::optional<Unit> largest, const Rounding& rounding) {
    const Unit smallest = rounding.smallest.value_or(Unit::Nanosecond);
    if (!is_time_unit(smallest) || (largest && *largest >= Unit::Day))
        return error("Unit was not part of the time unit group.");
    if (!largest || *largest == Unit::Auto) largest = std::max(Unit::Second, smallest);
    if (*largest < smallest) return error("smallestUnit was larger than largestunit in DifferenceeSettings");
    if (const auto wrong = check_increment(rounding.increment, count_in_next(smallest), false))
        return std::unexpected(*wrong);
    const __int128 way = to - from, step = rounding.increment * length_of(smallest);
    Duration duration = {};
    spread(duration, way < 0 ? -round(-way, step, mirrored(rounding.mode)) : round(way, step, rounding.mode),
           part_of(*largest));
    return duration;
}

Result<PlainTime> make_time(const std::array<double, 6>& fields) {
    PlainTime time = 0;
    for (int i = 0; i < 6; ++i) {
        const auto unit = static_cast<Unit>(static_cast<int>(Unit::Hour) - i);
        if (!(fields[i] >= 0 && fields[i] < count_in_next(unit))) return error("IsoTime is not valid");
        time += static_cast<std::int64_t>(fields[i]) * length_of(unit);
    }
    return time;
}

int time_field(PlainTime time, Unit unit) { return static_cast<int>(time / length_of(unit) % count_in_next(unit)); }

PlainTime add_to_time(PlainTime time, const Duration& duration) {
    return static_cast<PlainTime>(modulo(time + total(duration, Hours), day));
}

Result<PlainTime> round_time(PlainTime time, const Rounding& rounding) {
    if (!rounding.smallest) return error("smallestUnit is required");
    const Unit unit = *rounding.smallest;
    if (!is_time_unit(unit)) return error("smallestUnit must be a valid time unit.");
    if (const auto wrong = check_increment(rounding.increment, count_in_next(unit), false))
        return std::unexpected(*wrong);
    // Multiples are counted within the next larger unit, which HalfEven shows.
    const std::int64_t within = time % (count_in_next(unit) * length_of(unit));
    const __int128 rounded = round(within, rounding.increment * length_of(unit), rounding.mode);
    return static_cast<PlainTime>((time - within + rounded) % day);
}

Result<std::string> time_text(PlainTime time, const Precision& precision) {
    const auto layout = layout_of(precision);
    if (!layout) return error("smallestUnit must be a valid time unit.");
    std::string text;
    append_clock(text, static_cast<PlainTime>(round(time, layout->step, precision.mode) % day), *layout);
    return text;
}

}
