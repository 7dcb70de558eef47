#pragma once

// HTTP/1.1 as text: heads and the framing of bodies (RFC 9112). It knows no connection: whoever reads one hands over
// what has arrived, in pieces of any size.

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace quillmere {

/// The length of the head that `input` begins with, blank line included; none as long as that has not arrived. The
/// search begins at `from`: what was searched before need not be searched again.
std::optional<std::size_t> http_head_length(std::string_view input, std::size_t from = 0);

/// A head and its parts.
struct HttpHead {
    /// A run of bytes in `text`. A view would die when a short text moves.
    struct Range {
        std::uint32_t start = 0, end = 0;
    };

    std::string text;
    std::array<Range, 3> first;                   // method, target, version; or version, status, reason
    std::vector<std::pair<Range, Range>> fields;  // names and values, without blanks around them
    Range lines;                                  // the lines of the fields

    std::string_view operator[](Range range) const {
        return std::string_view(text).substr(range.start, range.end - range.start);
    }
    /// Calls `visit` with the value of each field of that name, which is in lower case.
    void for_each_value(std::string_view name, auto&& visit) const {
        for (const auto& [field, value] : fields) {
            if (is_named((*this)[field], name)) visit((*this)[value]);
        }
    }
    /// Whether a field of that name lists `item`, both in lower case: "close" in "Connection: Keep-Alive, Close".
    bool lists(std::string_view name, std::string_view item) const;

    std::uint32_t status() const;  // of a response
    /// Whether the sender of a request means to go on with the connection.
    bool keeps_alive() const;

private:
    static bool is_named(std::string_view field, std::string_view name);
};

/// A request's head; none for one that two readers could read differently, or that no handler can be given.
std::optional<HttpHead> parse_http_request(std::string text);
/// A response's head; none if that isn't HTTP. Lines that are no fields are left out.
std::optional<HttpHead> parse_http_response(std::string text);
/// The names and values in the lines of a head. What is no field is left out: whoever passes one on would write two
/// lines.
std::vector<std::pair<std::string_view, std::string_view>> split_http_fields(std::string_view lines);
/// The path and query that a request is for: the whole target, or what an absolute one has behind its host.
std::string http_target_path(std::string_view target);

/// Where a body ends.
struct HttpFraming {
    enum Kind : std::uint8_t { None, Length, Chunked, ToEnd } kind = None;
    std::uint64_t length = 0;
    bool closes = false;  // the peer might see another end, so nothing may follow on this connection
};
/// None for a request whose end two readers could see in different places.
std::optional<HttpFraming> framing_of_request(const HttpHead& head);
/// Whether such a request can have a body: one for a GET is read by some and left by others.
bool may_have_body(const HttpHead& request);
/// None if the lengths contradict each other. `to_head`: it answers a HEAD request.
std::optional<HttpFraming> framing_of_response(const HttpHead& head, bool to_head);

/// Takes a body off the input.
class HttpBodyReader {
public:
    enum class State : std::uint8_t { Open, End, Corrupt };

    explicit HttpBodyReader(HttpFraming framing);

    /// Moves all of the body that has arrived from `input` to the end of `output`. What follows the body stays.
    State read(std::string& input, std::string& output);
    /// The state once the peer has ended its input, of which nothing is left to read.
    State end_of_input() const { return framing_.kind == HttpFraming::ToEnd ? State::End : settled(); }

private:
    State settled() const { return state_ == State::Open ? State::Corrupt : state_; }
    State read_chunks(std::string_view input, std::size_t& at, std::string& output);

    enum class Expected : std::uint8_t { Size, Data, DataEnd, Trailer };

    HttpFraming framing_;
    std::uint64_t left_ = 0;  // of the body, or of the chunk
    std::size_t trailer_bytes_ = 0;
    State state_ = State::Open;
    Expected expected_ = Expected::Size;
};

}
