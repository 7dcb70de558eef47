#pragma once

// Shapes to be painted: what a path encloses, or what a pen covers on its way along the path.

#include <vector>

#include "extensions/canvas/canvas.h"
#include "extensions/canvas/coverage.h"

namespace quillmere::canvas {

/// Half the width of a state's lines in pixels.
double pen_radius(const State& state);

struct Shape {
    std::vector<Vertex> path;
    const State* pen;  // null when the path is filled
    bool even_odd;

    /// Whether there is anything to see. A dash list of zeros shows nothing.
    bool is_visible() const;
    /// The pixels of a clip that it may touch through a transform.
    Area area(const Transform& transform, const Area& clip) const;
    void add_to(Coverage& coverage, const Transform& transform) const;
};

}
