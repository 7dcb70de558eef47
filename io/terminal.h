#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace quillmere {

/// Whether colours may be written to `descriptor`: a terminal, and neither NO_COLOR nor CLICOLOR=0 is set; or
/// CLICOLOR_FORCE is set to anything but 0.
bool colors_enabled(int descriptor);

struct TerminalSize {
    std::size_t columns = 80, rows = 24;  // of a terminal that tells none
};
TerminalSize terminal_size(int descriptor);

/// How many columns a code point takes: 0 for combining marks, 2 for wide characters.
std::size_t display_width(char32_t point);
/// The same for a whole text of well-formed UTF-8 without control characters.
std::size_t display_width(std::string_view text);

/// Control characters as the symbols that show them; line feeds and tabs stay.
std::string show_controls(std::string_view text);
/// The same for one character, whichever it is.
constexpr char32_t visible(char32_t point) {
    if (point < 0x20) return 0x2400 + point;
    return point >= 0x7F && point < 0xA0 ? 0x2421 : point;
}

/// Writes everything, also into slow pipes. False: the descriptor takes no more.
bool write_all(int descriptor, std::string_view text);
/// Ends the process, as a closed pipe ends others, if `error` says that nobody reads any more what it writes.
void end_with_closed_pipe(int error);

}
