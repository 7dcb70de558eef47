#pragma once

// Pictures of gradients and patterns. Cairo knows no gradients around a point, and mixes colours evenly between the stops
// where the canvas takes smooth steps. Images it repeats in both directions only, and slowly once they are turned or
// scaled.

#include "extensions/canvas/canvas.h"
#include "extensions/canvas/coverage.h"

namespace quillmere::canvas {

/// A transparent picture of Cairo's. Its rows have no gaps: pixels are as wide as its alignment.
Surface make_picture(int width, int height);

/// A picture in which each pixel is the mean of a step of an image's, from a place on and within a part of it. Steps have one
/// pixel each way, or 2 to 256.
Surface mean_picture(cairo_surface_t* image, const Area& part, Point from, Point step, int width, int height);

/// What a gradient or pattern that lies in user space puts on an area, in Cairo's pixels.
Surface gradient_picture(const Shading& gradient, const Transform& transform, float alpha, const Area& area);
Surface pattern_picture(const Shading& pattern, cairo_surface_t* image, const Transform& transform, float alpha,
                        const Area& area);

}
