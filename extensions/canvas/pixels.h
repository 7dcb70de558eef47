#pragma once

// The one place where pixels change between Cairo's form, BGRA with colours multiplied by their alpha, and that of
// images, RGBA with colours as they are.

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "extensions/canvas/canvas.h"

namespace quillmere::canvas {

/// A colour as Cairo's pixel. What lies beyond 0 to 1 is clamped.
std::uint32_t to_pixel(Color color);

/// A premultiplied pixel, or several, of which a part is seen, in 255ths.
template <class Pixel>
Pixel times(Pixel pixel, std::uint32_t part) {
    constexpr std::uint32_t even = 0xFF00FF, half = 0x800080;  // two channels at once, rounded
    Pixel low = (pixel & even) * part + half, high = (pixel >> 8 & even) * part + half;
    low += low >> 8 & even, high += high >> 8 & even;
    return (low >> 8 & even) | (high & ~even);
}

/// Draws a premultiplied colour over a row of pixels.
inline void blend(std::uint32_t* pixels, int count, std::uint32_t color) {
    typedef std::uint32_t Four [[gnu::vector_size(16)]];
    const std::uint32_t rest = 255 - (color >> 24);
    if (rest == 0 && count >= 4) {
        std::fill_n(pixels, count, color);
        return;
    }
    for (; count >= 4; count -= 4, pixels += 4) {
        Four four;
        std::memcpy(&four, pixels, sizeof four);
        four = color + times(four, rest);
        std::memcpy(pixels, &four, sizeof four);
    }
    for (; count > 0; --count, ++pixels) *pixels = color + times(*pixels, rest);
}

/// Whether all pixels hide what is behind them: then both forms keep all that they hold.
bool is_opaque(const std::byte* rgba, std::size_t count);
/// Converts a row of pixels, also in its place. Transparent ones lose their colour.
void premultiply(const std::byte* rgba, std::uint32_t* pixels, std::size_t count);
void unpremultiply(const std::uint32_t* pixels, std::byte* rgba, std::size_t count);

/// A transparent picture of Cairo's. Its rows have no gaps, but for masks: pixels are as wide as its alignment.
Surface make_picture(int width, int height, cairo_format_t format = CAIRO_FORMAT_ARGB32);
/// The same on pixels that exist.
Surface picture_on(std::byte* pixels, std::uint32_t width, std::uint32_t height);

/// An image as Cairo has it; null when it has no pixels.
cairo_surface_t* premultiplied(const Image& image);
/// The pixels of an image that has some, also where they are kept as Cairo has them.
std::byte* rgba_of(const Image& image);

}
