#include "extensions/canvas/path.h"

#include <gtest/gtest.h>

#include <numbers>

using namespace quillmere::canvas;

namespace {

constexpr double pi = std::numbers::pi;

/// How far points lie from the outline of a path: 0 for those on it.
void expect_outline(const Path& path, std::initializer_list<Point> points, std::string_view what) {
    for (const Point point : points)
        EXPECT_NEAR(path.distance(point, false), 0, 0.05) << what << " " << point.x << " " << point.y;
}

}

TEST(SvgPath, outlines) {
    struct Case {
        std::string_view data;
        std::vector<Point> on, off;
    } cases[] = {
        {"M 10 10 L 20 20", {{15, 15}}, {{10, 20}}},
        {"M10,10 20,20 30,10", {{25, 15}}, {{20, 10}}},
        {"m 10 10 20 0 0 20 z", {{30, 20}, {20, 20}}, {{10, 20}}},
        {"M 0 0 h 10 v 10 h -10 z", {{0, 5}, {10, 5}}, {{5, 5}}},
        {"M 10 10 L 20 10 Z l 5 5", {{15, 15}}, {{25, 15}}},
        {"M 0 0 C 10 0 10 10 0 10", {{7.5, 5}}, {{10, 5}}},
        {"M0 0 Q 5 10 10 0 T 20 0", {{5, 5}, {15, -5}}, {{15, 5}}},
        {"M 0 0 L 10 0 T 20 0", {{15, 0}}, {}},
        {"M0 0 C 0 10 10 10 10 0 S 20 -10 20 0", {{5, 7.5}, {15, -7.5}}, {}},
        {"M 0 0 A 5 5 0 0 1 10 0", {{5, -5}}, {{5, 5}}},
        {"M 0 0 A 5 5 0 0 0 10 0", {{5, 5}}, {{5, -5}}},
        {"M 0 0 A 1 1 0 0 1 10 0", {{5, -5}}, {}},
        {"M 0 0 a5 5 0 0110 0", {{5, -5}}, {{5, 5}}},
        {"M 0 0 A 5 5 0 0.0 1.0 10 0", {{5, -5}}, {{5, 5}}},
        {"M 0 0 A 5 5 0 1 1 5 5", {{5, -5}, {10, 0}}, {}},
        {"M 0 0 A 10 5 90 0 1 10 0", {{5, -10}}, {{5, -5}}},
        {"M 0 0 A 0 5 0 0 1 10 0", {{5, 0}}, {}},
        {"M-.5e1-5 5.5.5", {{-5, -5}, {5.5, 0.5}}, {}},
    };
    for (const auto& [data, on, off] : cases) {
        const auto path = parse_svg_path(data);
        ASSERT_TRUE(path) << data;
        for (const Point point : on) EXPECT_NEAR(path->distance(point, false), 0, 0.05) << data << ": " << point.x;
        for (const Point point : off) EXPECT_GT(path->distance(point, false), 1) << data << ": " << point.x;
    }
    for (const std::string_view data : {"", "  , ", "M 0 0 A -5 5 0 0 1 10 0"}) {
        const auto path = parse_svg_path(data);
        ASSERT_TRUE(path) << data;
        EXPECT_TRUE(std::isnan(path->distance({0, 0}, false))) << data;
    }
    for (const std::string_view data :
         {"10 10", "X 0 0", "M 10", "M 1e 2", "M 0 0 L", "M 0 0 Z 5", "M,0 0", "M 0 0 L . 1", "M 0 0 L 1 +"})
        EXPECT_FALSE(parse_svg_path(data)) << data;
}

TEST(Path, arcs) {
    Path arc;
    arc.ellipse({0, 0}, {10, 10}, 0, 0, pi, false);
    expect_outline(arc, {{10, 0}, {0, 10}, {-10, 0}}, "half a turn");
    EXPECT_GT(arc.distance({0, -10}, false), 5);
    for (const bool anticlockwise : {false, true}) {
        Path circle;
        circle.ellipse({0, 0}, {10, 10}, 0, anticlockwise ? 0 : 2 * pi, anticlockwise ? 2 * pi : 0, anticlockwise);
        expect_outline(circle, {{0, 10}, {-10, 0}, {0, -10}}, "a full turn");
    }
    Path many;  // must not take 10^12 curves
    many.ellipse({0, 0}, {10, 10}, 0, 0, 1e12, false);
    expect_outline(many, {{0, 10}, {0, -10}}, "many turns");

    Path corner;
    corner.move_to({0, 0});
    corner.arc_to({10, 0}, {10, -10}, 5);
    expect_outline(corner, {{5, 0}, {10, -5}, {5 + 5 * std::sqrt(0.5), -5 + 5 * std::sqrt(0.5)}}, "arc_to");
    EXPECT_GT(corner.distance({10, 0}, false), 1);
}

TEST(Path, round_rects) {
    const auto radii_of = [](Point corner, Point size, Radii radii, Fit fit) {
        Path path;
        path.round_rect(corner, size, radii, fit);
        return path;
    };
    // A corner of radius r leaves (sqrt 2 - 1) r between the sharp corner and the outline.
    const double gap = std::sqrt(2) - 1;
    const Path apart = radii_of({0, 0}, {100, 50}, {40, 10, 0, NAN}, Fit::Apart);
    EXPECT_NEAR(apart.distance({0, 0}, true), 25 * gap, 0.1);
    EXPECT_NEAR(apart.distance({100, 0}, true), 10 * gap, 0.1);
    EXPECT_NEAR(apart.distance({100, 50}, true), 0, 0.1);
    EXPECT_NEAR(apart.distance({0, 50}, true), 25 * gap, 0.1);
    const Path together = radii_of({0, 0}, {100, 50}, {40, 10, 0, 40}, Fit::Together);
    EXPECT_NEAR(together.distance({0, 0}, true), 25 * gap, 0.1);
    EXPECT_NEAR(together.distance({100, 0}, true), 6.25 * gap, 0.1);
    // Two corners that are too large for the side between them have half of it each.
    const std::pair<Radii, Point> sides[] = {
        {{40, 40, 0, 0}, {0, 0}}, {{0, 40, 40, 0}, {60, 0}}, {{0, 0, 40, 40}, {60, 60}}, {{40, 0, 0, 40}, {0, 60}}};
    for (const auto& [radii, corner] : sides) {
        const Path path = radii_of({0, 0}, {60, 60}, radii, Fit::Together);
        EXPECT_NEAR(path.distance(corner, true), 30 * gap, 0.1) << corner.x << ", " << corner.y;
    }
    const Path mirrored = radii_of({10, 0}, {-10, 10}, {1, 2, 1, 2}, Fit::Apart);
    EXPECT_NEAR(mirrored.distance({0, 0}, true), 2 * gap, 0.05);
    EXPECT_NEAR(mirrored.distance({10, 0}, true), 1 * gap, 0.05);
}

TEST(Path, hits) {
    Path open;
    for (const Point point : {Point{10, 0}, {0, 0}, {10, 10}}) open.line_to(point);
    EXPECT_FALSE(open.contains({8, 2}, false, false));
    EXPECT_TRUE(open.contains({8, 2}, false, true));
    EXPECT_TRUE(std::isnan(Path().distance({0, 0}, true)));

    Path nested;
    nested.rect({0, 0}, {10, 10});
    nested.rect({2, 2}, {6, 6});
    EXPECT_TRUE(nested.contains({5, 5}, false, false));
    EXPECT_FALSE(nested.contains({5, 5}, true, false));
    EXPECT_TRUE(nested.contains({1, 5}, true, false));

    // Behind a path that only came from others, a line begins anew.
    Path sum;
    sum.add(nested, {2, 0, 0, 2, 100, 0});
    sum.line_to({50, 50});
    EXPECT_TRUE(sum.contains({110, 10}, false, false));
    EXPECT_GT(sum.distance({75, 25}, false), 5);
}
