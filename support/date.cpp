#include "support/date.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <initializer_list>
#include <limits>

namespace quillmere {

namespace {

constexpr double nan = std::numeric_limits<double>::quiet_NaN();
constexpr std::string_view day_names = "SunMonTueWedThuFriSat";
constexpr std::string_view month_names = "JanFebMarAprMayJunJulAugSepOctNovDec";
constexpr int days_before_month[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334};

double modulo(double value, double divisor) { return value - std::floor(value / divisor) * divisor; }

bool is_leap_year(double year) {
    const auto whole = static_cast<std::int64_t>(year);
    return whole % 4 == 0 && (whole % 100 != 0 || whole % 400 == 0);
}

double DayFromYear(double year) {
    return 365 * (year - 1970) + std::floor((year - 1969) / 4) - std::floor((year - 1901) / 100) +
           std::floor((year - 1601) / 400);
}

/// Reads a text from left to right; every step answers whether it matched.
class Reader {
public:
    explicit Reader(std::string_view text) : rest_(text) {}

    bool at_end() const { return rest_.empty(); }
    bool take(std::string_view expected) {
        if (!rest_.starts_with(expected)) return false;
        rest_.remove_prefix(expected.size());
        return true;
    }
    /// Exactly `width` digits whose value lies in the range.
    bool number(double& value, int width, int lowest, int highest) {
        int read = 0;
        for (int i = 0; i < width; ++i) {
            if (i >= static_cast<int>(rest_.size()) || rest_[i] < '0' || rest_[i] > '9') return false;
            read = read * 10 + (rest_[i] - '0');
        }
        rest_.remove_prefix(width);
        value = read;
        return read >= lowest && read <= highest;
    }
    /// One of the three-letter names.
    bool name(double& index, std::string_view names) {
        const std::size_t at = names.find(rest_.substr(0, 3));
        if (rest_.size() < 3 || at == std::string_view::npos || at % 3 != 0) return false;
        rest_.remove_prefix(3);
        index = static_cast<double>(at / 3);
        return true;
    }
    std::size_t leading_digits() const { return std::min(rest_.find_first_not_of("0123456789"), rest_.size()); }

private:
    std::string_view rest_;
};

/// "+HH:mm", "-HH" or "Z", as minutes.
bool read_offset(Reader& reader, double& minutes) {
    if (reader.take("Z")) return true;
    const bool negative = reader.take("-");
    double hours = 0;
    if (!negative && !reader.take("+")) return false;
    if (!reader.number(hours, 2, 0, 23)) return false;
    if (reader.take(":") && !reader.number(minutes, 2, 0, 59)) return false;
    minutes = (hours * 60 + minutes) * (negative ? -1 : 1);
    return true;
}

double parse_iso(std::string_view text) {
    Reader reader(text);
    DateFields fields = {0, 0, 1, 0, 0, 0, 0};
    auto& [year, month, day, hours, minutes, seconds, milliseconds] = fields;
    if (const bool negative = reader.take("-"); negative || reader.take("+")) {
        if (!reader.number(year, 6, negative, 999999)) return nan;  // there is no negative year 0
        if (negative) year = -year;
    } else if (!reader.number(year, 4, 0, 9999)) {
        return nan;
    }
    if (reader.take("-")) {
        if (!reader.number(month, 2, 1, 12)) return nan;
        --month;
        if (reader.take("-") && !reader.number(day, 2, 1, 31)) return nan;
    }
    double offset = 0;
    if (reader.take("T")) {
        if (!reader.number(hours, 2, 0, 24) || !reader.take(":") || !reader.number(minutes, 2, 0, 59)) return nan;
        if (reader.take(":")) {
            if (!reader.number(seconds, 2, 0, 59)) return nan;
            if (reader.take(".") && !reader.number(milliseconds, 3, 0, 999)) return nan;
        }
        if (!reader.at_end() && !read_offset(reader, offset)) return nan;
    }
    return reader.at_end() ? TimeClip(time_of(fields) - offset * 60'000) : nan;
}

double parse_utc_text(std::string_view text) {
    Reader reader(text);
    DateFields fields = {};
    auto& [year, month, day, hours, minutes, seconds, milliseconds] = fields;
    double week_day = 0;
    if (!reader.name(week_day, day_names) || !reader.take(", ") || !reader.number(day, 2, 1, 31) || !reader.take(" ") ||
        !reader.name(month, month_names) || !reader.take(" "))
        return nan;
    const bool negative = reader.take("-");
    const std::size_t digits = reader.leading_digits();
    if (digits < 4 || digits > 6 || !reader.number(year, static_cast<int>(digits), 0, 999999)) return nan;
    if (negative) year = -year;
    if (!reader.take(" ") || !reader.number(hours, 2, 0, 23) || !reader.take(":") ||
        !reader.number(minutes, 2, 0, 59) || !reader.take(":") || !reader.number(seconds, 2, 0, 60) ||
        !reader.take(" GMT") || !reader.at_end())
        return nan;
    return TimeClip(time_of(fields));
}

struct Shown {
    explicit Shown(double time) : week_day(day_names.substr(WeekDay(time) * 3, 3)) {
        std::ranges::copy(date_fields(time), fields);
        month = month_names.substr(fields[1] * 3, 3);
        append_padded(day, fields[2], 2);
        if (fields[0] < 0) year += '-';
        append_padded(year, std::abs(fields[0]), 4);
        const char* separator = "";
        for (const int field : {3, 4, 5}) {
            clock += separator;
            append_padded(clock, fields[field], 2);
            separator = ":";
        }
        clock += " GMT";
    }
    std::int64_t fields[7];
    std::string_view week_day, month;
    std::string day, year, clock;
};

std::string join(std::initializer_list<std::string_view> parts) {
    std::string text;
    for (const std::string_view part : parts) text += part;
    return text;
}

const char* const invalid = "Invalid Date";

}

double MakeDay(double year, double month, double date) {
    constexpr double farthest = 1e12;  // behind it no day has a time, and calculations would round
    if (!(std::abs(year) < farthest && std::abs(month) < farthest) || !std::isfinite(date)) return nan;
    month = std::trunc(month);
    const double full_year = std::trunc(year) + std::floor(month / 12);
    const auto in_year = static_cast<int>(modulo(month, 12));
    return DayFromYear(full_year) + days_before_month[in_year] + (in_year > 1 && is_leap_year(full_year)) +
           std::trunc(date) - 1;
}

double time_of(const DateFields& fields) {
    const double day = MakeDay(fields[0], fields[1], fields[2]);
    const double time =
        ((std::trunc(fields[3]) * 3'600'000 + std::trunc(fields[4]) * 60'000) + std::trunc(fields[5]) * 1000) +
        std::trunc(fields[6]);
    const double result = day * ms_per_day + time;
    return std::isfinite(result) ? result : nan;
}

int WeekDay(double time) { return static_cast<int>(modulo(std::floor(time / ms_per_day) + 4, 7)); }

double MakeFullYear(double year) {
    const double whole = std::trunc(year);
    return whole >= 0 && whole <= 99 ? 1900 + whole : whole;
}

double TimeClip(double time) { return std::abs(time) <= 8.64e15 ? std::trunc(time) + 0.0 : nan; }

double current_time() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return static_cast<double>(now.tv_sec * 1000 + now.tv_nsec / 1'000'000);
}

double parse_date(std::string_view text) {
    return !text.empty() && text[0] >= 'A' ? parse_utc_text(text) : parse_iso(text);
}

std::string date_text(double time) {
    if (std::isnan(time)) return invalid;
    const Shown shown(time);
    return join({shown.week_day, " ", shown.month, " ", shown.day, " ", shown.year});
}

std::string time_text(double time) { return std::isnan(time) ? invalid : Shown(time).clock + "+0000"; }

std::string ToDateString(double time) {
    return std::isnan(time) ? invalid : join({date_text(time), " ", time_text(time)});
}

std::string utc_text(double time) {
    if (std::isnan(time)) return invalid;
    const Shown shown(time);
    return join({shown.week_day, ", ", shown.day, " ", shown.month, " ", shown.year, " ", shown.clock});
}

std::string iso_text(double time) {
    const DateFields fields = date_fields(time);
    std::string text;
    append_iso_year(text, fields[0]);
    constexpr char separators[] = {'-', '-', 'T', ':', ':', '.'};
    for (int i = 1; i < 7; ++i) {
        text += separators[i - 1];
        append_padded(text, fields[i] + (i == 1), i == 6 ? 3 : 2);
    }
    return text += 'Z';
}

void append_padded(std::string& text, std::int64_t value, int width) {
    const std::string digits = std::to_string(value);
    text.append(std::max(width - static_cast<int>(digits.size()), 0), '0');
    text += digits;
}

void append_iso_year(std::string& text, std::int64_t year) {
    const bool plain = year >= 0 && year <= 9999;
    if (!plain) text += year < 0 ? '-' : '+';
    append_padded(text, std::abs(year), plain ? 4 : 6);
}

}
