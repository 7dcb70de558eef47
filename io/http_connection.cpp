#include "io/http_connection.h"

#include <algorithm>
#include <atomic>

#include "support/content_coding.h"
#include "support/memory.h"

namespace quillmere {

namespace {

constexpr std::size_t request_piece = 16 * 1024, body_piece = 256 * 1024;
constexpr std::size_t longest_response_head = 1024 * 1024;
constexpr std::size_t decoded_at_once = 8 * 1024;  // a small piece may become a thousand times as long
constexpr int most_interim_responses = 100;
constexpr int most_lines = 2000;  // of a head: a script that asks for each of them takes time by their square
constexpr std::size_t short_request = 64 * 1024;
constexpr std::string_view no_head = "Invalid or empty HTTP response (no status line)";

/// How much has come of all requests that are not whole yet.
constinit std::atomic<std::size_t> arriving_in_all = 0;

std::unexpected<IoError> fail(std::string_view text) {
    return std::unexpected(IoError{io_code::other, std::string(text)});
}

void append(std::string& all, std::string piece) {
    const std::size_t size = all.size() + piece.size();
    if (all.empty()) return all.swap(piece);
    if (size > all.capacity()) {
        std::string longer;
        longer.reserve(2 * size);
        expect_filling(longer.data(), longer.capacity());
        longer += all;
        all.swap(longer);
    }
    all += piece;
}

}

/// False: the peer has ended.
Async<Io<bool>> HttpConnection::read_more(std::size_t most) {
    Io<std::string> bytes = co_await stream->read(most);
    if (!bytes) co_return std::unexpected(std::move(bytes.error()));
    if (bytes->empty()) co_return false;
    last_read_ = std::chrono::steady_clock::now();
    if (has_client) {
        arriving_ += bytes->size();
        const std::size_t in_all = arriving_in_all += bytes->size();
        if (in_all > most_in_all_ && arriving_ > short_request) co_return fail("Too many long requests");
    }
    input_.empty() ? input_.swap(*bytes) : void(input_ += *bytes);
    co_return true;
}

void HttpConnection::forget_arriving() { arriving_in_all -= std::exchange(arriving_, 0); }

/// The text of the next head. It fails if the input ends before, is longer than `most`, or has too many lines.
Async<Io<std::string>> HttpConnection::next_head(std::size_t most) {
    for (std::size_t searched = 0;;) {
        std::size_t blank = 0;  // some send an empty line behind a body
        while (std::string_view(input_).substr(blank).starts_with("\r\n")) blank += 2;
        input_.erase(0, blank);
        if (const auto length = http_head_length(input_, searched)) {
            std::string text;
            if (*length == input_.size()) {
                text.swap(input_);
            } else {
                text.assign(input_, 0, *length);
                input_.erase(0, *length);
            }
            if (std::ranges::count(text, '\n') > most_lines) co_return fail("Too many HTTP headers");
            co_return text;
        }
        searched = input_.size();
        if (searched > most) co_return fail(no_head);
        Io<bool> more = co_await read_more(request_piece);
        if (!more) co_return std::unexpected(std::move(more.error()));
        if (!*more) co_return fail(no_head);
    }
}

Async<Io<std::optional<HttpRequestMessage>>> HttpConnection::next_request(std::size_t most_in_all) {
    const auto self = shared_from_this();
    has_client = true;
    most_in_all_ = most_in_all;
    if (input_.empty()) input_.shrink_to_fit();  // an idle client needn't keep the room of its last body
    awaits_head = true;
    Io<std::string> text = co_await next_head(most_request_bytes);
    awaits_head = false;
    if (!text) co_return std::nullopt;
    std::optional<HttpHead> head = parse_http_request(*std::move(text));
    if (!head) co_return std::nullopt;
    const auto framing = framing_of_request(*head);
    if (!framing || framing->length > most_request_bytes - std::min(most_request_bytes, head->text.size()))
        co_return std::nullopt;

    HttpRequestMessage request{.head = *std::move(head)};
    HttpBodyReader reader(*framing);
    auto state = reader.read(input_, request.body);
    if (state == HttpBodyReader::State::Open && request.head.lists("expect", "100-continue")) {
        std::string go_on = "HTTP/1.1 100 Continue\r\n\r\n";
        const Io<> written = co_await stream->write(std::move(go_on));
        if (!written) co_return std::nullopt;
    }
    while (state == HttpBodyReader::State::Open) {
        const Io<bool> more = co_await read_more(body_piece);
        if (!more || !*more) co_return std::nullopt;
        state = reader.read(input_, request.body);
        if (request.body.size() + request.head.text.size() > most_request_bytes) co_return std::nullopt;
    }
    if (state == HttpBodyReader::State::Corrupt) co_return std::nullopt;
    if (!request.body.empty() && !may_have_body(request.head)) co_return std::nullopt;
    forget_arriving();
    request.stays = !framing->closes && request.head.keeps_alive();
    co_return std::move(request);
}

Async<Io<HttpHead>> HttpConnection::next_response(bool to_head) {
    const auto self = shared_from_this();
    for (int interim = 0; interim <= most_interim_responses; ++interim) {
        Io<std::string> text = co_await next_head(longest_response_head);
        if (!text) co_return std::unexpected(std::move(text.error()));
        std::optional<HttpHead> head = parse_http_response(*std::move(text));
        if (!head) break;
        const std::uint32_t status = head->status();
        if (status >= 100 && status < 200 && status != 101) continue;
        const auto framing = framing_of_response(*head, to_head);
        if (!framing) co_return fail("The lengths of the HTTP response contradict each other");
        begin_body(*framing);
        co_return *std::move(head);
    }
    co_return fail(no_head);
}

void HttpConnection::begin_body(HttpFraming framing) {
    framing_ = framing;
    reader_.emplace(framing);
    decoder_.reset();
    arrived_.clear(), encoded_.clear(), ahead_.clear();
    decoded_ = 0;
    any_encoded_ = body_ended_ = false;
}

bool HttpConnection::is_free() const {
    return reader_ && body_ended_ && !framing_.closes && input_.empty() && stream->is_quiet() &&
           std::chrono::steady_clock::now() - last_read_ < std::chrono::minutes(1);
}

std::optional<std::string> HttpConnection::arrived_body() {
    if (!body_ended_) body_ended_ = reader_->read(input_, arrived_) == HttpBodyReader::State::End;
    return body_ended_ ? std::optional(std::exchange(arrived_, {})) : std::nullopt;
}

/// Appends what the decoder makes of the next bytes, or of the end behind them.
Io<> HttpConnection::decode(std::string& output, bool last) {
    const std::string_view part = std::string_view(encoded_).substr(decoded_, decoded_at_once);
    const Decompressor::Outcome outcome = decoder_->decompress(part, last, output);
    if ((decoded_ += part.size()) == encoded_.size()) encoded_.clear(), decoded_ = 0;
    if (outcome == Decompressor::Outcome::Good) return {};
    return fail("content decode failed: " + std::string(describe(outcome)));
}

Async<Io<std::string>> HttpConnection::body(std::optional<Compression> coding) {
    const auto self = shared_from_this();
    if (!reader_) co_return fail(no_head);  // a script may have closed the connection that had one
    if (!ahead_.empty()) co_return std::exchange(ahead_, {});
    if (coding && !decoder_) decoder_ = make_content_decoder(*coding);
    std::string piece;
    while (true) {
        if (decoder_) {
            // A piece of a usual size, unless the data are spread thin.
            while (!encoded_.empty() && piece.size() < body_piece / 4) {
                const Io<> decoded = decode(piece, false);
                if (!decoded) co_return std::unexpected(decoded.error());
            }
            if (!piece.empty()) co_return std::move(piece);
        }
        if (body_ended_) break;
        std::string& target = decoder_ ? encoded_ : piece;
        if (target.empty()) target.swap(arrived_);
        auto state = reader_->read(input_, target);
        if (state == HttpBodyReader::State::Open && target.empty()) {
            const Io<bool> more = co_await read_more(body_piece);
            if (!more) co_return std::unexpected(more.error());
            state = *more ? reader_->read(input_, target) : reader_->end_of_input();
            if (!*more && state == HttpBodyReader::State::Corrupt) {
                co_return fail(framing_.kind == HttpFraming::Chunked ? "Unexpected end of chunked body"
                                                                     : "Unexpected end of response body");
            }
        }
        if (state == HttpBodyReader::State::Corrupt) co_return fail("Invalid chunk in the response body");
        body_ended_ = state == HttpBodyReader::State::End;
        any_encoded_ = any_encoded_ || !encoded_.empty();
        if (!piece.empty()) co_return std::move(piece);
    }
    // A body of no bytes at all is empty, whatever its coding.
    if (std::exchange(any_encoded_, false)) {
        const Io<> decoded = decode(piece, true);
        if (!decoded) co_return std::unexpected(decoded.error());
    }
    co_return std::move(piece);
}

Async<Io<std::optional<std::string>>> HttpConnection::whole_body(std::optional<Compression> coding,
                                                                 std::uint64_t most) {
    const auto self = shared_from_this();
    std::string all;
    while (true) {
        Io<std::string> piece = co_await body(coding);
        if (!piece) co_return std::unexpected(std::move(piece.error()));
        if (piece->empty()) co_return std::optional(std::move(all));
        append(all, *std::move(piece));
        if (all.size() > most) {
            ahead_ = std::move(all);
            co_return std::nullopt;
        }
    }
}

}
