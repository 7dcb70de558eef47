#pragma once

#include "io/io_error.h"

namespace quillmere {

/// What `stat` tells of a file, as JSON. Folder, path and flags are those of the system's statx.
Io<std::string> file_info(int folder, const char* path, int flags);

/// What `readDir` tells of a folder, as a JSON list.
Io<std::string> folder_entries(const char* path);

}
