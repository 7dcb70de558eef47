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
    const State* pen = nullptr;  // null when the path is filled
    bool even_odd = false;

    /// The pixels of a clip that it may touch through a transform.
    Area area(const Transform& transform, const Area& clip) const;
    /// Calls visit(x, y, count, part) with the pixels of an area that it covers: see Coverage.
    void cover(const Transform& transform, const Area& area, auto&& visit) const {
        if (!area.is_empty() && is_visible()) edges(transform, area).show(even_odd, visit);
    }
    /// A mask of an area for Cairo, with a part of what it covers there. `covered` becomes the pixels with any.
    Surface mask(const Transform& transform, const Area& area, float visible = 1, Area* covered = nullptr) const;

private:
    bool is_visible() const;
    Coverage& edges(const Transform& transform, const Area& area) const;
};

Shape rectangle(Point corner, Point size);

}
