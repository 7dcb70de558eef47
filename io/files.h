#pragma once

#include <expected>
#include <filesystem>
#include <string>

namespace quillmere {

struct FileFailure {
    int number;  // the system's error number; 0: the text is no UTF-8
    std::string text;
    bool opened;
};

/// All bytes of a file.
std::expected<std::string, FileFailure> read_file(const std::filesystem::path& path);
/// The same for a file that must be UTF-8.
std::expected<std::string, FileFailure> read_text_file(const std::filesystem::path& path);

}
