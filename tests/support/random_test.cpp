#include "support/random.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <regex>
#include <set>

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

TEST(Random, fills_every_byte_of_any_length) {
    for (const std::size_t size : {0, 1, 16, 1000, 1024, 1025, 70000}) {
        std::vector<std::byte> ever(size);  // a bit set in any round
        for (int round = 0; round < 16; ++round) {
            std::vector<std::byte> bytes(size + 1);
            fill_random(std::span(bytes).first(size));
            EXPECT_EQ(bytes.back(), std::byte{0}) << "written behind the end";
            for (std::size_t i = 0; i < size; ++i) ever[i] |= bytes[i];
        }
        EXPECT_EQ(std::ranges::count(std::span(ever), std::byte{0}), 0) << size;
    }
}

TEST(Random, makes_uuids) {
    std::set<std::string> seen;
    for (int i = 0; i < 1000; ++i) {
        const std::string uuid = random_uuid();
        EXPECT_TRUE(
            std::regex_match(uuid, std::regex("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}")));
        EXPECT_TRUE(seen.insert(uuid).second);
    }
}
