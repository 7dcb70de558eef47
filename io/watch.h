#pragma once

#include "io/channel.h"
#include "io/io_error.h"

namespace quillmere {

/// To be called before the first wait for a descriptor, child or signal: waiting needs some descriptors of its own,
/// which may not be there.
Io<> prepare_to_wait(IoChannel& channel);

/// Whether other processes use the same open file: the shell behind standard input, a child that has inherited it.
enum class Shared : bool { No, Yes };

/// Calls `ready` on the channel's thread, once, when a descriptor can be read or has ended. Files are always ready, and
/// so is what can't be waited for: reading tells the reason. After the watch has gone nothing is called. The descriptor
/// stays open; one that is not shared becomes non-blocking.
class Watch {
public:
    Watch() = default;
    Watch(IoChannel& channel, int descriptor, Shared shared, std::move_only_function<void()> ready);

private:
    std::shared_ptr<void> state_;
};

/// Calls `arrived` on the channel's thread each time that the process is sent a signal. Several may watch the same one;
/// when the last has gone, the signal does again what it does by default.
class SignalWatch {
public:
    SignalWatch(IoChannel& channel, int signal, std::move_only_function<void()> arrived);

private:
    std::shared_ptr<void> state_;
};

}
