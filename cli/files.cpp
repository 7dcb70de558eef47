/*
 * Reads a whole file as UTF-8 text, with the system's error number on failure, and on top of that
 * turns the number into an error kind that names the file.
 */
#include "cli/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "support/utf.h"

namespace quillmere {

std::expected<std::string, FileFailure> read_text_file(const std::filesystem::path& path) {
    // Reads errno while the return value is built, before Closer runs, so close cannot replace the
    // number.
    const auto fail = [] { return std::unexpected(FileFailure{errno, system_error_text(errno)}); };
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return fail();
    const struct Closer {
        int file;
        ~Closer() { close(file); }
    } closer{file};
    struct stat status;
    std::string text;
    // The extra byte keeps the step above zero for a file of size 0, since a read of no bytes
    // would look like the end. Later steps are at least 64 KiB.
    for (std::size_t step = fstat(file, &status) == 0 ? status.st_size + 1 : 1;;
         step = std::max<std::size_t>(step, 64 << 10)) {
        ssize_t count = 0;
        const std::size_t size = text.size();
        text.resize_and_overwrite(size + step, [&](char* data, std::size_t) {
            count = read(file, data + size, step);
            return size + static_cast<std::size_t>(std::max<ssize_t>(count, 0));
        });
        if (count == 0) break;
        if (count < 0 && errno != EINTR) return fail();
    }
    // Checked once at the end, because a read can stop in the middle of a character.
    if (!utf::is_valid_utf8(text)) return std::unexpected(FileFailure{0, "stream did not contain valid UTF-8"});
    return text;
}

std::expected<std::string, CoreError> read_source_file(const std::filesystem::path& path) {
    auto text = read_text_file(path);
    if (text) return std::move(*text);
    const std::string name = utf::to_valid_utf8(path.string());
    switch (text.error().number) {
        case ENOENT: return std::unexpected(make_error(ErrorKind::FileNotFound, {name}, {text.error().text}));
        case EACCES:
        case EPERM:
            return std::unexpected(
                make_error(ErrorKind::PermissionDenied, {"reading file " + name}, {text.error().text}));
        default: return std::unexpected(make_error(ErrorKind::FileReadError, {name}, {text.error().text}));
    }
}

}
