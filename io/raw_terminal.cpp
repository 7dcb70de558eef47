#include "io/raw_terminal.h"

#include <termios.h>
#include <unistd.h>

#include "io/terminal.h"

namespace quillmere {

namespace {

termios usual;
bool is_raw = false;

}

void enter_raw_mode() {
    if (is_raw || tcgetattr(STDIN_FILENO, &usual) != 0) return;
    termios raw = usual;
    raw.c_iflag &= ~static_cast<tcflag_t>(BRKINT | ICRNL | INPCK | ISTRIP | IXON);
    raw.c_lflag &= ~static_cast<tcflag_t>(ECHO | ICANON | IEXTEN | ISIG);
    raw.c_cc[VMIN] = 1;
    raw.c_cc[VTIME] = 0;
    is_raw = tcsetattr(STDIN_FILENO, TCSADRAIN, &raw) == 0;
    if (is_raw) write_all(STDOUT_FILENO, "\x1b[?2004h");  // pasted text comes between marks
}

void leave_raw_mode() {
    if (!is_raw) return;
    is_raw = false;
    write_all(STDOUT_FILENO, "\x1b[?2004l");
    tcsetattr(STDIN_FILENO, TCSADRAIN, &usual);
}

}
