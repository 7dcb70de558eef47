#include "io/report.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "io/style.h"
#include "io/terminal.h"
#include "support/utf.h"

namespace quillmere {

namespace {

constexpr Style error_style{.color = color::red}, frame_style{.dim = true}, code_style{.color = color::red},
    help_style{.color = color::cyan}, mark_style{.color = color::magenta, .bold = true};

constexpr std::size_t context_lines = 5, tab_width = 4, most_columns = 120;

std::string repeat(std::string_view text, std::size_t times) {
    std::string result;
    for (; times > 0; --times) result += text;
    return result;
}

/// A source line as it is drawn: tabs widened, control characters made visible.
struct DrawnLine {
    std::string text;
    std::size_t mark_start = 0, mark_end = 0;  // the columns of the marked bytes

    DrawnLine(std::string_view line, std::size_t start, std::size_t end) {
        std::size_t column = 0;
        for (std::size_t at = 0; at < line.size();) {
            if (at <= start) mark_start = column;
            char32_t point = utf::next(line, at);
            if (point == '\t') {
                const std::size_t width = tab_width - column % tab_width;
                text.append(width, ' ');
                column += width;
            } else {
                point = visible(point);
                utf::append(text, point);
                column += display_width(point);
            }
            if (at <= end) mark_end = column;
        }
        if (start >= line.size()) mark_start = column;
        mark_end = std::max(mark_end, mark_start + 1);
    }

    /// Only the columns from `first` on, at most `width` of them.
    std::string cut(std::size_t first, std::size_t width) const {
        std::string part;
        std::size_t column = 0;
        for (std::size_t at = 0; at < text.size() && column < first + width;) {
            const std::size_t start = at;
            const char32_t point = utf::next(text, at);
            if (column >= first) part += text.substr(start, at - start);
            column += display_width(point);
        }
        return part;
    }
};

class Renderer {
public:
    Renderer(const ReportLook& look) : paint_{look.colors}, columns_(look.columns) {}

    std::string render(const CoreError& error) {
        const ErrorDescription& description = describe(error.kind);
        report_ = paint_(code_style, description.code) + "\n\n";
        add_text("  " + paint_(error_style, "×") + " ",
                 error.causes.empty() ? "    " : "  " + paint_(error_style, "│") + " ", error.message);
        for (const std::string& cause : error.causes) {
            const bool last = &cause == &error.causes.back();
            add_text("  " + paint_(error_style, last ? "╰─▶ " : "├─▶ "),
                     last ? "      " : "  " + paint_(error_style, "│") + "   ", cause);
        }
        if (error.source && error.span) add_source(*error.source, *error.span, description.label);
        if (!description.help.empty()) add_text("  " + paint_(help_style, "help:") + " ", "        ", description.help);
        return std::move(report_);
    }

private:
    /// A text behind `first`, its further lines behind `next`; wrapped between words.
    void add_text(const std::string& first, const std::string& next, std::string_view text) {
        constexpr std::size_t indent = 8;
        const std::size_t width = columns_ > 2 * indent ? columns_ - indent : std::string_view::npos;
        const std::string valid = utf::to_valid_utf8(text);
        text = valid;
        while (text.ends_with('\n')) text.remove_suffix(1);
        report_ += first;
        while (true) {
            std::size_t end = std::min(text.find('\n'), text.size());
            if (const std::string_view line = text.substr(0, end); width != line.npos && display_width(line) > width) {
                if (const std::size_t blank = line.rfind(' ', width); blank != line.npos && blank > 0) end = blank;
            }
            report_ += text.substr(0, end);
            report_ += '\n';
            if (end == text.size()) return;
            text.remove_prefix(end + 1);
            report_ += next;
        }
    }

    void add_source(const NamedSource& source, SourceSpan span, std::string_view label);
    void add_mark(std::string_view gutter, std::size_t start, std::size_t end, std::string_view label);

    Painter paint_;
    std::size_t columns_;
    std::string report_;
};

void Renderer::add_source(const NamedSource& source, SourceSpan span, std::string_view label) {
    const std::string text = utf::to_well_formed(source.text);
    const std::size_t start = std::min<std::size_t>(span.start, text.size());
    const std::size_t line_start = start == 0 ? 0 : text.rfind('\n', start - 1) + 1;
    const auto [line, column] = position_in(text, start);

    // From some lines before the marked one to some lines behind it.
    std::size_t first = line_start, number = line;
    for (; number > 1 && line - number < context_lines; --number)
        first = first < 2 ? 0 : text.rfind('\n', first - 2) + 1;
    const std::size_t digits = std::to_string(line + context_lines).size();
    const auto gutter = [&](std::string_view content, std::string_view bar) {
        return paint_(frame_style, " " + std::string(digits - std::min(digits, content.size()), ' ') +
                                       std::string(content) + " " + std::string(bar));
    };

    const DrawnLine marked(std::string_view(text).substr(line_start, text.find('\n', line_start) - line_start),
                           start - line_start, std::max<std::size_t>(span.end, start) - line_start);
    const std::size_t room = most_columns - digits - 4;
    const std::size_t left =
        marked.mark_end < room ? 0 : marked.mark_start - std::min<std::size_t>(marked.mark_start, room / 3);

    report_ += gutter("", "╭─[") + source.name + ":" + std::to_string(line) + ":" + std::to_string(column) +
               paint_(frame_style, "]") + "\n";
    for (std::size_t at = first; number <= line + context_lines && at <= text.size(); ++number) {
        const std::size_t end = std::min(text.find('\n', at), text.size());
        if (at == text.size() && number > line) break;  // behind the last line feed
        const DrawnLine drawn(std::string_view(text).substr(at, end - at), 0, 0);
        report_ += gutter(std::to_string(number), "│") + " " + drawn.cut(number == line ? left : 0, room) + "\n";
        if (number == line) {
            add_mark(gutter("", "·"), marked.mark_start - left, std::min(marked.mark_end - left, room), label);
        }
        at = end + 1;
    }
    report_ += gutter("", "╰────") + "\n";
}

void Renderer::add_mark(std::string_view gutter, std::size_t start, std::size_t end, std::string_view label) {
    const std::size_t width = end - start, middle = label.empty() ? width : width / 2;
    std::string line = repeat("─", middle);
    if (middle < width) line += "┬" + repeat("─", width - middle - 1);
    report_ += std::string(gutter) + " " + std::string(start, ' ') + paint_(mark_style, line) + "\n";
    if (label.empty()) return;
    report_ += std::string(gutter) + " " + std::string(start + middle, ' ') +
               paint_(mark_style, "╰── " + std::string(label)) + "\n";
}

}

std::string render_report(const CoreError& error, const ReportLook& look) { return Renderer(look).render(error); }

void report_error(const CoreError& error) {
    const bool terminal = isatty(STDERR_FILENO);
    const ReportLook look{.colors = colors_enabled(STDERR_FILENO),
                          .columns = terminal ? std::min(terminal_size(STDERR_FILENO).columns, most_columns) : 0};
    std::fflush(stdout);
    write_all(STDERR_FILENO, render_report(error, look) + "\n");
}

}
