// The part of the line editor that draws. The text is laid out in rows of the terminal's width first, so that the
// cursor's place is known and entries longer than the screen show the rows around it.

#include <unistd.h>

#include "cli/line_editor.h"
#include "io/terminal.h"
#include "support/utf.h"

namespace quillmere {

namespace {

/// One sequence with all codes of the style.
std::string style_start(const Style& style) {
    std::string codes = style.bold ? "1" : "";
    if (style.dim) codes += codes.empty() ? "2" : ";2";
    if (!style.color.empty()) codes += (codes.empty() ? "" : ";") + std::string(style.color);
    return codes.empty() ? "" : "\x1b[" + codes + "m";
}

class Rows {
public:
    explicit Rows(std::size_t columns) : columns_(columns) {}

    std::vector<std::string> rows{""};
    std::size_t column = 0;

    /// Lays out the text and calls `visit` with the offset of each character, before it stands.
    void put(const StyledText& part, auto&& visit) {
        const std::string start = colors_ ? style_start(part.style) : "", end = start.empty() ? "" : "\x1b[0m";
        rows.back() += start;
        for (std::size_t at = 0; at < part.text.size();) {
            const std::size_t offset = at;
            const char32_t point = utf::next(part.text, at);
            const std::size_t width = point == '\t' ? 2 : point == '\n' ? 0 : display_width(point);
            if (column + width > columns_) break_row(end, start);
            visit(offset);
            if (point == '\n') {
                break_row(end, "");
                constexpr Style style{.color = color::bright_blue, .dim = true};
                rows.back() += Painter{colors_}(style, "...") + start;
                column = 3;
            } else {
                rows.back() += point == '\t' ? "  " : std::string_view(part.text).substr(offset, at - offset);
                column += width;
            }
        }
        rows.back() += end;
    }
    /// The cursor cannot stand behind a full row.
    void finish() {
        if (column == columns_) break_row("", "");
    }

private:
    void break_row(const std::string& end, const std::string& start) {
        rows.back() += end;
        rows.push_back(start);
        column = 0;
    }

    const std::size_t columns_;
    const bool colors_ = colors_enabled(STDOUT_FILENO);
};

std::string move_up(std::size_t rows) { return rows == 0 ? "\r" : "\r\x1b[" + std::to_string(rows) + "A"; }

/// The text's parts, those of a command with the white space around it.
std::vector<StyledText> parts_of(const std::string& text) {
    std::vector<StyledText> parts = highlight_entry(text);
    if (parts.size() == 1 && parts[0].text != text) {
        const std::size_t start = text.find(parts[0].text), end = start + parts[0].text.size();
        parts = {{{}, text.substr(0, start)}, parts[0], {{}, text.substr(end)}};
    }
    return parts;
}

}

void LineEditor::paint(bool finished) {
    const TerminalSize size = terminal_size(STDOUT_FILENO);
    Rows layout(size.columns);
    for (const StyledText& part : prompt_) layout.put(part, [](std::size_t) {});

    std::size_t position = 0, row = 0, column = 0;
    const auto mark_cursor = [&] { row = layout.rows.size() - 1, column = layout.column; };
    for (const StyledText& part : parts_of(text_)) {
        layout.put(part, [&](std::size_t offset) {
            if (position + offset == cursor_) mark_cursor();
        });
        position += part.text.size();
    }
    layout.finish();
    if (finished || cursor_ == text_.size()) mark_cursor();

    const std::size_t height = finished ? layout.rows.size() : size.rows;
    const std::size_t first = row < height ? 0 : row - height + 1, last = std::min(first + height, layout.rows.size());
    std::string output = move_up(cursor_row_) + "\x1b[J";
    for (std::size_t index = first; index < last; ++index)
        output += (index == first ? "" : "\r\n") + layout.rows[index];
    if (finished) {
        output += "\r\n";
        cursor_row_ = 0;
    } else {
        output += move_up(last - 1 - row);
        if (column > 0) output += "\x1b[" + std::to_string(column) + "C";
        cursor_row_ = row - first;
    }
    write_all(STDOUT_FILENO, output);
}

void LineEditor::hide() {
    write_all(STDOUT_FILENO, move_up(cursor_row_) + "\x1b[J");
    cursor_row_ = 0;
    end_keys();
}

void LineEditor::leave_started_line() {
    // A row of blanks ends in this line only if it begins at its start: a full row is left with the next character.
    write_all(STDOUT_FILENO, std::string(terminal_size(STDOUT_FILENO).columns, ' ') + "\r");
}

}
