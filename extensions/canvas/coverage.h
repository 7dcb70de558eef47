#pragma once

// How much of each pixel a shape covers, from the edges around it.
//
// Each row of pixels is looked at in four strips, and each strip from left to right. An edge tells how many times more the
// outline winds around what lies behind it, for as much of the strip's height as it crosses. Where that makes a difference,
// the strip is covered from this slanted edge on, or no more. So edges in the same place count once, and what is covered
// between edges is exact. Rows in which nothing lies upon another need a single strip.

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <utility>
#include <vector>

#include "extensions/canvas/path.h"

namespace quillmere::canvas {

/// Pixels of a canvas.
struct Area {
    int x, y, width, height;
    bool is_empty() const { return width == 0 || height == 0; }
};

/// The pixels of an area that a rectangle touches, however large it is.
Area part_of(const Area& area, Point top_left, Point bottom_right);

class Coverage {
public:
    /// Begins a shape, of which only what lies on the area counts.
    void begin(const Area& area);
    const Area& area() const { return area_; }

    /// An edge of the shape, in pixels. Edges make closed lines, whose points are the same wherever they meet.
    void add_edge(Point from, Point to);

    /// The part of a line, from 0 to 1, that comes as near to the area as `reach`.
    std::pair<double, double> visible_part(Point from, Point to, double reach) const;

    /// Calls visit(x, y, count, part) with stretches of pixels, row by row, and how much of them is covered, from 1 to 255.
    void show(bool even_odd, auto&& visit) {
        for (int row = 0, next = 0; row < area_.height; ++row) {
            if (row == next) next = cover_rows(row, even_odd);
            const bool is_last = row + 1 == next;  // before, the next row needs the same changes
            int covered = 0, x = 0;
            unsigned part = 0;
            const auto visit_until = [&](int end) {
                if (part != 0 && end > x) visit(area_.x + x, area_.y + row, end - x, part);
                x = end;
            };
            for (int word = first_mark_; word <= last_mark_; ++word) {
                for (std::uint64_t bits = marks_[word]; bits != 0; bits &= bits - 1) {
                    const int place = 64 * word + std::countr_zero(bits);
                    visit_until(std::min(place, area_.width));
                    covered += changes_[place];
                    if (is_last) changes_[place] = 0;
                    part = (static_cast<unsigned>(std::min(std::abs(covered), whole)) * 255 + whole / 2) / whole;
                }
                if (is_last) marks_[word] = 0;
            }
            visit_until(area_.width);
        }
    }

private:
    static constexpr int steps = 256;                // of a pixel's sides
    static constexpr int whole = 2 * steps * steps;  // a covered pixel

    struct Edge {
        int top, bottom;          // in steps
        float x, slope;           // at the top, and what a step adds to it
        std::uint32_t next;       // of those that begin in the same row, counted from 1
        std::int16_t sign;        // 1 for downwards
        std::int16_t height = 0;  // of what lies in a strip
        float from = 0, to = 0;   // where it enters and leaves the strip

        bool is_left_of(const Edge& other) const { return from + to < other.from + other.to; }
        float x_at(int y) const { return x + static_cast<float>(y - top) * slope; }
        /// Whether it lies to the right of another one somewhere in a row.
        bool crosses(const Edge& other, int row_top) const {
            if (std::max(from, to) <= std::min(other.from, other.to)) return false;
            const int begin = std::max({top, other.top, row_top}),
                      end = std::min({bottom, other.bottom, row_top + steps});
            return begin < end && (x_at(begin) > other.x_at(begin) || x_at(end) > other.x_at(end));
        }
        void enter_strip(int strip_top, int strip_bottom) {
            const int begin = std::clamp(strip_top, top, bottom), end = std::clamp(strip_bottom, top, bottom);
            from = x_at(begin), to = x_at(end);
            height = static_cast<std::int16_t>(end - begin);
        }
    };

    void add(int top, int bottom, double x, double slope, int sign);
    void sort_edges(int top, int bottom);
    bool is_simple(int top);
    int cover_rows(int row, bool even_odd);
    int end_of_same_rows(int row) const;
    void cover(const Edge& edge, int height);

    Area area_{};
    std::vector<Edge> edges_;
    std::vector<std::uint32_t> first_;    // edge that begins in each row
    std::vector<Edge> active_;            // edges in the row, from left to right
    std::vector<std::int32_t> changes_;   // of how much is covered, from each pixel on
    std::vector<std::uint64_t> marks_;    // a bit for each pixel with a change
    int first_mark_ = 0, last_mark_ = 0;  // words that may have some
};

}
