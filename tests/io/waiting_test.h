#pragma once

#include <gtest/gtest.h>

#include "io/async.h"

namespace quillmere {

/// A test that runs functions that wait.
class WaitingTest : public testing::Test {
protected:
    /// Begins one; run_all() brings its result.
    template <class T>
    void start(Async<T> work, T& result) {
        ++running_;
        const auto keep = [](Async<T> work, T& result, int& running) -> Async<> {
            result = co_await std::move(work);
            --running;
        };
        keep(std::move(work), result, running_).detach();
    }
    /// Runs handlers until nothing that was begun waits any more.
    void run_all() {
        while (running_ > 0) channel->wait_until(IoChannel::Time::max());
    }
    template <class T>
    T wait_for(Async<T> work) {
        T result;
        start(std::move(work), result);
        run_all();
        return result;
    }

    const std::shared_ptr<IoChannel> channel = std::make_shared<IoChannel>();

private:
    int running_ = 0;
};

}
