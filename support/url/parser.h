#pragma once

#include <string>
#include <string_view>

#include "support/url/scheme.h"
#include "support/url/url.h"

namespace quillmere {

/// Parses one URL. The standard's state machine runs as straight code: a URL falls apart at its first "#", the first
/// "?" before it and the slashes behind the scheme, and each part is written to the result in its final form.
class UrlParser {
public:
    explicit UrlParser(const Url* base) : base_(base) {}
    bool run(std::string_view input);

    Url url;
    std::string_view error;

    /// The input without tabs and line breaks, which mean nothing in a URL; `storage` holds it when there are any.
    static std::string_view without_breaks(std::string_view input, std::string& storage);
    /// Appends the segments of `text`, which stands behind the path's first slash, to the path that begins at `start`.
    static void append_path(std::string& result, std::size_t start, std::string_view text, const SpecialScheme* scheme);
    /// Appends ":" and the port, or nothing for the scheme's default; false when it is no port.
    static bool append_port(std::string& result, std::string_view digits, const SpecialScheme* scheme);

private:
    bool fail(std::string_view text) { return error = text, false; }
    bool is_slash(char byte) const { return byte == '/' || (byte == '\\' && scheme_ != nullptr); }
    bool is_file() const { return scheme_ != nullptr && scheme_->name == "file"; }
    std::string_view skip_slashes(std::string_view text) const;

    void copy_base(Url::Mark end);
    bool parse_with_scheme(std::string_view rest);
    bool parse_relative(std::string_view rest);
    bool parse_file(std::string_view rest);
    bool parse_authority(std::string_view rest);
    bool finish_path(std::string_view text);
    bool finish_opaque(std::string_view text);
    bool finish_reference(std::string_view rest, bool drop_last);
    bool finish();

    void set_marks(Url::Mark first, Url::Mark last) {
        for (int i = first; i <= last; ++i) url.marks_[i] = static_cast<std::uint32_t>(url.href_.size());
    }

    const Url* base_;
    const SpecialScheme* scheme_ = nullptr;
    std::string_view query_, fragment_;  // with "?" and "#"; empty for none
};

}
