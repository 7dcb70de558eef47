#pragma once

#include <string>
#include <string_view>

namespace quillmere {

/// The URL Standard's host parser, which appends the host's serialisation: a domain (lower case, in its ASCII form), an
/// IPv4 address or an IPv6 address in brackets; with `special` false an opaque host. Answers an empty text, or why the
/// host is none; then something may have been appended.
std::string_view append_host(std::string& result, std::string_view text, bool special);

}
