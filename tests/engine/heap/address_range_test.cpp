#include "engine/heap/address_range.h"

#include <gtest/gtest.h>

using quor::GrowingRange;

TEST(GrowingRange, keeps_references_when_it_leaves_its_window) {
    for (int round = 0; round < 3; ++round) {  // windows are used again
        GrowingRange range, neighbour;
        range.open(std::size_t{1} << 36), neighbour.open(std::size_t{1} << 36);
        range.grow(0, 100), neighbour.grow(0, 100);
        std::byte* const old = range.data();
        EXPECT_EQ(old[99], std::byte(0));
        old[99] = std::byte(1);
        range.grow(100, 1 << 20);
        ASSERT_NE(range.data(), old);
        EXPECT_EQ(range.data()[99], std::byte(1));
        old[99] = std::byte(2);
        EXPECT_EQ(range.data()[99], std::byte(2));
        range.data()[98] = std::byte(3);
        EXPECT_EQ(old[98], std::byte(3));
        EXPECT_EQ(range.data()[(1 << 20) - 1], std::byte(0));
        EXPECT_EQ(neighbour.data()[99], std::byte(0));
        neighbour.data()[99] = std::byte(4);
    }
}
