#pragma once

#include <string>
#include <string_view>

namespace quillmere {

/// How a text looks on a terminal. The colour is the code of its control sequence: "31", "38;5;12"; empty: none.
struct Style {
    std::string_view color;
    bool bold = false, dim = false, italic = false;

    bool is_plain() const { return color.empty() && !bold && !dim && !italic; }
};

namespace color {
constexpr std::string_view red = "31", green = "32", yellow = "33", blue = "34", magenta = "35", cyan = "36",
                           white = "37", gray = "90", bright_red = "38;5;9", bright_blue = "38;5;12",
                           bright_cyan = "38;5;14";
}

/// The text between the control sequences of its style, one for the colour and one for each attribute.
inline std::string paint(const Style& style, std::string_view text) {
    std::string painted;
    if (!style.color.empty()) painted.append("\x1b[").append(style.color).append("m");
    if (style.bold) painted += "\x1b[1m";
    if (style.dim) painted += "\x1b[2m";
    if (style.italic) painted += "\x1b[3m";
    painted += text;
    if (!style.is_plain()) painted += "\x1b[0m";
    return painted;
}

/// Paints where colours are enabled and leaves texts as they are elsewhere.
struct Painter {
    bool enabled;
    std::string operator()(const Style& style, std::string_view text) const {
        return enabled ? paint(style, text) : std::string(text);
    }
};

}
