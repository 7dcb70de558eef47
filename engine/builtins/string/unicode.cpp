// Case, order, normal forms and lone surrogates

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/normalizer2.h>

#include "engine/builtins/string/methods.h"

namespace quor::string_builtins {

namespace utf = quillmere::utf;

namespace {

enum class Case : std::uint8_t { Lower, Upper };

/// Maps a text by the Unicode default case conversion, as no locale asks for anything else.
ThrowOr<> map_case(Agent& agent, Value this_value, Case target, Gc gc) {
    const String string = TRY(this_text(agent, this_value, gc));
    const std::string_view text = text_of(agent, string);
    // ASCII text needs no Unicode tables, and its length can't change, so the result can be
    // written straight into a string of known size.
    if (utf::is_ascii(text)) {
        const char first = target == Case::Lower ? 'A' : 'a';
        // One comparison tests both ends of the range, because a character below first wraps round
        // to a large unsigned value. When lowering, 'C' gives 2 and is mapped, '@' gives 255 and
        // 'a' gives 32, and both of these stay.
        const auto is_mapped = [first](char c) { return static_cast<unsigned char>(c - first) < 26; };
        // With no letter to change, the same string is returned and nothing is allocated.
        if (std::ranges::none_of(text, is_mapped)) return string;
        return make_string_of(agent, text.size(), text.size(), [&](char* place) {
            // Upper and lower case of an ASCII letter differ in the bit 0x20 alone: 'C' is 0x43
            // and 'c' is 0x63. This holds for letters only, hence the test for each character.
            for (const char c : text) *place++ = static_cast<char>(is_mapped(c) ? c ^ 0x20 : c);
        });
    }
    // Beyond ASCII the length may change, as when ß becomes SS, so the result is gathered in a
    // growing buffer first.
    std::string mapped;
    icu::StringByteSink<std::string> sink(&mapped);
    const icu::StringPiece source(text.data(), static_cast<std::int32_t>(text.size()));
    UErrorCode status = U_ZERO_ERROR;
    if (target == Case::Lower) {
        icu::CaseMap::utf8ToLower("", 0, source, sink, nullptr, status);
    } else {
        icu::CaseMap::utf8ToUpper("", 0, source, sink, nullptr, status);
    }
    // The size is checked again because mapping can lengthen a text that was within the limit. A
    // failure inside ICU is reported the same way.
    if (U_FAILURE(status) || mapped.size() > max_string_bytes) return agent.throw_allocation_exception();
    return make_string(agent, mapped);
}

/// The bytes of the first lone surrogate; npos: none. In WTF-8 surrogates are ED A0..BF xx.
std::size_t find_surrogate(std::string_view text) {
    // The byte ED also begins the ordinary characters U+D000 to U+D7FF, so the second byte
    // decides: U+D55C is ED 95 9C and is passed over, U+D800 is ED A0 80 and is found. Reading at
    // + 1 stays within the text because ED opens a sequence of three bytes. A proper surrogate
    // pair is stored as one sequence of four bytes and so doesn't match.
    for (std::size_t at = 0; (at = text.find('\xED', at)) != text.npos; ++at) {
        if (static_cast<unsigned char>(text[at + 1]) >= 0xA0) return at;
    }
    return text.npos;
}

// Names are compared exactly, so "nfc" yields null, which the caller turns into a RangeError. The
// instances belong to ICU and must not be deleted.
const icu::Normalizer2* normalizer(std::string_view form, UErrorCode& status) {
    if (form == "NFC") return icu::Normalizer2::getNFCInstance(status);
    if (form == "NFD") return icu::Normalizer2::getNFDInstance(status);
    if (form == "NFKC") return icu::Normalizer2::getNFKCInstance(status);
    return form == "NFKD" ? icu::Normalizer2::getNFKDInstance(status) : nullptr;
}

}

/// 22.1.3.28 String.prototype.toLowerCase ( )
ThrowOr<> to_lower_case(Agent& agent, Value this_value, Arguments, Gc gc) {
    return map_case(agent, this_value, Case::Lower, gc);
}
/// 22.1.3.30 String.prototype.toUpperCase ( )
ThrowOr<> to_upper_case(Agent& agent, Value this_value, Arguments, Gc gc) {
    return map_case(agent, this_value, Case::Upper, gc);
}

/// 22.1.3.12 String.prototype.localeCompare ( that ): the order of code points, which is that of the bytes
ThrowOr<> locale_compare(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    // Kept in a Scoped since converting the argument may run script code.
    const Scoped text(agent, TRY(this_text(agent, this_value, gc)));
    const String other = TRY(ToString(agent, arguments[0], gc));
    const int order = text_of(agent, *text).compare(text_of(agent, other));
    // compare promises no more than the sign of its result, so that is reduced to -1, 0 or 1. The
    // bytes are compared as unsigned, which puts all ASCII before everything else.
    return Value::integer(order < 0 ? -1 : order > 0);
}

/// 22.1.3.15 String.prototype.normalize ( [ form ] )
ThrowOr<> normalize(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped string(agent, TRY(this_text(agent, this_value, gc)));
    // Undefined alone selects NFC. Other values are converted, so null becomes the text "null" and
    // is refused below.
    const String form = arguments[0].is_undefined() ? String("NFC") : TRY(ToString(agent, arguments[0], gc));
    UErrorCode status = U_ZERO_ERROR;
    const icu::Normalizer2* const instance = normalizer(text_of(agent, form), status);
    if (!instance) return agent.throw_range_error("The normalization form should be one of NFC, NFD, NFKC, NFKD.");
    const std::string_view text = text_of(agent, *string);
    const icu::StringPiece source(text.data(), static_cast<std::int32_t>(text.size()));
    // ASCII text is the same in all four forms, so it skips the ICU check. Text that is already
    // normal is returned as the same string. If the check itself fails, status keeps the error,
    // normalizeUTF8 does nothing on seeing it, and the test below throws.
    if (utf::is_ascii(text) || instance->isNormalizedUTF8(source, status)) return *string;
    std::string normal;
    icu::StringByteSink<std::string> sink(&normal);
    instance->normalizeUTF8(0, source, sink, nullptr, status);
    // Normalizing can lengthen a text: é takes two bytes composed, but three as e with a combining
    // accent.
    if (U_FAILURE(status) || normal.size() > max_string_bytes) return agent.throw_allocation_exception();
    return make_string(agent, normal);
}

/// 22.1.3.10 String.prototype.isWellFormed ( )
ThrowOr<> is_well_formed(Agent& agent, Value this_value, Arguments, Gc gc) {
    const String string = TRY(this_text(agent, this_value, gc));
    return boolean(find_surrogate(text_of(agent, string)) == std::string_view::npos);
}

/// 22.1.3.31 String.prototype.toWellFormed ( )
ThrowOr<> to_well_formed(Agent& agent, Value this_value, Arguments, Gc gc) {
    const String string = TRY(this_text(agent, this_value, gc));
    const std::string_view text = text_of(agent, string);
    // A text without lone surrogates is returned as it is, so the copy is made only when something
    // has to be replaced.
    if (find_surrogate(text) == text.npos) return string;
    return make_string(agent, utf::to_well_formed(text));
}

}
