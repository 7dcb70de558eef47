#include "io/files.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "io/descriptor.h"
#include "io/terminal.h"
#include "support/error.h"
#include "support/memory.h"
#include "support/utf.h"

namespace quillmere {

Io<std::string> read_rest(int file, std::size_t expected, std::size_t most) {
    std::string text;
    // One byte more than expected: then the text never moves when the end comes where it should. Files that the system
    // makes up let nothing be expected, and some give all they have to the first call.
    constexpr std::size_t step = 64 << 10;
    text.reserve(expected > 0 ? expected + 1 : step);
    expect_filling(text.data(), expected);
    while (true) {
        ssize_t count = 0;
        const std::size_t size = text.size();
        const std::size_t room = text.capacity() > size ? text.capacity() - size : step;
        text.resize_and_overwrite(size + room, [&](char* data, std::size_t) {
            count = read(file, data + size, room);
            return size + static_cast<std::size_t>(std::max<ssize_t>(count, 0));
        });
        if (count == 0) return text;
        if (count < 0 && errno != EINTR) return std::unexpected(system_error());
        if (text.size() > most) return std::unexpected(system_error(ENOMEM));
    }
}

Io<std::size_t> read_into(int file, std::span<std::byte> place) {
    std::size_t done = 0;
    while (done < place.size()) {
        const ssize_t count = read(file, place.data() + done, place.size() - done);
        if (count == 0) break;
        if (count > 0) {
            done += static_cast<std::size_t>(count);
        } else if (errno != EINTR) {
            return std::unexpected(system_error());
        }
    }
    return done;
}

std::expected<std::string, FileFailure> read_file(const std::filesystem::path& path) {
    const Descriptor file = open_file(path.c_str(), O_RDONLY);
    if (!file) return std::unexpected(FileFailure{errno, system_error_text(errno)});
    struct stat status;
    const std::size_t size = fstat(file.number(), &status) == 0 ? status.st_size : 0;
    auto text = read_rest(file.number(), size);
    if (text) return *std::move(text);
    return std::unexpected(FileFailure{text.error().code, system_error_text(text.error().code)});
}

std::expected<std::string, FileFailure> read_text_file(const std::filesystem::path& path) {
    auto text = read_file(path);
    if (text && !utf::is_valid_utf8(*text))
        return std::unexpected(FileFailure{0, "stream did not contain valid UTF-8"});
    return text;
}

Io<> write_file(const char* path, std::string_view content) {
    Descriptor file = open_file(path, O_WRONLY | O_CREAT | O_TRUNC, 0666);
    if (!file || !write_all(file.number(), content) || !file.close()) return std::unexpected(system_error());
    return {};
}

Io<> copy_file(const char* from, const char* to) {
    const auto fail = [](int number = errno) { return std::unexpected(system_error(number)); };
    const Descriptor source = open_file(from, O_RDONLY);
    struct stat old, fresh;
    if (!source || fstat(source.number(), &old) != 0) return fail();
    if (S_ISDIR(old.st_mode)) return fail(EISDIR);
    Descriptor copy = open_file(to, O_WRONLY | O_CREAT, old.st_mode & 0777);
    if (!copy || fstat(copy.number(), &fresh) != 0) return fail();
    if (old.st_dev == fresh.st_dev && old.st_ino == fresh.st_ino) return fail(EINVAL);  // cutting it would empty both
    if (S_ISREG(fresh.st_mode)) {
        // Who may write to somebody else's file can't change its permissions. Nothing is cut before that is known.
        if (fchmod(copy.number(), old.st_mode & 0777) != 0 && errno != EPERM) return fail();
        if (ftruncate(copy.number(), 0) != 0) return fail();
    }
    // The system copies faster, or without copying at all, but not everywhere: files that it makes up seem empty to it.
    // So what it leaves is read and written.
    while (copy_file_range(source.number(), nullptr, copy.number(), nullptr, std::size_t{1} << 30, 0) > 0) {}
    std::vector<std::byte> part(1 << 16);
    while (true) {
        const Io<std::size_t> size = read_into(source.number(), part);
        if (!size) return std::unexpected(size.error());
        if (*size == 0) break;
        if (!write_all(copy.number(), {reinterpret_cast<const char*>(part.data()), *size})) return fail();
    }
    return copy.close() ? Io<>() : fail();
}

Io<> make_folders(const std::string& path, mode_t mode) {
    for (std::size_t end = 0; end != path.npos;) {
        end = path.find('/', end + 1);
        const std::string folder = path.substr(0, end);
        if (mkdir(folder.c_str(), mode) == 0) continue;
        const int number = errno;
        struct stat status;
        if (stat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode)) continue;
        return std::unexpected(system_error(number == EEXIST && end != path.npos ? ENOTDIR : number));
    }
    return {};
}

namespace {

/// Not a link to one.
Descriptor open_folder(int parent, const char* name) {
    return Descriptor(openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

/// Deletes everything in a folder but other folders. Their names are the answer.
Io<std::vector<std::string>> remove_files(const Descriptor& folder) {
    Descriptor again = open_folder(folder.number(), ".");
    const std::unique_ptr<DIR, int (*)(DIR*)> list(again ? fdopendir(again.number()) : nullptr, closedir);
    if (!list) return std::unexpected(system_error());
    again.release();
    std::vector<std::string> folders;
    while (true) {
        errno = 0;
        const dirent* const entry = readdir(list.get());
        if (!entry && errno) return std::unexpected(system_error());
        if (!entry) return folders;
        const std::string_view name = entry->d_name;
        if (name == "." || name == "..") continue;
        if (entry->d_type != DT_DIR) {
            if (unlinkat(folder.number(), entry->d_name, 0) == 0 || errno == ENOENT) continue;
            if (errno != EISDIR) return std::unexpected(system_error());
        }
        folders.emplace_back(name);
    }
}

/// Deletes all that a folder holds. However deep that is, few descriptors are open: the way back leads through "..".
Io<> empty_folder(const char* path) {
    const auto fail = [](int number = errno) { return std::unexpected(system_error(number)); };
    struct Level {
        struct stat status;
        std::vector<std::string> folders;  // still to be removed
    };
    std::vector<Level> levels;
    Descriptor folder;  // the last of them
    const auto enter = [&](Descriptor next) -> Io<> {
        Level level;
        if (!next || fstat(next.number(), &level.status) != 0) return fail();
        auto folders = remove_files(next);
        if (!folders) return std::unexpected(folders.error());
        level.folders = *std::move(folders);
        levels.push_back(std::move(level));
        folder = std::move(next);
        return {};
    };
    const auto remove_last = [&] {
        std::vector<std::string>& folders = levels.back().folders;
        const bool removed = unlinkat(folder.number(), folders.back().c_str(), AT_REMOVEDIR) == 0 || errno == ENOENT;
        folders.pop_back();
        return removed;
    };

    if (Io<> entered = enter(open_folder(AT_FDCWD, path)); !entered) return entered;
    while (true) {
        if (!levels.back().folders.empty()) {
            Io<> entered = enter(open_folder(folder.number(), levels.back().folders.back().c_str()));
            if (!entered && !remove_last()) return entered;
            continue;
        }
        levels.pop_back();
        if (levels.empty()) return {};
        folder = open_folder(folder.number(), "..");
        struct stat status;
        const struct stat& known = levels.back().status;
        if (!folder || fstat(folder.number(), &status) != 0) return fail();
        if (status.st_dev != known.st_dev || status.st_ino != known.st_ino)
            return fail(EBUSY);  // somebody has moved it
        if (!remove_last()) return fail();
    }
}

}

Io<> remove_path(const char* path, bool with_contents) {
    struct stat status;
    std::string name(path);
    while (name.size() > 1 && name.ends_with('/')) name.pop_back();  // or the system would follow a link
    if (name != path && lstat(name.c_str(), &status) == 0 && S_ISLNK(status.st_mode)) path = name.c_str();
    if (lstat(path, &status) != 0) return std::unexpected(system_error());
    if (with_contents && S_ISDIR(status.st_mode)) {
        if (Io<> emptied = empty_folder(path); !emptied) return emptied;
    }
    if ((S_ISDIR(status.st_mode) ? rmdir(path) : unlink(path)) != 0) return std::unexpected(system_error());
    return {};
}

namespace {

/// Whether a folder is a real one of ours, into which nobody else could have laid anything.
bool make_private(const std::filesystem::path& folder) {
    struct stat status;
    mkdir(folder.c_str(), S_IRWXU);
    if (lstat(folder.c_str(), &status) != 0 || !S_ISDIR(status.st_mode) || status.st_uid != geteuid()) return false;
    if (status.st_mode & (S_IWGRP | S_IWOTH)) return false;
    return (status.st_mode & (S_IRWXG | S_IRWXO)) == 0 || chmod(folder.c_str(), S_IRWXU) == 0;
}

}

std::optional<std::filesystem::path> private_folder(const std::string& name) {
    const char* const chosen = std::getenv("TMPDIR");
    const std::filesystem::path temporary = chosen && *chosen ? chosen : "/tmp";
    (void)make_folders(temporary, 0777);  // a folder that could not be made is no folder of ours
    for (const std::string& each : {name, name + '-' + std::to_string(geteuid())}) {
        if (make_private(temporary / each)) return temporary / each;
    }
    return {};
}

}
