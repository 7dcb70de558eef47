#pragma once

#include <sys/types.h>

#include <filesystem>
#include <optional>
#include <span>

#include "io/io_error.h"

namespace quillmere {

struct FileFailure {
    int number;  // the system's error number; 0: the text is no UTF-8
    std::string text;
};

/// All bytes of a file.
std::expected<std::string, FileFailure> read_file(const std::filesystem::path& path);
/// The same for a file that must be UTF-8.
std::expected<std::string, FileFailure> read_text_file(const std::filesystem::path& path);

/// All that an open file still has; ENOMEM when that is more than `most` bytes. `expected`: how much it may be.
Io<std::string> read_rest(int file, std::size_t expected, std::size_t most = std::string::npos);
/// Reads until the place is full or the file ends. Answers how many bytes there were.
Io<std::size_t> read_into(int file, std::span<std::byte> place);

/// Makes the file anew.
Io<> write_file(const char* path, std::string_view content);
/// Copies content and permissions; an existing file is replaced.
Io<> copy_file(const char* from, const char* to);
/// Makes a folder and those above it, as far as they are missing.
Io<> make_folders(const std::string& path, mode_t mode);
/// Deletes a file, a link or a folder, which must be empty unless `with_contents`. Links are not followed.
Io<> remove_path(const char* path, bool with_contents);

/// A folder among the system's temporary files that only this user can enter; it is made when it is missing. Where the
/// name is taken by a folder that others own or can write to, it is `NAME-<user id>`; none: that name is taken, too.
std::optional<std::filesystem::path> private_folder(const std::string& name);

}
