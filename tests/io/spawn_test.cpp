#include "io/spawn.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/wait.h>

#include "tests/io/waiting_test.h"

using namespace quillmere;

TEST(Child, KeepsWhatItHasLeftThoughItsOwnChildrenWriteOn) {
    const std::string script = "for each in $(seq 20); do yes & done; sleep 0.1";
    Io<Child> child = start_program({.program = "sh",
                                     .arguments = {"-c", script},
                                     .streams = {ChildStream::Null, ChildStream::Pipe, ChildStream::Null}});
    ASSERT_TRUE(child);
    pollfd process{.fd = child->process.number(), .events = POLLIN, .revents = 0};
    ASSERT_EQ(poll(&process, 1, -1), 1);
    child->settle();
    EXPECT_EQ(child->end->code, 0);
    EXPECT_TRUE(child->pipes[1].end);
    EXPECT_LT(child->pipes[1].read.size(), 20u * getpagesize());  // a pipe has room for 16 pages
}

TEST(Child, GetsNoDescriptorsButItsStreams) {
    const Descriptor open(dup(0));  // as somebody else opens them
    const std::string path = "/proc/self/fd/" + std::to_string(open.number());
    Io<Child> child = start_program({.program = "test", .arguments = {"!", "-e", path}});
    ASSERT_TRUE(child);
    siginfo_t end;
    ASSERT_EQ(waitid(P_PIDFD, static_cast<id_t>(child->process.number()), &end, WEXITED), 0);
    EXPECT_EQ(end.si_status, 0);
}

TEST(Child, IsForgottenThoughItsRecordWentBeforeItsEnd) {
    const pid_t id = start_program({.program = "cat", .streams = {ChildStream::Pipe}})->id;  // until its pipe has gone
    siginfo_t end;
    ASSERT_EQ(waitid(P_PID, static_cast<id_t>(id), &end, WEXITED | WNOWAIT), 0);
    ASSERT_TRUE(start_program({.program = "true"}));
    EXPECT_EQ(waitid(P_PID, static_cast<id_t>(id), &end, WEXITED | WNOHANG), -1);
}

class ChildTest : public WaitingTest {};

TEST_F(ChildTest, TellsWhenTheSystemRefusesToWait) {
    const auto child = std::make_shared<Child>(*start_program({.program = "cat", .streams = {ChildStream::Pipe}}));
    Io<ExitStatus> first, second;
    start(wait_for_end(*channel, child), first);
    start(wait_for_end(*channel, child), second);  // it takes each descriptor once
    child->pipes[0].end.close();                   // which ends the child
    run_all();
    EXPECT_TRUE(first);
    ASSERT_FALSE(second);
    EXPECT_EQ(second.error().code, EEXIST);
}
