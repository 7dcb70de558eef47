#include "support/url/url.h"

#include "support/url/host.h"
#include "support/url/parser.h"
#include "support/url/percent.h"

namespace quillmere {

std::expected<Url, std::string_view> Url::parse(std::string_view input, const Url* base) {
    UrlParser parser(base);
    if (!parser.run(input)) return std::unexpected(parser.error);
    return std::move(parser.url);
}

std::string_view Url::username() const {
    return has_authority() ? between(mark(SchemeEnd) + 3, mark(UsernameEnd)) : std::string_view();
}

std::string_view Url::password() const {
    const std::string_view rest = between(mark(UsernameEnd), mark(HostStart));  // ":password@", "@" or nothing
    return rest.starts_with(':') ? rest.substr(1, rest.size() - 2) : std::string_view();
}

std::string_view Url::host_and_port() const {
    return has_authority() ? between(mark(HostStart), mark(PathStart)) : std::string_view();
}

std::string_view Url::port() const {
    const std::string_view rest = host_and_port().substr(host().size());
    return rest.substr(!rest.empty());
}

std::string Url::origin() const {
    if (host().empty()) return {};
    return std::string(scheme()).append("://").append(host_and_port());
}

bool Url::is_special() const { return find_special_scheme(scheme()) != nullptr; }

void Url::replace(std::size_t begin, std::size_t end, std::string_view text, Mark first) {
    href_.replace(begin, end - begin, text);
    for (int i = first; i < MarkCount; ++i) marks_[i] += static_cast<std::uint32_t>(text.size() - (end - begin));
}

void Url::set_protocol(std::string_view value) {
    std::string storage;
    value = UrlParser::without_breaks(value, storage);
    // The parser knows what a scheme is, and brings it to lower case.
    const auto parsed = parse(std::string(value.substr(0, value.find(':'))) + "://h");
    if (!parsed || parsed->scheme().size() != std::min(value.find(':'), value.size())) return;
    const std::string_view wanted = parsed->scheme();
    const SpecialScheme* const special = find_special_scheme(wanted);
    if ((special != nullptr) != is_special()) return;
    if (wanted == "file" && (mark(HostStart) > mark(SchemeEnd) + 3 || !port().empty())) return;
    if (scheme() == "file" && host().empty()) return;
    replace(0, mark(SchemeEnd), wanted, SchemeEnd);
    if (special != nullptr && port() == std::to_string(special->port)) {
        replace(mark(HostEnd), mark(PathStart), {}, PathStart);
    }
}

void Url::replace_credentials(std::string_view username, std::string_view password) {
    std::string text(username);
    if (!password.empty()) text.append(":").append(password);
    if (!text.empty()) text += '@';
    const std::size_t begin = mark(SchemeEnd) + 3, length = username.size();
    replace(begin, mark(HostStart), text, HostStart);
    marks_[UsernameEnd] = static_cast<std::uint32_t>(begin + length);
}

void Url::set_username(std::string_view value) {
    if (can_have_credentials()) replace_credentials(percent_encode(value, EncodeSet::Userinfo), password());
}

void Url::set_password(std::string_view value) {
    if (can_have_credentials()) replace_credentials(username(), percent_encode(value, EncodeSet::Userinfo));
}

void Url::set_host(std::string_view value) {
    const std::size_t colon = value.rfind(':');
    if (colon == value.npos || (value.starts_with('[') && colon < value.find(']'))) return set_hostname(value);
    set_hostname(value.substr(0, colon));
    set_port(value.substr(colon + 1));
}

void Url::set_hostname(std::string_view value) {
    if (has_opaque_path()) return;
    const bool file = scheme() == "file";
    if (!value.starts_with('[') || !value.ends_with(']')) {
        if (value.starts_with(':')) return;
        value = value.substr(0, value.find(':'));
    }
    std::string host;
    if (!(file && value.empty()) && !append_host(host, value, is_special()).empty()) return;
    if (file && host == "localhost") host.clear();
    // Credentials and ports need a host: the URL could not be parsed again.
    if (host.empty() && (mark(HostStart) > mark(SchemeEnd) + 3 || !port().empty())) return;
    if (has_authority()) return replace(mark(HostStart), mark(HostEnd), host, HostEnd);
    const std::size_t begin = mark(SchemeEnd) + 1;
    replace(begin, mark(PathStart), "//" + host, PathStart);
    marks_[UsernameEnd] = marks_[HostStart] = static_cast<std::uint32_t>(begin + 2);
    marks_[HostEnd] = marks_[PathStart];
}

void Url::set_port(std::string_view value) {
    if (!can_have_credentials()) return;
    std::string text;
    if (!value.empty()) {
        value.remove_prefix(value.starts_with('+'));
        if (!UrlParser::append_port(text, value, find_special_scheme(scheme()))) return;
    }
    replace(mark(HostEnd), mark(PathStart), text, PathStart);
}

void Url::set_pathname(std::string_view value) {
    if (has_opaque_path()) return;
    std::string storage, path;
    value = UrlParser::without_breaks(value, storage);
    const SpecialScheme* const special = find_special_scheme(scheme());
    if (!value.empty() || special != nullptr || !has_authority()) {
        value.remove_prefix(value.starts_with('/') || (special != nullptr && value.starts_with('\\')));
        UrlParser::append_path(path, 0, value, special);
    }
    if (has_authority()) return replace(mark(PathStart), mark(PathEnd), path, PathEnd);
    const std::size_t begin = mark(HostEnd), prefix = path.starts_with("//") ? 2 : 0;
    replace(begin, mark(PathEnd), std::string("/.", prefix) + path, PathEnd);
    marks_[PathStart] = static_cast<std::uint32_t>(begin + prefix);
}

void Url::set_search(std::string_view value) {
    std::string storage, search;
    if (!value.empty()) {
        value = UrlParser::without_breaks(value, storage);
        value.remove_prefix(value.starts_with('?'));
        search = '?';
        append_percent_encoded(search, value, is_special() ? EncodeSet::SpecialQuery : EncodeSet::Query);
    }
    replace(mark(PathEnd), mark(QueryEnd), search, QueryEnd);
}

void Url::set_hash(std::string_view value) {
    href_.resize(mark(QueryEnd));
    if (value.empty() || value == "#") return;
    std::string storage;
    value = UrlParser::without_breaks(value, storage);
    value.remove_prefix(value.starts_with('#'));
    href_ += '#';
    append_percent_encoded(href_, value, EncodeSet::Fragment);
}

std::optional<Url> url_of_file(std::string_view path) {
    if (!path.starts_with('/')) return std::nullopt;
    auto url = Url::parse("file://" + percent_encode(path, EncodeSet::FilePath));
    return url ? std::optional(std::move(*url)) : std::nullopt;
}

std::optional<std::string> path_of_file(const Url& url) {
    if (url.scheme() != "file" || !url.host().empty()) return std::nullopt;
    std::string path = percent_decode(url.path());
    if (path.find('\0') != path.npos) return std::nullopt;
    return path;
}

}
