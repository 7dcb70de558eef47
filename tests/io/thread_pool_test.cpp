#include "io/thread_pool.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <latch>
#include <thread>

#include "io/sequence.h"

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

/// Threads fall idle, are called and take work from one another at all moments. Work that nobody takes stops the test.
TEST(ThreadPool, ForgetsNoWork) {
    ThreadPool& pool = *new ThreadPool;  // as long as its threads
    const auto ask = [&pool](int rounds) {
        for (int round = 0; round < rounds; ++round) {
            std::latch done(1 + round % 12);
            for (int i = 0; i <= round % 12; ++i) pool.run([&] { done.count_down(); });
            done.wait();
        }
    };
    std::jthread others[] = {std::jthread(ask, 5000), std::jthread(ask, 5000)};
    ask(5000);
}

TEST(Sequence, WorksWhereTheSystemGivesNoThread) {
    pthread_attr_t usual, huge;
    pthread_getattr_default_np(&usual);
    pthread_getattr_default_np(&huge);
    pthread_attr_setstacksize(&huge, std::size_t{1} << 46);
    pthread_setattr_default_np(&huge);
    ThreadPool none;
    quillmere::Sequence sequence(none);
    int done = 0;
    for (int i = 0; i < 2; ++i) sequence.run([&] { ++done; });
    pthread_setattr_default_np(&usual);
    EXPECT_EQ(done, 2);
}
