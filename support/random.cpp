#include "support/random.h"

#include <openssl/rand.h>

#include <cstring>

#include "support/base64.h"

namespace quillmere {

namespace {

/// The system's random numbers, some thousand at a time: asking for 16 costs as much as asking for 500.
class Reserve {
public:
    static constexpr std::size_t most = 1024;  // that one call takes

    void take(std::span<std::byte> bytes) {
        if (left_ < bytes.size()) {
            QUOR_CHECK(getrandom(reserve_, sizeof reserve_, 0) == sizeof reserve_);
            left_ = sizeof reserve_;
        }
        left_ -= bytes.size();
        std::memcpy(bytes.data(), reserve_ + left_, bytes.size());
        explicit_bzero(reserve_ + left_, bytes.size());  // what was handed out is nobody else's
    }

private:
    std::byte reserve_[4096] = {};
    std::size_t left_ = 0;
};

}

void fill_random(std::span<std::byte> bytes) {
    thread_local constinit Reserve reserve;
    if (bytes.empty()) return;
    if (bytes.size() <= Reserve::most) return reserve.take(bytes);
    // OpenSSL's generator is many times as fast as the system, but takes a millisecond to start.
    constexpr std::size_t piece = 1 << 30;
    for (; !bytes.empty(); bytes = bytes.subspan(std::min(piece, bytes.size())))
        QUOR_CHECK(RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()),
                              static_cast<int>(std::min(piece, bytes.size()))) == 1);
}

std::string random_uuid() {
    std::uint8_t bytes[16];
    fill_random(std::as_writable_bytes(std::span(bytes)));
    bytes[6] = (bytes[6] & 0x0F) | 0x40;
    bytes[8] = (bytes[8] & 0x3F) | 0x80;
    std::string text = hex_encode({reinterpret_cast<const char*>(bytes), sizeof bytes});
    for (const std::size_t dash : {8, 13, 18, 23}) text.insert(dash, 1, '-');
    return text;
}

}
