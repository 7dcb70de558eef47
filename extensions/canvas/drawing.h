#pragma once

// Everything that paints on a canvas, as the canvas's state says.

#include <functional>

#include "extensions/canvas/canvas.h"

namespace quillmere::canvas {

/// A canvas in opaque white, in a block of 4 bytes a pixel.
Canvas make_canvas(quor::BlockPointer pixels, std::uint32_t width, std::uint32_t height);
/// Makes all pixels transparent and ends all clips.
void clear(Canvas& canvas);

void fill(Canvas& canvas, const Path& path, bool even_odd);
void stroke(Canvas& canvas, const Path& path);
void fill_rect(Canvas& canvas, Point corner, Point size);
/// Makes the pixels transparent, whatever mode and paint are.
void clear_rect(Canvas& canvas, Point corner, Point size);

/// Paints part of an image, in its pixels, into a rectangle. Negative sizes mirror it.
void draw_image(Canvas& canvas, const Image& image, Point from, Point from_size, Point to, Point to_size);
/// Replaces pixels by those of the image; only the clip counts.
void put_image(Canvas& canvas, const Image& image, Point to);

/// Paints what `show` draws into a rectangle of the user's space with the source that is set, without a shadow.
void draw(Canvas& canvas, Color color, Point corner, Point size, const std::function<void(cairo_t*)>& show);

/// Pixels as images have them, from (x, y) on. Those outside of the canvas are transparent black.
void read_pixels(const Canvas& canvas, std::int64_t x, std::int64_t y, std::uint32_t width, std::uint32_t height,
                 std::byte* pixels);

}
