#pragma once

#include <termios.h>

namespace quillmere {

/// While this object lives, standard input delivers each key at once and shows none. The terminal is put back even when
/// the process ends in between.
class RawTerminal {
public:
    RawTerminal();
    ~RawTerminal() { leave(); }
    RawTerminal(const RawTerminal&) = delete;

    void enter();
    void leave();
};

}
