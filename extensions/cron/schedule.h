#pragma once

#include <bitset>
#include <chrono>
#include <optional>
#include <string_view>

namespace quillmere {

/// When a job is due: minute, hour, day of the month, month and day of the week, which must all fit. Times are UTC.
class CronSchedule {
public:
    using Time = std::chrono::sys_time<std::chrono::system_clock::duration>;
    using Minute = std::chrono::sys_time<std::chrono::minutes>;

    /// Five fields with blanks between them: "0 9-17/2 * * mon,fri". A field is a list of numbers and ranges, with a
    /// step behind "/". Days of the week count from Monday, which is 1, to Sunday, which is 7 or 0. None if it is
    /// anything else.
    static std::optional<CronSchedule> parse(std::string_view text);

    /// The first minute behind `time` that fits, if there is any.
    std::optional<Minute> next(Time time) const;

private:
    std::bitset<60> minutes_;
    std::bitset<24> hours_;
    std::bitset<32> days_;
    std::bitset<13> months_;
    std::bitset<8> weekdays_;
};

}
