#include <unistd.h>

#include <csignal>
#include <cstdio>

#include "cli/cli.h"
#include "support/memory.h"
#include "support/utf.h"

int main(int count, char** words) {
    quillmere::take_memory_in_pieces();
    std::signal(SIGPIPE, SIG_IGN);  // writing into a closed pipe is an error like any other
    const std::vector<std::string> arguments(words + (count > 0), words + count);
    for (const std::string& argument : arguments) {
        if (!quillmere::utf::is_valid_utf8(argument)) {
            std::fprintf(stderr, "error: the argument '%s' is not valid UTF-8\n",
                         quillmere::utf::to_valid_utf8(argument).c_str());
            return 1;
        }
    }
    const int status = quillmere::run_cli(arguments);
    // Nothing is torn down: that would take time, and a thread may be blocked for ever.
    std::fflush(nullptr);
    _exit(status);
}
