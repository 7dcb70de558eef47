#include "support/http_message.h"

#include <gtest/gtest.h>

#include <random>

using namespace quillmere;

namespace {

/// What a request's head leads to: "refused", or its path and framing.
std::string request(const std::string& lines) {
    const auto head = parse_http_request(lines + "\r\n\r\n");
    const auto framing = head ? framing_of_request(*head) : std::nullopt;
    if (!framing) return "refused";
    constexpr std::string_view kinds[] = {"none", "length", "chunked", "to end"};
    return http_target_path((*head)[head->first[1]]) + " " + std::string(kinds[framing->kind]) +
           (framing->length ? " " + std::to_string(framing->length) : "") + (framing->closes ? " closes" : "");
}

/// What is read from a response that arrives in pieces which end at the given places.
std::string body(std::string_view message, const std::vector<std::size_t>& cuts) {
    const std::size_t length = *http_head_length(message);
    const auto head = parse_http_response(std::string(message.substr(0, length)));
    HttpBodyReader reader(*framing_of_response(*head, false));
    std::string input, output;
    auto state = reader.read(input, output);
    std::size_t at = length;
    for (std::size_t cut : cuts) {
        if (cut <= at) continue;
        input += message.substr(at, cut - at);
        at = cut;
        state = reader.read(input, output);
    }
    if (state == HttpBodyReader::State::Open) state = reader.end_of_input();
    return output + (state == HttpBodyReader::State::End ? "|" + input : " is cut");
}

}

TEST(HttpMessage, TellsWhereRequestsEndOrRefusesThem) {
    const std::pair<std::string, std::string> cases[] = {
        {"GET /a?b HTTP/1.1\r\nHost: x", "/a?b none"},
        {"GET http://h:80/p?q HTTP/1.1", "/p?q none"},
        {"GET http://h?q HTTP/1.1", "/?q none"},
        {"POST / HTTP/1.1\r\nContent-Length: 12", "/ length 12"},
        {"POST / HTTP/1.1\r\ncontent-length: 12\r\nContent-Length: 12", "/ length 12"},
        {"POST / HTTP/1.1\r\nTransfer-Encoding: Chunked", "/ chunked"},
        {"POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\nContent-Length: 4", "/ chunked closes"},
        {"GET / HTTP/1.1\r\nno field\r\n x:1", "/ none"},
        {"POST / HTTP/1.1\r\nContent-Length: 12\r\nContent-Length: 13", "refused"},
        {"POST / HTTP/1.1\r\nContent-Length: 12, 12", "refused"},
        {"POST / HTTP/1.1\r\nContent-Length: +5", "refused"},
        {"POST / HTTP/1.1\r\nContent-Length:", "refused"},
        {"POST / HTTP/1.1\nContent-Length: 2", "refused"},
        {"POST / HTTP/1.1 x\nContent-Length: 2", "refused"},
        {"POST / HTTP/1.1\r\nContent-Length: 99999999999999999999", "refused"},
        {"POST / HTTP/1.1\r\nContent-Length : 5", "refused"},
        {"POST / HTTP/1.1\r\n Transfer-Encoding: chunked", "refused"},
        {"POST / HTTP/1.1\r\nTransfer-Encoding: gzip, chunked", "refused"},
        {"POST / HTTP/1.1\r\nTransfer-Encoding: chunked, chunked", "refused"},
        {"POST / HTTP/1.0\r\nTransfer-Encoding: chunked", "refused"},
        {"POST / HTTP/1.1\r\nX: a\nContent-Length: 5", "refused"},
        {"GET / HTTP/1.1\r\nContent-Length: 5", "refused"},
        {"GET / HTTP/1.1\r\nb\"ad: 5", "refused"},
        {"CONNECT h:1 HTTP/1.1", "refused"},
        {"Track / HTTP/1.1", "refused"},
        {"GET * HTTP/1.1", "refused"},
        {"G(T / HTTP/1.1", "refused"},
        {"", "refused"},
    };
    for (const auto& [lines, expected] : cases) EXPECT_EQ(request(lines), expected) << lines;
}

TEST(HttpMessage, ReadsBodiesInPiecesOfAnySize) {
    const std::pair<std::string, std::string> cases[] = {
        {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello", "hello|"},
        {"HTTP/1.1 200\r\nContent-Length: 5\r\n\r\nhello, next", "hello|, next"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\nhello", "hello is cut"},
        {"HTTP/1.0 200 OK\r\n\r\nto the end", "to the end|"},
        {"HTTP/1.1 204 None\r\nContent-Length: 5\r\n\r\n", "|"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\nContent-Length: 3\r\n\r\n"
         "4\r\n0\r\n\r\n1A ;x=y\r\nabcdefghijklmnopqrstuvwxyz\r\n0\r\nTrailer: 1\r\n\r\nnext",
         "0\r\n\r is cut"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n"
         "5\r\n0\r\n\r\n\r\n1A ;x=y\r\nabcdefghijklmnopqrstuvwxyz\r\n0\r\nTrailer: 1\r\n\r\nnext",
         "0\r\n\r\nabcdefghijklmnopqrstuvwxyz|next"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n", "hello is cut"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhelloX\r\n0\r\n\r\n", "hello is cut"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5;a\nb\r\nhello\r\n0\r\n\r\n", " is cut"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n-5\r\nhello\r\n0\r\n\r\n", " is cut"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", "|"},
    };
    std::mt19937 random(1);
    for (const auto& [message, expected] : cases) {
        std::vector<std::size_t> each(message.size());
        for (std::size_t i = 0; i < each.size(); ++i) each[i] = i + 1;
        const std::string at_once = body(message, {message.size()});
        EXPECT_EQ(at_once, expected) << message;
        // A corrupt body may have been read further, but a good one is the same however it arrives.
        EXPECT_EQ(body(message, each), at_once) << message;
        for (int round = 0; round < 20; ++round) {
            const std::size_t cut = random() % message.size();
            EXPECT_EQ(body(message, {cut, message.size()}), at_once) << message << " cut at " << cut;
        }
    }
}

TEST(HttpMessage, FindsTheEndOfAHeadWhereverItIsCut) {
    const std::string text = "GET / HTTP/1.1\r\nA: b\r\n\r\nrest";
    for (std::size_t cut = 0; cut < text.size(); ++cut) {
        const auto first = http_head_length(text.substr(0, cut));
        EXPECT_EQ(first ? first : http_head_length(text, cut), text.size() - 4);
    }
}
