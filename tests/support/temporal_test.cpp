/*
 * Checks the parsing, rounding, arithmetic and printing of instants, durations and plain times,
 * all counted in nanoseconds. Most tests walk a table and pass each result through show, which
 * turns a value or its error message into text, so one column can hold both outcomes. Values
 * beyond 64 bits are compared directly, because show narrows numbers. Refusals are matched by
 * their full message, so a change of wording breaks these tests.
 */
#include "support/temporal.h"

#include <gtest/gtest.h>

#include <random>

using namespace quillmere::temporal;

namespace {

constexpr std::int64_t second = 1'000'000'000, minute = 60 * second, hour = 60 * minute;
// 8.64e21 does not fit in 64 bits, so the factor is made an Instant before the multiplication. The
// range of instants is symmetric: -latest is the other end.
constexpr Instant latest = Instant{8'640'000'000'000} * second;

/// The value as text, or the message.
std::string show(const Result<std::string>& result) { return result ? *result : result.error().message; }
// std::to_string has no overload for 128-bit integers, hence the narrowing. Only values that fit
// in 64 bits come out as themselves.
template <class T>
std::string show(const Result<T>& result) {
    return result ? std::to_string(static_cast<std::int64_t>(*result)) : result.error().message;
}
// Joins the ten parts with spaces, from years down to nanoseconds, so a whole duration compares as
// one string.
std::string show(const Result<Duration>& result) {
    if (!result) return result.error().message;
    std::string text;
    for (const __int128 part : *result)
        text += (text.empty() ? "" : " ") + std::to_string(static_cast<std::int64_t>(part));
    return text;
}

}

// The offset is subtracted from the local time: 01 with +01 gives 0, and 16 with -08 on the day
// before gives 24 hours, again 0. A bracketed zone is checked for form but does not move the
// result, so +00:02[+01:30] still counts two minutes. Second 60 is read as 59. Unknown annotations
// are ignored unless marked with an exclamation mark, and a repeated calendar is refused once
// either copy has that mark.
TEST(Temporal, reads_instants) {
    struct Case {
        std::string_view text, result;
    } cases[] = {
        {"1970-01-01T00:00:00Z", "0"},
        {"1970-01-01t00:00z", "0"},
        {"1970-01-01 01+01", "0"},
        {"19700101T000000,5+0000", "500000000"},
        {"1970-01-01T00:00:60Z", "59000000000"},
        {"1970-01-01T00:19:32.37+00:19:32.37", "0"},
        {"1970-01-01T00:02:00.000000000+00:02[+01:30]", "0"},
        {"1969-12-31T16-08[America/Vancouver]", "0"},
        {"1976-11-18T15:23:30.123456789-02:00", "217185810123456789"},
        {"1970-01-01T00:00Z[!Etc/GMT+1][foo=bar][!u-ca=x-1]", "0"},
        {"+001970-01-01T00:00Z[u-ca=iso8601][u-ca=discord]", "0"},
        {"1970-01-01T00:00", "Required fields missing from Instant string."},
        {"1970-01-01T00:00[UTC]", "Required fields missing from Instant string."},
        {"1970-01-01", "Required fields missing from Instant string."},
        {"1970-01-01Z", "Required fields missing from Instant string."},
        {"", "Parsing ended abruptly."},
        {"2021-02-29T00:00Z", "Parsed day value not in a valid range."},
        {"2020-13-01T00:00Z", "Parsed month value not in a valid range."},
        {"-000000-01-01T00:00Z", "Invalid character while parsing extended year value."},
        {"2020-0101T00:00Z", "Invalid character while parsing date separator."},
        {"2020-01-01T24:00Z", "Invalid character while parsing hour value."},
        {"2020-01-01T00:60Z", "Invalid character while parsing minute/second value in (0, 59] range."},
        {"2020-01-01T00:00:00+00:0000", "Unexpected character found after parsing was completed."},
        {"2020-01-01T00.5Z", "Unexpected character found after parsing was completed."},
        {"2020-01-01T00:00Zjunk", "Unexpected character found after parsing was completed."},
        {"2020-01-01T00:00:00.1234567890Z", "Fractional time exceeds nine digits."},
        {"2020-01-01T00:00\u221202:00", "Code point was not ASCII"},
        {"2020-01-01T00:00Z[+01:00:00]", "Offset must be minute precision"},
        {"2020-01-01T00:00Z[!foo=bar]", "Unrecognized annoation is marked as critical."},
        {"2020-01-01T00:00Z[u-ca=a][!u-ca=a]", "Duplicate calendar value with critical flag found."},
        {"2020-01-01T00:00Z[!u-ca=a][u-ca=a]", "Duplicate calendar value with critical flag found."},
        {"2020-01-01T00:00Z[UTC][UTC]", "Invalid annotation key leading character."},
        {"2020-01-01T00:00Z[foo=a-]", "Invalid annotation value character."},
        {"2020-01-01T00:00Z[UTC", "Parsing ended abruptly."},
        {"+275760-09-13T00:00:00.000000001Z", "Instant nanoseconds are not within a valid epoch range."},
    };
    for (const auto& [text, result] : cases) EXPECT_EQ(show(parse_instant(text)), result) << text;
    // The written date lies a day outside the range, but the offset brings it exactly to the
    // limit. The range must therefore be tested after the offset is applied, not before.
    EXPECT_TRUE(parse_instant("-271821-04-19T00:00:00.000000001-23:59:59.999999999") == -latest);
    EXPECT_TRUE(parse_instant("+275760-09-13T23:59:59.999999999+23:59:59.999999999") == latest);
}

TEST(Temporal, reads_and_checks_durations) {
    struct Case {
        std::string_view text, result;
    } cases[] = {
        {"P1Y2M3W4DT5H6M7.123456789S", "1 2 3 4 5 6 7 123 456 789"},
        {"-p1dt0,5h", "0 0 0 -1 0 -30 0 0 0 0"},
        {"PT0.999999999H", "0 0 0 0 0 59 59 999 996 400"},
        {"-PT1440.567890123M", "0 0 0 0 0 -1440 -34 -73 -407 -380"},
        {"PT9007199254740991S", "0 0 0 0 0 0 9007199254740991 0 0 0"},
        {"PT9007199254740992S", "Duration was not valid."},
        {"P4294967296Y", "Duration was not valid."},
        {"PT99999999999999999999999999999999H", "Provided Duration field value exceeds supported range."},
        {"P", "Parsing ended abruptly."},
        {"PT", "Parsing ended abruptly."},
        {"P1", "Parsing ended abruptly."},
        {"P1YT", "Parsing ended abruptly."},
        {"1Y", "Invalid duration designator."},
        {"P1H", "Invalid duration designator."},
        {"P0.5Y", "Invalid duration designator."},
        {"P-1Y", "Invalid duration designator."},
        {"P1DT1Sjunk", "Invalid duration designator."},
        {"PT.1H", "Invalid time duration designator."},
        {"PT0.5H5S", "Invalid duration designator."},
        {"P1M1Y", "Invalid date duration part order."},
        {"PT1S1H", "Invalid time duration part order."},
    };
    for (const auto& [text, result] : cases) EXPECT_EQ(show(parse_duration(text)), result) << text;
    // Parts left out of the array are zero. Years of 1 with weeks of -1 are refused because the
    // signs differ, whereas hours of -1 with minutes of -2 pass further down.
    EXPECT_EQ(show(make_duration(std::array<double, 10>{1, 0, -1})), "Duration was not valid.");
    EXPECT_EQ(show(make_duration(std::array<double, 10>{0, 0, 0, 0, 0, 0, 0, 0, 0, 1e30})), "Duration was not valid.");
    EXPECT_EQ(show(make_duration(std::array<double, 10>{0, 0, 0, 0, 0x1p64})), "Duration was not valid.");
    EXPECT_EQ(show(make_duration(std::array<double, 10>{0, 0, 0, 0, -1, -2})), "0 0 0 0 -1 -2 0 0 0 0");
}

// Instants and differences treat negative values differently. An instant is rounded as a point on
// a line, so Trunc moves -1.5 s to the earlier -2 and Expand to the later -1. A difference is
// rounded by its size, so Trunc gives -1 and Expand -2. For positive values both agree.
TEST(Temporal, rounds) {
    struct Case {
        RoundingMode mode;
        // -1.5 s, -1.4 s, 1.5 s, 1.6 s and 2.5 s as instants; -1.5 s and 2.5 s as differences
        int instants[5], differences[2];
    } cases[] = {
        {RoundingMode::Ceil, {-1, -1, 2, 2, 3}, {-1, 3}},       {RoundingMode::Floor, {-2, -2, 1, 1, 2}, {-2, 2}},
        {RoundingMode::Expand, {-1, -1, 2, 2, 3}, {-2, 3}},     {RoundingMode::Trunc, {-2, -2, 1, 1, 2}, {-1, 2}},
        {RoundingMode::HalfCeil, {-1, -1, 2, 2, 3}, {-1, 3}},   {RoundingMode::HalfFloor, {-2, -1, 1, 2, 2}, {-2, 2}},
        {RoundingMode::HalfExpand, {-1, -1, 2, 2, 3}, {-2, 3}}, {RoundingMode::HalfTrunc, {-2, -1, 1, 2, 2}, {-1, 2}},
        {RoundingMode::HalfEven, {-2, -1, 2, 2, 2}, {-2, 2}},
    };
    constexpr std::int64_t tenths[] = {-15, -14, 15, 16, 25};
    for (const auto& [mode, instants, differences] : cases) {
        const Rounding rounding = {Unit::Second, 1, mode};
        for (int i = 0; i < 5; ++i)
            EXPECT_TRUE(round_instant(tenths[i] * second / 10, rounding) == instants[i] * second) << int(mode) << i;
        EXPECT_TRUE(difference(0, tenths[0] * second / 10, {}, rounding).value()[Seconds] == differences[0])
            << int(mode);
        EXPECT_TRUE(difference(0, tenths[4] * second / 10, {}, rounding).value()[Seconds] == differences[1])
            << int(mode);
    }

    // One rounding is given to three functions with different rules. An instant accepts an
    // increment of up to a whole day, so 24 hours pass, but a time or difference must stay below
    // that. Without a unit, only the difference has a default to fall back on.
    struct Refusal {
        Rounding rounding;
        std::string_view instant, time, difference;
    } refusals[] = {
        {{{}}, "Unit is required", "smallestUnit is required", "0 0 0 0 0 0 0 0 0 0"},
        {{Unit::Day},
         "Unit was not part of the time unit group.",
         "smallestUnit must be a valid time unit.",
         "Unit was not part of the time unit group."},
        {{Unit::Hour, 24}, "0", "roundingIncrement exceeds maximum", "roundingIncrement exceeds maximum"},
        {{Unit::Hour, 25},
         "roundingIncrement exceeds maximum",
         "roundingIncrement exceeds maximum",
         "roundingIncrement exceeds maximum"},
        {{Unit::Minute, 7},
         "dividend is not divisible by roundingIncrement",
         "dividend is not divisible by roundingIncrement",
         "dividend is not divisible by roundingIncrement"},
        {{Unit::Nanosecond, 1'000'000'000},
         "0",
         "roundingIncrement exceeds maximum",
         "roundingIncrement exceeds maximum"},
    };
    for (const auto& [rounding, instant, time, way] : refusals) {
        EXPECT_EQ(show(round_instant(0, rounding)), instant);
        EXPECT_EQ(show(round_time(0, rounding)), time);
        EXPECT_EQ(show(difference(0, 0, {}, rounding)), way);
    }
    // The rounded value exceeds 64 bits, so show prints a wrapped number. Its 19 digits only tell
    // it from an error message, which would appear if rounding down from just below the limit were
    // refused.
    EXPECT_EQ(show(round_instant(latest - 1, {Unit::Hour, 1, RoundingMode::Floor})).size(), 19u);
    EXPECT_TRUE(round_instant(-30 * second, {Unit::Minute, 1, RoundingMode::Trunc}) == -minute);
    EXPECT_EQ(round_time(12 * hour + 30 * minute, {Unit::Hour}), 13 * hour);
    // 23:30 rounds up to 24:00, which wraps to midnight.
    EXPECT_EQ(round_time(23 * hour + 30 * minute, {Unit::Hour}), 0);
    // The minutes are rounded within their hour: 2 / 4 = 0.5 goes to the even 0 and leaves 1:00.
    // Counted from midnight, 62 / 4 = 15.5 would go to 16 and give 1:04.
    EXPECT_EQ(round_time(hour + 2 * minute, {Unit::Minute, 4, RoundingMode::HalfEven}), hour);
}

TEST(Temporal, finds_differences) {
    const Instant from = 217178610'123'456'789, to = 1572345998'271'986'289;
    struct Case {
        std::optional<Unit> largest;
        Rounding rounding;
        std::string_view way, back;
    } cases[] = {
        {{},
         {{}, 1, RoundingMode::Trunc},
         "0 0 0 0 0 0 1355167388 148 529 500",
         "0 0 0 0 0 0 -1355167388 -148 -529 -500"},
        {Unit::Hour,
         {Unit::Second, 1, RoundingMode::Ceil},
         "0 0 0 0 376435 23 9 0 0 0",
         "0 0 0 0 -376435 -23 -8 0 0 0"},
        {Unit::Auto, {Unit::Minute, 30}, "0 0 0 0 0 22586130 0 0 0 0", "0 0 0 0 0 -22586130 0 0 0 0"},
        {Unit::Second,
         {Unit::Minute},
         "smallestUnit was larger than largestunit in DifferenceeSettings",
         "smallestUnit was larger than largestunit in DifferenceeSettings"},
        {Unit::Day, {}, "Unit was not part of the time unit group.", "Unit was not part of the time unit group."},
    };
    for (const auto& [largest, rounding, way, back] : cases) {
        EXPECT_EQ(show(difference(from, to, largest, rounding)), way);
        EXPECT_EQ(show(difference(to, from, largest, rounding)), back);
    }
    // With no rounding given, the difference is exact to the nanosecond, so adding it must land
    // precisely on the other instant.
    const Duration way = *difference(from, to, Unit::Hour, {});
    EXPECT_TRUE(add(from, way) == to);
    EXPECT_TRUE(add(to, negated(way)) == from);
    EXPECT_EQ(show(add(0, Duration{0, 0, 0, 1})), "Largest unit cannot be a date unit");
    EXPECT_EQ(show(add(latest, Duration{0, 0, 0, 0, 1})), "Instant nanoseconds are not within a valid epoch range.");
}

// Without a precision, trailing zeros of the fraction are dropped. A digit count cuts the text by
// default, so 1.5 ms gives .001 with three digits and .002 only under HalfExpand. A unit overrides
// the digit count: Microsecond prints six digits even beside 0, and Minute leaves out the seconds.
TEST(Temporal, writes_texts) {
    struct Case {
        Instant instant;
        Precision precision;
        std::string_view text;
    } cases[] = {
        {0, {}, "1970-01-01T00:00:00Z"},
        {-1, {}, "1969-12-31T23:59:59.999999999Z"},
        {1'500'000, {}, "1970-01-01T00:00:00.0015Z"},
        {1'500'000, {3}, "1970-01-01T00:00:00.001Z"},
        {1'500'000, {3, {}, RoundingMode::HalfExpand}, "1970-01-01T00:00:00.002Z"},
        {1'500'000, {0}, "1970-01-01T00:00:00Z"},
        {1'500'000, {0, Unit::Microsecond}, "1970-01-01T00:00:00.001500Z"},
        {59 * second, {{}, Unit::Minute, RoundingMode::Ceil}, "1970-01-01T00:01Z"},
        {latest, {}, "+275760-09-13T00:00:00Z"},
        {-latest, {}, "-271821-04-20T00:00:00Z"},
        {0, {{}, Unit::Hour}, "smallestUnit is hour"},
        {0, {{}, Unit::Day}, "smallestUnit is not a valid time unit"},
        {0, {{}, Unit::Auto}, "smallestUnit is not a valid time unit"},
    };
    for (const auto& [instant, precision, text] : cases) EXPECT_EQ(show(instant_text(instant, precision, false)), text);
    EXPECT_EQ(show(instant_text(0, {}, true)), "1970-01-01T00:00:00+00:00");
    // Division must round down here; plain integer division would turn -1 ns into 0 ms.
    EXPECT_EQ(epoch_milliseconds(-1), -1);
    EXPECT_EQ(epoch_milliseconds(999'999), 0);

    const PlainTime time = make_time({12, 30, 0, 500, 0, 0}).value();
    EXPECT_EQ(show(time_text(time, {})), "12:30:00.5");
    EXPECT_EQ(show(time_text(time, {{}, Unit::Minute})), "12:30");
    EXPECT_EQ(show(time_text(time, {{}, Unit::Hour})), "smallestUnit must be a valid time unit.");
    // Rounding the last nanosecond of the day up reaches 24:00, which a plain time shows as
    // midnight.
    EXPECT_EQ(show(time_text(24 * hour - 1, {3, {}, RoundingMode::Ceil})), "00:00:00.000");

    std::mt19937_64 random(11);
    for (int i = 0; i < 20000; ++i) {
        // A 64-bit number times 900 reaches about 1.66e22, nearly the full span of 1.728e22, and
        // subtracting latest centres it. The fixed seed keeps failures repeatable.
        const Instant instant = static_cast<Instant>(random()) * 900 % (2 * latest) - latest;
        ASSERT_TRUE(parse_instant(*instant_text(instant, {}, i % 2)) == instant);
    }
}

TEST(Temporal, plain_times) {
    EXPECT_EQ(show(make_time({24})), "IsoTime is not valid");
    EXPECT_EQ(show(make_time({0, 0, 0, 0, 0, -1})), "IsoTime is not valid");
    const PlainTime last = make_time({23, 59, 58, 997, 996, 995}).value();
    constexpr Unit units[] = {Unit::Hour,        Unit::Minute,      Unit::Second,
                              Unit::Millisecond, Unit::Microsecond, Unit::Nanosecond};
    // The six values all differ, so two fields mixed up by make_time or time_field would show.
    constexpr int fields[] = {23, 59, 58, 997, 996, 995};
    for (int i = 0; i < 6; ++i) EXPECT_EQ(time_field(last, units[i]), fields[i]);
    // Whole days do not change a time of day, and 25 hours wrap to 1. A negative sum wraps the
    // other way, to the last nanosecond.
    EXPECT_EQ(add_to_time(0, {0, 0, 0, 3, 25}), hour);
    EXPECT_EQ(add_to_time(0, {0, 0, 0, 0, 0, 0, 0, 0, 0, -1}), 24 * hour - 1);
}
