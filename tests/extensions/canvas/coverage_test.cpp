#include "extensions/canvas/coverage.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

using namespace quillmere::canvas;

namespace {

constexpr int side = 20;

void add_polygon(Coverage& coverage, const std::vector<Point>& corners) {
    for (std::size_t i = 0; i < corners.size(); ++i) coverage.add_edge(corners[i], corners[(i + 1) % corners.size()]);
}

/// The covered part of a pixel, as 16 × 16 places in it have it.
double sampled(const std::vector<Point>& corners, int x, int y, bool even_odd) {
    int inside = 0;
    for (int sample = 0; sample < 256; ++sample) {
        const Point place{x + (sample % 16 + 0.5) / 16, y + (sample / 16 + 0.5) / 16};
        int winding = 0;
        for (std::size_t i = 0; i < corners.size(); ++i) {
            const Point from = corners[i], to = corners[(i + 1) % corners.size()];
            if ((from.y <= place.y) == (to.y <= place.y)) continue;
            if (from.x + (to.x - from.x) * (place.y - from.y) / (to.y - from.y) < place.x)
                winding += to.y > from.y ? 1 : -1;
        }
        inside += even_odd ? winding % 2 != 0 : winding != 0;
    }
    return inside / 256.;
}

}

TEST(Coverage, agrees_with_samples) {
    std::mt19937 random(1);
    Coverage coverage;
    for (int round = 0; round < 400; ++round) {
        std::uniform_real_distribution<> place(-side / 4., side * 1.25);
        std::vector<Point> corners(3 + random() % 10);
        for (Point& corner : corners) corner = {place(random), place(random)};
        const bool is_twice = round % 4 == 0;  // edges lie upon others
        if (is_twice) corners.insert(corners.end(), corners.begin(), corners.end());
        const bool even_odd = random() % 2;
        double parts[side][side]{};
        coverage.begin({0, 0, side, side});
        add_polygon(coverage, corners);
        coverage.show(even_odd, [&](int x, int y, int count, unsigned part) {
            for (; count > 0; --count) parts[y][x++] = part / 255.;
        });
        double sum = 0;
        for (int i = 0; i < side * side; ++i) {
            const double difference =
                std::abs(parts[i / side][i % side] - sampled(corners, i % side, i / side, even_odd));
            EXPECT_LT(difference, is_twice ? 0.3 : 0.2) << "polygon " << round << " at " << i % side << " " << i / side;
            sum += difference;
        }
        EXPECT_LT(sum / (side * side), is_twice ? 0.015 : 0.005) << "polygon " << round;
    }
}

TEST(Coverage, sees_where_upright_edges_begin_and_end) {
    Coverage coverage;
    coverage.begin({0, 0, 4, 6});
    add_polygon(coverage, {{0, 0.5}, {2, 0.5}, {2, 5}, {0, 5}});
    add_polygon(coverage, {{2.5, 3}, {4, 3}, {4, 4.25}, {2.5, 4.25}});
    std::vector<unsigned> parts(4 * 6);
    coverage.show(false,
                  [&](int x, int y, int count, unsigned part) { std::fill_n(parts.begin() + 4 * y + x, count, part); });
    const std::vector<unsigned> expected{
        128, 128, 0,   0,    //
        255, 255, 0,   0,    //
        255, 255, 0,   0,    //
        255, 255, 128, 255,  //
        255, 255, 32,  64,   //
        0,   0,   0,   0,
    };
    EXPECT_EQ(parts, expected);
}

TEST(Coverage, adds_up_what_shares_a_row_and_runs_opposite_ways) {
    Coverage coverage;
    coverage.begin({0, 0, 3, 1});
    add_polygon(coverage, {{0, 0}, {3, 0}, {3, 0.5}, {0, 0.5}});
    add_polygon(coverage, {{2, 0.5}, {1, 0.5}, {1, 1}, {2, 1}});
    std::vector<unsigned> parts;
    coverage.show(false, [&](int, int, int count, unsigned part) { parts.insert(parts.end(), count, part); });
    EXPECT_EQ(parts, (std::vector<unsigned>{128, 255, 128}));

    coverage.begin({0, 0, 3, 1});
    add_polygon(coverage, {{0, 0}, {2, 0}, {2, 0.25}, {0, 0.25}});
    add_polygon(coverage, {{3, 0.25}, {1, 0.25}, {1, 0.75}, {3, 0.75}});
    add_polygon(coverage, {{0, 0.75}, {2, 0.75}, {2, 1}, {0, 1}});
    parts.clear();
    coverage.show(false, [&](int, int, int count, unsigned part) { parts.insert(parts.end(), count, part); });
    EXPECT_EQ(parts, (std::vector<unsigned>{128, 255, 128}));
}

TEST(Coverage, sees_a_side_that_crosses_one_further_away) {
    // The two right sides lie one below the other. The upper one begins to the left of what is the left side below.
    const std::vector<Point> corners{{7.75, 0}, {0.25, -0.25}, {8, 0.5}, {2.5, 1}};
    Coverage coverage;
    coverage.begin({0, 0, 8, 1});
    add_polygon(coverage, corners);
    double parts[8]{};
    coverage.show(false, [&](int x, int, int count, unsigned part) { std::fill_n(parts + x, count, part / 255.); });
    for (int x = 0; x < 8; ++x) EXPECT_NEAR(parts[x], sampled(corners, x, 0, false), 0.2) << x;
}

TEST(Coverage, takes_any_numbers_and_stays_on_its_area) {
    std::mt19937 random(1);
    std::uniform_real_distribution<> place(-side, 2 * side);
    constexpr double odd[] = {0, side, 1e-300, 1e9, 1e15, 1e30, 1e300, -1e9, -1e30, -1e300, NAN, INFINITY, -INFINITY};
    const auto number = [&] { return random() % 4 == 0 ? odd[random() % std::size(odd)] : place(random); };
    Coverage coverage;
    for (int round = 0; round < 20000; ++round) {
        const Area area{5, 5, 1 + int(random() % side), 1 + int(random() % side)};
        std::vector<Point> corners(3 + random() % 5);
        for (Point& corner : corners) corner = {number(), number()};
        coverage.begin(area);
        add_polygon(coverage, corners);
        coverage.show(random() % 2, [&](int x, int y, int count, unsigned part) {
            ASSERT_TRUE(x >= 5 && count > 0 && x + count <= 5 + area.width && y >= 5 && y < 5 + area.height);
            ASSERT_TRUE(part >= 1 && part <= 255);
        });
    }
}
