#include "io/thread_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <thread>

using quillmere::ThreadPool;

TEST(ThreadPool, LetsWorkWaitWhenItsThreadsAreBusy) {
    constexpr std::size_t many = 2000;
    std::atomic<std::size_t> begun = 0;
    std::latch released(1), ended(many);
    for (std::size_t i = 0; i < many; ++i) {
        ThreadPool::shared().run([&] {
            ++begun;
            released.wait();
            ended.count_down();
        });
    }
    while (begun < ThreadPool::most_threads) std::this_thread::yield();
    EXPECT_EQ(begun, ThreadPool::most_threads);
    released.count_down();
    ended.wait();
    EXPECT_EQ(begun, many);
}
