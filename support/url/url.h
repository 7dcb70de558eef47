#pragma once

// URLs as the URL Standard has them. All texts are well-formed UTF-8.

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

namespace quillmere {

/// A parsed URL: its serialisation, and where each part of it stands.
class Url {
public:
    /// The parsed URL, or why the input is none.
    static std::expected<Url, std::string_view> parse(std::string_view input, const Url* base = nullptr);

    const std::string& href() const { return href_; }
    std::string_view scheme() const { return between(0, mark(SchemeEnd)); }
    std::string_view username() const;
    std::string_view password() const;
    std::string_view host() const { return between(mark(HostStart), mark(HostEnd)); }  // without the port
    std::string_view host_and_port() const;
    std::string_view port() const;  // decimal; empty for none and for the scheme's default
    std::string_view path() const { return between(mark(PathStart), mark(PathEnd)); }
    std::string_view search() const { return between(mark(PathEnd), mark(QueryEnd)); }  // with "?"; empty for none
    std::string_view hash() const { return between(mark(QueryEnd), href_.size()); }     // with "#"; empty for none
    std::string_view query() const { return search().substr(!search().empty()); }
    std::string_view fragment() const { return hash().substr(!hash().empty()); }

    /// Scheme, host and port; empty for a URL without a host.
    std::string origin() const;

    /// Whether an authority stands behind the scheme. Its host may be empty.
    bool has_authority() const { return mark(HostStart) > mark(SchemeEnd) + 1; }
    bool has_opaque_path() const { return !has_authority() && !path().starts_with('/'); }
    /// Whether the scheme is http, https, ws, wss, ftp or file.
    bool is_special() const;

    // The setters of scripts. A value that does not fit leaves the URL as it is.

    void set_protocol(std::string_view value);  // up to its first ":"
    void set_username(std::string_view value);
    void set_password(std::string_view value);
    /// A host, with a port behind its last ":" that is not in brackets.
    void set_host(std::string_view value);
    /// Takes what stands before the first ":" and keeps the port.
    void set_hostname(std::string_view value);
    /// Takes a whole decimal number, with or without "+"; an empty value removes the port.
    void set_port(std::string_view value);
    void set_pathname(std::string_view value);
    void set_search(std::string_view value);
    void set_hash(std::string_view value);  // "" and "#" remove the fragment

    bool operator==(const Url& other) const { return href_ == other.href_; }

private:
    friend class UrlParser;

    // https://user:password@host:80/path?query#fragment
    //      |      |        |   |   |    |     |
    //      |      |        |   |   |    |     QueryEnd
    //      |      |        |   |   |    PathEnd
    //      |      |        |   |   PathStart
    //      |      |        |   HostEnd
    //      |      |        HostStart, behind the "@"
    //      |      UsernameEnd
    //      SchemeEnd
    //
    // Without an authority the three marks after SchemeEnd stand behind the ":". Then a path that begins with "//" has
    // "/." before it, so that it is not taken for an authority; PathStart stands behind that.
    enum Mark { SchemeEnd, UsernameEnd, HostStart, HostEnd, PathStart, PathEnd, QueryEnd, MarkCount };

    std::size_t mark(Mark name) const { return marks_[name]; }
    std::string_view between(std::size_t begin, std::size_t end) const {
        return std::string_view(href_).substr(begin, end - begin);
    }
    /// Puts `text` in place of [begin, end); the marks from `first` on move along.
    void replace(std::size_t begin, std::size_t end, std::string_view text, Mark first);
    void replace_credentials(std::string_view username, std::string_view password);
    bool can_have_credentials() const { return !host().empty() && scheme() != "file"; }

    std::string href_;
    std::array<std::uint32_t, MarkCount> marks_{};
};

/// The URL of an absolute path of the file system.
std::optional<Url> url_of_file(std::string_view path);

/// The path behind a file URL; nothing for another scheme, a foreign host or a path with a zero byte.
std::optional<std::string> path_of_file(const Url& url);

}
