#pragma once

#include <expected>
#include <filesystem>
#include <string>

#include "support/error.h"

namespace quillmere {

struct FileFailure {
    int number;  // the system's error number; 0: the text is no UTF-8
    std::string text;
};

/// The content of a file of UTF-8 text.
std::expected<std::string, FileFailure> read_text_file(const std::filesystem::path& path);

/// The same for a script that a user named, with the error that a user sees.
std::expected<std::string, CoreError> read_source_file(const std::filesystem::path& path);

}
