#include "extensions/canvas/path.h"

#include <algorithm>
#include <limits>
#include <numbers>

namespace quillmere::canvas {

namespace {

constexpr double pi = std::numbers::pi, turn = 2 * pi;

bool is_finite(auto... numbers) { return (std::isfinite(numbers) && ...); }
bool is_finite(Point point) { return is_finite(point.x, point.y); }

double length(Point a) { return std::hypot(a.x, a.y); }
Point lerp(Point from, Point to, double t) { return {std::lerp(from.x, to.x, t), std::lerp(from.y, to.y, t)}; }

/// A point of the cubic curve between p[0] and p[3].
Point on_curve(const Point (&p)[4], double t) {
    const double u = 1 - t;
    return p[0] * (u * u * u) + p[1] * (3 * u * u * t) + p[2] * (3 * u * t * t) + p[3] * (t * t * t);
}

}

// --- Building

void Path::add(Verb verb, std::initializer_list<Point> points) {
    verbs_.push_back(verb);
    points_.insert(points_.end(), points);
}

std::optional<Point> Path::current() const {
    if (verbs_.empty()) return {};
    return verbs_.back() == Verb::Close ? start_ : points_.back();
}

void Path::ensure_subpath(Point point) {
    if (verbs_.empty() || only_added_) move_to(point);
}

void Path::move_to(Point to) {
    if (!is_finite(to)) return;
    add(Verb::Move, {to});
    start_ = to;
    only_added_ = false;
}

void Path::line_to(Point to) {
    if (!is_finite(to)) return;
    if (verbs_.empty() || only_added_) return move_to(to);
    add(Verb::Line, {to});
}

void Path::quadratic_to(Point control, Point to) {
    if (!is_finite(control) || !is_finite(to)) return;
    ensure_subpath(to);
    const Point from = *current();
    add(Verb::Curve, {lerp(from, control, 2. / 3), lerp(to, control, 2. / 3), to});
}

void Path::cubic_to(Point control1, Point control2, Point to) {
    if (!is_finite(control1) || !is_finite(control2) || !is_finite(to)) return;
    ensure_subpath(to);
    add(Verb::Curve, {control1, control2, to});
}

void Path::arc(const Transform& transform, double start, double sweep) {
    const auto on_circle = [](double angle) { return Point{std::cos(angle), std::sin(angle)}; };
    const Point begin = transform(on_circle(start));
    if (!is_finite(begin)) return;  // a path can't begin with an arc
    line_to(begin);
    const int pieces = static_cast<int>(std::ceil(std::abs(sweep) / (pi / 2) - 1e-9));
    const double step = sweep / pieces, reach = 4. / 3 * std::tan(step / 4);
    for (int i = 0; i < pieces; ++i) {
        const Point from = on_circle(start + i * step), to = on_circle(start + (i + 1) * step);
        add(Verb::Arc, {transform({from.x - reach * from.y, from.y + reach * from.x}),
                        transform({to.x + reach * to.y, to.y - reach * to.x}), transform(to)});
    }
}

void Path::ellipse(Point center, Point radii, double rotation, double start, double end, bool anticlockwise) {
    if (!is_finite(center) || !is_finite(radii) || !is_finite(rotation, start, end)) return;
    const bool other_way = anticlockwise ? end > start : end < start;
    double sweep = end - start;
    if (other_way) {
        sweep += anticlockwise ? -turn : turn;
        if (std::abs(sweep) < 1e-9) sweep = anticlockwise ? -turn : turn;  // from 0 to a full turn the other way
    }
    if (std::abs(sweep) > turn) sweep = std::copysign(turn + std::fmod(std::abs(sweep), turn), sweep);
    only_added_ = false;
    const double cosine = std::cos(rotation), sine = std::sin(rotation);
    arc({cosine * radii.x, sine * radii.x, -sine * radii.y, cosine * radii.y, center.x, center.y}, start, sweep);
}

void Path::arc_to(Point corner, Point to, double radius) {
    if (!is_finite(corner) || !is_finite(to) || !(radius >= 0) || std::isinf(radius)) return;
    ensure_subpath(corner);
    const Point in = corner - *current(), out = to - corner;
    // The angle by which the path turns at the corner.
    const double angle = std::atan2(cross(in, out), dot(in, out));
    const bool is_straight = std::abs(angle) < 1e-10 || pi - std::abs(angle) < 1e-10;
    if (radius == 0 || length(in) == 0 || length(out) == 0 || is_straight) return line_to(corner);
    const Point tangent = corner - in * (radius * std::tan(std::abs(angle) / 2) / length(in));
    const double side = angle > 0 ? 1 : -1;
    const Point center = tangent + Point{-in.y, in.x} * (side * radius / length(in));
    const double start = std::atan2(tangent.y - center.y, tangent.x - center.x);
    arc({radius, 0, 0, radius, center.x, center.y}, start, angle);
}

void Path::rect(Point corner, Point size) {
    if (!is_finite(corner) || !is_finite(size)) return;
    const Point opposite = corner + size;
    move_to(corner);
    line_to({opposite.x, corner.y});
    line_to(opposite);
    line_to({corner.x, opposite.y});
    close();
}

void Path::round_rect(Point corner, Point size, Radii radii, Fit fit) {
    if (!is_finite(corner) || !is_finite(size)) return;
    // Negative sides mirror it, so that it turns the other way round.
    const Transform place{std::copysign(1, size.x), 0, 0, std::copysign(1, size.y), corner.x, corner.y};
    const auto [right, bottom] = Point{std::abs(size.x), std::abs(size.y)};
    auto& [top_left, top_right, bottom_right, bottom_left] = radii;
    if (fit == Fit::Together) {
        for (double& radius : radii) radius = radius > 0 && std::isfinite(radius) ? radius : 0;
        const double scale = std::min({1., right / (top_left + top_right), right / (bottom_left + bottom_right),
                                       bottom / (top_left + bottom_left), bottom / (top_right + bottom_right)});
        for (double& radius : radii) radius *= scale;
    } else {
        const double most = std::min(right, bottom) / 2;
        for (double& radius : radii) radius = radius < most ? std::max(radius, 0.) : most;  // most for NaN, too
    }
    const auto turn_at = [&](Point center, double radius, double start) {
        radius > 0 ? arc(place * Transform{radius, 0, 0, radius, center.x, center.y}, start, pi / 2)
                   : line_to(place(center));
    };
    move_to(place({top_left, 0}));
    turn_at({right - top_right, top_right}, top_right, -pi / 2);
    turn_at({right - bottom_right, bottom - bottom_right}, bottom_right, 0);
    turn_at({bottom_left, bottom - bottom_left}, bottom_left, pi / 2);
    turn_at({top_left, top_left}, top_left, pi);
    close();
}

void Path::close() {
    if (!verbs_.empty() && verbs_.back() != Verb::Close) add(Verb::Close, {});
}

void Path::add(const Path& other, const Transform& transform) {
    if (&other == this) return add(Path(other), transform);
    if (other.is_empty()) return;
    only_added_ |= verbs_.empty();
    verbs_.insert(verbs_.end(), other.verbs_.begin(), other.verbs_.end());
    for (const Point point : other.points_) points_.push_back(transform(point));
    start_ = transform(other.start_);
}

void Path::ellipse_to(Point radii, double rotation, bool large, bool clockwise, Point to) {
    if (!is_finite(radii) || !is_finite(rotation) || !is_finite(to) || radii.x < 0 || radii.y < 0) return;
    ensure_subpath(to);
    const Point from = *current();
    if (radii.x == 0 || radii.y == 0 || from == to) return line_to(to);
    // In the frame in which the ellipse is the unit circle, both points lie on that and their middle is known.
    const double cosine = std::cos(rotation), sine = std::sin(rotation);
    Transform ellipse{cosine * radii.x, sine * radii.x, -sine * radii.y, cosine * radii.y, 0, 0};
    const Point half = ellipse.inverse()((from - to) * 0.5);
    const double stretch = std::max(length(half), 1.);  // an ellipse that is too small grows
    const Point chord = half * (1 / stretch);
    const double away = std::sqrt(std::max(1 - dot(chord, chord), 0.)) / length(chord) * (large == clockwise ? -1 : 1);
    const Point center = Point{chord.y, -chord.x} * away;
    const Point begin = chord - center, end = chord * -1 - center;
    double sweep = std::atan2(cross(begin, end), dot(begin, end));
    if (clockwise && sweep < 0) sweep += turn;
    if (!clockwise && sweep > 0) sweep -= turn;
    ellipse = Transform{ellipse.a * stretch, ellipse.b * stretch, ellipse.c * stretch, ellipse.d * stretch, 0, 0};
    const Point moved = ellipse(center) + (from + to) * 0.5;
    ellipse.e = moved.x, ellipse.f = moved.y;
    arc(ellipse, std::atan2(begin.y, begin.x), sweep);
    points_.back() = to;
}

// --- Queries

void Path::for_each_subpath(auto&& visit) const {
    std::vector<Point> line;
    const Point* next = points_.data();
    for (const Verb verb : verbs_) {
        switch (verb) {
            case Verb::Move:
                if (!line.empty()) visit(std::span(line), false);
                line.assign(1, *next++);
                break;
            case Verb::Line: line.push_back(*next++); break;
            case Verb::Curve:
            case Verb::Arc: {
                const Point curve[] = {line.back(), next[0], next[1], next[2]};
                const int pieces = verb == Verb::Arc ? 8 : 16;
                for (int i = 1; i <= pieces; ++i) line.push_back(on_curve(curve, static_cast<double>(i) / pieces));
                next += 3;
                break;
            }
            case Verb::Close: {
                visit(std::span(line), true);
                line.resize(1);
            }
        }
    }
    if (!line.empty()) visit(std::span(line), false);
}

bool Path::has_area() const {
    int points = 0;
    for (const Verb verb : verbs_) {
        if (verb == Verb::Move || verb == Verb::Close) {
            points = 1;
        } else if (++points > 2 || verb != Verb::Line) {
            return true;
        }
    }
    return false;
}

bool Path::contains(Point point, bool even_odd, bool close_all) const {
    if (!is_finite(point)) return false;
    int winding = 0;
    for_each_subpath([&](std::span<const Point> line, bool closed) {
        if (line.size() < 3) return;
        const auto cross_edge = [&](Point from, Point to) {
            if ((from.y <= point.y) == (to.y <= point.y)) return;
            const double crossing = from.x + (to.x - from.x) * ((point.y - from.y) / (to.y - from.y));
            if (point.x < crossing) winding += to.y > from.y ? 1 : -1;
        };
        for (std::size_t i = 1; i < line.size(); ++i) cross_edge(line[i - 1], line[i]);
        if (closed || close_all) cross_edge(line.back(), line.front());
    });
    return even_odd ? winding % 2 != 0 : winding != 0;
}

double Path::distance(Point point, bool close_all) const {
    double nearest = std::numeric_limits<double>::infinity();
    for_each_subpath([&](std::span<const Point> line, bool closed) {
        if (line.size() < 2) return;
        const auto measure = [&](Point from, Point to) {
            const Point way = to - from;
            const double t = dot(way, way) > 0 ? std::clamp(dot(point - from, way) / dot(way, way), 0., 1.) : 0;
            const Point rest = point - (from + way * t);
            nearest = std::min(nearest, dot(rest, rest));
        };
        for (std::size_t i = 1; i < line.size(); ++i) measure(line[i - 1], line[i]);
        if (close_all || (closed && line.size() > 2)) measure(line.back(), line.front());
    });
    return std::isinf(nearest) ? NAN : std::sqrt(nearest);
}

// --- Drawing

std::vector<Vertex> Path::to_lines(const Transform& transform, double pen_radius) const {
    std::vector<Vertex> lines;
    lines.reserve(verbs_.size() + 1);
    const double most_pieces = std::clamp(2e7 / static_cast<double>(verbs_.size()), 16., 10000.);  // of each curve
    const Point* next = points_.data();
    Point start{};
    for (const Verb verb : verbs_) {
        if (verb != Verb::Move && lines.back().kind == Vertex::Close) lines.push_back({start, Vertex::Start});
        switch (verb) {
            case Verb::Move: lines.push_back({start = *next++, Vertex::Start}); break;
            case Verb::Line: lines.push_back({*next++, Vertex::Corner}); break;
            case Verb::Curve:
            case Verb::Arc: {
                const Point curve[] = {lines.back().place, next[0], next[1], next[2]};
                next += 3;
                const auto bend = [&](int i) {
                    const Point way = curve[i] - curve[i + 1] * 2 + curve[i + 2];
                    return length(transform(way) - transform({0, 0}));
                };
                const auto turn = [&](int i) {
                    const Point in = curve[i + 1] - curve[i], out = curve[i + 2] - curve[i + 1];
                    return std::abs(std::atan2(cross(in, out), dot(in, out)));
                };
                // As many lines as keep within a thirtieth of a pixel, and turn the sides of a pen by little more.
                const double wanted = std::max(std::sqrt(25 * std::max(bend(0), bend(1))),
                                               (turn(0) + turn(1)) * std::min(pen_radius, 50.) / 0.08);
                const int pieces =
                    static_cast<int>(std::max(1., std::min(most_pieces, wanted)));  // the most for NaN, too
                const std::size_t first = lines.size();
                const auto add = [&](double part) { lines.push_back({on_curve(curve, part), Vertex::Bend}); };
                // To a pen, tiny lines at both ends tell the curve's direction there. They make up for one of the others.
                const double nib = pen_radius > 0 ? 1. / (64 * pieces) : 0;
                const int steps = nib > 0 && pieces > 4 ? pieces - 1 : pieces;
                if (nib > 0) add(nib);
                for (int i = 1; i < steps; ++i) add(double(i) / steps);
                if (nib > 0) add(1 - nib);
                add(1);
                lines[first].kind = Vertex::Corner;
                break;
            }
            case Verb::Close: lines.push_back({start, Vertex::Close});
        }
    }
    return lines;
}

}
