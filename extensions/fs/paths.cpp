// The operations on what a path names.

#include <fcntl.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>

#include "extensions/fs/file_info.h"
#include "extensions/fs/fs_call.h"
#include "io/files.h"
#include "support/utf.h"

namespace quillmere {

namespace {

FsOutcome outcome(const FsCall& call, Io<> result) { return result ? FsValue() : call.failure(result.error()); }
FsOutcome outcome(const FsCall& call, Io<std::string> text) {
    return text ? FsValue{*std::move(text)} : call.failure(text.error());
}
/// Of a system call.
FsOutcome outcome(const FsCall& call, int status) { return status == 0 ? FsValue() : call.failure(); }

// --- What is there

template <int flags>
FsOutcome stat_path(FsCall& call) {
    return outcome(call, file_info(AT_FDCWD, call.path(0), flags));
}
FsOutcome exists(FsCall& call) {
    struct stat status;
    return FsValue{stat(call.path(0), &status) == 0 ? "true" : "false"};
}
FsOutcome read_folder(FsCall& call) { return outcome(call, folder_entries(call.path(0))); }
FsOutcome read_link(FsCall& call) {
    std::error_code error;
    const std::filesystem::path target = std::filesystem::read_symlink(call.path(0), error);
    return error ? call.failure(system_error(error.value())) : FsValue{utf::to_valid_utf8(target.native())};
}
FsOutcome real_path(FsCall& call) {
    const std::unique_ptr<char, decltype(&std::free)> path(realpath(call.path(0), nullptr), std::free);
    return path ? FsValue{utf::to_valid_utf8(path.get())} : call.failure();
}

// --- Whole files

/// A file to be read whole, and the size that the system tells. There may be more in it: files in /proc tell 0, and
/// others may grow meanwhile.
struct WholeFile {
    explicit WholeFile(const char* path) : file(open_file(path, O_RDONLY)) {
        struct stat status;
        if (file && fstat(file.number(), &status) == 0) size = static_cast<std::uint64_t>(status.st_size);
    }
    Descriptor file;
    std::uint64_t size = 0;
};

FsOutcome read_bytes(FsCall& call) {
    const auto [file, told_size] = WholeFile(call.path(0));
    if (!file) return call.failure();
    if (told_size > call.most) return call.failure(system_error(ENOMEM));
    ByteArray bytes = ByteArray::allocate(told_size);
    const Io<std::size_t> size = read_into(file.number(), bytes.bytes());
    // A text that grows takes up to twice its size.
    const Io<std::string> rest = size ? read_rest(file.number(), 0, call.most / 2) : std::unexpected(size.error());
    if (!rest) return call.failure(rest.error());
    if (rest->empty()) {
        bytes.shorten(*size);
        return FsValue{std::move(bytes)};
    }
    ByteArray all = ByteArray::allocate(*size + rest->size());
    std::ranges::copy(bytes.bytes().first(*size), all.bytes().begin());
    copy_bytes(*rest, all.bytes().data() + *size);
    return FsValue{std::move(all)};
}
FsOutcome read_text(FsCall& call) {
    const auto [file, size] = WholeFile(call.path(0));
    if (!file) return call.failure();
    if (size > quor::max_string_bytes) return call.failure(system_error(ENOMEM));
    Io<std::string> text = read_rest(file.number(), size, quor::max_string_bytes);
    if (text && !utf::is_valid_utf8(*text))
        return call.failure(IoError{io_code::invalid_data, "stream did not contain valid UTF-8"});
    return outcome(call, std::move(text));
}

FsOutcome write_bytes(FsCall& call) {
    if (!call.data) return std::unexpected("TypeError: writeFile expects a Uint8Array");
    return outcome(call, write_file(call.path(0), *call.data));
}
FsOutcome write_text(FsCall& call) {
    if (call.data) return std::unexpected("TypeError: writeTextFile expects a string");
    return outcome(call, write_file(call.path(0), call.text(1)));
}
FsOutcome copy(FsCall& call) { return outcome(call, copy_file(call.path(0), call.path(1))); }

// --- Changes

FsOutcome move(FsCall& call) { return outcome(call, rename(call.path(0), call.path(1))); }
FsOutcome remove(FsCall& call) { return outcome(call, remove_path(call.path(0), call.text(1) == "true")); }
FsOutcome make_link(FsCall& call) { return outcome(call, symlink(call.path(0), call.path(1))); }

FsOutcome make_folder(FsCall& call) {
    const mode_t mode = call.text(2).empty() ? 0777 : call.number<std::uint32_t>(2, "mode");
    if (call.refused()) return call.refusal();
    if (call.text(1) == "true") return outcome(call, make_folders(call.text(0), mode));
    return outcome(call, mkdir(call.path(0), mode));
}
FsOutcome set_mode(FsCall& call) {
    const auto mode = call.number<std::uint32_t>(1, "mode");
    return call.refused() ? call.refusal() : outcome(call, chmod(call.path(0), mode));
}
FsOutcome set_length(FsCall& call) {
    const auto length = call.number<std::uint64_t>(1, "len");
    return call.refused() ? call.refusal() : outcome(call, truncate(call.path(0), static_cast<off_t>(length)));
}
FsOutcome set_times(FsCall& call) {
    const timespec times[] = {call.time(1, "atime"), call.time(2, "mtime")};
    return call.refused() ? call.refusal() : outcome(call, utimensat(AT_FDCWD, call.path(0), times, 0));
}

constexpr FsOperation operations[] = {
    {"stat", 1, stat_path<0>},
    {"lstat", 1, stat_path<AT_SYMLINK_NOFOLLOW>},
    {"exists", 1, exists},
    {"readTextFile", 1, read_text, true},
    {"writeTextFile", 1, write_text, true},
    {"readFile", 1, read_bytes, true},
    {"writeFile", 1, write_bytes, true},
    {"copyFile", 2, copy, true},
    {"remove", 1, remove},
    {"rename", 2, move},
    {"mkdir", 1, make_folder},
    {"readDir", 1, read_folder},
    {"symlink", 2, make_link},
    {"readLink", 1, read_link},
    {"realPath", 1, real_path},
    {"truncate", 1, set_length},
    {"chmod", 1, set_mode},
    {"utime", 1, set_times},
};

}

constinit const std::span<const FsOperation> path_operations = operations;

}
