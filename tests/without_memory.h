#pragma once

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cstdlib>
#include <new>

namespace quillmere {

/// Runs `work` in a process that has no memory left. That ends with 0 if std::bad_alloc is thrown, and `tidy` is true then.
[[noreturn]] inline void run_without_memory(auto&& work, auto&& tidy) {
    const rlimit none{1, 1};
    if (setrlimit(RLIMIT_AS, &none) != 0) std::_Exit(2);
    static void** all = nullptr;
    for (std::size_t size = 1 << 20; size > 0; size -= size > 2048 ? size / 2 : 16) {
        while (void* const taken = std::malloc(size)) all = new (taken) void*(all);
    }
    try {
        work();
        std::_Exit(3);
    } catch (const std::bad_alloc&) { std::_Exit(tidy() ? 0 : 4); }
}

}
