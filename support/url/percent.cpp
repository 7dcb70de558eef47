#include "support/url/percent.h"

#include <array>

#include "support/ascii.h"

namespace quillmere {

namespace {

/// For each byte the sets that it belongs to.
constexpr auto sets_of = [] {
    std::array<std::uint16_t, 256> table{};
    const auto add = [&](EncodeSet set, std::uint16_t base, std::string_view more) {
        for (std::uint16_t& sets : table) {
            if (base != 0 && (sets & base) != 0) sets |= static_cast<std::uint16_t>(set);
        }
        for (const char byte : more) table[static_cast<std::uint8_t>(byte)] |= static_cast<std::uint16_t>(set);
    };
    using enum EncodeSet;
    const auto bit = [](EncodeSet set) { return static_cast<std::uint16_t>(set); };
    for (unsigned byte = 0; byte < 256; ++byte) table[byte] = byte < 0x20 || byte > 0x7E ? bit(C0Control) : 0;
    add(Fragment, bit(C0Control), " \"<>`");
    add(Query, bit(C0Control), " \"#<>");
    add(SpecialQuery, bit(Query), "'");
    add(Path, bit(Query), "?^`{}");
    add(Userinfo, bit(Path), "/:;=@[\\]|");
    add(Component, bit(Userinfo), "$%&+,");
    add(Form, bit(Component), "!'()~");
    add(FilePath, bit(Path), "%\\|");
    return table;
}();

}

void append_percent_encoded(std::string& result, std::string_view text, EncodeSet set) {
    std::size_t copied = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<std::uint8_t>(text[i]);
        if ((sets_of[byte] & static_cast<std::uint16_t>(set)) == 0) continue;
        result.append(text, copied, i - copied);
        result += {'%', "0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
        copied = i + 1;
    }
    result.append(text, copied);
}

std::string percent_encode(std::string_view text, EncodeSet set) {
    std::string result;
    append_percent_encoded(result, text, set);
    return result;
}

std::string percent_decode(std::string_view text) {
    std::string bytes;
    bytes.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '%' && i + 2 < text.size()) {
            const int high = digit_value(text[i + 1]), low = digit_value(text[i + 2]);
            if (high < 16 && low < 16) {
                bytes += static_cast<char>(high << 4 | low);
                i += 2;
                continue;
            }
        }
        bytes += text[i];
    }
    return bytes;
}

}
