#include "extensions/cron/schedule.h"

#include <gtest/gtest.h>

using namespace quillmere;
using namespace std::chrono;

namespace {

sys_seconds time_of(int year, int month, int day, int hour, int minute, int second) {
    return sys_days(year_month_day(std::chrono::year(year), std::chrono::month(month), std::chrono::day(day))) +
           hours(hour) + minutes(minute) + seconds(second);
}

std::string text_of(CronSchedule::Minute time) {
    const sys_days day = floor<days>(time);
    const year_month_day date(day);
    const hh_mm_ss clock(time - day);
    char text[40];
    std::snprintf(text, sizeof text, "%d-%02u-%02u %02ld:%02ld", int(date.year()), unsigned(date.month()),
                  unsigned(date.day()), clock.hours().count(), clock.minutes().count());
    return text;
}

/// The first time behind 30 December 2026, 23:58:30, a Wednesday.
std::string first(std::string_view schedule) {
    const auto parsed = CronSchedule::parse(schedule);
    if (!parsed) return "invalid";
    const auto next = parsed->next(time_of(2026, 12, 30, 23, 58, 30));
    return next ? text_of(*next) : "never";
}

}

TEST(CronSchedule, FindsTheNextTime) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"* * * * *", "2026-12-30 23:59"},       {"58 23 * * *", "2026-12-31 23:58"},
        {"*/15 * * * *", "2026-12-31 00:00"},    {"5-10/2 9 * * *", "2026-12-31 09:05"},
        {"4/5 23 * * *", "2026-12-30 23:59"},    {"0 0 1 1 *", "2027-01-01 00:00"},
        {"30 12 29 2 *", "2028-02-29 12:30"},    {"0 0 29 feb MON", "2044-02-29 00:00"},
        {"0 0 * * 7", "2027-01-03 00:00"},       {"0 0 * * 0", "2027-01-03 00:00"},
        {"0 0 * * fri-sun", "2027-01-01 00:00"}, {"0 0 13 * 5", "2027-08-13 00:00"},
        {"0 1,22 * * 1,2", "2027-01-04 01:00"},  {" 0\t9  * * * ", "2026-12-31 09:00"},
        {"*/100 * * * *", "2026-12-31 00:00"},   {"0 0 31 2 *", "never"},
    };
    for (const auto& [schedule, expected] : cases) EXPECT_EQ(first(schedule), expected) << schedule;
}

TEST(CronSchedule, RefusesWhatItCannotEvaluate) {
    for (const std::string_view schedule :
         {"", "* * * *", "* * * * * *", "not a schedule", "60 * * * *", "* 24 * * *", "* * 0 * *", "* * * 13 *",
          "* * * * 8", "*/0 * * * *", "5-1 * * * *", "1, * * * *", "-1 * * * *", "+1 * * * *", "1.5 * * * *",
          "*/4294967296 * * * *", "1-2-3 * * * *", "* * * foo *"}) {
        EXPECT_EQ(first(schedule), "invalid") << schedule;
    }
}
