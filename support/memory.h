#pragma once

#include <cstddef>

namespace quillmere {

/// Makes the C library take memory from the system in large pieces and keep it. To be called first in a program: page
/// faults, one for every 4 KiB that is touched for the first time, can cost more than all else that a short script
/// does.
void take_memory_in_pieces();

/// Gives free memory back to the system, but for some megabytes. To be called where a thread ends that may have used much:
/// the C library keeps what it had, and the next thread may take its memory elsewhere.
void give_memory_back();

/// Tells the system that fresh memory will be filled. What the C library's heap has grown by then, and large pieces
/// elsewhere, lie on huge pages, each of which takes one fault where 512 small ones would take as many.
void expect_filling(void* memory, std::size_t size);

}
