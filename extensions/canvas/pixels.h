#pragma once

// The one place where pixels change between Cairo's form, BGRA with colours multiplied by their alpha, and that of
// images, RGBA with colours as they are.

#include <cstddef>
#include <cstdint>

#include "extensions/canvas/css.h"

namespace quillmere::canvas {

/// A colour as Cairo's pixel. What lies beyond 0 to 1 is clamped.
std::uint32_t to_pixel(Color color);

/// To be called before a large picture is written to fresh memory, which is faster in large pages: to hand out small ones
/// takes the system longer than a decoder needs for a photo.
void use_large_pages(std::byte* pixels, std::size_t size);

/// Whether all pixels hide what is behind them: then both forms keep all that they hold.
bool is_opaque(const std::byte* rgba, std::size_t count);
/// Converts a row of pixels, also in its place. Transparent ones lose their colour.
void premultiply(const std::byte* rgba, std::uint32_t* pixels, std::size_t count);
void unpremultiply(const std::uint32_t* pixels, std::byte* rgba, std::size_t count);

}
