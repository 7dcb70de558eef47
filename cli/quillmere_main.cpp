#include <fcntl.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <new>

#include "cli/cli.h"
#include "io/process.h"
#include "support/memory.h"
#include "support/reserve.h"
#include "support/utf.h"

namespace {

/// A standard stream that is closed leads nowhere. Otherwise the next file that is opened would get its number, and all
/// that is printed.
void open_standard_streams() {
    for (int descriptor = 0; descriptor < 3; ++descriptor) {
        if (fcntl(descriptor, F_GETFD) < 0) open("/dev/null", O_RDWR);  // takes the lowest number that is free
    }
}

const std::terminate_handler usual_end = std::get_terminate();

/// Memory that runs out where no script can be told ends the program, but not without a word.
void end_for_exception() {
    if (const std::exception_ptr exception = std::current_exception()) {
        try {
            std::rethrow_exception(exception);
        } catch (const std::bad_alloc&) {
            std::fputs("error: There is not enough memory\n", stderr);
            std::_Exit(1);
        } catch (...) {}
    }
    usual_end();
}

}

int main(int count, char** words) {
    std::set_terminate(end_for_exception);
    open_standard_streams();
    quillmere::take_memory_in_pieces();
    quillmere::make_reserve();
    // Writing into a closed pipe, or beyond the permitted size of files, is an error like any other.
    for (const int signal : {SIGPIPE, SIGXFSZ}) std::signal(signal, SIG_IGN);
    std::signal(SIGCHLD, SIG_DFL);  // whoever started this process may ignore it, and then no child tells how it ended
    const std::vector<std::string> arguments(words + (count > 0), words + count);
    for (const std::string& argument : arguments) {
        if (!quillmere::utf::is_valid_utf8(argument)) {
            std::fprintf(stderr, "error: the argument '%s' is not valid UTF-8\n",
                         quillmere::utf::to_valid_utf8(argument).c_str());
            return 1;
        }
    }
    quillmere::end_process(quillmere::run_cli(arguments));
}
