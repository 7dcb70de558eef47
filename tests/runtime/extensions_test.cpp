// The order in which extensions are installed, and event loop and resource tables as far as no script shows them.

#include <gtest/gtest.h>

#include <latch>
#include <thread>

#include "io/thread_pool.h"
#include "runtime/install.h"
#include "runtime/resource_table.h"

using namespace quillmere;

namespace {

/// The names in order, or the error.
std::string order(std::span<const Extension> extensions) {
    const auto ordered = order_extensions(extensions);
    if (!ordered) return ordered.error().message;
    std::string names;
    for (const Extension* extension : *ordered) names += extension->name;
    return names;
}

}

TEST(Extensions, ComeBehindWhatTheyNeed) {
    constexpr std::string_view q[] = {"q"}, r[] = {"r"}, p[] = {"p"};
    constexpr ScriptSource two[] = {{"quillmere:m", "2"}, {}}, three[] = {{"quillmere:m", "3"}, {}};
    EXPECT_EQ(order(std::array{Extension{.name = "p", .needs = r}, Extension{.name = "q"}, Extension{.name = "r"}}),
              "rpq");
    EXPECT_EQ(order(std::array{Extension{.name = "p", .needs = q}, Extension{.name = "q", .needs = p}}),
              "Extension 'p' error: Dependency cycle: p -> q -> p");
    EXPECT_EQ(order(std::array{Extension{.name = "p", .needs = q}}),
              "Extension 'p' error: Required extension 'q' is not installed");
    EXPECT_EQ(order(std::array{Extension{.name = "p"}, Extension{.name = "p"}}),
              "Extension 'p' error: Extension was supplied more than once");
    EXPECT_EQ(order(std::array{Extension{.name = "p", .modules = two}, Extension{.name = "q", .modules = two}}), "pq");
    EXPECT_EQ(order(std::array{Extension{.name = "p", .modules = two}, Extension{.name = "q", .modules = three}}),
              "Extension 'q' error: Module 'quillmere:m' conflicts with the provider 'p'");
}

TEST(ResourceTable, NumbersResources) {
    ResourceTable<std::string> table;
    EXPECT_EQ(table.add("a"), 0u);
    EXPECT_EQ(table.add("b"), 1u);
    EXPECT_EQ(table.remove(0), "a");
    EXPECT_EQ(table.get(0), std::nullopt);
    EXPECT_EQ(table.add("c"), 2u);
    *table.get_mut(1) += "!";
    EXPECT_EQ(table.get(1), "b!");
}

TEST(EventLoop, TakesTurns) {
    EventLoop loop;
    std::string happened;
    const auto now = Clock::now();
    loop.timers.add(now + std::chrono::milliseconds(1), [&] { happened += '2'; });
    const TimeKey removed = loop.timers.add(now, [&] { happened += 'x'; });
    loop.timers.add(now, [&] { happened += '1'; });
    loop.timers.add(now + std::chrono::milliseconds(1), [&] { happened += '3'; });
    loop.timers.remove(removed);
    std::thread other([&] { loop.channel->post([&] { happened += 'p'; }); });
    other.join();
    while (happened.size() < 4) {
        if (!loop.run_task()) loop.wait();
    }
    EXPECT_TRUE(happened == "1p23" || happened == "p123") << happened;
}

TEST(ThreadPool, StartsThreadsForBlockedOnes) {
    constexpr int count = 20;
    std::latch opened(1), done(count);
    for (int i = 0; i < count; ++i) {
        ThreadPool::shared().run([&] {
            opened.wait();
            done.count_down();
        });
    }
    ThreadPool::shared().run([&] { opened.count_down(); });
    done.wait();
}
