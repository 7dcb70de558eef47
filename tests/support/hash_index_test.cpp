#include "support/hash_index.h"

#include <gtest/gtest.h>

#include <random>
#include <unordered_map>

using quillmere::HashIndex;

TEST(HashIndex, agrees_with_a_map_under_random_insertions_and_removals) {
    std::mt19937 random(1);
    std::vector<std::uint64_t> keys;
    std::unordered_map<std::uint64_t, std::uint32_t> model;
    HashIndex index;
    const auto find = [&](std::uint64_t key) {
        return index.find(key % 97, [&](std::uint32_t position) { return keys[position] == key; });
    };
    for (int round = 0; round < 20000; ++round) {
        const std::uint64_t key = random() % 1000;
        const std::uint32_t found = find(key);
        ASSERT_EQ(found != HashIndex::none, model.contains(key));
        if (found == HashIndex::none) {
            keys.push_back(key);
            model[key] = keys.size() - 1;
            if (round % 2) {
                index.insert(key % 97, keys.size() - 1);
            } else {
                const auto equal = [&](std::uint32_t position) { return keys[position] == key; };
                ASSERT_EQ(index.find_or_insert(key % 97, keys.size() - 1, equal), keys.size() - 1);
            }
        } else {
            ASSERT_EQ(found, model[key]);
            index.erase(key % 97, found);
            model.erase(key);
        }
        ASSERT_EQ(index.size(), model.size());
    }
}
