#include "support/http_message.h"

#include <algorithm>
#include <charconv>

#include "support/ascii.h"

namespace quillmere {

namespace {

constexpr std::string_view line_end = "\r\n";
constexpr std::size_t longest_size_line = 16 * 1024, longest_trailer = 64 * 1024;

bool equals_lower(std::string_view text, std::string_view lowered) {
    return text.size() == lowered.size() &&
           std::ranges::equal(text, lowered, [](char a, char b) { return to_lower(a) == b; });
}

std::string_view trim(std::string_view text) {
    const std::size_t start = text.find_first_not_of(" \t");
    return start == text.npos ? text.substr(text.size()) : text.substr(start, text.find_last_not_of(" \t") + 1 - start);
}

/// RFC 9110, 5.6.2.
bool is_token(std::string_view text) {
    constexpr auto allowed = [] {
        std::array<bool, 256> table{};
        for (const char c : std::string_view("!#$%&'*+-.^_`|~0123456789")) table[static_cast<unsigned char>(c)] = true;
        for (int letter = 'a'; letter <= 'z'; ++letter) table[letter] = table[letter - 0x20] = true;
        return table;
    }();
    return !text.empty() && std::ranges::all_of(text, [&](char c) { return allowed[static_cast<unsigned char>(c)]; });
}
bool is_field_value(std::string_view text) { return text.find_first_of(std::string_view("\r\n\0", 3)) == text.npos; }

/// Calls `visit(item)` with each item of a list, trimmed, until it answers false.
bool for_each_item(std::string_view list, auto&& visit) {
    while (true) {
        const std::size_t comma = list.find(',');
        if (!visit(trim(list.substr(0, comma)))) return false;
        if (comma == list.npos) return true;
        list.remove_prefix(comma + 1);
    }
}

std::optional<std::uint64_t> read_number(std::string_view digits, int radix) {
    std::uint64_t value = 0;
    const char* const end = digits.data() + digits.size();
    const auto [behind, error] = std::from_chars(digits.data(), end, value, radix);
    // Nobody sends what lies beyond the integers that scripts can count.
    if (error != std::errc() || behind != end || value > (1ull << 53)) return std::nullopt;
    return value;
}

/// Calls `visit(name, value, line)` for each line that has a colon behind its first character; false ends it.
bool for_each_field(std::string_view lines, auto&& visit) {
    while (!lines.empty()) {
        const std::string_view line = lines.substr(0, lines.find(line_end));
        lines.remove_prefix(std::min(lines.size(), line.size() + line_end.size()));
        const std::size_t colon = line.find(':');
        if (colon == line.npos || colon == 0) continue;
        if (!visit(trim(line.substr(0, colon)), trim(line.substr(colon + 1)), line)) return false;
    }
    return true;
}

/// Makes the head of a text whose first line is split already.
class HeadBuilder {
public:
    explicit HeadBuilder(std::string text) { head.text = std::move(text); }

    std::string_view take_first_line() {
        const std::string_view text = head.text;
        const std::size_t end = std::min(text.find(line_end), text.size());
        const std::size_t start = std::min(end + line_end.size(), text.size());
        std::size_t lines_end = text.ends_with("\r\n\r\n") ? text.size() - line_end.size() : text.size();
        head.lines = {static_cast<std::uint32_t>(start), static_cast<std::uint32_t>(std::max(start, lines_end))};
        return text.substr(0, end);
    }
    HttpHead::Range range(std::string_view part) const {
        const auto start = static_cast<std::uint32_t>(part.data() - head.text.data());
        return {start, start + static_cast<std::uint32_t>(part.size())};
    }
    void add_field(std::string_view name, std::string_view value) {
        head.fields.emplace_back(range(name), range(value));
    }

    HttpHead head;
};

/// The one number that all Content-Length fields name; none if they differ. Without such fields `missing` is set.
std::optional<std::uint64_t> content_length(const HttpHead& head, bool& missing) {
    std::optional<std::uint64_t> length;
    bool good = true;
    missing = true;
    head.for_each_value("content-length", [&](std::string_view value) {
        const auto number = read_number(value, 10);
        good = good && number && (missing || number == length);
        length = number;
        missing = false;
    });
    return good ? length : std::nullopt;
}

}

std::optional<std::size_t> http_head_length(std::string_view input, std::size_t from) {
    const std::size_t end = input.find("\r\n\r\n", from > 3 ? from - 3 : 0);
    return end == input.npos ? std::nullopt : std::optional(end + 4);
}

bool HttpHead::is_named(std::string_view field, std::string_view name) { return equals_lower(field, name); }

bool HttpHead::lists(std::string_view name, std::string_view item) const {
    bool found = false;
    for_each_value(name, [&](std::string_view value) {
        found = found || !for_each_item(value, [&](std::string_view each) { return !equals_lower(each, item); });
    });
    return found;
}

std::uint32_t HttpHead::status() const { return static_cast<std::uint32_t>(*read_number((*this)[first[1]], 10)); }

bool HttpHead::keeps_alive() const {
    if (lists("connection", "close")) return false;
    const std::string_view version = (*this)[first[2]];
    return version.empty() || version == "HTTP/1.1" || lists("connection", "keep-alive");
}

std::optional<HttpHead> parse_http_request(std::string text) {
    HeadBuilder builder(std::move(text));
    std::string_view line = builder.take_first_line();
    if (!is_field_value(line)) return std::nullopt;  // others may take a line feed for its end, and see one more field
    for (HttpHead::Range& part : builder.head.first) {
        const std::string_view word = line.substr(0, line.find(' '));
        part = builder.range(word);
        line.remove_prefix(std::min(line.size(), word.size() + 1));
    }
    HttpHead& head = builder.head;
    const std::string_view method = head[head.first[0]], target = head[head.first[1]];
    for (const std::string_view refused : {"connect", "trace", "track"}) {
        if (equals_lower(method, refused)) return std::nullopt;
    }
    const bool has_path = target.starts_with('/') || equals_lower(target.substr(0, 7), "http://");
    if (!is_token(method) || !has_path) return std::nullopt;

    const bool good =
        for_each_field(head[head.lines], [&](std::string_view name, std::string_view value, std::string_view line) {
            if (!is_token(name) || !is_field_value(value)) return false;
            const bool is_plain = line.starts_with(name) && line[name.size()] == ':';
            if (!is_plain && (equals_lower(name, "content-length") || equals_lower(name, "transfer-encoding")))
                return false;
            builder.add_field(name, value);
            return true;
        });
    return good ? std::optional(std::move(head)) : std::nullopt;
}

std::optional<HttpHead> parse_http_response(std::string text) {
    HeadBuilder builder(std::move(text));
    const std::string_view line = builder.take_first_line();
    const std::size_t blank = line.find(' ');
    if (!line.starts_with("HTTP/") || blank == line.npos) return std::nullopt;
    const std::string_view rest = line.substr(blank + 1);
    const std::string_view status = rest.substr(0, rest.find(' '));
    const std::string_view reason = rest.substr(std::min(rest.size(), status.size() + 1));
    if (status.size() != 3 || !read_number(status, 10) || !is_field_value(reason)) return std::nullopt;

    HttpHead& head = builder.head;
    head.first = {builder.range(line.substr(0, blank)), builder.range(status), builder.range(reason)};
    for_each_field(head[head.lines], [&](std::string_view name, std::string_view value, std::string_view) {
        if (is_token(name) && is_field_value(value)) builder.add_field(name, value);
        return true;
    });
    return std::move(head);
}

std::vector<std::pair<std::string_view, std::string_view>> split_http_fields(std::string_view lines) {
    std::vector<std::pair<std::string_view, std::string_view>> fields;
    for_each_field(lines, [&](std::string_view name, std::string_view value, std::string_view) {
        if (is_token(name) && is_field_value(value)) fields.emplace_back(name, value);
        return true;
    });
    return fields;
}

std::string http_target_path(std::string_view target) {
    if (target.starts_with('/')) return std::string(target);
    target.remove_prefix(std::string_view("http://").size());
    const std::size_t path = target.find_first_of("/?#");
    if (path == target.npos) return "/";
    return (target[path] == '/' ? "" : "/") + std::string(target.substr(path));
}

// --- Framing

std::optional<HttpFraming> framing_of_request(const HttpHead& head) {
    std::size_t codings = 0;
    bool only_chunked = true, without_length = true;
    head.for_each_value("transfer-encoding", [&](std::string_view value) {
        for_each_item(value, [&](std::string_view coding) {
            return ++codings, only_chunked = only_chunked && equals_lower(coding, "chunked");
        });
    });
    const auto length = content_length(head, without_length);
    if (!without_length && !length) return std::nullopt;
    if (codings > 0) {
        // HTTP/1.0 knows no codings: a proxy in front may have seen another end.
        if (codings > 1 || !only_chunked || head[head.first[2]] == "HTTP/1.0") return std::nullopt;
        return HttpFraming{.kind = HttpFraming::Chunked, .closes = !without_length};
    }
    if (length.value_or(0) == 0) return HttpFraming();
    if (!may_have_body(head)) return std::nullopt;
    return HttpFraming{.kind = HttpFraming::Length, .length = *length};
}

bool may_have_body(const HttpHead& request) {
    const std::string_view method = request[request.first[0]];
    return !equals_lower(method, "get") && !equals_lower(method, "head");
}

std::optional<HttpFraming> framing_of_response(const HttpHead& head, bool to_head) {
    const std::uint32_t status = head.status();
    if (to_head || status < 200 || status == 204 || status == 304) return HttpFraming();
    bool without_length = true;
    const auto length = content_length(head, without_length);
    if (head.lists("transfer-encoding", "chunked"))
        return HttpFraming{.kind = HttpFraming::Chunked, .closes = !without_length};
    if (without_length) return HttpFraming{.kind = HttpFraming::ToEnd, .closes = true};
    if (!length) return std::nullopt;
    return HttpFraming{.kind = HttpFraming::Length, .length = *length};
}

// --- Bodies

HttpBodyReader::HttpBodyReader(HttpFraming framing) : framing_(framing), left_(framing.length) {
    const bool empty = framing.kind == HttpFraming::None || (framing.kind == HttpFraming::Length && left_ == 0);
    if (empty) state_ = State::End;
}

HttpBodyReader::State HttpBodyReader::read(std::string& input, std::string& output) {
    if (state_ != State::Open || input.empty()) return state_;
    std::size_t taken = 0;
    if (framing_.kind == HttpFraming::Chunked) {
        state_ = read_chunks(input, taken, output);
    } else {
        taken = framing_.kind == HttpFraming::ToEnd ? input.size() : std::min<std::uint64_t>(left_, input.size());
        if (framing_.kind == HttpFraming::Length && (left_ -= taken) == 0) state_ = State::End;
        if (output.empty() && taken == input.size()) {  // the usual piece of a large body: nothing is copied
            output.swap(input);
            return state_;
        }
        output.append(input, 0, taken);
    }
    input.erase(0, taken);
    return state_;
}

/// Reads whole lines and whatever has arrived of the data; `at` moves behind that.
HttpBodyReader::State HttpBodyReader::read_chunks(std::string_view input, std::size_t& at, std::string& output) {
    while (true) {
        if (expected_ == Expected::Data) {
            const std::size_t size = std::min<std::uint64_t>(left_, input.size() - at);
            output.append(input.substr(at, size));
            at += size;
            if ((left_ -= size) > 0) return State::Open;
            expected_ = Expected::DataEnd;
        }
        if (expected_ == Expected::DataEnd) {
            const std::string_view end = input.substr(at, line_end.size());
            if (!line_end.starts_with(end)) return State::Corrupt;
            if (end != line_end) return State::Open;
            at += line_end.size();
            expected_ = Expected::Size;
        }
        const std::string_view rest = input.substr(at);
        const std::size_t length = rest.find(line_end);
        if (length == rest.npos) return rest.size() > longest_size_line ? State::Corrupt : State::Open;
        const std::string_view line = rest.substr(0, length);
        at += length + line_end.size();
        if (expected_ == Expected::Trailer) {
            if (line.empty()) return State::End;
            if ((trailer_bytes_ += line.size()) > longest_trailer) return State::Corrupt;
            continue;
        }
        // A line feed alone ends the line for some readers, who would see other chunks.
        const auto size = read_number(trim(line.substr(0, line.find(';'))), 16);
        if (!size || !is_field_value(line)) return State::Corrupt;
        left_ = *size;
        expected_ = left_ > 0 ? Expected::Data : Expected::Trailer;
    }
}

}
