// SVG path data: letters and their numbers, which may follow each other without anything between.

#include <cmath>
#include <numbers>
#include <utility>

#include "extensions/canvas/css.h"
#include "extensions/canvas/path.h"
#include "support/number_text.h"

namespace quillmere::canvas {

namespace {

class PathData {
public:
    explicit PathData(std::string_view text) : text_(text) {}

    std::optional<Path> parse() {
        for (;;) {
            skip_separators();
            if (text_.empty()) return std::move(path_);
            if (constexpr std::string_view letters = "MmLlHhVvCcSsQqTtAaZz"; letters.contains(text_.front())) {
                command_ = text_.front();
                text_.remove_prefix(1);
            } else if (command_ == 'Z' || command_ == 'z') {
                return {};
            }
            if (!read_command()) return {};
        }
    }

private:
    void skip_white_space() { text_ = trim_start(text_); }
    void skip_separators() {
        for (skip_white_space(); text_.starts_with(','); skip_white_space()) text_.remove_prefix(1);
    }

    bool read(double& number) {
        std::size_t end = 0;
        bool has_digits = false, has_point = false, has_exponent = false;
        const auto skip_sign = [&] {
            if (end < text_.size() && (text_[end] == '+' || text_[end] == '-')) ++end;
        };
        for (skip_sign(); end < text_.size(); ++end) {
            const char next = text_[end];
            if (next >= '0' && next <= '9') {
                has_digits = true;
            } else if (next == '.' && !has_point && !has_exponent) {
                has_point = true;
            } else if ((next == 'e' || next == 'E') && has_digits && !has_exponent) {
                has_exponent = true;
                ++end;
                skip_sign();
                --end;
            } else {
                break;
            }
        }
        number = has_digits ? string_to_number(text_.substr(0, end)) : NAN;
        text_.remove_prefix(end);
        return !std::isnan(number);
    }
    /// A point: the command's first may not stand behind a comma.
    bool read(Point& point) {
        skip_white_space();
        if (!read(point.x)) return false;
        skip_separators();
        if (!read(point.y)) return false;
        if (is_relative()) point = point + at_;
        return true;
    }
    bool read_all(auto& first, auto&... others) {
        return read(first) && ([&] { return skip_separators(), read(others); }() && ...);
    }
    /// An arc's flags: single digits, which the next number may follow at once, unless they are written as fractions.
    bool read_flags(bool& large, bool& clockwise) {
        skip_separators();
        const bool are_fractions = text_.substr(0, 2).ends_with('.');
        for (bool* const flag : {&large, &clockwise}) {
            skip_separators();
            double number;
            if (!are_fractions && (text_.starts_with('0') || text_.starts_with('1'))) {
                number = text_.front() - '0';
                text_.remove_prefix(1);
            } else if (!read(number)) {
                return false;
            }
            *flag = number != 0;
        }
        return true;
    }
    bool is_relative() const { return command_ >= 'a'; }

    bool read_command() {
        const Point from = path_.current().value_or(Point{});
        const char last = std::exchange(last_, command_ & ~0x20);
        Point control1, control2, to = at_;
        switch (last_) {
            case 'M':
                if (!read(to)) return false;
                path_.move_to(to);
                start_ = to;
                command_ = is_relative() ? 'l' : 'L';
                break;
            case 'L':
                if (!read(to)) return false;
                path_.line_to(to);
                break;
            case 'H':
            case 'V': {
                skip_separators();
                double& moved = last_ == 'H' ? to.x : to.y;
                const double origin = is_relative() ? moved : 0;
                if (!read(moved)) return false;
                moved += origin;
                if (!path_.is_empty()) path_.line_to(last_ == 'H' ? Point{to.x, from.y} : Point{from.x, to.y});
                break;
            }
            case 'C':
                if (!read_all(control1, control2, to)) return false;
                path_.cubic_to(control1, control2, to);
                reflected_ = control2;
                break;
            case 'S':
                if (!read_all(control2, to)) return false;
                path_.cubic_to(reflect(last == 'C' || last == 'S', to), control2, to);
                reflected_ = control2;
                break;
            case 'Q':
                if (!read_all(control1, to)) return false;
                path_.quadratic_to(control1, to);
                reflected_ = control1;
                break;
            case 'T':
                if (!read(to)) return false;
                reflected_ = reflect(last == 'Q' || last == 'T', to);
                path_.quadratic_to(reflected_, to);
                break;
            case 'A': {
                Point radii;
                double rotation;
                bool large, clockwise;
                skip_separators();
                if (!read_all(radii.x, radii.y, rotation) || !read_flags(large, clockwise)) return false;
                skip_separators();
                if (!read(to)) return false;
                path_.ellipse_to(radii, rotation * std::numbers::pi / 180, large, clockwise, to);
                break;
            }
            case 'Z':
                path_.close();
                to = start_;
                break;
            default: return false;  // numbers before any command
        }
        at_ = to;
        return true;
    }
    /// The first control point of a smooth curve: the last one of the curve before it, mirrored, or the current point.
    Point reflect(bool follows_curve, Point to) const {
        const Point from = path_.current().value_or(to);
        return follows_curve ? from * 2 - reflected_ : from;
    }

    std::string_view text_;
    Path path_;
    char command_ = 0, last_ = 0;  // as written; and the one before, as a capital letter
    Point at_{}, start_{};         // where relative coordinates count from, and where the subpath began
    Point reflected_{};
};

}

std::optional<Path> parse_svg_path(std::string_view text) { return PathData(text).parse(); }

}
