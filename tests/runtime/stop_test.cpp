// Script that never ends by itself ends when another thread stops its agent.

#include <gtest/gtest.h>

#include <thread>

#include "engine/execution/waiting.h"
#include "runtime/runtime.h"

using namespace quillmere;

TEST(Runtime, StopsWhateverRuns) {
    constexpr std::string_view programs[] = {
        "for (;;);",
        "try { for (;;); } finally { for (;;); }",
        "for (;;) try { null.a; } catch {}",
        "for (;;) await null;",
        "Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0); for (;;);",
        "await Atomics.waitAsync(new Int32Array(new SharedArrayBuffer(4)), 0, 0).value;",
        "[2, 1].sort(() => { for (;;); });",
        "JSON.stringify({ toJSON() { for (;;); } });",
        "new Proxy({}, { get() { for (;;); } }).a;",
        "for (const each of function* () { try { yield; } finally { for (;;); } }()) break;",
        "const again = () => Promise.resolve().then(again); again();",
    };
    for (const std::string_view program : programs) {
        Runtime* running = nullptr;
        std::atomic<bool> is_there = false, may_end = false;
        std::thread thread([&] {
            const auto runtime = Runtime::create({}).value();
            running = runtime.get();
            is_there = true, is_there.notify_one();
            (void)runtime->run_file("endless.js", std::string(program));
            (void)runtime->run();
            may_end.wait(false);
        });
        is_there.wait(false);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        const auto end = Clock::now() + std::chrono::milliseconds(10);
        quor::stop_agent(running->agent, end);
        std::this_thread::sleep_until(end);
        running->host.loop.channel->post([] {});
        may_end = true, may_end.notify_one();
        thread.join();
    }
}
