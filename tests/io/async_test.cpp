#include "io/async.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

using namespace quillmere;

namespace {

/// Adds its end to a list, however a function ends.
struct Note {
    std::vector<std::string>* notes;
    std::string text;
    ~Note() { notes->push_back(text); }
};

class AsyncTest : public testing::Test {
protected:
    void run_all() {
        while (channel->run_ready()) continue;
    }
    /// Waits until it is let go on.
    Async<int> stop(int answer) {
        co_await suspend([&](Resume resume) { stopped.push_back(std::move(resume)); });
        co_return answer;
    }
    Async<> pass(std::string name, bool stops) {
        const Note note{&notes, name + " ends"};
        const Gate::Turn turn = co_await gate.enter();
        notes.push_back(name + " is in");
        if (stops) co_await stop(0);
    }

    std::vector<std::string> notes;
    const std::shared_ptr<IoChannel> channel = std::make_shared<IoChannel>();
    Gate gate{*channel};
    std::vector<Resume> stopped;
};

TEST_F(AsyncTest, GoesOnWithTheCaller) {
    const auto add = [this]() -> Async<int> {
        const int first = co_await stop(3);
        const int second = co_await stop(4);
        co_return first + second;
    };
    int sum = 0;
    const auto keep = [&]() -> Async<> { sum = co_await add(); };
    keep().detach();
    stopped[0]();
    EXPECT_EQ(sum, 0);
    stopped[1]();
    EXPECT_EQ(sum, 7);
}

TEST_F(AsyncTest, LetsOneThroughAtATime) {
    for (const char* name : {"a", "b", "c"}) pass(name, true).detach();
    Async<> dropped = pass("d", false);
    pass("e", false).detach();
    EXPECT_EQ(notes, std::vector<std::string>{"a is in"});
    stopped[0](), run_all();
    stopped[1]();
    { const Async<> gone = std::move(dropped); }  // while the turn is on its way to "c"
    run_all(), stopped[2]();
    run_all();
    EXPECT_EQ(notes, (std::vector<std::string>{"a is in", "a ends", "b is in", "b ends", "d ends", "c is in", "c ends",
                                               "e is in", "e ends"}));
    EXPECT_FALSE(gate.taken());
}

TEST_F(AsyncTest, PassesATurnOnThatNobodyTakes) {
    pass("a", true).detach();
    Async<> next = pass("b", false);
    pass("c", false).detach();
    stopped[0]();
    { const Async<> gone = std::move(next); }
    run_all();
    EXPECT_EQ(notes, (std::vector<std::string>{"a is in", "a ends", "b ends", "c is in", "c ends"}));
}

TEST_F(AsyncTest, EndsWithItsChannel) {
    // One within the end of the other, so many would fill the stack.
    constexpr std::size_t many = 100'000;
    for (std::size_t i = 0; i < many; ++i) pass("one", true).detach();
    channel->post(std::move(stopped[0]));
    stopped.clear();
    channel->close();
    EXPECT_EQ(notes.size(), 1 + many);
    channel->post([&] { notes.clear(); });
    EXPECT_FALSE(channel->run_ready());
}

TEST_F(AsyncTest, FailsWhereMemoryIsMissing) {
    const auto fill = []() -> Async<Io<std::string>> {
        throw std::bad_alloc();
        co_return "";
    };
    EXPECT_EQ(fill().await_resume().error().code, ENOMEM);
}

TEST_F(AsyncTest, WaitsForThePool) {
    std::string text;
    const auto ask = [&](std::string question) -> Async<> {
        const auto work = [question] { return question + "!"; };
        text += *co_await run_on_pool(*channel, work);
    };
    ask("yes").detach();
    ask("no").detach();
    while (text.size() < 7) channel->wait_until(IoChannel::Time::max());
    EXPECT_TRUE(text == "yes!no!" || text == "no!yes!") << text;
    ask("late").detach();
    channel->close();  // on this thread, whatever the pool does
    EXPECT_EQ(text.size(), 7);
}

}
