#include "support/text_codec.h"

#include <unicode/ucnv.h>

#include <algorithm>
#include <new>

#include "support/ascii.h"
#include "support/utf.h"

namespace quillmere {

namespace {

constexpr Encoding encodings[] = {
#define ENCODING(name, decoder, data, labels) {name, Encoding::decoder, data, labels},
#include "support/text_encodings.def"
};

/// How many bytes at the end begin a character that more bytes could finish.
std::size_t unfinished_utf8(std::string_view bytes) {
    for (std::size_t count = 1; count <= std::min<std::size_t>(bytes.size(), 3); ++count) {
        const auto lead = static_cast<std::uint8_t>(bytes[bytes.size() - count]);
        if (lead < 0x80) return 0;
        if (lead < 0xC0) continue;
        const std::size_t length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
        // Bytes that can't be the beginning of any character turn into more than one U+FFFD or are no lead at all.
        const std::string_view tail = bytes.substr(bytes.size() - count);
        const bool possible = lead >= 0xC2 && lead <= 0xF4 && utf::to_valid_utf8(tail).size() == 3;
        return count < length && possible ? count : 0;
    }
    return 0;
}

/// A character that ICU reads, as the standard has it: ICU exchanges three control characters of Shift_JIS, and gives
/// characters for single bytes in EUC that stand for none.
char16_t to_standard(std::string_view encoding, char16_t character) {
    if (encoding == "shift_jis") {
        return character == 0x1C ? 0x1A : character == 0x7F ? 0x1C : character == 0x1A ? 0x7F : character;
    }
    const bool stands_for_none = (character >= 0x80 && character < 0xA0) || (character >= 0xE000 && character < 0xF900);
    return encoding.starts_with("euc-") && stands_for_none ? utf::replacement : character;
}
/// The character of the byte 0x80 alone, which ICU refuses.
char16_t lone_0x80(std::string_view encoding) {
    return encoding.starts_with("gb") ? u'€' : encoding == "shift_jis" ? u'\u0080' : utf::replacement;
}

}

const Encoding* find_encoding(std::string_view label) {
    const auto is_space = [](char byte) { return std::string_view("\t\n\f\r ").find(byte) != std::string_view::npos; };
    while (!label.empty() && is_space(label.front())) label.remove_prefix(1);
    while (!label.empty() && is_space(label.back())) label.remove_suffix(1);
    if (label.empty()) return nullptr;
    const std::string wanted = to_lower(label);
    for (const Encoding& encoding : encodings) {
        for (std::string_view rest = encoding.labels; !rest.empty();) {
            const std::string_view candidate = rest.substr(0, rest.find(' '));
            if (candidate == wanted) return &encoding;
            rest.remove_prefix(std::min(candidate.size() + 1, rest.size()));
        }
    }
    return nullptr;
}

void TextDecoder::CloseConverter::operator()(void* converter) const { ucnv_close(static_cast<UConverter*>(converter)); }

TextDecoder::TextDecoder(const Encoding& encoding, Options options) : encoding_(&encoding), options_(options) {
    if (encoding.decoder != Encoding::Converter) return;
    UErrorCode status = U_ZERO_ERROR;
    UConverter* const converter = ucnv_openU(encoding.data, &status);
    converter_.reset(converter);
    if (U_FAILURE(status)) throw std::bad_alloc();
    ucnv_setToUCallBack(converter, UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
}

bool TextDecoder::decode(std::string_view bytes, bool last, std::string& text) {
    const std::size_t start = text.size();
    std::string joined;
    if (!waiting_.empty()) {
        joined = std::move(waiting_).append(bytes);
        waiting_.clear();
        bytes = joined;
    }
    bool good = false, unicode = true;
    switch (encoding_->decoder) {
        case Encoding::Utf8: good = decode_utf8(bytes, last, text); break;
        case Encoding::Utf16LittleEndian:
        case Encoding::Utf16BigEndian: good = decode_utf16(bytes, last, text); break;
        case Encoding::SingleByte:
        case Encoding::UserDefined: good = decode_single_bytes(bytes, text), unicode = false; break;
        case Encoding::Converter: good = convert(bytes, last, text), unicode = false; break;
    }
    if (at_start_ && text.size() > start) {
        at_start_ = false;
        if (unicode && !options_.ignore_bom && text.compare(start, 3, "\uFEFF") == 0) text.erase(start, 3);
    }
    if (last || !good) at_start_ = true;
    if (!good) waiting_.clear();
    return good;
}

bool TextDecoder::decode_utf8(std::string_view bytes, bool last, std::string& text) {
    if (!last) {
        const std::size_t unfinished = unfinished_utf8(bytes);
        waiting_ = bytes.substr(bytes.size() - unfinished);
        bytes.remove_suffix(unfinished);
    }
    if (utf::is_valid_utf8(bytes)) return text += bytes, true;
    if (!options_.fatal) text += utf::to_valid_utf8(bytes);
    return !options_.fatal;
}

bool TextDecoder::decode_utf16(std::string_view bytes, bool last, std::string& text) {
    const bool big_endian = encoding_->decoder == Encoding::Utf16BigEndian;
    const auto unit_at = [&](std::size_t position) {
        const auto first = static_cast<std::uint8_t>(bytes[position]);
        const auto second = static_cast<std::uint8_t>(bytes[position + 1]);
        return static_cast<char16_t>(big_endian ? first << 8 | second : second << 8 | first);
    };
    std::size_t position = 0;
    while (position + 2 <= bytes.size()) {
        char32_t point = unit_at(position);
        if (utf::is_surrogate(point)) {
            const bool is_lead = utf::is_lead_surrogate(point);
            if (is_lead && position + 4 > bytes.size()) break;
            const char16_t trail = is_lead ? unit_at(position + 2) : u'\0';
            if (utf::is_trail_surrogate(trail)) {
                point = utf::join_surrogates(point, trail);
                position += 2;
            } else if (options_.fatal) {
                return false;
            } else {
                point = utf::replacement;
            }
        }
        utf::append(text, point);
        position += 2;
    }
    // What is left is a part of one character: a byte, a lead surrogate, or both.
    if (position == bytes.size()) return true;
    if (!last) return waiting_ = bytes.substr(position), true;
    utf::append(text, utf::replacement);
    return !options_.fatal;
}

bool TextDecoder::decode_single_bytes(std::string_view bytes, std::string& text) {
    while (!bytes.empty()) {
        const std::size_t plain = utf::ascii_length(bytes);
        text += bytes.substr(0, plain);
        bytes.remove_prefix(plain);
        for (; !bytes.empty() && static_cast<std::uint8_t>(bytes[0]) >= 0x80; bytes.remove_prefix(1)) {
            const auto byte = static_cast<std::uint8_t>(bytes[0]);
            const char16_t unit = encoding_->decoder == Encoding::UserDefined ? static_cast<char16_t>(0xF700 + byte)
                                                                              : encoding_->data[byte - 0x80];
            if (unit == utf::replacement && options_.fatal) return false;
            utf::append(text, unit);
        }
    }
    return true;
}

/// ICU's tables serve the East Asian encodings. They differ from the standard's index in rare characters.
bool TextDecoder::convert(std::string_view bytes, bool last, std::string& text) {
    auto* const converter = static_cast<UConverter*>(converter_.get());
    const char* source = bytes.data();
    for (;;) {
        char16_t units[1024];
        char16_t* target = units;
        UErrorCode status = U_ZERO_ERROR;
        ucnv_toUnicode(converter, &target, std::end(units), &source, bytes.data() + bytes.size(), nullptr, last,
                       &status);
        for (const char16_t* unit = units; unit != target; ++unit) {
            const char16_t character = to_standard(encoding_->name, *unit);
            if (character == utf::replacement && options_.fatal) return ucnv_resetToUnicode(converter), false;
            utf::append_unit(text, character);
        }
        if (status == U_BUFFER_OVERFLOW_ERROR) continue;
        if (U_SUCCESS(status)) return true;
        char bytes_of_fault[32];
        std::int8_t count = sizeof bytes_of_fault;
        status = U_ZERO_ERROR;
        ucnv_getInvalidChars(converter, bytes_of_fault, &count, &status);
        const std::string_view invalid(bytes_of_fault, U_SUCCESS(status) ? static_cast<std::size_t>(count) : 0);
        const char16_t character = invalid == "\x80" ? lone_0x80(encoding_->name) : utf::replacement;
        if (character == utf::replacement && options_.fatal) return ucnv_resetToUnicode(converter), false;
        utf::append(text, character);
        // An ASCII byte behind a broken lead byte is a character of its own: quotes and brackets must not vanish.
        if (invalid.size() > 1 && static_cast<std::uint8_t>(invalid.back()) < 0x80) text += invalid.back();
    }
}

std::string_view fitting_text(std::string_view text, std::size_t capacity) {
    if (text.size() <= capacity) return text;
    while (capacity > 0 && (static_cast<std::uint8_t>(text[capacity]) & 0xC0) == 0x80) --capacity;
    return text.substr(0, capacity);
}

}
