#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace quillmere {

/// Reads 1, 2, 4 or 8 bytes from an address that may lead nowhere. False: that can't be done, or `place` has another
/// size. A system call would tell it, too, but takes a hundred times as long.
bool read_guarded(std::uint64_t address, std::span<std::byte> place);

}
