#pragma once

// Paths of the 2D canvas, in the coordinates in which scripts give them.

#include <array>
#include <cmath>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace quillmere::canvas {

struct Point {
    double x, y;
    bool operator==(const Point&) const = default;
    Point operator+(Point other) const { return {x + other.x, y + other.y}; }
    Point operator-(Point other) const { return {x - other.x, y - other.y}; }
    Point operator*(double factor) const { return {x * factor, y * factor}; }
};
inline double dot(Point a, Point b) { return a.x * b.x + a.y * b.y; }
inline double cross(Point a, Point b) { return a.x * b.y - a.y * b.x; }

/// An affine map, named as the web's matrices are: x' = a x + c y + e, y' = b x + d y + f.
struct Transform {
    double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;

    Point operator()(Point point) const { return {a * point.x + c * point.y + e, b * point.x + d * point.y + f}; }
    /// The map that applies `inner` first.
    Transform operator*(const Transform& inner) const {
        return {a * inner.a + c * inner.b, b * inner.a + d * inner.b,     a * inner.c + c * inner.d,
                b * inner.c + d * inner.d, a * inner.e + c * inner.f + e, b * inner.e + d * inner.f + f};
    }
    double determinant() const { return a * d - b * c; }
    /// Whether anything can be drawn through it, and its inverse is sound.
    bool is_invertible() const {
        const double size = std::abs(determinant());
        return size > 1e-100 && size < 1e100 && std::isfinite(e) && std::isfinite(f);
    }
    bool is_upright() const { return b == 0 && c == 0; }
    Transform inverse() const {
        const double i = 1 / determinant();
        return {d * i, -b * i, -c * i, a * i, (c * f - d * e) * i, (b * e - a * f) * i};
    }
};

/// A point of a path that was made of lines only: the start of a subpath, or the end of a line. At bends, that line and the
/// one before it stand for a curve. The last one of a closed subpath leads back to its start.
struct Vertex {
    Point place;
    enum Kind : std::uint8_t { Start, Corner, Bend, Close } kind;
};

/// The radii of a rectangle's corners, clockwise from the top left one; 0 is a sharp corner.
using Radii = std::array<double, 4>;
/// What becomes of radii that don't fit: all shrink together, or each is cut to half the shorter side.
enum class Fit { Together, Apart };

/// Subpaths of lines and curves. Builders leave out what isn't finite. Curves stay curves until somebody needs points.
class Path {
public:
    bool operator==(const Path&) const = default;

    bool is_empty() const { return verbs_.empty(); }
    void clear() { *this = {}; }

    void move_to(Point to);
    void line_to(Point to);
    void quadratic_to(Point control, Point to);
    void cubic_to(Point control1, Point control2, Point to);
    /// Part of an ellipse, joined to the current point by a line. Negative radii mirror it. Of many turns one is drawn,
    /// and the rest of the last.
    void ellipse(Point center, Point radii, double rotation, double start, double end, bool anticlockwise);
    /// The corner at `corner` on the way to `to`, rounded.
    void arc_to(Point corner, Point to, double radius);
    void rect(Point corner, Point size);
    void round_rect(Point corner, Point size, Radii radii, Fit fit);
    void close();
    /// Another path's subpaths behind the own ones. The next line begins a subpath if nothing else is in this path.
    void add(const Path& other, const Transform& transform);

    /// The current point: where the next line starts.
    std::optional<Point> current() const;

    /// Part of an ellipse as SVG has it: from the current point to another one, the long or the short way round.
    void ellipse_to(Point radii, double rotation, bool large, bool clockwise, Point to);

    /// Whether some subpath has more than two points, so that it can enclose something.
    bool has_area() const;
    /// Whether a point lies inside. Open subpaths have a line from their end to their start only if `close_all` says
    /// so.
    bool contains(Point point, bool even_odd, bool close_all) const;
    /// The distance to the nearest line, NaN when there is none.
    double distance(Point point, bool close_all) const;

    /// Lines in the path's own space that look like it through a transform, also when a pen with a radius in pixels draws
    /// along them.
    std::vector<Vertex> to_lines(const Transform& transform, double pen_radius = 0) const;

private:
    enum class Verb : std::uint8_t { Move, Line, Curve, Arc, Close };  // an arc is a curve, too: a quarter turn at most

    void add(Verb verb, std::initializer_list<Point> points);
    /// A subpath for a line or curve that ends at `point`, when there is none to go on with.
    void ensure_subpath(Point point);
    /// Part of the unit circle, mapped, behind a line to its start.
    void arc(const Transform& transform, double start, double sweep);
    /// Calls visit(points, closed) with each subpath as lines.
    void for_each_subpath(auto&& visit) const;

    std::vector<Verb> verbs_;
    std::vector<Point> points_;
    Point start_{};            // of the last subpath
    bool only_added_ = false;  // all subpaths came from other paths
};

/// The path that SVG path data describes; none when it is malformed.
std::optional<Path> parse_svg_path(std::string_view text);

}
