#include "io/socket.h"

#include <asio/io_context.hpp>
#include <asio/posix/basic_stream_descriptor.hpp>

namespace quillmere {

struct Socket::Registration : asio::posix::basic_stream_descriptor<asio::io_context::executor_type> {
    using basic_stream_descriptor::basic_stream_descriptor;
};

Socket::Socket(IoChannel& channel, int descriptor)
    : descriptor_(descriptor), registration_(std::make_unique<Registration>(channel.context(), descriptor)) {
    registration_->native_non_blocking(true);
}
Socket::~Socket() = default;

void Socket::wake() { registration_->cancel(); }

void Socket::wait(Direction direction, Resume resume) {
    using Wait = asio::posix::descriptor_base;
    registration_->async_wait(direction == Direction::Read ? Wait::wait_read : Wait::wait_write,
                              [resume = std::move(resume)](std::error_code) mutable { resume(); });
}

}
