#pragma once

#include <optional>
#include <string>

#include "io/io_error.h"

namespace quillmere {

// Standard input. All who read it share what has been read ahead, and wait for one another.

/// Waits for the next line; its line feed is left out. None at the end.
Io<std::optional<std::string>> read_line();
/// What is there, `most` bytes at most; waits if that is nothing. None at the end.
Io<std::string> read_input(std::size_t most);
/// Whether read_input() has something that was read ahead, of which poll() no longer tells.
bool has_read_ahead();

}
