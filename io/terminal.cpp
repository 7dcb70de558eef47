#include "io/terminal.h"

#include <poll.h>
#include <sys/ioctl.h>
#include <unicode/uchar.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "support/utf.h"

namespace quillmere {

bool colors_enabled(int descriptor) {
    const auto variable = [](const char* name) {
        const char* value = std::getenv(name);
        return value ? std::string_view(value) : std::string_view();
    };
    if (std::getenv("CLICOLOR_FORCE") && variable("CLICOLOR_FORCE") != "0") return true;
    return !std::getenv("NO_COLOR") && variable("CLICOLOR") != "0" && variable("TERM") != "dumb" && isatty(descriptor);
}

TerminalSize terminal_size(int descriptor) {
    winsize size{};
    if (ioctl(descriptor, TIOCGWINSZ, &size) != 0 || size.ws_col == 0 || size.ws_row == 0) return {};
    return {size.ws_col, size.ws_row};
}

std::size_t display_width(char32_t point) {
    if (point < 0x300) return 1;
    const auto character = static_cast<UChar32>(point);
    if (U_MASK(u_charType(character)) & (U_GC_MN_MASK | U_GC_ME_MASK | U_GC_CF_MASK)) return 0;
    const int width = u_getIntPropertyValue(character, UCHAR_EAST_ASIAN_WIDTH);
    return width == U_EA_FULLWIDTH || width == U_EA_WIDE ? 2 : 1;
}

std::size_t display_width(std::string_view text) {
    std::size_t width = 0;
    for (std::size_t at = 0; at < text.size();) width += display_width(utf::next(text, at));
    return width;
}

std::string show_controls(std::string_view text) {
    std::string shown;
    for (std::size_t at = 0; at < text.size();) {
        const char32_t point = utf::next(text, at);
        utf::append(shown, point == '\n' || point == '\t' ? point : visible(point));
    }
    return shown;
}

bool write_all(int descriptor, std::string_view text) {
    while (!text.empty()) {
        const ssize_t written = write(descriptor, text.data(), text.size());
        if (written >= 0) {
            text.remove_prefix(static_cast<std::size_t>(written));
        } else if (errno == EAGAIN) {
            pollfd ready{.fd = descriptor, .events = POLLOUT, .revents = 0};
            poll(&ready, 1, -1);
        } else if (errno != EINTR) {
            return false;
        }
    }
    return true;
}

void end_with_closed_pipe(int error) {
    if (error != EPIPE) return;
    std::signal(SIGPIPE, SIG_DFL);
    std::raise(SIGPIPE);
}

}
