#pragma once

// Pictures of gradients and patterns. Cairo knows no gradients around a point, and mixes colours evenly between the stops
// where the canvas takes smooth steps. Images it repeats in both directions only, and slowly once they are turned or
// scaled.

#include "extensions/canvas/canvas.h"
#include "extensions/canvas/coverage.h"

namespace quillmere::canvas {

/// What a gradient or pattern that lies in user space puts on an area, in Cairo's pixels.
Surface shaded_picture(const Shading& shading, const Transform& transform, float alpha, const Area& area);

/// What an image, or many side by side, put on an area through a transform from there to its pixels.
Surface tiled_picture(cairo_surface_t* image, Shading::Repetition repetition, const Transform& to_image, float alpha,
                      const Area& area);

}
