/*
 * Checks stable_sort for the exact comparisons it asks, how many it needs and the order it leaves.
 * Records carry their starting index beside the key, so a swapped tie becomes visible. Counting
 * predicates measure the cost on random and patterned input, and the standard library's sort
 * serves as the reference. The last test passes predicates that are no ordering at all, after
 * which each value must still be there once.
 */
#include "support/stable_sort.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <vector>

using namespace quillmere;

namespace {

struct Record {
    std::uint64_t key, place;
};
using Calls = std::vector<std::pair<int, int>>;

std::vector<Record> random_records(std::size_t count, std::uint64_t keys) {
    std::vector<Record> records(count);
    std::uint64_t state = count + keys;
    for (std::size_t i = 0; i < count; ++i) {
        // The product wraps modulo 2^64. The low bits of such a generator repeat quickly, so the
        // key comes from the upper 31.
        state = state * 6364136223846793005u + 1442695040888963407u;
        records[i] = {(state >> 33) % keys, i};
    }
    return records;
}

Calls calls_for(std::vector<int> values) {
    Calls calls;
    const auto is_less = [&](int a, int b) {
        calls.emplace_back(a, b);
        return a < b;
    };
    EXPECT_TRUE(stable_sort(std::span(values), is_less));
    EXPECT_TRUE(std::ranges::is_sorted(values));
    return calls;
}

}

TEST(StableSort, asks_in_a_fixed_order) {
    EXPECT_EQ(calls_for({1}), Calls());
    EXPECT_EQ(calls_for({2, 1}), (Calls{{1, 2}}));
    // 1 < 3 holds, so a falling run begins, and 2 < 1 ends it. Then 2 goes into the reversed pair
    // 1, 3: less than 3, not less than 1.
    EXPECT_EQ(calls_for({3, 1, 2}), (Calls{{1, 3}, {2, 1}, {2, 3}, {2, 1}}));
    for (const int count : {20, 64, 65, 5000}) {
        std::vector<int> values(count);
        std::iota(values.begin(), values.end(), 0);
        EXPECT_EQ(calls_for(values).size(), count - 1u);
        std::ranges::reverse(values);
        EXPECT_EQ(calls_for(values).size(), count - 1u);
    }
}

TEST(StableSort, asks_seldom) {
    struct Case {
        std::size_t count;
        // Sorting n distinct keys takes about log2(n!) comparisons on average at best: 61 for 20,
        // 8530 for 1000, 402900 for 30000. The limits leave little slack.
        std::uint64_t keys, most_calls;
    } cases[] = {{20, 1000000, 70}, {1000, 1000000, 8700}, {30000, 1000000, 407000}, {30000, 4, 170000}};
    for (const auto& [count, keys, most_calls] : cases) {
        auto records = random_records(count, keys);
        std::uint64_t calls = 0;
        ASSERT_TRUE(
            stable_sort(std::span(records), [&](const Record& a, const Record& b) { return ++calls, a.key < b.key; }));
        EXPECT_LE(calls, most_calls) << count;
    }
    std::vector<Record> runs(30000);
    for (std::size_t i = 0; i < runs.size(); ++i) runs[i] = {i % 97, i};
    std::uint64_t calls = 0;
    ASSERT_TRUE(stable_sort(std::span(runs), [&](const Record& a, const Record& b) { return ++calls, a.key < b.key; }));
    EXPECT_LE(calls, 195000);
}

TEST(StableSort, agrees_with_the_standard_library) {
    for (const std::size_t count : {2u, 20u, 21u, 64u, 65u, 127u, 1000u, 4097u, 300000u}) {
        for (const std::uint64_t keys : {2u, 30u, 1000000u}) {
            auto records = random_records(count, keys), expected = records;
            std::ranges::stable_sort(expected, {}, &Record::key);
            const auto is_less = [](const Record& a, const Record& b) { return a.key < b.key; };
            ASSERT_TRUE(stable_sort(std::span(records), is_less));
            // Places are unique, so equal places prove the same permutation, ties included.
            EXPECT_TRUE(std::ranges::equal(records, expected, {}, &Record::place, &Record::place)) << count;
        }
    }
}

TEST(StableSort, survives_any_predicate) {
    for (const std::size_t count : {2u, 7u, 20u, 21u, 40u, 64u, 65u, 100u, 5000u}) {
        std::vector<int> ascending(count), descending(count), values(count);
        std::iota(ascending.begin(), ascending.end(), 0);
        std::reverse_copy(ascending.begin(), ascending.end(), descending.begin());
        values = ascending;
        ASSERT_TRUE(stable_sort(std::span(values), [](int, int) { return false; }));
        EXPECT_EQ(values, ascending);
        ASSERT_TRUE(stable_sort(std::span(values), [](int, int) { return true; }));
        // When each later item claims to be less, the whole input is one falling run and gets
        // reversed.
        EXPECT_EQ(values, descending);

        std::uint64_t state = count;
        for (int round = 0; round < 200; ++round) {
            // The top bit acts as a coin toss, so answers may contradict each other.
            const auto guess = [&](int, int) { return (state = state * 6364136223846793005u + 1) >> 63 != 0; };
            ASSERT_TRUE(stable_sort(std::span(values), guess));
            auto sorted = values;
            std::ranges::sort(sorted);
            ASSERT_EQ(sorted, ascending);
        }
    }
}
