#pragma once

#include <sys/random.h>

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "support/check.h"

namespace quillmere {

/// A generator for programs that play and sample, not for secrets: xoshiro256++, seeded by the system.
class Random {
public:
    Random() { QUOR_CHECK(getrandom(state_, sizeof state_, 0) == sizeof state_); }

    std::uint64_t next() {
        const std::uint64_t result = std::rotl(state_[0] + state_[3], 23) + state_[0];
        const std::uint64_t shifted = state_[1] << 17;
        state_[2] ^= state_[0];
        state_[3] ^= state_[1];
        state_[1] ^= state_[2];
        state_[0] ^= state_[3];
        state_[2] ^= shifted;
        state_[3] = std::rotl(state_[3], 45);
        return result;
    }

    /// Each multiple of 2^-53 in [0, 1) is equally likely.
    double next_double() { return static_cast<double>(next() >> 11) * 0x1p-53; }

private:
    std::uint64_t state_[4];
};

/// The generator of this thread.
inline Random& thread_random() {
    thread_local Random random;
    return random;
}

/// Fills `bytes` with random numbers that nobody can guess: for keys, nonces and names that must be secret.
void fill_random(std::span<std::byte> bytes);

/// A version 4 UUID: "0f8fad5b-d9cb-469f-a165-70867728950e".
std::string random_uuid();

}
