#include "io/watch.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <csignal>

#include "io/descriptor.h"

using namespace quillmere;

namespace {

struct Pipe {
    Pipe() {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) == 0) from = Descriptor(ends[0]), to = Descriptor(ends[1]);
    }
    Descriptor from, to;
};

}

class WatchTest : public testing::TestWithParam<Shared> {};
INSTANTIATE_TEST_SUITE_P(All, WatchTest, testing::Values(Shared::No, Shared::Yes));

TEST_P(WatchTest, TellsOnceThatInputWaits) {
    IoChannel channel;
    Pipe pipe;
    int calls = 0;
    Watch watch(channel, pipe.from.number(), GetParam(), [&] { ++calls; });
    EXPECT_FALSE(channel.run_ready());
    ASSERT_EQ(write(pipe.to.number(), "ab", 2), 2);
    channel.wait_until(IoChannel::Time::max());
    EXPECT_FALSE(channel.run_ready());
    EXPECT_EQ(calls, 1);

    // Again, now that something has been there all along; and from within the call.
    watch = Watch(channel, pipe.from.number(), GetParam(),
                  [&] { watch = Watch(channel, pipe.from.number(), GetParam(), [&] { ++calls; }); });
    while (calls < 2) channel.wait_until(IoChannel::Time::max());

    // The end of the input counts, too.
    char text[2];
    ASSERT_EQ(read(pipe.from.number(), text, 2), 2);
    watch = Watch(channel, pipe.from.number(), GetParam(), [&] { ++calls; });
    while (channel.run_ready()) {}
    EXPECT_EQ(calls, 2);
    pipe.to = {};
    while (calls < 3) channel.wait_until(IoChannel::Time::max());
}

TEST_P(WatchTest, IsSilentOnceItHasGone) {
    IoChannel channel;
    Pipe pipe;
    ASSERT_EQ(write(pipe.to.number(), "a", 1), 1);
    Watch(channel, pipe.from.number(), GetParam(), [] { ADD_FAILURE(); });
    while (channel.run_ready()) {}
    char text;
    EXPECT_EQ(read(pipe.from.number(), &text, 1), 1);
}

TEST_P(WatchTest, FindsFilesReady) {
    IoChannel channel;
    const Descriptor file(open("/dev/null", O_RDONLY | O_CLOEXEC));
    bool called = false;
    const Watch watch(channel, file.number(), GetParam(), [&] { called = true; });
    while (!called) channel.wait_until(IoChannel::Time::max());
}

TEST(Watch, LeavesSharedDescriptorsBlocking) {
    IoChannel channel;
    Pipe pipe;
    const Watch watch(channel, pipe.from.number(), Shared::Yes, [] {});
    EXPECT_EQ(fcntl(pipe.from.number(), F_GETFL) & O_NONBLOCK, 0);
}

TEST(SignalWatch, HearsEachSignalAndPutsTheDefaultBack) {
    IoChannel first, second;
    std::string heard;
    {
        const SignalWatch one(first, SIGUSR1, [&] { heard += '1'; });
        {
            const SignalWatch two(second, SIGUSR1, [&] { heard += '2'; });
            std::raise(SIGUSR1);
            while (!heard.contains('1')) first.wait_until(IoChannel::Time::max());
            while (!heard.contains('2')) second.wait_until(IoChannel::Time::max());
        }
        std::raise(SIGUSR1);
        while (heard != "121") first.wait_until(IoChannel::Time::max());
    }
    struct sigaction action {};
    sigaction(SIGUSR1, nullptr, &action);
    EXPECT_EQ(action.sa_handler, SIG_DFL);
}
