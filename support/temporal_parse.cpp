// The texts of RFC 9557 that Temporal reads: date and time with an offset and annotations in brackets, and ISO 8601
// durations. The first thing that does not fit decides the message.

#include <algorithm>

#include "support/ascii.h"
#include "support/date.h"
#include "support/temporal.h"
#include "support/utf.h"

namespace quillmere::temporal {

namespace {

constexpr bool is_lower(char c) { return c >= 'a' && c <= 'z'; }

/// Steps answer false when they fail; the first message stays.
class Parser {
public:
    explicit Parser(std::string_view text) : rest_(text) {}

    RangeError error() const { return {message_}; }

protected:
    bool fail(const char* message) {
        if (!message_) message_ = message;
        return false;
    }
    /// Fails for what stands at this place, or for the end of the text.
    bool fail_here(const char* message) { return fail(rest_.empty() ? "Parsing ended abruptly." : message); }

    char peek() const { return rest_.empty() ? '\0' : rest_[0]; }
    bool take(char expected) { return take_one_of({&expected, 1}) != '\0'; }
    char take_one_of(std::string_view expected) {
        if (rest_.empty() || expected.find(rest_[0]) == std::string_view::npos) return '\0';
        const char taken = rest_[0];
        rest_.remove_prefix(1);
        return taken;
    }

    /// A point or comma and up to nine digits, as billionths; nothing gives 0.
    bool fraction(std::int64_t& billionths) {
        if (!take_one_of(".,")) return true;
        int digits = 0;
        for (; is_digit(peek()); rest_.remove_prefix(1), ++digits) {
            if (digits == 9) return fail("Fractional time exceeds nine digits.");
            billionths = billionths * 10 + (peek() - '0');
        }
        if (digits == 0) return fail_here("Invalid character while parsing fraction part value.");
        for (; digits < 9; ++digits) billionths *= 10;
        return true;
    }

    std::string_view rest_;

private:
    const char* message_ = nullptr;
};

class InstantParser : Parser {
public:
    using Parser::error;
    using Parser::Parser;

    bool parse(Instant& instant) {
        constexpr const char* missing = "Required fields missing from Instant string.";
        double day = 0;
        std::int64_t time = 0, offset = 0;
        if (!utf::is_ascii(rest_)) return fail("Code point was not ASCII");
        if (!date(day)) return false;
        if (!take_one_of("Tt ")) return fail(missing);
        if (!clock(time, 60)) return false;
        if (!take_one_of("Zz")) {
            const char sign = take_one_of("+-");
            if (!sign) return fail(rest_.empty() || peek() == '[' ? missing : unexpected_);
            if (!clock(offset, 59)) return false;
            if (sign == '-') offset = -offset;
        }
        if (!annotations()) return false;
        instant = static_cast<Instant>(day) * 86'400'000'000'000 + time - offset;
        return true;
    }

private:
    static constexpr const char* unexpected_ = "Unexpected character found after parsing was completed.";

    bool number(int& value, int digits, const char* wrong_character) {
        value = 0;
        for (int i = 0; i < digits; ++i, rest_.remove_prefix(1)) {
            if (!is_digit(peek())) return fail_here(wrong_character);
            value = value * 10 + (peek() - '0');
        }
        return true;
    }

    bool date(double& day) {
        int year, month, date;
        if (const char sign = take_one_of("+-")) {
            constexpr const char* wrong = "Invalid character while parsing extended year value.";
            if (!number(year, 6, wrong)) return false;
            if (sign == '-' && year == 0) return fail(wrong);
            if (sign == '-') year = -year;
        } else if (!number(year, 4, "Invalid character while parsing year value.")) {
            return false;
        }
        const bool separated = take('-');
        if (!number(month, 2, "Invalid character while parsing month value.")) return false;
        if (month < 1 || month > 12) return fail("Parsed month value not in a valid range.");
        if (separated && !take('-')) return fail_here("Invalid character while parsing date separator.");
        if (!number(date, 2, "Invalid character while parsing day value.")) return false;
        day = MakeDay(year, month - 1, date);
        if (date < 1 || day >= MakeDay(year, month, 1)) return fail("Parsed day value not in a valid range.");
        return true;
    }

    /// Hours, minutes, seconds and a fraction, with colons at all places or at none; all but the hours may be absent.
    bool clock(std::int64_t& nanoseconds, int highest_second) {
        constexpr const char* wrong = "Invalid character while parsing minute/second value in (0, 59] range.";
        int hour, minute = 0, second = 0;
        std::int64_t billionths = 0;
        if (!number(hour, 2, "Invalid character while parsing hour value.")) return false;
        if (hour > 23) return fail("Invalid character while parsing hour value.");
        const bool separated = take(':');
        if (separated || is_digit(peek())) {
            if (!number(minute, 2, wrong)) return false;
            if (minute > 59) return fail(wrong);
            if (separated ? take(':') : is_digit(peek())) {
                if (!number(second, 2, wrong)) return false;
                if (second > highest_second)
                    return fail("Invalid character while parsing second value in (0, 60] range.");
                if (!fraction(billionths)) return false;
            }
        }
        second = std::min(second, 59);  // a leap second
        nanoseconds = (hour * 3600 + minute * 60 + second) * std::int64_t{1'000'000'000} + billionths;
        return true;
    }

    bool annotations() {
        int calendars = 0;
        bool critical_calendar = false;
        for (bool first = true; take('['); first = false) {
            const bool critical = take('!');
            if (first && rest_.substr(0, rest_.find(']')).find('=') == std::string_view::npos) {
                if (!time_zone()) return false;
            } else {
                std::string_view key;
                if (!key_and_value(key)) return false;
                if (key == "u-ca") {
                    critical_calendar |= critical;
                    if (++calendars > 1 && critical_calendar)
                        return fail("Duplicate calendar value with critical flag found.");
                } else if (critical) {
                    return fail("Unrecognized annoation is marked as critical.");
                }
            }
            if (!take(']')) return fail_here("Invalid annotation close character.");
        }
        return rest_.empty() || fail(unexpected_);
    }

    /// The zone itself does not matter for an instant, only its form.
    bool time_zone() {
        if (take_one_of("+-")) {
            std::int64_t offset;
            const std::string_view start = rest_;
            if (!clock(offset, 59)) return false;
            return start.size() - rest_.size() <= 5 || fail("Offset must be minute precision");
        }
        const auto leads = [](char c) { return is_letter(c) || c == '.' || c == '_'; };
        do {
            if (!leads(peek())) return fail_here("Invalid time zone leading character.");
            while (leads(peek()) || is_digit(peek()) || peek() == '-' || peek() == '+') rest_.remove_prefix(1);
        } while (take('/'));
        return true;
    }

    bool key_and_value(std::string_view& key) {
        const std::string_view start = rest_;
        if (!is_lower(peek()) && peek() != '_') return fail_here("Invalid annotation key leading character.");
        while (is_lower(peek()) || is_digit(peek()) || peek() == '_' || peek() == '-') rest_.remove_prefix(1);
        key = start.substr(0, start.size() - rest_.size());
        if (!take('=')) return fail_here("Invalid annotation key character.");
        do {
            if (!is_letter(peek()) && !is_digit(peek())) return fail_here("Invalid annotation value character.");
            while (is_letter(peek()) || is_digit(peek())) rest_.remove_prefix(1);
        } while (take('-'));
        return true;
    }
};

class DurationParser : Parser {
public:
    using Parser::error;
    using Parser::Parser;

    bool parse(Duration& duration) {
        const char sign = take_one_of("+-");
        constexpr const char* wrong = "Invalid duration designator.";
        if (!take_one_of("Pp")) return fail_here(wrong);
        const bool has_time_only = peek() == 'T' || peek() == 't';
        if (!has_time_only && !parts(duration, Years, "YMWD", wrong, "Invalid date duration part order.")) return false;
        if (take_one_of("Tt") &&
            !parts(duration, Hours, "HMS", "Invalid time duration designator.", "Invalid time duration part order."))
            return false;
        if (!rest_.empty()) return fail(wrong);
        if (sign == '-') duration = negated(duration);
        return true;
    }

private:
    /// One or more numbers, each with its designator. Only the last one of the time may have a fraction.
    bool parts(Duration& duration, int first, std::string_view designators, const char* wrong_designator,
               const char* wrong_order) {
        bool fractional = false;
        std::size_t next = 0;
        do {
            if (!is_digit(peek())) return fail_here(wrong_designator);
            __int128 value = 0;
            for (; is_digit(peek()); rest_.remove_prefix(1)) {
                value = value * 10 + (peek() - '0');
                if (value >> 84 != 0) return fail("Provided Duration field value exceeds supported range.");
            }
            std::int64_t billionths = 0;
            fractional = first == Hours && (peek() == '.' || peek() == ',');
            if (fractional && !fraction(billionths)) return false;
            const std::size_t at = rest_.empty() ? designators.npos : designators.find(peek() & ~0x20);
            if (at == designators.npos) return fail_here(wrong_designator);
            if (at < next) return fail(wrong_order);
            rest_.remove_prefix(1);
            next = at + 1;
            const int part = first + static_cast<int>(at);
            duration[part] = value;
            constexpr int seconds_of[] = {3600, 60, 1};
            if (fractional) spread(duration, __int128{billionths} * seconds_of[at], part + 1);
        } while (is_digit(peek()) && !fractional);
        return true;
    }
};

}

Result<Instant> parse_instant(std::string_view text) {
    InstantParser parser(text);
    Instant instant;
    if (!parser.parse(instant)) return std::unexpected(parser.error());
    return make_instant(instant);
}

Result<Duration> parse_duration(std::string_view text) {
    DurationParser parser(text);
    Duration duration = {};
    if (!parser.parse(duration)) return std::unexpected(parser.error());
    return make_duration(duration);
}

}
