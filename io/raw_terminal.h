#pragma once

#include <string>

#include "io/io_error.h"

namespace quillmere {

/// What Ctrl+C is while standard input is raw: a key like others, or an interrupt as usual.
enum class Interrupt : bool { IsKey, Interrupts };

/// Lets standard input deliver each key at once and show none.
Io<> enter_raw_mode(Interrupt interrupt = Interrupt::IsKey);
void leave_raw_mode();
/// What is written to the terminal when the process ends.
void set_exit_sequence(std::string text);

/// Puts the terminal back. end_process() does so, and so do the signals that end a process, unless somebody else
/// handles them: whoever stops doing that calls guard_terminal().
void restore_terminal();
void guard_terminal();

}
