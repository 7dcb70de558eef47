// The operations on open files.

#include <fcntl.h>
#include <sys/stat.h>

#include "extensions/fs/file_info.h"
#include "extensions/fs/fs_call.h"
#include "support/json_source.h"

namespace quillmere {

namespace {

struct OpenOptions {
    bool read = false, write = false, append = false, truncate = false, create = false, create_new = false;
    std::optional<std::uint32_t> mode;

    static constexpr std::string_view description = "struct OpenOptions";
    static void for_each_field(auto& options, auto&& visit) {
        visit("read", options.read);
        visit("write", options.write);
        visit("append", options.append);
        visit("truncate", options.truncate);
        visit("create", options.create);
        visit("createNew", options.create_new);
        visit("mode", options.mode);
    }
};

FsOutcome open_file(FsCall& call) {
    const auto options = record_from_json<OpenOptions>(call.text(1));
    if (!options) return std::unexpected("TypeError: invalid open options: " + options.error());
    const auto& [read, write, append, truncate, create, create_new, mode] = *options;
    if (!read && !write && !append) return std::unexpected("Error: 'options' requires at least one option to be true");
    if ((create || create_new || truncate) && !write && !append)
        return std::unexpected("TypeError: 'create', 'createNew' and 'truncate' need 'write' or 'append'");
    if (append && truncate && !create_new) return call.failure(system_error(EINVAL));

    int flags = O_CLOEXEC | O_NOCTTY | (!write && !append ? O_RDONLY : read ? O_RDWR : O_WRONLY);
    if (append) flags |= O_APPEND;
    if (create_new) {
        flags |= O_CREAT | O_EXCL;
    } else {
        flags |= (create ? O_CREAT : 0) | (truncate ? O_TRUNC : 0);
    }
    Descriptor file = quillmere::open_file(call.path(0), flags, mode.value_or(0666));
    if (!file) return call.failure();
    const bool has_position = lseek(file.number(), 0, SEEK_CUR) >= 0;
    return FsValue{std::to_string(call.files->add(std::make_shared<OpenFile>(std::move(file), has_position)))};
}

/// Repeats a system call that a signal has interrupted.
auto retry(auto&& call) {
    auto result = call();
    while (result < 0 && errno == EINTR) result = call();
    return result;
}

FsOutcome read_some(FsCall& call) {
    constexpr std::uint64_t most = 16 << 20;
    const std::uint64_t size = std::min(call.number<std::uint64_t>(1, "size"), most);
    const OpenFile* const file = call.file();
    if (!file) return call.refusal();
    ByteArray bytes = ByteArray::allocate(size);
    const ssize_t count = retry([&] { return read(file->descriptor.number(), bytes.bytes().data(), size); });
    if (count < 0) return call.failure();
    bytes.shorten(static_cast<std::uint64_t>(count));
    return FsValue{std::move(bytes)};
}

FsOutcome write_some(FsCall& call) {
    if (!call.data) return std::unexpected("TypeError: write expects a Uint8Array");
    const OpenFile* const file = call.file();
    if (!file) return call.refusal();
    const ssize_t count = retry([&] { return write(file->descriptor.number(), call.data->data(), call.data->size()); });
    return count < 0 ? call.failure() : FsValue{std::to_string(count)};
}

FsOutcome seek(FsCall& call) {
    const auto offset = call.number<std::int64_t>(1, "offset");
    const int whence = call.number<std::uint8_t>(2, "whence");
    if (whence == 0 && offset < 0) call.refuse("TypeError: negative offset from start");
    if (whence > 2) call.refuse("TypeError: Invalid seek mode: " + std::to_string(whence));
    const OpenFile* const file = call.file();
    if (!file) return call.refusal();
    constexpr int origins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    const off_t position = lseek(file->descriptor.number(), offset, origins[whence]);
    return position < 0 ? call.failure() : FsValue{std::to_string(position)};
}

/// The operations whose outcome is only whether they worked.
FsOutcome done(const FsCall& call, int status) { return status < 0 ? call.failure() : FsValue(); }

FsOutcome stat_open_file(FsCall& call) {
    const OpenFile* const file = call.file();
    if (!file) return call.refusal();
    const auto info = file_info(file->descriptor.number(), "", AT_EMPTY_PATH);
    return info ? FsValue{*info} : call.failure(info.error());
}

template <int (*flush)(int)>
FsOutcome flush_file(FsCall& call) {
    const OpenFile* const file = call.file();
    return file ? done(call, flush(file->descriptor.number())) : call.refusal();
}

FsOutcome truncate_open_file(FsCall& call) {
    const auto length = call.number<std::uint64_t>(1, "len");
    const OpenFile* const file = call.file();
    if (!file) return call.refusal();
    return done(call, retry([&] { return ftruncate(file->descriptor.number(), static_cast<off_t>(length)); }));
}

FsOutcome set_times_of_open_file(FsCall& call) {
    const timespec times[] = {call.time(1, "atime"), call.time(2, "mtime")};
    const OpenFile* const file = call.file();
    return file ? done(call, futimens(file->descriptor.number(), times)) : call.refusal();
}

FsOutcome close_file(FsCall& call) {
    const OpenFile* const file = call.file();
    if (!file) return call.refusal();
    call.files->remove(call.number<std::uint32_t>(0, "rid"));
    const int number = file->descriptor.number();  // may be in use until later
    const bool wrote = (fcntl(number, F_GETFL) & O_ACCMODE) != O_RDONLY;
    return wrote && !has_taken_all(number) ? call.failure() : FsValue();
}

constexpr FsOperation operations[] = {
    {"open", 1, open_file, true},
    {"read", 0, read_some},
    {"write", 0, write_some},
    {"seek", 0, seek},
    {"fstat", 0, stat_open_file},
    {"fsync", 0, flush_file<fsync>},
    {"fdatasync", 0, flush_file<fdatasync>},
    {"ftruncate", 0, truncate_open_file},
    {"futime", 0, set_times_of_open_file},
    {"close", 0, close_file},
};

}

constinit const std::span<const FsOperation> open_file_operations = operations;

}
