#pragma once

// For formats that are read without a library.

#include <algorithm>
#include <cstring>

#include "extensions/canvas/images.h"

namespace quillmere::canvas {

/// Takes a file apart from the front. What isn't there is an error.
class Input {
public:
    explicit Input(std::string_view rest) : rest_(rest) {}

    std::string_view take(std::size_t count) {
        if (count > rest_.size()) throw std::runtime_error("The file is cut off");
        const std::string_view taken = rest_.substr(0, count);
        rest_.remove_prefix(count);
        return taken;
    }
    std::uint8_t byte() { return static_cast<std::uint8_t>(take(1)[0]); }
    std::uint32_t big_endian(std::size_t size) {
        std::uint32_t number = 0;
        for (const char part : take(size)) number = number << 8 | static_cast<std::uint8_t>(part);
        return number;
    }
    std::uint32_t little_endian(std::size_t size) {
        std::uint32_t number = 0;
        std::memcpy(&number, take(size).data(), size);
        return number;
    }
    /// The next character that is no white space and stands in no comment, still to be taken.
    char peek_word() {
        for (;; rest_.remove_prefix(1)) {
            if (rest_.starts_with('#')) rest_.remove_prefix(std::min(rest_.find('\n'), rest_.size()));
            if (rest_.empty()) throw std::runtime_error("The file is cut off");
            if (!std::strchr(" \t\r\n\v\f", rest_[0])) return rest_[0];
        }
    }
    std::string_view word() {
        peek_word();
        return take(std::min(rest_.find_first_of(" \t\r\n\v\f#"), rest_.size()));
    }
    std::uint32_t number() {
        std::uint32_t number = 0;
        for (const char digit : word()) {
            if (digit < '0' || digit > '9' || number > 100'000'000) throw std::runtime_error("A number is damaged");
            number = number * 10 + static_cast<std::uint32_t>(digit - '0');
        }
        return number;
    }

    std::string_view line() {
        const std::string_view line = rest_.substr(0, rest_.find('\n'));
        take(line.size() + 1);
        return line;
    }

private:
    std::string_view rest_;
};

inline std::uint8_t* bytes(const Image& image) { return reinterpret_cast<std::uint8_t*>(image.pixels->data()); }
inline void for_each_pixel(const Image& image, auto&& write) {
    for (std::uint8_t *pixel = bytes(image), *end = pixel + image.pixels->length; pixel != end; pixel += 4)
        write(pixel);
}

}
