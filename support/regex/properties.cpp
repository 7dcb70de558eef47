#include "support/regex/properties.h"

#include <unicode/uchar.h>
#include <unicode/uset.h>

#include <algorithm>
#include <memory>
#include <span>

namespace quillmere::regex {

namespace {

/// Table 67: Binary Unicode property aliases; ICU knows their names.
constexpr UProperty binary_properties[] = {
    UCHAR_ASCII_HEX_DIGIT,
    UCHAR_ALPHABETIC,
    UCHAR_BIDI_CONTROL,
    UCHAR_BIDI_MIRRORED,
    UCHAR_CASE_IGNORABLE,
    UCHAR_CASED,
    UCHAR_CHANGES_WHEN_CASEFOLDED,
    UCHAR_CHANGES_WHEN_CASEMAPPED,
    UCHAR_CHANGES_WHEN_LOWERCASED,
    UCHAR_CHANGES_WHEN_NFKC_CASEFOLDED,
    UCHAR_CHANGES_WHEN_TITLECASED,
    UCHAR_CHANGES_WHEN_UPPERCASED,
    UCHAR_DASH,
    UCHAR_DEFAULT_IGNORABLE_CODE_POINT,
    UCHAR_DEPRECATED,
    UCHAR_DIACRITIC,
    UCHAR_EMOJI,
    UCHAR_EMOJI_COMPONENT,
    UCHAR_EMOJI_MODIFIER,
    UCHAR_EMOJI_MODIFIER_BASE,
    UCHAR_EMOJI_PRESENTATION,
    UCHAR_EXTENDED_PICTOGRAPHIC,
    UCHAR_EXTENDER,
    UCHAR_GRAPHEME_BASE,
    UCHAR_GRAPHEME_EXTEND,
    UCHAR_HEX_DIGIT,
    UCHAR_IDS_BINARY_OPERATOR,
    UCHAR_IDS_TRINARY_OPERATOR,
    UCHAR_ID_CONTINUE,
    UCHAR_ID_START,
    UCHAR_IDEOGRAPHIC,
    UCHAR_JOIN_CONTROL,
    UCHAR_LOGICAL_ORDER_EXCEPTION,
    UCHAR_LOWERCASE,
    UCHAR_MATH,
    UCHAR_NONCHARACTER_CODE_POINT,
    UCHAR_PATTERN_SYNTAX,
    UCHAR_PATTERN_WHITE_SPACE,
    UCHAR_QUOTATION_MARK,
    UCHAR_RADICAL,
    UCHAR_REGIONAL_INDICATOR,
    UCHAR_S_TERM,
    UCHAR_SOFT_DOTTED,
    UCHAR_TERMINAL_PUNCTUATION,
    UCHAR_UNIFIED_IDEOGRAPH,
    UCHAR_UPPERCASE,
    UCHAR_VARIATION_SELECTOR,
    UCHAR_WHITE_SPACE,
    UCHAR_XID_CONTINUE,
    UCHAR_XID_START,
};

/// Table 68: Binary Unicode properties of strings.
constexpr UProperty string_properties[] = {
    UCHAR_BASIC_EMOJI,
    UCHAR_EMOJI_KEYCAP_SEQUENCE,
    UCHAR_RGI_EMOJI_MODIFIER_SEQUENCE,
    UCHAR_RGI_EMOJI_FLAG_SEQUENCE,
    UCHAR_RGI_EMOJI_TAG_SEQUENCE,
    UCHAR_RGI_EMOJI_ZWJ_SEQUENCE,
    UCHAR_RGI_EMOJI,
};

/// Whether `name_of(choice)` gives `name` for one of the kinds of names: short, long and further ones.
bool is_named(std::string_view name, auto name_of) {
    for (int choice = U_SHORT_PROPERTY_NAME;; ++choice) {
        const char* known = name_of(static_cast<UPropertyNameChoice>(choice));
        if (known && name == known) return true;
        if (!known && choice != U_SHORT_PROPERTY_NAME) return false;  // only the short one may be missing
    }
}

/// The value that is spelt exactly `name`: ICU itself compares loosely.
std::optional<int32_t> find_value(UProperty property, std::string_view name) {
    const int32_t value = u_getPropertyValueEnum(property, std::string(name).c_str());
    if (value == UCHAR_INVALID_CODE) return std::nullopt;
    const bool exact = is_named(name, [&](auto choice) { return u_getPropertyValueName(property, value, choice); });
    return exact ? std::optional(value) : std::nullopt;
}

Property contents_of(const USet* set) {
    Property result;
    const int32_t count = uset_getItemCount(set);
    for (int32_t i = 0; i < count; ++i) {
        UChar32 first, last;
        char16_t units[64];
        UErrorCode status = U_ZERO_ERROR;
        const int32_t length = uset_getItem(set, i, &first, &last, units, std::size(units), &status);
        if (length == 0) {
            result.points.add(static_cast<char32_t>(first), static_cast<char32_t>(last));
            continue;
        }
        std::u32string& string = result.strings.emplace_back();
        for (int32_t at = 0; at < length;) {
            UChar32 point;
            U16_NEXT(units, at, length, point);
            string += static_cast<char32_t>(point);
        }
    }
    return result;
}

Property points_with(UProperty property, int32_t value) {
    const std::unique_ptr<USet, decltype(&uset_close)> set(uset_openEmpty(), uset_close);
    UErrorCode status = U_ZERO_ERROR;
    uset_applyIntPropertyValue(set.get(), property, value, &status);
    return contents_of(set.get());
}

/// The binary property among `properties` that is spelt exactly `name`.
std::optional<Property> find_binary(std::span<const UProperty> properties, std::string_view name, bool contents) {
    const UProperty property = u_getPropertyEnum(std::string(name).c_str());
    if (std::ranges::find(properties, property) == properties.end()) return std::nullopt;
    if (!is_named(name, [&](auto choice) { return u_getPropertyName(property, choice); })) return std::nullopt;
    if (!contents) return Property{};
    UErrorCode status = U_ZERO_ERROR;
    return contents_of(u_getBinaryPropertySet(property, &status));
}

}

std::optional<Property> find_property(std::string_view name, std::optional<std::string_view> value, bool sets,
                                      bool contents) {
    const auto with_value = [&](UProperty property, std::string_view text) -> std::optional<Property> {
        // ICU names no values of the script extensions: they are scripts.
        const std::optional<int32_t> number =
            find_value(property == UCHAR_SCRIPT_EXTENSIONS ? UCHAR_SCRIPT : property, text);
        if (!number) return std::nullopt;
        return contents ? points_with(property, *number) : Property{};
    };
    if (value) {
        if (name == "General_Category" || name == "gc") return with_value(UCHAR_GENERAL_CATEGORY_MASK, *value);
        if (name == "Script" || name == "sc") return with_value(UCHAR_SCRIPT, *value);
        if (name == "Script_Extensions" || name == "scx") return with_value(UCHAR_SCRIPT_EXTENSIONS, *value);
        return std::nullopt;
    }
    if (name == "Any") return Property{{{0, 0x10FFFF}}};
    if (name == "ASCII") return Property{{{0, 0x7F}}};
    if (name == "Assigned") {
        return Property{contents ? points_with(UCHAR_GENERAL_CATEGORY, U_UNASSIGNED).points.complement(0x10FFFF)
                                 : CodePoints()};
    }
    if (name == "WSpace") return std::nullopt;  // ICU's own short name; ECMA-262 has "space"
    if (auto found = with_value(UCHAR_GENERAL_CATEGORY_MASK, name)) return found;
    if (auto found = find_binary(binary_properties, name, contents)) return found;
    if (!sets) return std::nullopt;
    auto found = find_binary(string_properties, name, contents);
    if (found) found->of_strings = true;
    return found;
}

}
