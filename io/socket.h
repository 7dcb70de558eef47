#pragma once

#include <memory>

#include "io/async.h"
#include "io/descriptor.h"
#include "io/io_error.h"

namespace quillmere {

enum class Direction : std::uint8_t { Read, Write };

/// A new socket of the system, for a Socket of this channel.
Io<Descriptor> open_socket(IoChannel& channel, int family, int type);

/// A non-blocking descriptor that closes itself. Its user tries the system call first, waits until it is ready() only
/// if the call would have blocked, and tries again.
class Socket {
public:
    Socket(IoChannel& channel, Descriptor descriptor);
    ~Socket();
    int descriptor() const { return descriptor_.number(); }

    /// Waits until the descriptor is ready, or wake() is called.
    auto ready(Direction direction) {
        return suspend([this, direction](Resume resume) { wait(direction, std::move(resume)); });
    }
    /// All functions that wait go on, each in a turn of its own.
    void wake();

    /// False: reading would block, so the system call can be saved.
    bool may_read() const;
    /// To be called when a read got less than it had room for: until the system reports more, may_read() is false.
    void was_drained();

private:
    void wait(Direction direction, Resume resume);

    struct State;
    Descriptor descriptor_;
    std::unique_ptr<State> state_;
};

}
