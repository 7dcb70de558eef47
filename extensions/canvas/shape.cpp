#include "extensions/canvas/shape.h"

#include <algorithm>
#include <cstring>
#include <numbers>
#include <numeric>
#include <span>
#include <utility>

#include "extensions/canvas/pixels.h"

namespace quillmere::canvas {

namespace {

/// How a state's line looks through a transform.
struct Pen {
    double most;   // pixels that a unit is long
    double half;   // of the line's width
    double reach;  // from the path to its furthest corner, in pixels

    Pen(const State& state, const Transform& t)
        : most(std::hypot(std::hypot(t.a, t.b), std::hypot(t.c, t.d))),
          half(std::min(state.line_width, 65536 / most) / 2),  // a wider one covers no more pixels
          reach(half * most * (state.line_join == LineJoin::Miter ? std::max(state.miter_limit, 1.5) : 1.5)) {}
};

/// Follows a path with the two sides of a line, as far left and right of it as half the line is wide.
class Stroker {
public:
    Stroker(Coverage& coverage, const State& state, const Transform& transform)
        : coverage_(coverage), state_(state), transform_(transform), pen_(state, transform) {
        most_edges_ = 1'000'000 + coverage.area().width * coverage.area().height / 16;
        largest_turn_ = std::max(2 * std::acos(1 - std::min(0.03 / (pen_.half * pen_.most), 1.)), 0.01);
        const double period = std::accumulate(state.line_dash.begin(), state.line_dash.end(), 0.);
        shortest_period_ = 0.125 * static_cast<double>(state.line_dash.size());
        // Dashes that can't be told apart in any direction look like a line when they have caps.
        if (state.line_cap != LineCap::Butt && period * pen_.most < shortest_period_) return;
        dash_ = state.line_dash;
        period_ = dash_.size() % 2 ? 2 * period : period;  // lists of odd length are themselves again after two of them
        if (dash_.size() % 2) shortest_period_ *= 2;
    }

    void draw(std::span<const Vertex> path) {
        for (const auto& [place, kind] : path) {
            if (kind == Vertex::Start) {
                end_subpath(false);
                at_ = place;
                begin_dashes();
            } else {
                line_to(place, kind == Vertex::Bend);
                if (kind == Vertex::Close) end_subpath(true);
            }
        }
        end_subpath(false);
    }

private:
    /// A place on the path, and the way from there to the left side of the line.
    struct Station {
        Point place, left;
    };
    /// Where a side has come to, in pixels. The right one's edges run backwards.
    struct Side {
        Point at;
        bool is_right;
    };

    void go(Side& side, Point to) {
        const Point next = transform_(to);
        side.is_right ? coverage_.add_edge(next, side.at) : coverage_.add_edge(side.at, next);
        side.at = next;
        ++edges_;
    }

    /// Whether a length is no more than what rounding makes of none. Its direction would mean nothing.
    bool is_none(double length) const { return !(length * pen_.most > 1e-5); }

    void line_to(Point to, bool is_bend) {
        const Point way = to - at_;
        const double length = std::hypot(way.x, way.y);
        has_corner_ |= !is_bend;
        if (is_none(length)) return;
        is_bend = !std::exchange(has_corner_, false);
        const Point left = Point{-way.y, way.x} * (pen_.half / length);
        dash_.empty() ? add_line(at_, to, left, is_bend) : add_dashes(to, length, left, is_bend);
        at_ = to;
    }
    void add_line(Point from, Point to, Point left, bool is_bend) {
        if (is_drawing_) {
            join(from, last_.left, left, is_bend);
        } else {
            is_drawing_ = true;
            first_ = {from, left};
            left_ = {transform_(from + left), false}, right_ = {transform_(from - left), true};
        }
        last_ = {to, left};
    }

    // --- Dashes

    double dash_at(std::size_t number) const { return dash_[number % dash_.size()]; }

    void begin_dashes() {
        if (dash_.empty()) return;
        double offset = std::fmod(state_.line_dash_offset, period_);
        if (offset < 0) offset += period_;
        for (dash_number_ = 0; offset > 0 && offset >= dash_at(dash_number_); ++dash_number_)
            offset -= dash_at(dash_number_);
        rest_ = dash_at(dash_number_) - offset;
    }
    void add_dashes(Point to, double length, Point left, bool is_bend) {
        const Point way = to - at_;
        const Point begin = transform_(at_), end = transform_(to);
        // Dashes too short to be told apart would take for ever. Longer ones look the same.
        length = std::min(length, std::hypot(end.x - begin.x, end.y - begin.y) / shortest_period_ * period_);
        auto [enter, leave] = coverage_.visible_part(begin, end, pen_.reach);
        enter *= length, leave *= length;
        Point from = at_;
        for (double done = 0; done < length;) {
            if (edges_ > most_edges_) return add_line(from, to, left, is_bend);
            // Whole periods that nobody sees are left out.
            const double hidden = done < enter ? enter - done : done > leave ? length - done : 0;
            if (hidden > period_) {
                end_dash();
                done += std::floor(hidden / period_) * period_;
                from = at_ + way * (done / length);
            }
            const double step = std::min(rest_, length - done);
            done = step > 0 && done + step == done ? length : done + step;
            rest_ -= step;
            const Point next = done < length ? at_ + way * (done / length) : to;
            if (dash_number_ % 2 == 0) add_line(from, next, left, std::exchange(is_bend, false));
            from = next;
            if (rest_ <= 0) {
                if (dash_number_ % 2 == 0) end_dash();
                rest_ = dash_at(++dash_number_);
            }
        }
    }

    // --- Ends

    /// Ends the line that is being drawn. A subpath's first one stays open at its start: the last may run into it.
    void end_dash() {
        if (!is_drawing_) return;
        is_drawing_ = false;
        go(left_, last_.place + last_.left), go(right_, last_.place - last_.left);
        cap(left_, last_.place, last_.left);
        if (has_start_) return begin_line(first_);
        start_ = first_, has_start_ = true;
    }
    void end_subpath(bool is_closed) {
        const Station start = has_start_ ? start_ : first_;
        const Point gap = start.place - last_.place;
        if (is_closed && is_drawing_ && is_none(std::hypot(gap.x, gap.y))) {
            join(start.place, last_.left, start.left, false);
            if (has_start_) begin_line(first_);
        } else {
            end_dash();
            if (has_start_) begin_line(start_);
        }
        is_drawing_ = has_start_ = false;
    }
    void begin_line(const Station& start) {
        Side side{transform_(start.place - start.left), false};
        cap(side, start.place, start.left * -1);
    }

    /// Leads the left side around an end of the line, to the right one.
    void cap(Side& side, Point at, Point left) {
        const Point ahead{left.y, -left.x};
        if (state_.line_cap == LineCap::Round) turn(side, at, left, -std::numbers::pi);
        if (state_.line_cap == LineCap::Square) go(side, at + left + ahead), go(side, at - left + ahead);
        go(side, at - left);
    }

    // --- Corners

    /// Leads both sides around a corner of the path, or a bend of its curve, from the last line to the next one.
    void join(Point at, Point last, Point next, bool is_bend) {
        const Point gap = next - last;
        if (std::max(std::abs(gap.x), std::abs(gap.y)) * pen_.most < 0.1) {
            go(left_, at + next), go(right_, at - next);
            return;
        }
        const bool turns_left = cross(last, next) > 0;
        Side &outer = turns_left ? right_ : left_, &inner = turns_left ? left_ : right_;
        const Point from = turns_left ? last * -1 : last, to = turns_left ? next * -1 : next;
        go(inner, at - from), go(outer, at + from);
        if (!is_bend) go(inner, at);
        go(inner, at - to);
        const double limit = state_.miter_limit;
        const double cosine = std::max(-1., std::min(1., dot(from, to) / (pen_.half * pen_.half)));  // 1 for NaN
        if (is_bend || state_.line_join == LineJoin::Round) {
            turn(outer, at, from, turns_left ? std::acos(cosine) : -std::acos(cosine));
        } else if (state_.line_join == LineJoin::Miter && limit * limit * (1 + cosine) >= 2) {
            go(outer, at + (from + to) * (1 / (1 + cosine)));
        }
        go(outer, at + to);
    }

    /// Leads a side along an arc around a place, up to its last piece. It keeps within a thirtieth of a pixel.
    void turn(Side& side, Point center, Point from, double angle) {
        const int pieces = static_cast<int>(std::ceil(std::abs(angle) / largest_turn_));
        const double cosine = std::cos(angle / pieces), sine = std::sin(angle / pieces);
        for (int i = 1; i < pieces; ++i) {
            from = {from.x * cosine - from.y * sine, from.y * cosine + from.x * sine};
            go(side, center + from);
        }
    }

    Coverage& coverage_;
    const State& state_;
    const Transform& transform_;
    const Pen pen_;
    double largest_turn_;                  // of an arc's pieces
    std::int64_t edges_ = 0, most_edges_;  // beyond those, gaps are lost among the dashes

    Point at_{};
    bool has_corner_ = false;  // there
    Side left_{}, right_{};
    bool is_drawing_ = false;
    Station first_{}, last_{};  // of the line that is being drawn
    bool has_start_ = false;
    Station start_{};  // of the subpath, once its first line has ended

    std::span<const double> dash_;
    double period_ = 0, shortest_period_ = 0;  // the latter in pixels
    std::size_t dash_number_ = 0;
    double rest_ = 0;  // of the dash
};

}

double pen_radius(const State& state) {
    const Pen pen(state, state.transform);
    return pen.half * pen.most;
}

/// Whether there is anything to see. A dash list of zeros shows nothing.
bool Shape::is_visible() const {
    if (!pen) return true;
    const std::span<const double> dash = pen->line_dash;
    const double period = std::accumulate(dash.begin(), dash.end(), 0.);
    return pen->line_width > 0 && std::isfinite(2 * period + pen->line_dash_offset) && (dash.empty() || period > 0) &&
           std::ranges::none_of(dash, [](double length) { return length < 0; });
}

Area Shape::area(const Transform& transform, const Area& clip) const {
    constexpr double far = 1e9;
    double left = far, top = far, right = -far, bottom = -far;
    for (const Vertex& vertex : path) {
        const Point place = transform(vertex.place);
        left = std::min(left, place.x), right = std::max(right, place.x);
        top = std::min(top, place.y), bottom = std::max(bottom, place.y);
    }
    const double reach = pen ? Pen(*pen, transform).reach : 0;
    return part_of(clip, {left - reach, top - reach}, {right + reach, bottom + reach});
}

/// The edges around it. They are good until the next shape of the thread.
Coverage& Shape::edges(const Transform& transform, const Area& area) const {
    static thread_local Coverage coverage;
    coverage.begin(area);
    if (pen) {
        Stroker(coverage, *pen, transform).draw(path);
        return coverage;
    }
    Point start{}, at{};
    for (const auto& [place, kind] : path) {
        const Point next = transform(place);
        coverage.add_edge(at, kind == Vertex::Start ? start : next);  // all subpaths are closed
        if (kind == Vertex::Start) start = next;
        at = next;
    }
    coverage.add_edge(at, start);
    return coverage;
}

Surface Shape::mask(const Transform& transform, const Area& area, float visible, Area* covered) const {
    Surface mask = make_picture(area.width, area.height, CAIRO_FORMAT_A8);
    unsigned char* const parts = cairo_image_surface_get_data(mask.get());
    const std::ptrdiff_t row_size = cairo_image_surface_get_stride(mask.get());
    int left = area.x + area.width, right = area.x, top = area.y + area.height, bottom = area.y;
    cover(transform, area, [&](int x, int y, int count, unsigned part) {
        const int value = static_cast<int>(static_cast<float>(part) * visible + 0.5f);
        std::memset(parts + row_size * (y - area.y) + x - area.x, value, count);
        left = std::min(left, x), right = std::max(right, x + count);
        top = std::min(top, y), bottom = y + 1;
    });
    cairo_surface_mark_dirty(mask.get());
    if (covered) *covered = {left, top, std::max(right - left, 0), std::max(bottom - top, 0)};
    return mask;
}

Shape rectangle(Point corner, Point size) {
    const Point opposite = corner + size;
    return {{{corner, Vertex::Start},
             {{opposite.x, corner.y}, Vertex::Corner},
             {opposite, Vertex::Corner},
             {{corner.x, opposite.y}, Vertex::Corner}}};
}

}
