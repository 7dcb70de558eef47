#include "engine/heap/address_range.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>

#include <vector>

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
TEST(AddressRange, shares_what_is_reserved) {
    const auto use = [](std::size_t allowed, std::size_t parts) {
        const rlimit limit{allowed, allowed};
        if (setrlimit(RLIMIT_AS, &limit) != 0) std::_Exit(2);
        const std::size_t part_bytes = (std::size_t{64} << 30) / parts;
        std::vector<AddressRange> ranges;
        const auto for_each_end = [&](auto&& visit) {
            for (std::size_t i = 0; i < ranges.size() * parts; ++i) {
                const AddressRange& range = ranges[i / parts];
                const std::size_t end = (range.data() == ranges[0].data() ? 16 : 4) << 20;
                std::byte* const part = range.data() + i % parts * part_bytes;
                visit(part[0], std::byte(i)), visit(part[end - 1], std::byte(i));
            }
        };
        for (int i = 0; i < 8; ++i) {
            ranges.emplace_back(part_bytes, parts).claim(4 << 20);
            ranges[0].claim(std::size_t(1 + i) << 21);  // grows while others come
        }
        for_each_end([](std::byte& place, std::byte value) { place = value; });
        for_each_end([](std::byte& place, std::byte value) {
            if (place != value) std::_Exit(3);
        });
        if (mmap(nullptr, allowed / 4, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0) == MAP_FAILED) std::_Exit(4);
        ranges.erase(ranges.begin() + 3);
        ranges.emplace_back(part_bytes, parts).claim(4 << 20);
        std::_Exit(std::to_integer<int>(ranges.back().data()[0]));  // fresh, where another was
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process of its own, which has reserved nothing yet
    for (const std::size_t parts : {1, 16}) {
        for (const std::size_t gigabytes : {512, 100, 6})
            EXPECT_EXIT(use(gigabytes << 30, parts), testing::ExitedWithCode(0), "") << parts << " " << gigabytes;
    }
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
