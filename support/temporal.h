#pragma once

// The arithmetic behind Temporal.Instant, Temporal.PlainTime and Temporal.Duration. Whatever it refuses is a RangeError
// for the script.

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

namespace quillmere::temporal {

struct RangeError {
    const char* message;
};
template <class T>
using Result = std::expected<T, RangeError>;

using Instant = __int128;        // nanoseconds since 1970-01-01T00:00:00Z
using PlainTime = std::int64_t;  // nanoseconds since midnight

enum class Unit : std::uint8_t {
    Auto,
    Nanosecond,
    Microsecond,
    Millisecond,
    Second,
    Minute,
    Hour,
    Day,
    Week,
    Month,
    Year
};
enum class RoundingMode : std::uint8_t {
    Ceil,
    Floor,
    Expand,
    Trunc,
    HalfCeil,
    HalfFloor,
    HalfExpand,
    HalfTrunc,
    HalfEven
};

Result<Unit> parse_unit(std::string_view text);  // singular or plural
Result<RoundingMode> parse_rounding_mode(std::string_view text);

/// To multiples of a unit. Unit::Auto is only what a script said; an option that is absent has no unit.
struct Rounding {
    std::optional<Unit> smallest;
    std::int64_t increment = 1;
    RoundingMode mode = RoundingMode::HalfExpand;
};

/// How many digits of a second a text shows, or its smallest unit, which wins.
struct Precision {
    std::optional<int> digits;  // absent: as many as needed
    std::optional<Unit> smallest;
    RoundingMode mode = RoundingMode::Trunc;
};

enum DurationPart { Years, Months, Weeks, Days, Hours, Minutes, Seconds, Milliseconds, Microseconds, Nanoseconds };

/// Ten numbers of one sign.
using Duration = std::array<__int128, 10>;

Result<Duration> make_duration(const std::array<double, 10>& parts);  // of integral numbers
Result<Duration> make_duration(const Duration& parts);
Result<Duration> parse_duration(std::string_view text);
Duration negated(Duration duration);

/// Writes a number of nanoseconds into the parts from `first` on.
void spread(Duration& duration, __int128 nanoseconds, int first);

Result<Instant> make_instant(Instant instant);
Result<Instant> parse_instant(std::string_view text);
std::int64_t epoch_milliseconds(Instant instant);
Result<Instant> add(Instant instant, const Duration& duration);
Result<Instant> round_instant(Instant instant, const Rounding& rounding);

/// Ends in "Z", or in "+00:00" when the caller named a time zone.
Result<std::string> instant_text(Instant instant, const Precision& precision, bool names_zone);

/// The way from one instant to the other: `this.until(other)` and `other.since(this)`.
Result<Duration> difference(Instant from, Instant to, std::optional<Unit> largest, const Rounding& rounding);

Result<PlainTime> make_time(const std::array<double, 6>& fields);  // whole numbers from hour to nanosecond
int time_field(PlainTime time, Unit unit);
PlainTime add_to_time(PlainTime time, const Duration& duration);  // days and longer parts do not count
Result<PlainTime> round_time(PlainTime time, const Rounding& rounding);
Result<std::string> time_text(PlainTime time, const Precision& precision);

}
