#include "io/stream.h"

#include <sys/resource.h>
#include <sys/socket.h>

#include <cstring>

#include "tests/io/waiting_test.h"
#include "tests/without_memory.h"

using namespace quillmere;

namespace {

class StreamTest : public WaitingTest {
protected:
    std::shared_ptr<Stream> make_stream() { return std::make_shared<Stream>(*channel); }
    /// A connection's two ends.
    std::array<std::shared_ptr<Stream>, 2> connect() {
        const auto stream = make_stream();
        Io<> connected;
        start(stream->connect("127.0.0.1", port), connected);
        const auto accepted = wait_for(listener->accept());
        EXPECT_TRUE(connected && accepted);
        EXPECT_EQ(stream->local.text(), (*accepted)->remote.text());
        EXPECT_EQ(stream->remote.text(), (*accepted)->local.text());
        return {stream, *accepted};
    }

    const std::shared_ptr<Listener> listener = *listen(*channel, *Address::parse("127.0.0.1", 0), false);
    const std::uint16_t port = static_cast<std::uint16_t>(std::stoi(listener->local.text().substr(10)));
};

Async<Io<std::size_t>> send_parts(std::shared_ptr<Stream> stream, const std::string& text) {
    for (std::size_t at = 0; at < text.size(); at += 300'000) {
        const Io<> written = co_await stream->write(text.substr(at, 300'000));
        if (!written) co_return std::unexpected(written.error());
    }
    const Io<> ended = co_await stream->close_write();
    if (!ended) co_return std::unexpected(ended.error());
    co_return text.size();
}
Async<Io<std::string>> read_all(std::shared_ptr<Stream> stream) {
    std::string all;
    for (;;) {
        const Io<std::string> part = co_await stream->read(65536);
        if (!part) co_return part;
        if (part->empty()) co_return all;
        all += *part;
    }
}

TEST_F(StreamTest, CarriesBytesBothWaysAtOnce) {
    std::string text(20'000'000, ' ');
    for (std::size_t i = 0; i < text.size(); ++i) text[i] = static_cast<char>(i * i >> 7);
    const auto [near, far] = connect();
    Io<std::size_t> sent[2];
    Io<std::string> received[2];
    start(send_parts(near, text), sent[0]);
    start(send_parts(far, text), sent[1]);
    start(read_all(near), received[0]);
    start(read_all(far), received[1]);
    run_all();
    for (int i : {0, 1}) {
        EXPECT_EQ(sent[i].value(), text.size());
        EXPECT_TRUE(received[i].value() == text);
    }
    EXPECT_EQ(wait_for(near->write("more")).error().code, EPIPE);
}

TEST_F(StreamTest, ReadsWhatHasArrived) {
    const auto [near, far] = connect();
    Io<std::string> peek, first, second;
    start(near->read(0), peek);
    start(near->read(2), first);
    start(near->read(100), second);
    EXPECT_TRUE(wait_for(far->write("abcde")));
    EXPECT_EQ(peek.value(), "");
    EXPECT_EQ(first.value(), "ab");
    EXPECT_EQ(second.value(), "cde");
    EXPECT_TRUE(near->is_quiet());
    EXPECT_TRUE(wait_for(far->write(std::string(100, 'x'))));
    for (const std::size_t most : {15, 16, 29, 30}) EXPECT_EQ(wait_for(near->read(most)).value().size(), most);
}

TEST_F(StreamTest, GoesOnBehindUrgentData) {
    const Descriptor peer(socket(AF_INET, SOCK_STREAM, 0));
    ASSERT_EQ(::connect(peer.number(), listener->local.data(), listener->local.size()), 0);
    const auto stream = wait_for(listener->accept()).value();
    for (const auto& [text, flags] : {std::pair("abc", 0), {"!", MSG_OOB}, {"def", 0}})
        EXPECT_GT(send(peer.number(), text, std::strlen(text), flags), 0);
    EXPECT_TRUE(wait_for(make_stream()->connect("127.0.0.1", port)));  // meanwhile all is told that has arrived
    EXPECT_EQ(wait_for(stream->read(100)).value(), "abc");
    EXPECT_EQ(wait_for(stream->read(100)).value(), "def");
}

TEST_F(StreamTest, GivesBytesBeforeTheEndOfReads) {
    const auto [near, far] = connect();
    Io<std::string> waiting, later;
    start(near->read(100), waiting);
    near->end_reads();
    EXPECT_EQ(wait_for(near->read(100)).value(), "");
    EXPECT_EQ(waiting.value(), "");
    EXPECT_TRUE(wait_for(far->write("late")));
    EXPECT_FALSE(near->is_quiet());
    EXPECT_EQ(wait_for(near->read(100)).value(), "late");
    start(near->read(100), waiting);
    start(near->read(100), later);
    near->end_reads();
    near->close();
    run_all();
    EXPECT_EQ(waiting.value(), "");
    EXPECT_EQ(later.value(), "");
}

TEST_F(StreamTest, EndsWhateverWaitsWhenItIsClosed) {
    const auto [near, far] = connect();
    Io<std::string> read;
    Io<> write, unconnected;
    start(near->read(100), read);
    start(near->write(std::string(50'000'000, 'x')), write);
    near->close();
    const auto connecting = make_stream();
    start(connecting->connect("localhost", port), unconnected);
    connecting->close();  // while the name is looked up
    run_all();
    for (int code : {read.error().code, write.error().code, unconnected.error().code}) EXPECT_EQ(code, ECANCELED);
}

TEST_F(StreamTest, TriesEachAddress) {
    const auto addresses = [&](std::vector<const char*> hosts) {
        std::vector<Address> made;
        for (const char* host : hosts) made.push_back(*Address::parse(host, port));
        return made;
    };
    EXPECT_TRUE(wait_for(make_stream()->connect(addresses({"::1", "127.0.0.2", "127.0.0.1"}))));
    EXPECT_EQ(wait_for(make_stream()->connect(addresses({"::1", "127.0.0.2"}))).error().code, ECONNREFUSED);
    EXPECT_EQ(wait_for(make_stream()->connect(addresses({}))).error().text, "could not resolve to any address");
    EXPECT_TRUE(wait_for(make_stream()->connect("localhost", port)));
    EXPECT_EQ(wait_for(make_stream()->connect("a..b", port)).error().code, io_code::other);
}

TEST(Address, HasATextOfItsOwn) {
    for (const auto& [host, text] :
         {std::pair{"127.0.0.1", "127.0.0.1:80"}, {"::1", "[::1]:80"}, {"FE80::0:2", "[fe80::2]:80"}})
        EXPECT_EQ(Address::parse(host, 80)->text(), text);
    for (const char* none : {"localhost", "127.1", "127.0.0.1 ", "[::1]", ""})
        EXPECT_FALSE(Address::parse(none, 80)) << none;
}

TEST_F(StreamTest, ListensOncePerAddressUnlessItIsShared) {
    const auto again = [&](const std::shared_ptr<Listener>& first, bool share) {
        const auto second = listen(*channel, first->local, share);
        return second ? 0 : second.error().code;
    };
    EXPECT_EQ(again(listener, false), EADDRINUSE);
    const auto shared = *listen(*channel, *Address::parse("127.0.0.2", 0), true);
    EXPECT_EQ(again(shared, true), 0);
    Io<std::shared_ptr<Stream>> first, second;
    start(listener->accept(), first);
    start(listener->accept(), second);
    listener->close();
    run_all();
    EXPECT_EQ(first.error().code, ECANCELED);
    EXPECT_EQ(second.error().code, ECANCELED);
}

TEST_F(StreamTest, GivesAnAcceptThatHasItsTurnTheConnectionInFrontOfTheEnd) {
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(wait_for(make_stream()->connect("127.0.0.1", port)));
    Io<std::shared_ptr<Stream>> first, second;
    start(listener->accept(), first);
    start(listener->accept(), second);
    listener->close();
    run_all();
    EXPECT_TRUE(first);
    EXPECT_EQ(second.error().code, ECANCELED);
}

TEST(Listener, TellsThatDescriptorsHaveRunOut) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The sanitizers need descriptors themselves.";
#endif
    const auto channel = std::make_shared<IoChannel>();
    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    const rlimit few{64, usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
    std::vector<Descriptor> held;
    for (int made; (made = dup(0)) >= 0;) held.emplace_back(made);
    for (bool listens = false; !listens; held.pop_back()) {  // the first socket of a channel needs more than its own
        const auto listener = listen(*channel, *Address::parse("127.0.0.1", 0), false);
        EXPECT_EQ(listener ? 0 : listener.error().code, listener ? 0 : EMFILE);
        listens = listener.has_value();
    }
    setrlimit(RLIMIT_NOFILE, &usual);
}

TEST_F(StreamTest, TellsThatThePeerHasReset) {
    auto [near, far] = connect();
    EXPECT_TRUE(wait_for(near->write("unread")));
    Io<std::string> read;
    start(near->read(100), read);
    far.reset();
    run_all();
    EXPECT_EQ(read.error().code, ECONNRESET);
}

TEST_F(StreamTest, DoesNotEndAfterAReset) {
    auto [near, far] = connect();
    far->reset();
    EXPECT_FALSE(wait_for(far->close_write()));
    far.reset();
    EXPECT_EQ(wait_for(near->read(100)).error().code, ECONNRESET);
}

TEST_F(StreamTest, EndsWithItsChannel) {
    auto [near, far] = connect();
    const std::weak_ptr<Stream> weak = near;
    Io<std::string> read;
    Io<> written;
    Io<std::shared_ptr<Stream>> accepted;
    for (int i = 0; i < 3; ++i) {
        start(near->read(100), read);
        start(near->write(std::string(50'000'000, 'x')), written);
        start(listener->accept(), accepted);
    }
    near.reset();
    EXPECT_FALSE(weak.expired());
    channel->close();
    EXPECT_TRUE(weak.expired());
}

}

#ifndef QUILLMERE_CHECKED  // whose shadow memory takes more than any limit
TEST_F(StreamTest, ClosesWhatThereIsNoMemoryFor) {
    const Address address = *Address::parse("127.0.0.1", 0);
    const int next = dup(0);  // the number of the next descriptor
    close(next);
    expect_refusal([&] { (void)listen(*channel, address, false); }, [next] { return fcntl(next, F_GETFD) < 0; });
}
#endif
