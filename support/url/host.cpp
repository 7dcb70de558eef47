#include "support/url/host.h"

#include <unicode/uidna.h>

#include <array>
#include <charconv>
#include <cstdint>
#include <optional>

#include "support/ascii.h"
#include "support/url/percent.h"
#include "support/utf.h"

namespace quillmere {

namespace {

constexpr std::string_view invalid_ipv4 = "invalid IPv4 address";
constexpr std::string_view invalid_ipv6 = "invalid IPv6 address";
constexpr std::string_view invalid_character = "invalid character in the host name";

enum : std::uint8_t { forbidden_in_host = 1, forbidden_in_domain = 2, needs_work = 4 };

/// For each byte where it is forbidden, and whether a domain that has it must be decoded, mapped or refused.
constexpr auto classes = [] {
    std::array<std::uint8_t, 256> table{};
    for (unsigned byte = 0; byte < 256; ++byte) {
        if (byte < 0x21 || byte == '%' || byte == 0x7F) table[byte] = forbidden_in_domain | needs_work;
        if (byte >= 0x80 || (byte >= 'A' && byte <= 'Z')) table[byte] = needs_work;
    }
    for (const char byte : std::string_view("\0\t\n\r #/:<>?@[\\]^|", 17)) {
        table[static_cast<std::uint8_t>(byte)] = forbidden_in_host | forbidden_in_domain | needs_work;
    }
    return table;
}();

bool has_class(std::string_view text, std::uint8_t wanted) {
    std::uint8_t found = 0;
    for (const char byte : text) found |= classes[static_cast<std::uint8_t>(byte)];
    return (found & wanted) != 0;
}

/// "12", "0x1F" or "017" as a number, at most 2^32 (which stands for all above); nothing when it is none.
std::optional<std::uint64_t> ipv4_number(std::string_view digits) {
    if (digits.empty()) return std::nullopt;
    int radix = 10;
    if (digits.size() >= 2 && digits[0] == '0') {
        const bool hexadecimal = (digits[1] | 0x20) == 'x';
        radix = hexadecimal ? 16 : 8;
        digits.remove_prefix(hexadecimal ? 2 : 1);
    }
    std::uint64_t number = 0;
    if (digits.empty()) return number;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number, radix);
    if (end != digits.data() + digits.size()) return std::nullopt;
    constexpr std::uint64_t too_large = std::uint64_t{1} << 32;
    return error == std::errc::result_out_of_range ? too_large : std::min(number, too_large);
}

/// Whether the last label of a domain makes it an IPv4 address, or a broken one.
bool ends_in_number(std::string_view domain) {
    if (domain.ends_with('.')) domain.remove_suffix(1);
    const std::string_view last = domain.substr(domain.rfind('.') + 1);
    if (last.empty() || last[0] < '0' || last[0] > '9') return false;
    return last.find_first_not_of("0123456789") == last.npos || ipv4_number(last);
}

std::string_view append_ipv4(std::string& result, std::string_view domain) {
    if (domain.ends_with('.')) domain.remove_suffix(1);
    std::uint64_t address = 0;
    for (int count = 1;; ++count) {
        const std::size_t dot = domain.find('.');
        const auto number = ipv4_number(domain.substr(0, dot));
        if (!number) return invalid_ipv4;
        if (dot == domain.npos) {
            if (*number >> (8 * (5 - count)) != 0) return invalid_ipv4;
            address |= *number;
            break;
        }
        if (count == 4 || *number > 255) return invalid_ipv4;
        address |= *number << (8 * (4 - count));
        domain.remove_prefix(dot + 1);
    }
    for (int shift = 24; shift >= 0; shift -= 8) {
        result += std::to_string(address >> shift & 255);
        if (shift > 0) result += '.';
    }
    return {};
}

using Pieces = std::array<std::uint16_t, 8>;

/// The dotted decimal end of an IPv6 address as its last two pieces.
std::optional<std::uint32_t> embedded_ipv4(std::string_view text) {
    std::uint32_t address = 0;
    for (int count = 0; count < 4; ++count) {
        if (count > 0 && (text.empty() || text[0] != '.')) return std::nullopt;
        if (count > 0) text.remove_prefix(1);
        const std::size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
        unsigned number = 0;
        if (digits == 0 || digits > 3 || (digits > 1 && text[0] == '0')) return std::nullopt;
        std::from_chars(text.data(), text.data() + digits, number);
        if (number > 255) return std::nullopt;
        address = address << 8 | number;
        text.remove_prefix(digits);
    }
    return text.empty() ? std::optional(address) : std::nullopt;
}

std::optional<Pieces> parse_ipv6(std::string_view text) {
    Pieces pieces{};
    std::size_t count = 0;
    std::optional<std::size_t> gap;  // where "::" stands
    if (text.starts_with(':')) {
        if (!text.starts_with("::")) return std::nullopt;
        gap = 0;
        text.remove_prefix(2);
    }
    while (!text.empty()) {
        if (count == 8) return std::nullopt;
        if (text[0] == ':') {
            if (gap) return std::nullopt;
            gap = count;
            text.remove_prefix(1);
            continue;
        }
        std::uint16_t piece = 0;
        const char* end =
            std::from_chars(text.data(), text.data() + std::min<std::size_t>(text.size(), 4), piece, 16).ptr;
        const auto length = static_cast<std::size_t>(end - text.data());
        if (length < text.size() && text[length] == '.') {
            const auto address = embedded_ipv4(text);
            if (!address || count > 6) return std::nullopt;
            pieces[count++] = static_cast<std::uint16_t>(*address >> 16);
            pieces[count++] = static_cast<std::uint16_t>(*address);
            break;
        }
        if (length == 0) return std::nullopt;
        pieces[count++] = piece;
        text.remove_prefix(length);
        if (text.empty()) break;
        if (text[0] != ':' || text.size() == 1) return std::nullopt;
        text.remove_prefix(1);
    }
    if (!gap) return count == 8 ? std::optional(pieces) : std::nullopt;
    if (count == 8) return std::nullopt;
    std::rotate(pieces.begin() + *gap, pieces.begin() + count, pieces.end());
    return pieces;
}

/// The longest run of at least two zero pieces, the first of equals, becomes "::".
void append_ipv6(std::string& result, const Pieces& pieces) {
    std::size_t gap = 8, longest = 1;
    for (std::size_t i = 0, run = 0; i < 8; ++i) {
        run = pieces[i] == 0 ? run + 1 : 0;
        if (run > longest) longest = run, gap = i + 1 - run;
    }
    result += '[';
    for (std::size_t i = 0; i < 8; ++i) {
        if (i == gap) {
            result += i == 0 ? "::" : ":";
            i += longest - 1;
            continue;
        }
        char digits[4];
        result.append(digits, std::to_chars(digits, digits + 4, pieces[i], 16).ptr);
        if (i < 7) result += ':';
    }
    result += ']';
}

/// UTS 46 took these characters in with Unicode 15.1 and 16. ICU's tables may be older and refuse them, or take the
/// capital sharp s for "ss".
std::string map_newer_characters(std::string_view domain) {
    std::string mapped;
    for (std::size_t position = 0; position < domain.size();) {
        char32_t point = utf::next(domain, position);
        if (point == 0x180E || (point >= 0x206A && point <= 0x206F)) continue;
        if (point >= 0x10A0 && point <= 0x10C5) point += 0x2D00 - 0x10A0;
        switch (point) {
            case 0x4C0: point = 0x4CF; break;
            case 0x1E9E: point = 0xDF; break;
            case 0x2132: point = 0x214E; break;
            case 0x2183: point = 0x2184; break;
            case 0x2F868: point = 0x36FC; break;
            case 0x2F874: point = 0x5F33; break;
            case 0x2F91F: point = 0x243AB; break;
            case 0x2F95F: point = 0x7AEE; break;
            case 0x2F9BF: point = 0x45D7; break;
        }
        utf::append(mapped, point);
    }
    return mapped;
}

/// UTS 46 as the URL Standard sets it: non-transitional, any label length, hyphens and ASCII characters anywhere.
std::optional<std::string> to_ascii(std::string_view domain) {
    static const UIDNA* const idna = [] {
        UErrorCode status = U_ZERO_ERROR;
        return uidna_openUTS46(UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ | UIDNA_NONTRANSITIONAL_TO_ASCII, &status);
    }();
    if (idna == nullptr) return std::nullopt;
    constexpr std::uint32_t allowed = UIDNA_ERROR_EMPTY_LABEL | UIDNA_ERROR_LABEL_TOO_LONG |
                                      UIDNA_ERROR_DOMAIN_NAME_TOO_LONG | UIDNA_ERROR_LEADING_HYPHEN |
                                      UIDNA_ERROR_TRAILING_HYPHEN | UIDNA_ERROR_HYPHEN_3_4;
    std::string ascii(domain.size() * 2 + 64, '\0');
    for (;;) {
        UErrorCode status = U_ZERO_ERROR;
        UIDNAInfo info = UIDNA_INFO_INITIALIZER;
        const auto length =
            uidna_nameToASCII_UTF8(idna, domain.data(), static_cast<std::int32_t>(domain.size()), ascii.data(),
                                   static_cast<std::int32_t>(ascii.size()), &info, &status);
        const bool overflow = status == U_BUFFER_OVERFLOW_ERROR;
        if ((!overflow && U_FAILURE(status)) || (info.errors & ~allowed) != 0) return std::nullopt;
        ascii.resize(static_cast<std::size_t>(length));
        if (!overflow) return ascii;
    }
}

}

std::string_view append_host(std::string& result, std::string_view text, bool special) {
    if (text.starts_with('[')) {
        const auto pieces = text.ends_with(']') ? parse_ipv6(text.substr(1, text.size() - 2)) : std::nullopt;
        if (!pieces) return invalid_ipv6;
        return append_ipv6(result, *pieces), std::string_view();
    }
    if (!special) {
        if (has_class(text, forbidden_in_host)) return invalid_character;
        return append_percent_encoded(result, text, EncodeSet::C0Control), std::string_view();
    }
    std::string mapped;
    if (has_class(text, needs_work)) {
        mapped = utf::to_valid_utf8(percent_decode(text));
        if (utf::is_ascii(mapped)) {
            for (char& byte : mapped) byte = to_lower(byte);
        } else if (auto ascii = to_ascii(map_newer_characters(mapped))) {
            mapped = std::move(*ascii);
        } else {
            return "invalid international domain name";
        }
        if (has_class(mapped, forbidden_in_domain)) return invalid_character;
        text = mapped;
    }
    if (text.empty()) return "empty host";
    if (ends_in_number(text)) return append_ipv4(result, text);
    result += text;
    return {};
}

}
