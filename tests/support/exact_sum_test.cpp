#include "support/exact_sum.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

using namespace quillmere;

namespace {

double sum(const std::vector<double>& values) {
    ExactSum exact;
    for (const double value : values) exact.add(value);
    return exact.result();
}

}

TEST(ExactSum, rounds_once) {
    constexpr double largest = 0x1.fffffffffffffp1023;
    struct Case {
        std::vector<double> values;
        double result;
    } cases[] = {
        {{}, -0.0},
        {{-0.0, -0.0}, -0.0},
        {{-0.0, 0}, 0},
        {{1, -1}, 0},
        {{1e20, 0.1, -1e20}, 0.1},
        {{0.1, 0.2, 0.3}, 0.6},
        {{1, 0x1p-53}, 1},
        {{1, 0x1p-53, 5e-324}, 1 + 0x1p-52},
        {{-1, -0x1p-53, -5e-324}, -1 - 0x1p-52},
        {{largest, largest, -largest}, largest},
        {{largest, 0x1p970}, INFINITY},
        {{largest, 0x1p969}, largest},
        {{largest, 0x1p970, -5e-324}, largest},
        {{-largest, -largest, largest, 5e-324}, -largest},
        {{0x1p-1022, -5e-324}, 0x0.fffffffffffffp-1022},
        {{INFINITY, 1}, INFINITY},
        {{-INFINITY, largest, largest}, -INFINITY},
    };
    for (const auto& [values, result] : cases) {
        EXPECT_EQ(sum(values), result);
        EXPECT_EQ(std::signbit(sum(values)), std::signbit(result)) << result;
    }
    EXPECT_TRUE(std::isnan(sum({INFINITY, -INFINITY, 1})));
    EXPECT_TRUE(std::isnan(sum({NAN, INFINITY})));
}

TEST(ExactSum, does_not_depend_on_the_order) {
    std::mt19937_64 bits(3);
    for (int round = 0; round < 300; ++round) {
        std::vector<double> values;
        for (int i = 0; i < 40; ++i) values.push_back(std::ldexp(double(bits() >> 11), int(bits() % 2000) - 1060));
        const double expected = values.front();
        // Everything but the first value comes a second time with the other sign.
        for (int i = 1; i < 40; ++i) values.push_back(-values[i]);
        std::ranges::shuffle(values, bits);
        ASSERT_EQ(sum(values), expected);
    }
}
