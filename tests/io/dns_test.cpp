#include "io/dns.h"

#include <arpa/nameser.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include <thread>

#include "io/descriptor.h"

using namespace quillmere;

namespace {

using Texts = std::vector<std::string>;

/// A socket on any free port of the loopback interface.
struct Bound {
    Descriptor socket;
    Address address;
    explicit Bound(int type = SOCK_DGRAM) : socket(::socket(AF_INET, type | SOCK_CLOEXEC, 0)) {
        const Address any = *Address::parse("127.0.0.1", 0);
        EXPECT_EQ(::bind(socket.number(), any.data(), any.size()), 0);
        address = Address::local_of(socket.number());
    }
};

/// dnsmasq with a few names of its own.
class Dns : public testing::Test {
protected:
    static void SetUpTestSuite() {
        for (int attempt = 0; attempt < 5 && !is_ready(); ++attempt) {
            // Free again before dnsmasq begins. It also listens for streams, whose ports are rarer.
            const Address address = Bound(SOCK_STREAM).address;
            start(address);
        }
        ASSERT_TRUE(is_ready());
    }
    static void TearDownTestSuite() { stop(); }

    static std::expected<Texts, std::string> ask(const std::string& name) { return look_up(name, {&server_, 1}); }

private:
    static void start(const Address& address) {
        stop();
        server_ = address;
        const std::string text = address.text();
        Texts words = {"dnsmasq",
                       "--keep-in-foreground",
                       "--conf-file=/dev/null",
                       "--no-resolv",
                       "--no-hosts",
                       "--pid-file",
                       "--user=root",
                       "--listen-address=127.0.0.1",
                       "--bind-interfaces",
                       "--port=" + text.substr(text.find(':') + 1),
                       "--host-record=both.test,192.0.2.1,2001:db8::1",
                       "--host-record=six.test,2001:db8::2",
                       "--cname=alias.test,both.test",
                       "--local=/test/"};
        // More than fit into a packet.
        for (int i = 1; i <= 60; ++i) words.push_back("--host-record=many.test,192.0.2." + std::to_string(i));
        std::vector<char*> pointers;
        for (std::string& word : words) pointers.push_back(word.data());
        pointers.push_back(nullptr);
        char* const environment[] = {nullptr};
        for (const char* program : {"/usr/sbin/dnsmasq", "/usr/bin/dnsmasq"})
            if (posix_spawn(&process_, program, nullptr, nullptr, pointers.data(), environment) == 0) return;
        process_ = 0;
    }
    static void stop() {
        if (!process_) return;
        kill(process_, SIGTERM);
        waitpid(std::exchange(process_, 0), nullptr, 0);
    }
    /// It answers, or it has ended: somebody else took the port.
    static bool is_ready() {
        while (process_ && waitpid(process_, nullptr, WNOHANG) == 0) {
            if (ask("both.test")) return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        process_ = 0;
        return false;
    }

    static inline Address server_;
    static inline pid_t process_ = 0;
};

TEST_F(Dns, FindsAddresses) {
    EXPECT_EQ(ask("both.test"), Texts{"192.0.2.1"});
    EXPECT_EQ(ask("Both.Test."), Texts{"192.0.2.1"});
    EXPECT_EQ(ask("six.test"), Texts{"2001:db8::2"});
    EXPECT_EQ(ask("alias.test"), Texts{"192.0.2.1"});
    EXPECT_EQ(ask("none.test"), std::unexpected<std::string>("no record found for none.test AAAA IN"));
}

TEST_F(Dns, TakesLongAnswersFromAStream) {
    const auto found = ask("many.test");
    ASSERT_TRUE(found);
    EXPECT_EQ(found->size(), 60);
}

/// Answers all questions until it goes, also those that are asked again: on a busy machine the first may be too late.
class Server : public Bound {
public:
    explicit Server(std::function<Texts(std::string question)> answers)
        : thread_([this, answers = std::move(answers)] { serve(answers); }) {}
    ~Server() {
        sendto(socket.number(), "", 0, 0, address.data(), address.size());
        thread_.join();
    }

private:
    void serve(const std::function<Texts(std::string question)>& answers) {
        for (;;) {
            char message[512];
            sockaddr_in from;
            socklen_t size = sizeof from;
            auto* const place = reinterpret_cast<sockaddr*>(&from);
            const ssize_t received = recvfrom(socket.number(), message, sizeof message, 0, place, &size);
            if (received <= 0) return;
            for (const std::string& answer : answers({message, static_cast<std::size_t>(received)}))
                sendto(socket.number(), answer.data(), answer.size(), 0, place, size);
        }
    }
    std::thread thread_;
};
/// The answer 192.0.2.`last` to a question, or a failure of the server.
std::string answer_to(std::string question, char last, char code = ns_r_noerror) {
    question[2] = static_cast<char>(0x81), question[3] = code;
    if (code) return question;
    question[7] = 1;
    return question + std::string("\xc0\x0c\0\1\0\1\0\0\0\1\0\4\xc0\0\2", 15) + last;
}

TEST(DnsPeers, AsksTwoServersAtATime) {
    const Bound silent;
    const Server other([](const std::string& question) { return Texts{answer_to(question, 7)}; });
    const Address servers[] = {silent.address, other.address};
    EXPECT_EQ(look_up("a.test", servers), Texts{"192.0.2.7"});
}

TEST(DnsPeers, BelievesOnlyAnswersToItsQuestion) {
    const Server server([](const std::string& question) {
        std::string guessed = answer_to(question, 66), other_name = guessed, echoed = question;
        guessed[0] ^= 1, other_name[13] ^= 1;
        return Texts{guessed, other_name, echoed, "", question.substr(0, 5), answer_to(question, 7)};
    });
    EXPECT_EQ(look_up("a.test", {&server.address, 1}), Texts{"192.0.2.7"});
}

TEST(DnsPeers, GoesOnBehindServersThatFail) {
    const Server fails([](const std::string& question) { return Texts{answer_to(question, 0, ns_r_servfail)}; });
    const Server refuses([](const std::string& question) { return Texts{answer_to(question, 0, ns_r_refused)}; });
    const Server good([](const std::string& question) { return Texts{answer_to(question, 7)}; });
    const Address servers[] = {fails.address, refuses.address, good.address};
    EXPECT_EQ(look_up("a.test", servers), Texts{"192.0.2.7"});

    // Connected to itself, a socket takes nobody else's questions, and nobody else can take its port.
    const Bound nobody;
    ASSERT_EQ(connect(nobody.socket.number(), nobody.address.data(), nobody.address.size()), 0);
    EXPECT_EQ(look_up("a.test", {&nobody.address, 1}).error(), "io error: Connection refused (os error 111)");
}

}
