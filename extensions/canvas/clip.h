#pragma once

// Where drawing is seen, and how it comes together with what is there.

#include <functional>

#include "extensions/canvas/canvas.h"

namespace quillmere::canvas {

/// Later drawing stays inside of the path, and of the clip before it. Paths that can't enclose anything change nothing.
void clip(Canvas& canvas, const Path& path, bool even_odd);

/// The pixels that drawing may change.
Area clip_area(const Canvas& canvas);
/// How much of each is seen; null when all is.
cairo_surface_t* clip_mask(const Canvas& canvas);
/// A place in a row of a clip's mask.
const unsigned char* visible_parts(const Clip& clip, int x, int y);

/// Lets paint(cr) draw something that touches an area, in a mode and as far as the clip goes.
void draw_within_clip(Canvas& canvas, Mode mode, const Area& touched, const std::function<void(cairo_t*)>& paint);

}
