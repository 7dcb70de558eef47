#include "extensions/fs/file_info.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <memory>

#include "support/json.h"

namespace quillmere {

namespace {

std::string kind_flags(mode_t mode) {
    const auto flag = [](bool value) { return value ? "true" : "false"; };
    return std::string("\"isFile\":") + flag(S_ISREG(mode)) + ",\"isDirectory\":" + flag(S_ISDIR(mode)) +
           ",\"isSymlink\":" + flag(S_ISLNK(mode));
}

/// In milliseconds; null: earlier than 1970 or unknown.
std::string time_text(const statx_timestamp& time, bool known = true) {
    return known && time.tv_sec >= 0 ? std::to_string(time.tv_sec * 1000 + time.tv_nsec / 1'000'000) : "null";
}

}

Io<std::string> file_info(int folder, const char* path, int flags) {
    struct statx status;
    if (statx(folder, path, flags, STATX_BASIC_STATS | STATX_BTIME, &status) != 0)
        return std::unexpected(system_error());
    return "{" + kind_flags(status.stx_mode) + ",\"size\":" + std::to_string(status.stx_size) +
           ",\"mtime\":" + time_text(status.stx_mtime) + ",\"atime\":" + time_text(status.stx_atime) +
           ",\"birthtime\":" + time_text(status.stx_btime, status.stx_mask & STATX_BTIME) +
           R"(,"dev":0,"ino":null,"mode":null,"nlink":null,"uid":null,"gid":null,"rdev":null,"blksize":null,"blocks":null,)"
           R"("ctime":null,"isBlockDevice":null,"isCharDevice":null,"isFifo":null,"isSocket":null})";
}

Io<std::string> folder_entries(const char* path) {
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(path), closedir);
    if (!folder) return std::unexpected(system_error());
    std::string list;
    while (true) {
        errno = 0;
        const dirent* const entry = readdir(folder.get());
        if (!entry) break;
        const std::string_view name = entry->d_name;
        if (name == "." || name == "..") continue;
        mode_t mode = DTTOIF(entry->d_type);
        struct stat status;  // some file systems don't tell the kind at once
        if (entry->d_type == DT_UNKNOWN &&
            fstatat(dirfd(folder.get()), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0)
            mode = status.st_mode;
        list += list.empty() ? "[{\"name\":" : ",{\"name\":";
        append_json_string(list, utf::to_valid_utf8(name));
        list += "," + kind_flags(mode) + "}";
    }
    if (errno != 0) return std::unexpected(system_error());
    return list.empty() ? "[]" : list + "]";
}

}
