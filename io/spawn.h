#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "io/async.h"
#include "io/descriptor.h"
#include "io/io_error.h"
#include "support/large_vector.h"

namespace quillmere {

/// What a standard stream of a child leads to: nowhere, where this process's own leads, or here.
enum class ChildStream : std::uint8_t { Null, Inherit, Pipe };

/// A program with all that it is started with.
struct ProgramCall {
    std::string program;  // looked for in PATH unless it has a slash
    std::vector<std::string> arguments;
    std::string folder;                                          // "": the same as this process's
    std::vector<std::pair<std::string, std::string>> variables;  // that its environment has besides this process's
    bool clear_environment = false;                              // or instead of them
    std::array<ChildStream, 3> streams{};
    std::optional<std::uint32_t> user, group;
};

/// How a process has ended.
struct ExitStatus {
    int code = 0;        // 1 after a signal
    std::string signal;  // "SIGKILL"; empty: it has ended by itself
};

/// A standard stream of a child that leads here.
struct ChildPipe {
    Descriptor end;
    std::string read;  // what has come through already
};

/// A process that this one has started. It runs on when this record goes. Whoever starts the next one then asks for its
/// end, since the system keeps a process that has ended until then.
struct Child {
    Child() = default;
    Child(Child&&) = default;
    ~Child();

    pid_t id;
    Descriptor process;
    std::array<ChildPipe, 3> pipes;
    std::optional<ExitStatus> end;  // once settle() has found it; then there is no descriptor any more

    /// Also good for a child that has ended.
    Io<> send_signal(int signal) const;
    /// Lets the system forget a child that has ended, though nobody has asked for it yet: its end and the rest of its
    /// output are kept here.
    void settle();
};
Io<Child> start_program(const ProgramCall& call);

/// What a program writes may be much.
using LargeString = std::basic_string<char, std::char_traits<char>, LargeAllocator<char>>;

/// Waits for the end of a child. Only once.
Async<Io<ExitStatus>> wait_for_end(IoChannel& channel, std::shared_ptr<Child> child);
/// Reads a pipe to its end and keeps up to `most` bytes. A stream without a pipe gives "".
Async<Io<LargeString>> read_pipe(IoChannel& channel, ChildPipe pipe, std::size_t most);

/// "SIGKILL": its number; SIGTERM's for a name that the system doesn't know.
int signal_number(std::string_view name);

}
