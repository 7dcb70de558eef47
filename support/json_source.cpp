#include "support/json_source.h"

#include <algorithm>
#include <charconv>

#include "support/number_text.h"
#include "support/utf.h"

namespace quillmere {

std::string found_float(double value) {
    if (std::isnan(value)) return "floating point `NaN`";
    if (std::isinf(value)) return value < 0 ? "floating point `-inf`" : "floating point `inf`";
    char text[64];
    const auto result = std::to_chars(text, std::end(text), std::abs(value), std::chars_format::scientific);
    std::string digits(text, result.ptr);
    const std::size_t e = digits.find('e');
    const int exponent = std::atoi(digits.c_str() + e + 1);
    digits.resize(e);
    std::erase(digits, '.');
    if (exponent < 0) digits.insert(0, static_cast<std::size_t>(-exponent), '0');
    const std::size_t point = exponent < 0 ? 1 : static_cast<std::size_t>(exponent) + 1;
    if (digits.size() < point) digits.resize(point, '0');
    digits.insert(point, digits.size() == point ? ".0" : ".");
    return "floating point `" + std::string(std::signbit(value) ? "-" : "") + digits + "`";
}

std::string found_text(std::string_view value) {
    std::string text = "string \"";
    for (std::size_t at = 0; at < value.size();) {
        const std::size_t start = at;
        const char32_t point = utf::next(value, at);
        constexpr std::string_view special("\"\\\n\r\t\0", 6), letters = "\"\\nrt0";
        if (const std::size_t index = point < 0x80 ? special.find(static_cast<char>(point)) : special.npos;
            index != special.npos) {
            text += {'\\', letters[index]};
        } else if (point < 0x20 || (point >= 0x7F && point < 0xA0)) {
            char hex[8];
            text += "\\u{" + std::string(hex, std::to_chars(hex, std::end(hex), static_cast<unsigned>(point), 16).ptr) +
                    "}";
        } else {
            text += value.substr(start, at - start);
        }
    }
    return text + '"';
}

namespace {

/// Reads records from JSON. It is no JsonReader because its errors say what a text should hold ("invalid type: integer
/// `5`, expected a string") and because the first fault of the text wins, of either sort.
class JsonSource : public RecordSource {
public:
    explicit JsonSource(std::string_view text) : text_(text) {}

    bool read(bool& flag) override {
        if (peek() != 't' && peek() != 'f') return refuse("a boolean");
        flag = peek() == 't';
        return take_word();
    }
    bool read(std::string& text) override { return peek() == '"' ? take_string(text) : refuse("a string"); }
    bool read(std::uint64_t& number) override {
        if (peek(); !is_number_start()) return refuse("u64");
        const std::size_t start = at_;
        if (!take_number()) return false;
        const std::string_view digits = text_.substr(start, at_ - start);
        if (const auto integer = read_integer<std::uint64_t>(digits)) return number = *integer, true;
        const std::string found = found_number(digits);
        return fail(found.starts_with("integer") ? wrong_value(found, "u64") : wrong_type(found, "u64"), at_);
    }
    bool read_absent(bool& absent) override {
        absent = peek() == 'n';
        return !absent || take_word();
    }

    bool read_list(const std::function<bool()>& read_item) override {
        return peek() == '[' ? take_list([&](std::size_t) { return read_item(); }) : refuse("a sequence");
    }
    bool read_map(const std::function<bool(const std::string&)>& read_entry) override {
        return peek() == '{' ? take_members([&](const std::string& key) { return read_entry(key); }) : refuse("a map");
    }
    /// An array holds the fields' values in their order.
    bool read_record(std::string_view description, std::span<const std::string_view> fields,
                     const std::function<bool(std::size_t)>& read_field) override {
        if (peek() == '[') {
            return take_list([&](std::size_t index) {
                return index < fields.size() ? read_field(index) : fail("trailing characters", at_ + 1);
            });
        }
        if (peek() != '{') return refuse(description);
        std::vector<bool> seen(fields.size());
        return take_members(
            [&](const std::string& key) {
                const auto field = static_cast<std::size_t>(std::ranges::find(fields, key) - fields.begin());
                return field == fields.size() ? skip_value() : read_field(field);
            },
            [&](const std::string& key) {
                const auto field = static_cast<std::size_t>(std::ranges::find(fields, key) - fields.begin());
                if (field == fields.size()) return true;
                if (seen[field]) return fail(duplicate_field(key), at_);
                seen[field] = true;
                return true;
            });
    }

    bool at_list() override { return peek() == '['; }
    bool reject(const std::string& reason) override { return fail(reason, at_); }

    bool at_end() { return peek(), at_ == text_.size() || fail("trailing characters", at_ + 1); }

    /// With its line and column: those of the last byte in front of the position.
    std::string error() const {
        const std::string_view before = text_.substr(0, position_);
        return message_ + " at line " + std::to_string(1 + std::ranges::count(before, '\n')) + " column " +
               std::to_string(position_ - (before.rfind('\n') + 1));
    }

private:
    char peek() {
        while (at_ < text_.size() && text_[at_] <= ' ' && std::string_view(" \t\n\r").contains(text_[at_])) ++at_;
        return at_ < text_.size() ? text_[at_] : '\0';
    }
    bool fail(std::string message, std::size_t position) {
        message_ = std::move(message);
        position_ = std::min(position, text_.size());
        return false;
    }
    /// A syntax error at the next character, or that the text has ended.
    bool fail_here(std::string_view message, std::string_view unfinished) {
        return at_ == text_.size() ? fail("EOF while parsing " + std::string(unfinished), at_)
                                   : fail(std::string(message), at_ + 1);
    }

    bool is_number_start() const { return at_ < text_.size() && (text_[at_] == '-' || is_digit(at_)); }
    bool is_digit(std::size_t at) const { return at < text_.size() && text_[at] >= '0' && text_[at] <= '9'; }
    static bool is_integer(std::string_view number) {
        std::int64_t negative;
        std::uint64_t positive;
        if (number.find_first_of(".eE") != number.npos || number == "-0") return false;
        return (number[0] == '-' ? std::from_chars(number.begin(), number.end(), negative)
                                 : std::from_chars(number.begin(), number.end(), positive))
                   .ec == std::errc();
    }
    static std::string found_number(std::string_view number) {
        return is_integer(number) ? found_integer(number)
                                  : found_float(std::strtod(std::string(number).c_str(), nullptr));
    }

    /// The next value is of the wrong kind: says which it is, unless its syntax is wrong already.
    bool refuse(std::string_view expected) {
        const char first = peek();
        const std::size_t start = at_;
        if (first == '[' || first == '{') return fail(wrong_type(first == '[' ? "sequence" : "map", expected), start);
        std::string found;
        if (first == '"') {
            if (!take_string(found)) return false;
            found = found_text(found);
        } else if (is_number_start()) {
            if (!take_number()) return false;
            found = found_number(text_.substr(start, at_ - start));
        } else {
            if (!take_word()) return false;
            found = first == 'n' ? "null" : found_flag(first == 't');
        }
        return fail(wrong_type(found, expected), at_);
    }

    bool take_word() {
        const std::string_view word = peek() == 't' ? "true" : peek() == 'f' ? "false" : "null";
        if (peek() != word[0]) return fail_here("expected value", "a value");
        for (const char letter : word) {
            if (at_ == text_.size() || text_[at_] != letter) return fail_here("expected ident", "a value");
            ++at_;
        }
        return true;
    }

    bool take_number() {
        const std::size_t start = at_;
        const auto take_digits = [&] {
            if (!is_digit(at_)) return fail_here("invalid number", "a value");
            while (is_digit(at_)) ++at_;
            return true;
        };
        at_ += text_[at_] == '-';
        const bool zero = at_ < text_.size() && text_[at_] == '0';
        if (zero && is_digit(at_ + 1)) return ++at_, fail_here("invalid number", "");
        if (!take_digits()) return false;
        if (at_ < text_.size() && text_[at_] == '.' && (++at_, !take_digits())) return false;
        const bool has_exponent = at_ < text_.size() && (text_[at_] | 0x20) == 'e';
        if (has_exponent) {
            ++at_;
            if (at_ < text_.size() && (text_[at_] == '+' || text_[at_] == '-')) ++at_;
            if (!take_digits()) return false;
        }
        // Only an exponent or many digits can make it too large.
        const bool is_small = !has_exponent && at_ - start < 300;
        if (is_small || !std::isinf(std::strtod(std::string(text_.substr(start, at_ - start)).c_str(), nullptr)))
            return true;
        return fail("number out of range", at_);
    }

    bool take_string(std::string& text);
    bool take_escape(std::string& text);
    bool take_hex(std::uint32_t& unit);

    bool take_list(auto&& take_item) {
        ++at_;
        for (std::size_t index = 0; peek() != ']'; ++index) {
            if (at_ == text_.size()) return fail("EOF while parsing a list", at_);
            if (index > 0) {
                if (peek() != ',') return fail("expected `,` or `]`", at_ + 1);
                ++at_;
                if (peek() == ']') return fail("trailing comma", at_ + 1);
            }
            if (!take_item(index)) return false;
        }
        ++at_;
        return true;
    }
    bool take_members(auto&& take_value, auto&& accept_key) {
        ++at_;
        for (bool first = true; peek() != '}'; first = false) {
            if (at_ == text_.size()) return fail("EOF while parsing an object", at_);
            if (!first) {
                if (peek() != ',') return fail("expected `,` or `}`", at_ + 1);
                ++at_;
                if (peek() == '}') return fail("trailing comma", at_ + 1);
            }
            std::string key;
            if (!take_key(key) || !accept_key(key) || !take_colon() || !take_value(key)) return false;
        }
        ++at_;
        return true;
    }
    bool take_members(auto&& take_value) {
        return take_members(take_value, [](const std::string&) { return true; });
    }
    bool take_key(std::string& key) {
        return peek() == '"' ? take_string(key) : fail_here("key must be a string", "an object");
    }
    bool take_colon() { return peek() == ':' ? ++at_, true : fail_here("expected `:`", "an object"); }

    /// Takes a value of any kind. It may be nested to any depth, so this counts brackets instead of calling itself.
    bool skip_value();

    std::string_view text_;
    std::size_t at_ = 0, position_ = 0;
    std::string message_;
};

bool JsonSource::take_string(std::string& text) {
    for (++at_; at_ < text_.size();) {
        const char c = text_[at_];
        if (static_cast<unsigned char>(c) < 0x20) {
            return fail("control character (\\u0000-\\u001F) found while parsing a string", at_ + 1);
        }
        if (c == '\\') {
            if (!take_escape(text)) return false;
            continue;
        }
        ++at_;
        if (c == '"') return true;
        text += c;
    }
    return fail("EOF while parsing a string", at_);
}

bool JsonSource::take_escape(std::string& text) {
    if (++at_ == text_.size()) return fail_here("", "a string");
    constexpr std::string_view letters = "\"\\/bfnrt", meanings = "\"\\/\b\f\n\r\t";
    if (const std::size_t index = letters.find(text_[at_]); index != letters.npos)
        return ++at_, text += meanings[index], true;
    if (text_[at_] != 'u') return fail("invalid escape", at_ + 1);
    std::uint32_t unit = 0, trail = 0;
    if (!take_hex(unit)) return false;
    if (utf::is_trail_surrogate(unit)) return fail("lone leading surrogate in hex escape", at_);
    if (utf::is_lead_surrogate(unit)) {
        if (!text_.substr(at_).starts_with("\\u")) return fail_here("unexpected end of hex escape", "a string");
        ++at_;
        if (!take_hex(trail)) return false;
        if (!utf::is_trail_surrogate(trail)) return fail("lone leading surrogate in hex escape", at_);
        unit = utf::join_surrogates(unit, trail);
    }
    utf::append(text, unit);
    return true;
}

/// The four digits behind the letter u.
bool JsonSource::take_hex(std::uint32_t& unit) {
    ++at_;
    for (int digit = 0; digit < 4; ++digit, ++at_) {
        std::uint32_t value;
        if (at_ == text_.size()) return fail_here("", "a string");
        if (std::from_chars(&text_[at_], &text_[at_] + 1, value, 16).ec != std::errc())
            return fail("invalid escape", at_ + 1);
        unit = unit * 16 + value;
    }
    return true;
}

bool JsonSource::skip_value() {
    std::string open;  // the closing brackets still to come
    std::string ignored;
    const auto take_member_start = [&] { return ignored.clear(), take_key(ignored) && take_colon(); };
    while (true) {
        const char first = peek();
        if (first == '[' || first == '{') {
            ++at_;
            open += first == '[' ? ']' : '}';
            if (peek() != open.back()) {
                if (at_ == text_.size()) return fail_here("", first == '[' ? "a list" : "an object");
                if (first == '{' && !take_member_start()) return false;
                continue;
            }
        } else if (first == '"' ? !take_string(ignored) : is_number_start() ? !take_number() : !take_word()) {
            return false;
        }
        while (!open.empty() && peek() == open.back()) ++at_, open.pop_back();
        if (open.empty()) return true;
        const bool in_list = open.back() == ']';
        if (peek() != ',')
            return in_list ? fail_here("expected `,` or `]`", "a list") : fail_here("expected `,` or `}`", "an object");
        ++at_;
        if (peek() == open.back()) return fail("trailing comma", at_ + 1);
        if (!in_list && !take_member_start()) return false;
    }
}

}

std::string read_json(std::string_view text, const std::function<bool(RecordSource&)>& read) {
    JsonSource source(text);
    return read(source) && source.at_end() ? "" : source.error();
}

}
