#include "cli/replace_program.h"

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "io/terminal.h"
#include "support/error.h"

namespace quillmere {

std::string program_path() {
    char buffer[PATH_MAX];
    const ssize_t length = readlink("/proc/self/exe", buffer, sizeof buffer);
    return {buffer, length < 0 ? 0 : static_cast<std::size_t>(length)};
}

namespace {

/// Keeps the signals that end the process back until it goes out of scope, whichever thread they reach.
class SignalsHeldBack {
public:
    SignalsHeldBack() {
        arrived = 0;
        struct sigaction note {};
        note.sa_handler = [](int signal) { arrived |= 1u << signal; };
        note.sa_flags = SA_RESTART;
        for (auto& [signal, before] : signals_) {
            sigaction(signal, &note, &before);
            if (before.sa_handler == SIG_IGN) sigaction(signal, &before, nullptr);
        }
    }
    ~SignalsHeldBack() {
        for (const auto& [signal, before] : signals_) {
            sigaction(signal, &before, nullptr);
            if (arrived & 1u << signal) raise(signal);
        }
    }
    bool any() const { return arrived != 0; }

private:
    struct Signal {
        int number;
        struct sigaction before {};
    };
    Signal signals_[4] = {{SIGINT}, {SIGQUIT}, {SIGHUP}, {SIGTERM}};
    static inline std::atomic<unsigned> arrived = 0;  // a bit for each
};

}

std::optional<ReplaceFailure> replace_program(const std::string& path, std::string_view program) {
    const auto failure = [](std::string_view operation) { return ReplaceFailure{operation, system_error_text(errno)}; };
    struct stat old {};
    if (stat(path.c_str(), &old) != 0) return failure("locate_exe");

    const SignalsHeldBack signals;
    // Beside the old file: only within one file system does renaming replace it in one step.
    std::string fresh = path + ".XXXXXX";
    const int file = mkstemp(fresh.data());
    if (file < 0) return failure("write_temp_binary");
    const bool written = write_all(file, program) && fchmod(file, old.st_mode & 0777) == 0 && fsync(file) == 0;
    std::optional<ReplaceFailure> result;
    if (!written) result = failure("write_temp_binary");
    if (close(file) != 0 && !result) result = failure("write_temp_binary");
    if (!result && signals.any()) result = ReplaceFailure{"write_temp_binary", system_error_text(EINTR)};
    if (!result && rename(fresh.c_str(), path.c_str()) != 0) result = failure("replace_exe");
    if (result) unlink(fresh.c_str());
    return result;
}

}
