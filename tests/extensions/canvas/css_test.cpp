#include "extensions/canvas/css.h"

#include <gtest/gtest.h>

using namespace quillmere::canvas;

namespace {

/// What a colour reads back as, or why there is none.
std::string read_back(std::string_view text) {
    const auto color = parse_color(text);
    return color ? color_text(*color) : color.error();
}

/// "italic 700 12px Arial", or the error.
std::string describe(std::string_view text) {
    const auto font = parse_font(text);
    if (!font) return font.error();
    char description[100];
    std::snprintf(description, sizeof description, "%s %d %gpx %s", font->is_italic ? "italic" : "normal", font->weight,
                  font->size, font->family.c_str());
    return description;
}

}

TEST(Css, colors) {
    constexpr std::pair<std::string_view, std::string_view> cases[] = {
        {"#FFF", "rgb(255, 255, 255)"},
        {"##fff", "rgb(255, 255, 255)"},
        {"#12ab00", "rgb(18, 171, 0)"},
        {"#ffff", "Invalid hex color length"},
        {"#", "Invalid hex color length"},
        {"#ggg", "Invalid hex color"},
        {"#+1+1+1", "Invalid hex color"},
        {"#\u20ac", "Invalid hex color"},
        {"\u00a0 Red\t", "rgb(255, 0, 0)"},
        {"green", "rgb(0, 255, 0)"},
        {"gray", "rgb(127, 127, 127)"},
        {"tan", "rgb(210, 180, 139)"},
        {"", "Unknown color name: "},
        {" Grey ", "Unknown color name: Grey"},
        {"transparent", "Unknown color name: transparent"},
        {"RGB(1,2,3)", "Unknown color name: RGB(1,2,3)"},
        {"rgb(255, 0, 0", "rgb(255, 0, 0)"},
        {"rgb(255,0,0)))", "rgb(255, 0, 0)"},
        {"rgb(300, -5, 2.9)", "rgb(255, 0, 2)"},
        {"rgb(255 0 0)", "Invalid rgb/rgba format"},
        {"rgb(1,2,3,)", "Invalid rgb/rgba format"},
        {"rgba(1,2,3)", "Invalid rgb/rgba format"},
        {"rgba(1,2,3,)", "Invalid alpha value"},
        {"rgb(50%, 0, 0)", "Invalid red value"},
        {"rgb(0, nan(1), 0)", "Invalid green value"},
        {"rgb(0, 0, 0x1)", "Invalid blue value"},
        {"rgb(nan, inf, -inf)", "rgb(0, 255, 0)"},
        {"rgba(0, 0, 0, 0.3)", "rgba(0, 0, 0, 0.3)"},
        {"rgba(0, 0, 0, 1e-7)", "rgba(0, 0, 0, 0.0000001)"},
        {"rgba(0, 0, 0, +1.)", "rgb(0, 0, 0)"},
        {"hsl(120, 100%, 50%)", "rgb(0, 255, 0)"},
        {"hsl(480, 100, 50)", "rgb(0, 255, 0)"},
        {"hsl(-260, 100%, 75%)", "rgb(169, 255, 127)"},
        {"hsl(300, 100%, 50%)", "rgb(254, 0, 255)"},
        {"hsla(0, 0%, 25%, .5)", "rgba(63, 63, 63, 0.5)"},
        {"hsl(120deg, 100%, 50%)", "Invalid hue"},
        {"hsl(120, %, 50%)", "Invalid saturation"},
        {"hsl(120, 1%, x)", "Invalid lightness"},
        {"hsl(1, 2)", "Invalid hsl/hsla format"},
    };
    for (const auto& [text, wanted] : cases) EXPECT_EQ(read_back(text), wanted) << text;
    for (int byte = 0; byte < 256; ++byte) {
        char hex[8], wanted[40];
        std::snprintf(hex, sizeof hex, "#%02x00%02x", byte, 255 - byte);
        std::snprintf(wanted, sizeof wanted, "rgb(%d, 0, %d)", byte, 255 - byte);
        EXPECT_EQ(read_back(hex), wanted);
    }
}

TEST(Css, fonts) {
    constexpr std::pair<std::string_view, std::string_view> cases[] = {
        {"10px sans-serif", "normal 400 10px sans-serif"},
        {"italic bold 12px Arial", "italic 700 12px Arial"},
        {"normal normal 12px serif", "normal 400 12px serif"},
        {"oblique lighter 12px serif", "italic 300 12px serif"},
        {"550  12.5px\t'Times New  Roman' , serif", "normal 550 12.5px Times New Roman"},
        {"12px ,", "normal 400 12px sans-serif"},
        {"12px ''", "normal 400 12px sans-serif"},
        {"bold italic 12px Arial", "Font size must have 'px' suffix: italic"},
        {"950 12px x", "Font size must have 'px' suffix: 950"},
        {"12PX Arial", "Font size must have 'px' suffix: 12PX"},
        {"12px/1.5 Arial", "Font size must have 'px' suffix: 12px/1.5"},
        {"px Arial", "Invalid font size: px"},
        {"12px", "Missing font family"},
        {"italic bold", "Missing font size"},
        {" \n", "Empty font string"},
    };
    for (const auto& [text, wanted] : cases) EXPECT_EQ(describe(text), wanted) << text;
}

TEST(Css, lengths) {
    struct Case {
        std::string_view text;
        std::optional<double> pixels;
    } cases[] = {
        {"2px", 2},     {" 1.5 em ", 15}, {"-1px", -1}, {"1e3px", 1000}, {"1rem", {}},
        {"normal", {}}, {"px", {}},       {"2PX", {}},  {"2", {}},       {"infpx", {}},
    };
    for (const auto& [text, pixels] : cases) EXPECT_EQ(parse_length(text, 10), pixels) << text;
}
