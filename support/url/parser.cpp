#include "support/url/parser.h"

#include <charconv>

#include "support/ascii.h"
#include "support/url/host.h"
#include "support/url/percent.h"

namespace quillmere {

namespace {

std::size_t find_slash(std::string_view text, bool special) {
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '/' || (text[i] == '\\' && special)) return i;
    }
    return text.npos;
}

/// "C:" or "C|".
bool is_drive_letter(std::string_view text) {
    return text.size() == 2 && is_letter(text[0]) && (text[1] == ':' || text[1] == '|');
}

bool starts_with_drive_letter(std::string_view text) {
    return is_drive_letter(text.substr(0, 2)) && (text.size() == 2 || text[2] == '/' || text[2] == '\\');
}

/// The number of dots of a segment that names its own folder (1) or the one above (2), else 0.
int dots(std::string_view segment) {
    int count = 0;
    while (!segment.empty() && count < 3) {
        if (segment[0] == '.') {
            segment.remove_prefix(1);
        } else if (segment.starts_with("%2e") || segment.starts_with("%2E")) {
            segment.remove_prefix(3);
        } else {
            return 0;
        }
        ++count;
    }
    return count < 3 ? count : 0;
}

/// Removes the last segment, but never a drive letter.
void shorten_path(std::string& result, std::size_t start, bool file) {
    const std::string_view path = std::string_view(result).substr(start);
    if (path.empty() || (file && path.size() == 3 && is_letter(path[1]) && path[2] == ':')) return;
    result.resize(start + path.rfind('/'));
}

}

std::string_view UrlParser::without_breaks(std::string_view input, std::string& storage) {
    const auto is_break = [](char byte) { return byte == '\t' || byte == '\n' || byte == '\r'; };
    bool found = false;
    for (const char byte : input) found |= is_break(byte);
    if (!found) return input;
    storage = input;
    std::erase_if(storage, is_break);
    return storage;
}

void UrlParser::append_path(std::string& result, std::size_t start, std::string_view text,
                            const SpecialScheme* scheme) {
    const bool file = scheme != nullptr && scheme->name == "file";
    for (;;) {
        const std::size_t end = find_slash(text, scheme != nullptr);
        const std::string_view segment = text.substr(0, end);
        const bool last = end == text.npos;
        if (const int count = dots(segment)) {
            if (count == 2) shorten_path(result, start, file);
            if (last) result += '/';
        } else {
            const bool drive = file && result.size() == start && is_drive_letter(segment);
            result += '/';
            append_percent_encoded(result, segment, EncodeSet::Path);
            if (drive) result.back() = ':';
        }
        if (last) return;
        text.remove_prefix(end + 1);
    }
}

bool UrlParser::append_port(std::string& result, std::string_view digits, const SpecialScheme* scheme) {
    std::uint16_t port = 0;
    const char* const end = digits.data() + digits.size();
    const auto [parsed, status] = std::from_chars(digits.data(), end, port);
    if (parsed != end || status != std::errc()) return false;
    if (scheme == nullptr || scheme->port != port) result += ':' + std::to_string(port);
    return true;
}

bool UrlParser::run(std::string_view input) {
    if (input.size() > 0x10000000) return fail("too long");
    while (!input.empty() && static_cast<unsigned char>(input.front()) <= ' ') input.remove_prefix(1);
    while (!input.empty() && static_cast<unsigned char>(input.back()) <= ' ') input.remove_suffix(1);
    std::string storage;
    input = without_breaks(input, storage);
    url.href_.reserve(input.size() + 16);

    const std::size_t hash = std::min(input.find('#'), input.size());
    fragment_ = input.substr(hash);
    input = input.substr(0, hash);
    const std::size_t question = std::min(input.find('?'), input.size());
    query_ = input.substr(question);
    input = input.substr(0, question);

    std::size_t colon = 0;
    while (colon < input.size() && (is_letter(input[colon]) || is_digit(input[colon]) || input[colon] == '+' ||
                                    input[colon] == '-' || input[colon] == '.')) {
        ++colon;
    }
    if (colon < input.size() && input[colon] == ':' && is_letter(input[0])) {
        for (const char byte : input.substr(0, colon)) url.href_ += to_lower(byte);
        scheme_ = find_special_scheme(url.href_);
        set_marks(Url::SchemeEnd, Url::SchemeEnd);
        url.href_ += ':';
        set_marks(Url::UsernameEnd, Url::HostEnd);
        return parse_with_scheme(input.substr(colon + 1));
    }

    if (base_ == nullptr) return fail("relative URL without a base");
    if (base_->has_opaque_path()) {
        if (!input.empty() || !query_.empty() || fragment_.empty()) return fail("the base URL takes no relative URLs");
        query_ = base_->search();
        copy_base(Url::PathEnd);
        return finish();
    }
    scheme_ = find_special_scheme(base_->scheme());
    return is_file() ? parse_file(input) : parse_relative(input);
}

std::string_view UrlParser::skip_slashes(std::string_view text) const {
    while (!text.empty() && is_slash(text[0])) text.remove_prefix(1);
    return text;
}

/// Begins the result with the base URL up to a mark. The "/." before a path is left out; `finish` puts it back.
void UrlParser::copy_base(Url::Mark end) {
    url.marks_ = base_->marks_;
    url.href_ = base_->href_.substr(0, base_->marks_[end]);
    if (!base_->has_authority() && end >= Url::PathStart) {
        url.href_.erase(base_->marks_[Url::HostEnd], base_->marks_[Url::PathStart] - base_->marks_[Url::HostEnd]);
        url.marks_[Url::PathStart] = base_->marks_[Url::HostEnd];
    }
}

bool UrlParser::parse_with_scheme(std::string_view rest) {
    if (scheme_ == nullptr) {
        if (rest.starts_with("//")) return parse_authority(rest.substr(2));
        set_marks(Url::PathStart, Url::PathStart);
        return rest.starts_with('/') ? finish_path(rest.substr(1)) : finish_opaque(rest);
    }
    const bool same = base_ != nullptr && base_->scheme() == scheme_->name;
    if (is_file()) {
        if (!same) base_ = nullptr;
        return parse_file(rest);
    }
    if (same && !rest.starts_with("//")) return parse_relative(rest);
    return parse_authority(skip_slashes(rest));
}

bool UrlParser::parse_relative(std::string_view rest) {
    if (rest.empty() || !is_slash(rest[0])) return finish_reference(rest, true);
    rest.remove_prefix(1);
    if (!rest.empty() && is_slash(rest[0])) {
        copy_base(Url::SchemeEnd);
        url.href_ += ':';
        return parse_authority(scheme_ != nullptr ? skip_slashes(rest) : rest.substr(1));
    }
    copy_base(Url::PathStart);
    return finish_path(rest);
}

/// A relative URL that does not begin with a slash: keeps the base's path, without its last segment when `drop_last`.
bool UrlParser::finish_reference(std::string_view rest, bool drop_last) {
    copy_base(Url::PathEnd);
    if (rest.empty()) {
        if (query_.empty()) query_ = base_->search();
        return finish();
    }
    if (drop_last) {
        shorten_path(url.href_, url.marks_[Url::PathStart], is_file());
    } else {
        url.href_.resize(url.marks_[Url::PathStart]);
    }
    return finish_path(rest);
}

bool UrlParser::parse_file(std::string_view rest) {
    const bool slash = !rest.empty() && is_slash(rest[0]);
    if (!slash && base_ != nullptr) return finish_reference(rest, !starts_with_drive_letter(rest));
    url.href_ = "file://";
    url.marks_[Url::SchemeEnd] = 4;
    set_marks(Url::UsernameEnd, Url::PathStart);
    if (!slash) return finish_path(rest);
    rest.remove_prefix(1);
    if (!rest.empty() && is_slash(rest[0])) {
        rest.remove_prefix(1);
        const std::string_view host = rest.substr(0, find_slash(rest, true));
        if (is_drive_letter(host)) return finish_path(rest);
        if (!host.empty()) {
            if (const auto reason = append_host(url.href_, host, true); !reason.empty()) return fail(reason);
            if (url.href_ == "file://localhost") url.href_.resize(7);
            rest.remove_prefix(host.size());
        }
        set_marks(Url::HostEnd, Url::PathStart);
        return finish_path(rest.substr(!rest.empty()));
    }
    if (base_ != nullptr) {
        url.href_ += base_->host();
        set_marks(Url::HostEnd, Url::PathStart);
        const std::string_view drive = base_->path().substr(0, 3);
        if (!starts_with_drive_letter(rest) && drive.size() == 3 && is_letter(drive[1]) && drive[2] == ':' &&
            (base_->path().size() == 3 || base_->path()[3] == '/')) {
            url.href_ += drive;
        }
    }
    return finish_path(rest);
}

bool UrlParser::parse_authority(std::string_view rest) {
    url.href_ += "//";
    set_marks(Url::UsernameEnd, Url::HostStart);
    const std::size_t end = std::min(find_slash(rest, scheme_ != nullptr), rest.size());
    std::string_view host = rest.substr(0, end);
    rest = rest.substr(end);

    if (const std::size_t at = host.rfind('@'); at != host.npos) {
        const std::string_view credentials = host.substr(0, at);
        host.remove_prefix(at + 1);
        const std::size_t colon = std::min(credentials.find(':'), credentials.size());
        append_percent_encoded(url.href_, credentials.substr(0, colon), EncodeSet::Userinfo);
        set_marks(Url::UsernameEnd, Url::UsernameEnd);
        if (colon + 1 < credentials.size()) {
            url.href_ += ':';
            append_percent_encoded(url.href_, credentials.substr(colon + 1), EncodeSet::Userinfo);
        }
        if (url.href_.size() > url.marks_[Url::SchemeEnd] + 3) url.href_ += '@';
        set_marks(Url::HostStart, Url::HostStart);
        if (host.empty()) return fail("empty host");
    }

    std::size_t colon = host.size();
    bool in_brackets = false;
    for (std::size_t i = 0; i < host.size(); ++i) {
        if (host[i] == '[') in_brackets = true;
        if (host[i] == ']') in_brackets = false;
        if (host[i] == ':' && !in_brackets) {
            colon = i;
            break;
        }
    }
    if (colon == 0 && (scheme_ != nullptr || !host.empty())) return fail("empty host");
    if (const auto reason = append_host(url.href_, host.substr(0, colon), scheme_ != nullptr); !reason.empty()) {
        return fail(reason);
    }
    set_marks(Url::HostEnd, Url::HostEnd);
    if (colon + 1 < host.size() && !append_port(url.href_, host.substr(colon + 1), scheme_)) {
        return fail("invalid port number");
    }
    set_marks(Url::PathStart, Url::PathStart);
    if (scheme_ == nullptr && rest.empty()) return finish();
    return finish_path(rest.substr(!rest.empty()));
}

bool UrlParser::finish_path(std::string_view text) {
    append_path(url.href_, url.marks_[Url::PathStart], text, scheme_);
    return finish();
}

bool UrlParser::finish_opaque(std::string_view text) {
    // A space at the very end would be lost when the URL is parsed again without query and fragment.
    const bool space = text.ends_with(' ') && !(query_.empty() && fragment_.empty());
    append_percent_encoded(url.href_, text.substr(0, text.size() - space), EncodeSet::C0Control);
    if (space) url.href_ += "%20";
    return finish();
}

/// Appends query and fragment behind the finished path.
bool UrlParser::finish() {
    const std::size_t start = url.marks_[Url::PathStart];
    if (!url.has_authority() && url.href_.compare(start, 2, "//") == 0) {
        url.href_.insert(start, "/.");
        url.marks_[Url::PathStart] += 2;
    }
    set_marks(Url::PathEnd, Url::PathEnd);
    append_percent_encoded(url.href_, query_, scheme_ != nullptr ? EncodeSet::SpecialQuery : EncodeSet::Query);
    set_marks(Url::QueryEnd, Url::QueryEnd);
    if (!fragment_.empty()) {
        url.href_ += '#';
        append_percent_encoded(url.href_, fragment_.substr(1), EncodeSet::Fragment);
    }
    return true;
}

}
