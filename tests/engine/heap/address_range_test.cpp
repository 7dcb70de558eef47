#include "engine/heap/address_range.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

using namespace quor;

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

#ifndef QUILLMERE_CHECKED  // whose shadow memory takes more than any limit
TEST(PartedRange, does_with_less_address_space) {
    const auto use = [](std::size_t allowed) {
        const rlimit limit{allowed, allowed};
        if (setrlimit(RLIMIT_AS, &limit) != 0) std::_Exit(2);
        constexpr std::size_t part = std::size_t{4} << 30;
        const PartedRange range(16, part);
        if (range.usable() >= part) std::_Exit(3);
        for (std::size_t i = 0; i < 16; ++i)
            range.data()[i * part] = range.data()[i * part + range.usable() - 1] = std::byte(1);
        std::_Exit(AddressRange(part * 16) ? 0 : 4);  // something is left for others
    };
    EXPECT_EXIT(use(std::size_t{61} << 30), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(use(std::size_t{6} << 30), testing::ExitedWithCode(0), "");
}

TEST(GrowingRange, does_with_less_address_space) {
    const auto use = [] {
        const rlimit limit{1 << 30, 1 << 30};
        if (setrlimit(RLIMIT_AS, &limit) != 0) std::_Exit(2);
        GrowingRange ranges[100];
        for (GrowingRange& range : ranges) {
            range.open(std::size_t{1} << 36);
            range.data()[0] = std::byte(1);
        }
        std::_Exit(0);
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process of its own, which has reserved nothing yet
    EXPECT_EXIT(use(), testing::ExitedWithCode(0), "");
}
#endif
