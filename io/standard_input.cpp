#include "io/standard_input.h"

#include <poll.h>
#include <unistd.h>

#include <mutex>

namespace quillmere {

namespace {

constinit std::mutex mutex;
/// What has been read ahead; no destructor runs while a thread may be reading.
std::string& ahead() {
    static std::string& text = *new std::string;
    return text;
}

Io<std::string> read_system(std::size_t most) {
    std::string bytes;
    ssize_t size = 0;
    bytes.resize_and_overwrite(most, [&](char* at, std::size_t) {
        while ((size = read(STDIN_FILENO, at, most)) < 0) {
            pollfd input{.fd = STDIN_FILENO, .events = POLLIN, .revents = 0};
            if (errno == EAGAIN)
                poll(&input, 1, -1);  // another process has made it non-blocking
            else if (errno != EINTR)
                break;
        }
        return static_cast<std::size_t>(std::max<ssize_t>(size, 0));
    });
    if (size < 0) return std::unexpected(system_error());
    return bytes;
}

}

Io<std::optional<std::string>> read_line() {
    const std::lock_guard lock(mutex);
    std::string& text = ahead();
    for (std::size_t searched = 0;;) {
        const std::size_t end = text.find('\n', searched);
        if (end != text.npos) {
            std::string line = text.substr(0, end);
            text.erase(0, end + 1);
            return line;
        }
        searched = text.size();
        const Io<std::string> more = read_system(4096);
        if (!more) return std::unexpected(more.error());
        if (more->empty()) return text.empty() ? std::nullopt : std::optional(std::exchange(text, {}));
        text += *more;
    }
}

Io<std::string> read_input(std::size_t most) {
    const std::lock_guard lock(mutex);
    std::string& text = ahead();
    if (text.empty()) return read_system(most);
    std::string bytes = text.substr(0, most);
    text.erase(0, bytes.size());
    return bytes;
}

bool has_read_ahead() {
    const std::unique_lock lock(mutex, std::try_to_lock);  // a thread that reads has found nothing
    return lock && !ahead().empty();
}

}
