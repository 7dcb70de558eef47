/*
 * Turns the raw text between JSX elements into the string it stands for: lines are split and
 * trimmed as written, and only then is each one decoded, so a space written as `&#32;` at the edge
 * of a line survives.
 */
#include <algorithm>
#include <charconv>

#include "engine/syntax/jsx.h"
#include "support/utf.h"

namespace quor::syntax {

namespace {

struct Entity {
    std::string_view name;
    char32_t character;
};

constexpr Entity entities[] = {
#define ENTITY(name, character) {#name, character},
#include "engine/syntax/entities.def"
};

/// What stands between `&` and `;`, or 0.
char32_t character(std::string_view name) {
    if (!name.starts_with('#')) {
        // The binary search needs entities.def in byte order of the names; an entry out of order
        // may not be found.
        const Entity* found = std::ranges::lower_bound(entities, name, {}, &Entity::name);
        return found != std::end(entities) && found->name == name ? found->character : 0;
    }
    const bool hexadecimal = name.starts_with("#x") || name.starts_with("#X");
    name.remove_prefix(hexadecimal ? 2 : 1);
    std::uint32_t point = 0;
    const auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), point, hexadecimal ? 16 : 10);
    return error == std::errc() && end == name.data() + name.size() && point <= 0x10FFFF ? point : 0;
}

}

std::string decode_entities(std::string_view text) {
    // Counts `&` and `;` too, so the name between them has at most 8 characters.
    constexpr std::size_t longest = 10;
    std::string result;
    for (std::size_t i; (i = text.find('&')) != text.npos;) {
        result += text.substr(0, i);
        const std::size_t end = text.substr(0, i + longest).find(';', i);
        const char32_t point = end == text.npos ? 0 : character(text.substr(i + 1, end - i - 1));
        point ? quillmere::utf::append(result, point) : void(result += '&');
        // Without an entity only the `&` is consumed, so `&&amp;` still becomes `&&`.
        text.remove_prefix(point ? end + 1 : i + 1);
    }
    return result += text;
}

std::string clean_jsx_text(std::string_view text) {
    constexpr std::string_view space = " \t";
    std::string result;
    bool first = true;
    for (bool last = false; !last; first = false) {
        const std::size_t end = text.find_first_of("\r\n");
        last = end == text.npos;
        std::string_view line = text.substr(0, end);
        text.remove_prefix(last ? text.size() : end + 1);
        // The outer edges of the whole text keep their blanks: "a \n b " gives "a b ".
        if (!first) line.remove_prefix(std::min(line.find_first_not_of(space), line.size()));
        // npos + 1 is 0, so a line of blanks becomes empty.
        if (!last) line = line.substr(0, line.find_last_not_of(space) + 1);
        if (line.empty()) continue;
        if (!result.empty()) result += ' ';
        result += decode_entities(line);
    }
    return result;
}

}
