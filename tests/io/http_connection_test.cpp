#include "io/http_connection.h"

#include "tests/io/waiting_test.h"

using namespace quillmere;

class HttpRequests : public WaitingTest {
protected:
    /// A server's end of a connection on which a request with a body of that size arrives.
    std::shared_ptr<HttpConnection> receive(std::size_t size) {
        const auto client = std::make_shared<Stream>(*channel);
        Io<> connected;
        start(client->connect("127.0.0.1", port), connected);
        const auto accepted = wait_for(listener->accept());
        const std::string head = "POST / HTTP/1.1\r\nContent-Length: " + std::to_string(size) + "\r\n\r\n";
        client->write(head + std::string(size, 'x')).detach();
        return std::make_shared<HttpConnection>(*accepted);
    }
    bool is_taken(const std::shared_ptr<HttpConnection>& connection) {
        constexpr std::size_t most_in_all = 100'000;
        return wait_for(connection->next_request(most_in_all)).value().has_value();
    }

    const std::shared_ptr<Listener> listener = *listen(*channel, *Address::parse("127.0.0.1", 0), false);
    const std::uint16_t port = static_cast<std::uint16_t>(std::stoi(listener->local.text().substr(10)));
};

TEST_F(HttpRequests, AreRefusedWhereTheyWouldTakeTooMuchTogether) {
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(is_taken(receive(90'000)));
    auto too_long = receive(200'000);
    EXPECT_FALSE(is_taken(too_long));
    EXPECT_FALSE(is_taken(receive(90'000)));  // what has come of the other is still there
    EXPECT_TRUE(is_taken(receive(1000)));
    too_long.reset();
    EXPECT_TRUE(is_taken(receive(90'000)));
}
