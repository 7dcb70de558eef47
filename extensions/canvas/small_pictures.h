#pragma once

// Images made small with all their pixels. Cairo would take long, or leave most of them out.

#include "extensions/canvas/canvas.h"

namespace quillmere::canvas {

/// What an area shows of a part of an image, if that is drawn at three quarters of its size or less, or turned at a quarter.
/// Then `to_image`, which leads there from the canvas, leads to the small picture.
Surface make_small(cairo_surface_t* image, Point from, Point from_size, const Area& area, Transform& to_image);

/// The same for a pattern: all of the image, to be put side by side. Below three eighths of its size, it is a small picture.
cairo_surface_t* tile_of(const Image& image, Transform& to_image);

}
