#pragma once

// WTF-8: UTF-8 that may also hold lone surrogates, each as its three bytes. A lead and a trail surrogate side by side
// never occur: whoever joins texts turns such a pair into its four-byte code point.

#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

namespace quillmere::utf {

constexpr char32_t replacement = 0xFFFD;

constexpr bool is_lead_surrogate(char32_t unit) { return (unit & ~0x3FFu) == 0xD800; }
constexpr bool is_trail_surrogate(char32_t unit) { return (unit & ~0x3FFu) == 0xDC00; }
constexpr bool is_surrogate(char32_t unit) { return (unit & ~0x7FFu) == 0xD800; }
constexpr char32_t join_surrogates(char32_t lead, char32_t trail) {
    return 0x10000 + ((lead - 0xD800) << 10) + (trail - 0xDC00);
}

/// Appends one code point (a lone surrogate included) as it stands; does not join surrogates.
void append(std::string& text, char32_t point);

/// Appends a UTF-16 unit; a trail surrogate behind a lead surrogate becomes one code point with it.
void append_unit(std::string& text, char16_t unit);

/// Appends WTF-8 text; surrogates that meet at the seam are joined.
void append_text(std::string& text, std::string_view more);

/// The code point at `position`, which moves behind it. The text must be well-formed WTF-8.
char32_t next(std::string_view text, std::size_t& position);

/// The number of UTF-16 units of WTF-8 text, counted where their code points begin.
std::size_t utf16_length(std::string_view text);
/// The same for eight bytes. Those that continue a code point are no unit, those that begin one of four bytes are two.
inline std::size_t utf16_length_of_8(const char* bytes) {
    std::uint64_t word;
    std::memcpy(&word, bytes, 8);
    const std::uint64_t high = word & 0x8080808080808080;
    return 8 - std::popcount(high & ~word << 1) + std::popcount(high & word << 1 & word << 2 & word << 3);
}

std::u16string to_utf16(std::string_view text);
std::string from_utf16(std::u16string_view text);  // lone surrogates stay, as WTF-8

/// White space and line ends as ECMA-262 has them.
bool is_white_space(char32_t point);
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);
inline std::string_view trim(std::string_view text) { return trim_end(trim_start(text)); }

/// How many ASCII bytes the text begins with.
std::size_t ascii_length(std::string_view text);
bool is_ascii(std::string_view text);
bool is_valid_utf8(std::string_view bytes);

/// Any bytes as UTF-8: each maximal invalid subpart becomes U+FFFD, as the Encoding Standard has it.
std::string to_valid_utf8(std::string_view bytes);

/// WTF-8 to UTF-8: lone surrogates become U+FFFD.
std::string to_well_formed(std::string_view text);

}
