#include "cli/replace_program.h"

#include <sys/stat.h>
#include <unistd.h>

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

/// Keeps the signals that end a process back until it goes out of scope.
class SignalsHeldBack {
public:
    SignalsHeldBack() {
        sigemptyset(&signals_);
        for (const int signal : {SIGINT, SIGQUIT, SIGHUP, SIGTERM}) sigaddset(&signals_, signal);
        pthread_sigmask(SIG_BLOCK, &signals_, &before_);
    }
    ~SignalsHeldBack() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }
    bool any() const {
        sigset_t waiting;
        sigpending(&waiting);
        sigandset(&waiting, &waiting, &signals_);
        return !sigisemptyset(&waiting);
    }

private:
    sigset_t signals_, before_;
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
