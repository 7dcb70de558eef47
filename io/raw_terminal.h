#pragma once

namespace quillmere {

/// Lets standard input deliver each key at once and show none. end_process() puts the terminal back at the
/// latest.
void enter_raw_mode();
void leave_raw_mode();

}
