#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <vector>

namespace quillmere {

/// Ends the process at once: puts the terminal back, closes this thread's databases, and writes out what standard
/// output still holds. Nothing else is torn down, since that would take time, and a thread may be blocked for ever.
[[noreturn]] void end_process(int status);

/// Whether standard output has refused what a script has printed. Then the program has failed, also if it calls exit(0).
inline std::atomic<bool> output_lost = false;

/// The variables that this process hands to its children. All runtimes of the process share them. Other threads may go
/// on calling getenv meanwhile, as libraries do: the system's setenv would pull the memory away under them.
namespace environment {

std::optional<std::string> get(const std::string& name);
/// False: the system knows no variables of such a name, or with such a value.
bool set(const std::string& name, const std::string& value);
bool remove(const std::string& name);
std::vector<std::string> names();

}

}
