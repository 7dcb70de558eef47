#pragma once

#include <string>

#include "io/io_error.h"

namespace quillmere {

/// What Ctrl+C is while standard input is raw: a key like others, or an interrupt as usual.
enum class Interrupt : bool { IsKey, Interrupts };

/// Lets standard input deliver each key at once and show none, also when the process was stopped and goes on.
Io<> enter_raw_mode(Interrupt interrupt = Interrupt::IsKey);
void leave_raw_mode();
/// What is written to the terminal when the process ends.
void set_exit_sequence(std::string text);

/// Leaves raw mode and writes the exit sequence. end_process() does so, and so do the signals that end a process,
/// unless something else handles them.
void restore_terminal();
/// Handles those signals again. To be called after something else has stopped handling them.
void guard_terminal();

}
