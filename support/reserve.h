#pragma once

// Memory for when the system has no more.
//
// Scripts can be told that a buffer or a long list doesn't fit. Nobody can be told that a queue has no room for its next
// entry: the operation behind it would get lost, and the program wait for it in silence. And some libraries crash where a
// few bytes are refused. So small requests aren't: they find room in a reserve, whoever makes them. It is address space that
// nobody touches, and costs nothing else.

namespace quillmere {

/// To be called when a program begins.
void make_reserve();

/// Makes it again if it was spent, once memory may be free again. False: there isn't enough; it is time to tell the script.
bool restore_reserve();

/// While one of these is there, large requests find room in it, too: for work that frees memory in the end.
class WholeReserve {
public:
    WholeReserve();
    ~WholeReserve();
    WholeReserve(const WholeReserve&) = delete;
};

}
