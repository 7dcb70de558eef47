#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

namespace quillmere {

/// A file descriptor that closes itself.
class Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(int number) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    Descriptor& operator=(Descriptor other) noexcept {
        std::swap(number_, other.number_);
        return *this;
    }
    ~Descriptor() { close(); }
    /// False: what was written may be lost; errno tells why.
    bool close() { return number_ < 0 || ::close(std::exchange(number_, -1)) == 0; }
    /// False for -1, which system calls answer when they fail.
    explicit operator bool() const { return number_ >= 0; }
    int number() const { return number_; }
    /// The number, which the caller closes from now on.
    int release() { return std::exchange(number_, -1); }

private:
    int number_ = -1;
};

/// False: some of what was written to an open file may be lost; errno tells why. File systems of other machines tell that
/// only when a descriptor of the file is closed, so this opens and closes another one.
inline bool has_taken_all(int descriptor) { return Descriptor(fcntl(descriptor, F_DUPFD_CLOEXEC, 0)).close(); }

/// open(), also while signals arrive: at a FIFO it may wait.
inline Descriptor open_file(const char* path, int flags, mode_t mode = 0) {
    int number = open(path, flags | O_CLOEXEC, mode);
    while (number < 0 && errno == EINTR) number = open(path, flags | O_CLOEXEC, mode);
    return Descriptor(number);
}

}
