#pragma once

// Letters and digits as protocols and formats know them: ASCII only. All other bytes stay as they are.

#include <string>
#include <string_view>

namespace quillmere {

constexpr bool is_digit(char byte) { return byte >= '0' && byte <= '9'; }
constexpr bool is_letter(char byte) { return (byte | 0x20) >= 'a' && (byte | 0x20) <= 'z'; }
/// What a digit stands for in bases up to 36, where letters go on from 9; 36 for anything else.
constexpr int digit_value(char byte) {
    if (is_digit(byte)) return byte - '0';
    return is_letter(byte) ? (byte | 0x20) - 'a' + 10 : 36;
}

constexpr char to_lower(char byte) { return byte >= 'A' && byte <= 'Z' ? static_cast<char>(byte | 0x20) : byte; }
inline std::string to_lower(std::string_view text) {
    std::string lower(text);
    for (char& byte : lower) byte = to_lower(byte);
    return lower;
}

}
