#pragma once

// Pictures of gradients. Cairo knows no gradients around a point, and mixes colours evenly between the stops where the
// canvas takes smooth steps.

#include "extensions/canvas/canvas.h"

namespace quillmere::canvas {

/// Pixels of a canvas.
struct Area {
    int x, y, width, height;
};

/// What a gradient that lies in user space puts on an area, in Cairo's pixels.
Surface gradient_picture(const Shading& gradient, const Transform& transform, float alpha, const Area& area);

}
