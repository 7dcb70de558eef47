#pragma once

#include <memory>

#include "io/async.h"
#include "io/descriptor.h"
#include "io/io_error.h"

namespace quillmere {

enum class Direction : std::uint8_t { Read, Write };

/// A new socket of the system, for a Socket of this channel.
Io<Descriptor> open_socket(IoChannel& channel, int family, int type);

/// A descriptor that never blocks, and closes itself. Whoever uses it tries the system call first, and waits only when
/// it would have blocked; then he tries again.
class Socket {
public:
    Socket(IoChannel& channel, int descriptor);
    ~Socket();
    int descriptor() const { return descriptor_; }

    /// Waits until the descriptor is ready, or wake() is called.
    auto ready(Direction direction) {
        return suspend([this, direction](Resume resume) { wait(direction, std::move(resume)); });
    }
    /// Everybody who waits goes on in a turn of his own.
    void wake();

    /// False: reading would block, so the system call can be saved.
    bool may_read() const;
    /// A call has read less than it could have.
    void was_drained();

private:
    void wait(Direction direction, Resume resume);

    struct State;
    int descriptor_;
    std::unique_ptr<State> state_;
};

}
