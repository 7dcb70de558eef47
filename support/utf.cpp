#include "support/utf.h"

#include <bit>

#include "support/vector_instructions.h"

namespace quillmere::utf {

namespace {

/// The length of the valid sequence at `position`, or 0; then `skip` is the length of the maximal invalid subpart.
std::size_t valid_sequence(std::string_view bytes, std::size_t position, std::size_t& skip) {
    const auto at = [&](std::size_t index) {
        return index < bytes.size() ? static_cast<unsigned char>(bytes[index]) : 0u;
    };
    const unsigned lead = at(position);
    skip = 1;
    if (lead < 0x80) return 1;
    unsigned low = 0x80, high = 0xBF;
    std::size_t length;
    if (lead >= 0xC2 && lead <= 0xDF) {
        length = 2;
    } else if (lead >= 0xE0 && lead <= 0xEF) {
        length = 3;
        if (lead == 0xE0) low = 0xA0;
        if (lead == 0xED) high = 0x9F;
    } else if (lead >= 0xF0 && lead <= 0xF4) {
        length = 4;
        if (lead == 0xF0) low = 0x90;
        if (lead == 0xF4) high = 0x8F;
    } else {
        return 0;
    }
    for (std::size_t i = 1; i < length; ++i, low = 0x80, high = 0xBF) {
        if (at(position + i) < low || at(position + i) > high) return skip = i, 0;
    }
    return length;
}

/// The length of the valid UTF-8 that the bytes begin with; `skip` is the length of the invalid subpart behind it.
std::size_t valid_length(std::string_view bytes, std::size_t& skip) {
    const auto at = [&](std::size_t index) { return static_cast<unsigned char>(bytes[index]); };
    const auto continues = [&](std::size_t index) { return (at(index) & 0xC0) == 0x80; };
    std::size_t position = 0;
    while (position < bytes.size()) {
        const unsigned lead = at(position);
        // What most texts consist of goes without a call.
        if (lead < 0x80) {
            ++position;
            if (position < bytes.size() && at(position) < 0x80) position += ascii_length(bytes.substr(position));
        } else if (position + 3 <= bytes.size() && lead > 0xE0 && lead < 0xED && continues(position + 1) &&
                   continues(position + 2)) {
            position += 3;
        } else if (position + 2 <= bytes.size() && lead >= 0xC2 && lead < 0xE0 && continues(position + 1)) {
            position += 2;
        } else if (const std::size_t length = valid_sequence(bytes, position, skip)) {
            position += length;
        } else {
            break;
        }
    }
    return position;
}

}

void append(std::string& text, char32_t point) {
    if (point < 0x80) {
        text += static_cast<char>(point);
    } else if (point < 0x800) {
        text += {static_cast<char>(0xC0 | point >> 6), static_cast<char>(0x80 | (point & 0x3F))};
    } else if (point < 0x10000) {
        text += {static_cast<char>(0xE0 | point >> 12), static_cast<char>(0x80 | (point >> 6 & 0x3F)),
                 static_cast<char>(0x80 | (point & 0x3F))};
    } else {
        text += {static_cast<char>(0xF0 | point >> 18), static_cast<char>(0x80 | (point >> 12 & 0x3F)),
                 static_cast<char>(0x80 | (point >> 6 & 0x3F)), static_cast<char>(0x80 | (point & 0x3F))};
    }
}

void append_unit(std::string& text, char16_t unit) {
    const std::size_t size = text.size();
    if (is_trail_surrogate(unit) && size >= 3 && text[size - 3] == '\xED' &&
        static_cast<unsigned char>(text[size - 2]) >= 0xA0 && static_cast<unsigned char>(text[size - 2]) < 0xB0) {
        std::size_t position = size - 3;
        const char32_t lead = next(text, position);
        text.resize(size - 3);
        return append(text, join_surrogates(lead, unit));
    }
    append(text, unit);
}

void append_text(std::string& text, std::string_view more) {
    if (more.size() >= 3 && more[0] == '\xED' && static_cast<unsigned char>(more[1]) >= 0xB0) {
        std::size_t position = 0;
        append_unit(text, static_cast<char16_t>(next(more, position)));
        more.remove_prefix(3);
    }
    text += more;
}

char32_t next(std::string_view text, std::size_t& position) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(text.data()) + position;
    if (bytes[0] < 0x80) return ++position, bytes[0];
    if (bytes[0] < 0xE0) return position += 2, (bytes[0] & 0x1F) << 6 | (bytes[1] & 0x3F);
    if (bytes[0] < 0xF0) return position += 3, (bytes[0] & 0xF) << 12 | (bytes[1] & 0x3F) << 6 | (bytes[2] & 0x3F);
    return position += 4, (bytes[0] & 7) << 18 | (bytes[1] & 0x3F) << 12 | (bytes[2] & 0x3F) << 6 | (bytes[3] & 0x3F);
}

std::size_t utf16_length(std::string_view text) {
    std::size_t units = 0;
    for (; text.size() >= 8; text.remove_prefix(8)) units += utf16_length_of_8(text.data());
    for (const char byte : text) {
        units += (static_cast<unsigned char>(byte) & 0xC0) != 0x80;
        units += static_cast<unsigned char>(byte) >= 0xF0;
    }
    return units;
}

std::u16string to_utf16(std::string_view text) {
    std::u16string units;
    units.reserve(text.size());
    for (std::size_t position = 0; position < text.size();) {
        const char32_t point = next(text, position);
        if (point < 0x10000) {
            units += static_cast<char16_t>(point);
        } else {
            units += {static_cast<char16_t>(0xD7C0 + (point >> 10)), static_cast<char16_t>(0xDC00 | (point & 0x3FF))};
        }
    }
    return units;
}

std::string from_utf16(std::u16string_view units) {
    std::string text;
    text.reserve(units.size());
    for (const char16_t unit : units) append_unit(text, unit);
    return text;
}

bool is_white_space(char32_t point) {
    if (point < 0x80) return point == ' ' || (point >= 0x09 && point <= 0x0D);
    return point == 0xA0 || point == 0x1680 || (point >= 0x2000 && point <= 0x200A) || point == 0x2028 ||
           point == 0x2029 || point == 0x202F || point == 0x205F || point == 0x3000 || point == 0xFEFF;
}

std::string_view trim_start(std::string_view text) {
    std::size_t start = 0;
    for (std::size_t end = 0; end < text.size() && is_white_space(next(text, end));) start = end;
    return text.substr(start);
}

std::string_view trim_end(std::string_view text) {
    while (!text.empty()) {
        std::size_t last = text.size() - 1;
        while (last > 0 && (text[last] & 0xC0) == 0x80) --last;
        std::size_t end = last;
        if (!is_white_space(next(text, end))) break;
        text = text.substr(0, last);
    }
    return text;
}

std::size_t ascii_length(std::string_view text) {
    std::size_t position = 0;
    for (; position + 16 <= text.size(); position += 16) {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text.data() + position));
        if (const int high = _mm_movemask_epi8(bytes)) {
            return position + static_cast<std::size_t>(std::countr_zero(static_cast<unsigned>(high)));
        }
    }
    while (position < text.size() && static_cast<unsigned char>(text[position]) < 0x80) ++position;
    return position;
}

bool is_ascii(std::string_view text) { return ascii_length(text) == text.size(); }

bool is_valid_utf8(std::string_view bytes) {
    std::size_t skip;
    return valid_length(bytes, skip) == bytes.size();
}

std::string to_valid_utf8(std::string_view bytes) {
    std::string text;
    text.reserve(bytes.size());
    while (true) {
        std::size_t skip;
        const std::size_t valid = valid_length(bytes, skip);
        text += bytes.substr(0, valid);
        if (valid == bytes.size()) return text;
        append(text, replacement);
        bytes.remove_prefix(valid + skip);
    }
}

std::string to_well_formed(std::string_view text) {
    std::string result(text);
    for (std::size_t at = 0; (at = result.find('\xED', at)) != result.npos; at += 3) {
        if (static_cast<unsigned char>(result[at + 1]) >= 0xA0) result.replace(at, 3, "\xEF\xBF\xBD");
    }
    return result;
}

}
