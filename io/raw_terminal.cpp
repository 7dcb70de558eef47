#include "io/raw_terminal.h"

#include <signal.h>
#include <termios.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>

namespace quillmere {

namespace {

termios usual, raw;
std::atomic<bool> is_raw = false;
std::atomic<const std::string*> exit_sequence = nullptr;  // a signal may read it at any time, so none is freed

/// Sets the terminal, unless another program has it now, mostly the shell: then the system would stop this process. Only
/// what a signal may do.
void set_terminal(const termios& mode) {
    const pid_t owner = tcgetpgrp(STDIN_FILENO);
    if (owner < 0 || owner == getpgrp()) tcsetattr(STDIN_FILENO, TCSADRAIN, &mode);
}

/// Only what a signal may do.
void restore_and_end(int signal) {
    restore_terminal();
    ::signal(signal, SIG_DFL);
    raise(signal);
}

/// After a stop: meanwhile the shell has set the terminal to its own needs.
void set_again(int) {
    const int error = errno;
    if (is_raw) set_terminal(raw);
    errno = error;
}

}

Io<> enter_raw_mode(Interrupt interrupt) {
    if (!is_raw && tcgetattr(STDIN_FILENO, &usual) != 0) return std::unexpected(system_error());
    raw = usual;
    const tcflag_t signals = interrupt == Interrupt::Interrupts ? 0 : ISIG;
    raw.c_iflag &= ~static_cast<tcflag_t>(BRKINT | ICRNL | INPCK | ISTRIP | IXON);
    raw.c_lflag &= ~(static_cast<tcflag_t>(ECHO | ICANON | IEXTEN) | signals);
    raw.c_cc[VMIN] = 1;
    raw.c_cc[VTIME] = 0;
    if (tcsetattr(STDIN_FILENO, TCSADRAIN, &raw) != 0) return std::unexpected(system_error());
    is_raw = true;
    guard_terminal();
    return {};
}

void leave_raw_mode() {
    if (is_raw.exchange(false)) set_terminal(usual);
}

void set_exit_sequence(std::string text) {
    exit_sequence = text.empty() ? nullptr : new const std::string(std::move(text));
    guard_terminal();
}

void restore_terminal() {
    leave_raw_mode();
    const std::string* const text = exit_sequence.exchange(nullptr);
    if (text && isatty(STDOUT_FILENO)) (void)!write(STDOUT_FILENO, text->data(), text->size());
}

void guard_terminal() {
    if (!is_raw && !exit_sequence.load()) return;
    for (const int signal : {SIGINT, SIGQUIT, SIGTERM, SIGHUP, SIGCONT}) {
        struct sigaction action {};
        if (sigaction(signal, nullptr, &action) != 0 || action.sa_handler != SIG_DFL) continue;
        action.sa_handler = signal == SIGCONT ? set_again : restore_and_end;
        action.sa_flags = signal == SIGCONT ? SA_RESTART : SA_NODEFER;
        sigaction(signal, &action, nullptr);
    }
}

}
