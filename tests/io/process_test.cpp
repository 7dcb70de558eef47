#include "io/process.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <thread>

using namespace quillmere;

TEST(Environment, ChangesWhileOthersRead) {
    std::atomic<bool> done = false;
    std::thread reader([&] {
        while (!done) EXPECT_NE(std::getenv("PATH"), nullptr);
    });
    for (int i = 0; i < 3000; ++i) {
        const std::string name = "QUILLMERE_TEST_" + std::to_string(i % 100);
        ASSERT_TRUE(environment::set(name, std::to_string(i)));
        ASSERT_EQ(environment::get(name), std::to_string(i));
        if (i % 3 == 0) { ASSERT_TRUE(environment::remove(name)); }
    }
    done = true;
    reader.join();
    EXPECT_EQ(environment::get("QUILLMERE_TEST_1"), std::nullopt);
    EXPECT_EQ(std::ranges::count(environment::names(), "QUILLMERE_TEST_98"), 1);
    EXPECT_EQ(std::system("test \"$QUILLMERE_TEST_98\" = 2998"), 0);
}

TEST(Environment, RefusesWhatTheSystemCannotHold) {
    for (const std::string& name : {std::string(), std::string("A=B"), std::string("A\0B", 3)}) {
        EXPECT_FALSE(environment::set(name, "x"));
        EXPECT_FALSE(environment::remove(name));
        EXPECT_EQ(environment::get(name), std::nullopt);
    }
    EXPECT_FALSE(environment::set("QUILLMERE_TEST", std::string("\0", 1)));
    EXPECT_TRUE(environment::set("QUILLMERE_TEST", ""));
    EXPECT_EQ(environment::get("QUILLMERE_TEST"), "");
}
