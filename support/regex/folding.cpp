#include "support/regex/folding.h"

#include <unicode/uchar.h>
#include <unicode/ustring.h>

#include <algorithm>

namespace quillmere::regex {

namespace {

struct Equal {
    char32_t canonical, character;
    auto operator<=>(const Equal&) const = default;
};

/// All characters that are equal to others, sorted: the members of a class stand together.
std::vector<Equal> find_equals(bool points) {
    std::vector<Equal> equals;
    const char32_t last = points ? 0x1FFFF : 0xFFFF;  // the planes behind hold no letters with case
    for (char32_t character = 0; character <= last; ++character) {
        const char32_t canonical = Canonicalize(character, points);
        if (canonical == character) continue;
        equals.push_back({canonical, character});
        equals.push_back({canonical, canonical});
    }
    std::ranges::sort(equals);
    equals.erase(std::unique(equals.begin(), equals.end()), equals.end());
    return equals;
}

const std::vector<Equal>& equals(bool points) {
    static const std::vector<Equal> of_points = find_equals(true), of_units = find_equals(false);
    return points ? of_points : of_units;
}

/// Whether no character of the set outside ASCII has case. A "no" may be wrong for large sets.
bool only_ascii_has_case(const CodePoints& set) {
    int budget = 64;
    for (const auto [first, last] : set.ranges()) {
        for (char32_t point = std::max<char32_t>(first, 0x80); point <= last; ++point) {
            if (--budget < 0 || u_hasBinaryProperty(static_cast<UChar32>(point), UCHAR_CASE_SENSITIVE)) return false;
        }
    }
    return true;
}

constexpr char32_t long_s = 0x17F, kelvin = 0x212A;  // they fold to ASCII letters

}

char32_t Canonicalize(char32_t character, bool points) {
    if (character < 0x80) {
        if (points) return character >= 'A' && character <= 'Z' ? character + 32 : character;
        return character >= 'a' && character <= 'z' ? character - 32 : character;
    }
    const auto point = static_cast<UChar32>(character);
    if (points) {
        // Unicode 15.1 added simple foldings between equal characters.
        if (character == 0x1FD3) return 0x390;
        if (character == 0x1FE3) return 0x3B0;
        if (character == 0xFB05) return 0xFB06;
        return static_cast<char32_t>(u_foldCase(point, U_FOLD_CASE_DEFAULT));
    }
    const auto simple = static_cast<char32_t>(u_toupper(point));
    if (simple == character || simple < 0x80 || simple > 0xFFFF) return character;
    // The full mapping decides: where it has several characters, the character stands for itself.
    const char16_t unit = static_cast<char16_t>(character);
    char16_t upper[4];
    UErrorCode status = U_ZERO_ERROR;
    return u_strToUpper(upper, 4, &unit, 1, "", &status) == 1 ? upper[0] : character;
}

CodePoints close_over(CodePoints set, bool points) {
    const CodePoints given = set;
    for (char32_t letter = 'a'; letter <= 'z'; ++letter) {
        if (given.contains(letter) || given.contains(letter - 32)) set.add(letter), set.add(letter - 32);
    }
    if (points && set.contains('s')) set.add(long_s);
    if (points && set.contains('k')) set.add(kelvin);
    if (only_ascii_has_case(given)) return set;
    const std::vector<Equal>& all = equals(points);
    for (auto start = all.begin(); start != all.end();) {
        const auto end = std::find_if(start, all.end(), [&](Equal e) { return e.canonical != start->canonical; });
        if (std::any_of(start, end, [&](Equal e) { return given.contains(e.character); })) {
            for (auto equal = start; equal != end; ++equal) set.add(equal->character);
        }
        start = end;
    }
    return set;
}

CodePoints simple_case_folding(const CodePoints& set) {
    CodePoints result = set.intersection(folded_points());
    for (const auto [canonical, character] : equals(true)) {
        if (set.contains(character)) result.add(canonical);
    }
    return result;
}

const CodePoints& folded_points() {
    static const CodePoints points = [] {
        CodePoints changed;
        for (const auto [canonical, character] : equals(true)) {
            if (canonical != character) changed.add(character);
        }
        return changed.complement(0x10FFFF);
    }();
    return points;
}

}
