#pragma once

namespace quillmere {

/// Lets standard input deliver each key at once and show none. The terminal is put back at the latest when the process
/// ends.
void enter_raw_mode();
void leave_raw_mode();

}
