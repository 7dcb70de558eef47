#pragma once

// The pieces of CSS that the canvas reads: colours, fonts and lengths.

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quillmere::canvas {

/// Channels from 0 to 1, not premultiplied. What a text says may lie beyond; it is clamped where it becomes a byte.
struct Color {
    float r = 0, g = 0, b = 0, a = 1;
};

/// The colour, or why the text is none.
std::expected<Color, std::string> parse_color(std::string_view text);
/// "rgb(255, 0, 0)", or "rgba(255, 0, 0, 0.5)"
std::string color_text(Color color);

struct Font {
    std::string family = "sans-serif";
    float size;  // in pixels
    std::uint16_t weight = 400;
    bool is_italic = false;
};
std::expected<Font, std::string> parse_font(std::string_view text);

/// A finite length in "px" or "em" as pixels; nothing for anything else.
std::optional<double> parse_length(std::string_view text, double font_size);

/// A list of numbers as JSON, or else whatever numbers stand between commas.
std::vector<double> read_numbers(std::string_view text);

/// Without the white space around it, as Unicode has that.
std::string_view trim(std::string_view text);
std::string_view trim_start(std::string_view text);

}
