#pragma once

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cstdlib>
#include <functional>
#include <new>

namespace quillmere {

/// Runs `work` in a process that has no memory left: it must throw std::bad_alloc, and `is_tidy` answer true then.
inline void expect_refusal(
    const std::function<void()>& work, const std::function<bool()>& is_tidy = [] { return true; }) {
    const auto run = [&] {
        const rlimit none{1, 1};
        if (setrlimit(RLIMIT_AS, &none) != 0) std::_Exit(2);
        static void** all = nullptr;
        for (std::size_t size = 1 << 20; size > 0; size -= size > 2048 ? size / 2 : 16) {
            while (void* const taken = std::malloc(size)) all = new (taken) void*(all);
        }
        try {
            work();
            std::_Exit(3);
        } catch (const std::bad_alloc&) { std::_Exit(is_tidy() ? 0 : 4); }
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

}
