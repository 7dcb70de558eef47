#pragma once

#include <cstdint>
#include <string_view>

namespace quillmere {

/// A scheme that the URL Standard calls special, and its default port (0: none).
struct SpecialScheme {
    std::string_view name;
    std::uint16_t port;
};

inline constexpr SpecialScheme special_schemes[] = {{"https", 443}, {"http", 80}, {"file", 0},
                                                    {"wss", 443},   {"ws", 80},   {"ftp", 21}};

/// Null when the scheme, in lower case, is not special.
constexpr const SpecialScheme* find_special_scheme(std::string_view name) {
    for (const SpecialScheme& scheme : special_schemes) {
        if (scheme.name == name) return &scheme;
    }
    return nullptr;
}

}
