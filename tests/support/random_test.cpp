#include "support/random.h"

#include <gtest/gtest.h>

using namespace quillmere;

TEST(Random, spreads_over_the_unit_interval) {
    int counts[16] = {};
    for (int i = 0; i < 160000; ++i) {
        const double value = thread_random().next_double();
        ASSERT_TRUE(value >= 0 && value < 1);
        ++counts[static_cast<int>(value * 16)];
    }
    for (const int count : counts) EXPECT_NEAR(count, 10000, 800);  // eight standard deviations
    EXPECT_NE(Random().next(), Random().next());
}
