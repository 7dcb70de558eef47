#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>

#include "cli/cli.h"
#include "io/terminal.h"
#include "support/error.h"
#include "support/memory.h"
#include "support/utf.h"

namespace {

/// A standard stream that is closed leads nowhere. Otherwise the next file that is opened would get its number, and all
/// that is printed.
void open_standard_streams() {
    for (int descriptor = 0; descriptor < 3; ++descriptor) {
        if (fcntl(descriptor, F_GETFD) < 0) open("/dev/null", O_RDWR);  // takes the lowest number that is free
    }
}

/// The status with which the program ends: output that is lost is a failure.
int finish_output(int status) {
    const bool failed = std::ferror(stdout);
    errno = 0;
    if (std::fflush(stdout) == 0 && !failed) return status;
    quillmere::end_with_closed_pipe(errno);
    const std::string reason = quillmere::system_error_text(errno ? errno : EIO);
    std::fprintf(stderr, "error: standard output cannot be written: %s\n", reason.c_str());
    return status ? status : 1;
}

}

int main(int count, char** words) {
    open_standard_streams();
    quillmere::take_memory_in_pieces();
    // Writing into a closed pipe, or beyond the permitted size of files, is an error like any other.
    for (const int signal : {SIGPIPE, SIGXFSZ}) std::signal(signal, SIG_IGN);
    const std::vector<std::string> arguments(words + (count > 0), words + count);
    for (const std::string& argument : arguments) {
        if (!quillmere::utf::is_valid_utf8(argument)) {
            std::fprintf(stderr, "error: the argument '%s' is not valid UTF-8\n",
                         quillmere::utf::to_valid_utf8(argument).c_str());
            return 1;
        }
    }
    // Nothing is torn down: that would take time, and a thread may be blocked for ever.
    _exit(finish_output(quillmere::run_cli(arguments)));
}
