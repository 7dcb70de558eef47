#pragma once

#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "support/compress.h"

namespace quillmere {

/// What a decoder may produce in all: a small answer must not fill the memory.
constexpr std::uint64_t most_decoded_bytes = 100 * 1024 * 1024;

/// A name of HTTP's Content-Encoding as it is compared: in lower case, without blanks around it.
std::string coding_name(std::string_view text);
/// The format behind a name, however it is written; none for one that isn't known, "identity" among them.
std::optional<Compression> compression_of(std::string_view coding);

/// A decoder for a body that arrives in pieces.
std::unique_ptr<Decompressor> make_content_decoder(Compression format);

/// The whole body decoded. One whose coding isn't known stays as it is. The error names the coding.
std::expected<std::string, std::string> decode_content(std::string_view body, std::string_view coding);

}
