#pragma once

#include <string_view>

// What a distributor may set with -D. A build that names no service asks none.

#ifndef QUILLMERE_RELEASE_API
#define QUILLMERE_RELEASE_API ""  // scheme and host of the release service's REST API
#endif
#ifndef QUILLMERE_RELEASE_OWNER
#define QUILLMERE_RELEASE_OWNER ""  // the account that owns the repository there
#endif
#ifndef QUILLMERE_RELEASE_HOST
#define QUILLMERE_RELEASE_HOST "the release service"  // its name in a help text
#endif

namespace quillmere {

constexpr std::string_view program_version = "0.2.0";

#ifdef __aarch64__
constexpr std::string_view processor = "aarch64", release_asset = "quillmere-linux-arm64";
#else
constexpr std::string_view processor = "x86_64", release_asset = "quillmere-linux-amd64";
#endif

}
