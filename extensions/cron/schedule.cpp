#include "extensions/cron/schedule.h"

#include <algorithm>

#include "support/number_text.h"

namespace quillmere {

namespace {

using namespace std::chrono;

constexpr std::string_view month_names[] = {"jan", "feb", "mar", "apr", "may", "jun",
                                            "jul", "aug", "sep", "oct", "nov", "dec"};
constexpr std::string_view weekday_names[] = {"sun", "mon", "tue", "wed", "thu", "fri", "sat"};

/// What a field may hold; the first name means `least`.
struct Field {
    unsigned least, most;
    std::span<const std::string_view> names;
};

/// Digits alone, without a sign.
std::optional<unsigned> read_number(std::string_view text) {
    return text.starts_with('+') ? std::nullopt : read_integer<unsigned>(text);
}

std::optional<unsigned> read_value(std::string_view text, const Field& field) {
    const auto letter = [](char a, char b) { return (a | 0x20) == b; };
    for (std::size_t i = 0; i < field.names.size(); ++i) {
        if (std::ranges::equal(text, field.names[i], letter)) return field.least + static_cast<unsigned>(i);
    }
    const auto number = read_number(text);
    return number && *number >= field.least && *number <= field.most ? number : std::nullopt;
}

/// Marks all values that one item of a list means.
template <std::size_t size>
bool read_item(std::string_view item, const Field& field, std::bitset<size>& values) {
    unsigned first = field.least, last = field.most, step = 1;
    const std::size_t slash = item.find('/');
    if (slash != item.npos) {
        const std::string_view digits = item.substr(slash + 1);
        const auto number = read_number(digits);
        if (number.value_or(0) == 0) return false;
        step = *number;
        item = item.substr(0, slash);
    }
    if (item != "*") {
        const std::size_t dash = item.find('-');
        const auto start = read_value(item.substr(0, dash), field);
        if (!start) return false;
        first = *start;
        if (dash != item.npos) {
            const auto end = read_value(item.substr(dash + 1), field);
            if (!end) return false;
            last = *end == 0 && first > 0 && field.most == 7 ? 7 : *end;  // "fri-sun"
        } else if (slash == item.npos) {
            last = first;
        }
        if (first > last) return false;
    }
    for (unsigned long value = first; value <= last; value += step) values.set(value);
    return true;
}

template <std::size_t size>
bool read_field(std::string_view& text, const Field& field, std::bitset<size>& values) {
    constexpr std::string_view blanks = " \t\r\n\f";
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    std::string_view list = text.substr(0, text.find_first_of(blanks));
    text.remove_prefix(list.size());
    while (true) {
        const std::size_t comma = list.find(',');
        if (!read_item(list.substr(0, comma), field, values)) return false;
        if (comma == list.npos) return true;
        list.remove_prefix(comma + 1);
    }
}

/// The first value that is set, from `from` on.
template <std::size_t size>
std::optional<unsigned> next_in(const std::bitset<size>& values, unsigned from) {
    while (from < size && !values[from]) ++from;
    return from < size ? std::optional(from) : std::nullopt;
}

}

std::optional<CronSchedule> CronSchedule::parse(std::string_view text) {
    CronSchedule schedule;
    const bool good = read_field(text, {0, 59, {}}, schedule.minutes_) &&
                      read_field(text, {0, 23, {}}, schedule.hours_) && read_field(text, {1, 31, {}}, schedule.days_) &&
                      read_field(text, {1, 12, month_names}, schedule.months_) &&
                      read_field(text, {0, 7, weekday_names}, schedule.weekdays_);
    if (!good || text.find_first_not_of(" \t\r\n\f") != text.npos) return std::nullopt;
    if (schedule.weekdays_[7]) schedule.weekdays_.set(0);
    return schedule;
}

std::optional<CronSchedule::Minute> CronSchedule::next(Time time) const {
    const Minute start = floor<std::chrono::minutes>(time) + std::chrono::minutes(1);
    const sys_days today = floor<days>(start);
    auto minute_of_day = static_cast<unsigned>((start - today).count());
    // The 29th of February falls on a given day of the week at least once in 40 years.
    for (sys_days day = today; day < today + years(40); day += days(1), minute_of_day = 0) {
        const year_month_day date(day);
        if (!months_[unsigned(date.month())] || !days_[unsigned(date.day())] || !weekdays_[weekday(day).c_encoding()])
            continue;
        for (auto hour = next_in(hours_, minute_of_day / 60); hour; hour = next_in(hours_, *hour + 1)) {
            const bool is_now = *hour == minute_of_day / 60;
            if (const auto minute = next_in(minutes_, is_now ? minute_of_day % 60 : 0))
                return day + std::chrono::hours(*hour) + std::chrono::minutes(*minute);
        }
    }
    return std::nullopt;
}

}
