#include "io/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "support/error.h"
#include "support/utf.h"

namespace quillmere {

std::expected<std::string, FileFailure> read_file(const std::filesystem::path& path) {
    const auto fail = [](bool opened) { return std::unexpected(FileFailure{errno, system_error_text(errno), opened}); };
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return fail(false);
    const struct Closer {
        int file;
        ~Closer() { close(file); }
    } closer{file};
    // The size is asked for first, so that the text never moves. Pipes and files that the system makes up tell none.
    struct stat status;
    std::string text;
    for (std::size_t step = fstat(file, &status) == 0 ? status.st_size + 1 : 1;;
         step = std::max<std::size_t>(step, 64 << 10)) {
        ssize_t count = 0;
        const std::size_t size = text.size();
        text.resize_and_overwrite(size + step, [&](char* data, std::size_t) {
            count = read(file, data + size, step);
            return size + static_cast<std::size_t>(std::max<ssize_t>(count, 0));
        });
        if (count == 0) return text;
        if (count < 0 && errno != EINTR) return fail(true);
    }
}

std::expected<std::string, FileFailure> read_text_file(const std::filesystem::path& path) {
    auto text = read_file(path);
    if (text && !utf::is_valid_utf8(*text))
        return std::unexpected(FileFailure{0, "stream did not contain valid UTF-8", true});
    return text;
}

}
