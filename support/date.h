#pragma once

// Time values as ECMA-262 has them: milliseconds since 1970-01-01T00:00:00Z in a double, NaN for an invalid date. The
// local time zone is UTC. Arithmetic stays in double up to TimeClip, so fields may leave their ranges on the way.

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace quillmere {

constexpr double ms_per_day = 86'400'000;

/// Year, month (from 0), day of the month (from 1), hours, minutes, seconds, milliseconds. The setters of Date change a
/// stretch of them.
using DateFields = std::array<double, 7>;

DateFields date_fields(double time);       // all NaN for NaN; any other time must be valid
double time_of(const DateFields& fields);  // MakeDate of MakeDay and MakeTime
int WeekDay(double time);                  // 0 is Sunday; `time` must be valid
double MakeFullYear(double year);          // years 0 to 99 are those of the 20th century
double TimeClip(double time);
double current_time();  // whole milliseconds

/// The number of days from 1970-01-01 to a day, which may lie outside its month; month from 0, any finite numbers.
double MakeDay(double year, double month, double date);

/// Date.parse: ECMA-262's date time string format, or the form that utc_text writes, which is also that of HTTP
/// headers.
double parse_date(std::string_view text);

std::string ToDateString(double time);  // "Thu Jan 01 1970 00:00:00 GMT+0000"
std::string date_text(double time);     // "Thu Jan 01 1970"
std::string time_text(double time);     // "00:00:00 GMT+0000"
std::string utc_text(double time);      // "Thu, 01 Jan 1970 00:00:00 GMT"
std::string iso_text(double time);  // "1970-01-01T00:00:00.000Z"; `time` must be valid, the others write "Invalid Date"

/// Appends at least `width` digits of a number that is not negative.
void append_padded(std::string& text, std::int64_t value, int width);

/// Appends the year as four digits, or as a sign and six outside 0 to 9999.
void append_iso_year(std::string& text, std::int64_t year);

// In the header, so that who wants one field calculates no others.
inline DateFields date_fields(double time) {
    if (time != time) return {time, time, time, time, time, time, time};
    // Years that begin in March end with their leap day, so months of 31 and 30 days follow each other in a regular order.
    // Leap years come in cycles of 400; to begin 700 cycles early keeps all numbers positive.
    constexpr std::uint32_t cycle_days = 146'097, cycles_before = 700;
    constexpr auto day_ms = static_cast<std::int64_t>(ms_per_day);
    constexpr std::int64_t before = (719'468 + cycles_before * cycle_days) * day_ms;
    const std::uint64_t since = static_cast<std::int64_t>(time) + before;
    const std::uint32_t day = since / day_ms, in_day = since % day_ms;
    const std::uint32_t in_cycle = day % cycle_days;
    const std::uint32_t year = (in_cycle - in_cycle / 1460 + in_cycle / 36524 - in_cycle / 146'096) / 365;
    const std::uint32_t in_year = in_cycle - (year * 365 + year / 4 - year / 100);
    const std::uint32_t month = (in_year * 5 + 2) / 153;  // 0 is March
    const auto number = [](std::uint32_t value) { return static_cast<double>(value); };
    return {number(day / cycle_days * 400 + year + (month >= 10)) - cycles_before * 400,
            number((month + 2) % 12),
            number(in_year - (month * 153 + 2) / 5 + 1),
            number(in_day / 3'600'000),
            number(in_day / 60'000 % 60),
            number(in_day / 1000 % 60),
            number(in_day % 1000)};
}

}
