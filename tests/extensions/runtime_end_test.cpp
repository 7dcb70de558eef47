// Runtimes end while files and libraries are open, children run and reads wait: nothing of them stays.

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <thread>

#include "extensions/profile.h"
#include "runtime/runtime.h"

using namespace quillmere;

namespace {

std::ptrdiff_t open_descriptors() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), std::filesystem::directory_iterator());
}

}

TEST(Runtime, TakesItsFilesAndChildrenWithIt) {
    const std::string program = R"(
        import { Command } from "quillmere:command";
        import { openSync } from "quillmere:fs";

        openSync("/dev/null");
        openSync("/dev/zero").readable;
        const sleeper = new Command("sleep", { args: [1] });
        sleeper.output();
        sleeper.spawn();
        sleeper.spawn().status;
        sleeper.spawn().output();
        dlopen("libm.so.6", { abs: {} });
        new UnsafeCallback({}, () => 0);
        __quillmere__.udp_bind("127.0.0.1", 0);
        udp_receive_async(0, 1);
        await null;
        throw new Error("over"))";
    const std::ptrdiff_t before = open_descriptors();
    for (int i = 0; i < 3; ++i) {
        const auto runtime = Runtime::create({.extensions = reference_profile()}).value();
        auto result = runtime->run_file("program.js", program);
        if (result) result = runtime->run();
        ASSERT_FALSE(result);
        EXPECT_EQ(result.error().message, "Error: over");
    }
    // A read that is under way on another thread ends a moment later.
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (open_descriptors() > before && std::chrono::steady_clock::now() < limit) std::this_thread::yield();
    EXPECT_LE(open_descriptors(), before);
}
