#include "io/io_error.h"

#include <algorithm>
#include <iterator>

#include "support/error.h"

namespace quillmere {

namespace {

struct Kind {
    int code;
    std::string_view name, text;  // empty text: told in full
};
constexpr Kind kinds[] = {
    {ENOENT, "NotFound", "Not found"},
    {EACCES, "PermissionDenied", "Permission denied"},
    {EPERM, "PermissionDenied", "Permission denied"},
    {EBADF, "PermissionDenied", "Permission denied"},  // writing to what was opened for reading
    {ECONNREFUSED, "ConnectionRefused", "Connection refused"},
    {ECONNRESET, "ConnectionReset", "Connection reset"},
    {ENETUNREACH, "NetworkUnreachable", "Network unreachable"},
    {ECONNABORTED, "ConnectionAborted", "Connection aborted"},
    {ENOTCONN, "NotConnected", "Not connected"},
    {EADDRINUSE, "AddrInUse", "Address in use"},
    {EADDRNOTAVAIL, "AddrNotAvailable", "Address not available"},
    {ENETDOWN, "Error", "Network down"},
    {EPIPE, "BrokenPipe", "Broken pipe"},
    {EEXIST, "AlreadyExists", "Already exists"},
    {EAGAIN, "WouldBlock", "Would block"},
    {ENOTDIR, "NotADirectory", ""},
    {EISDIR, "IsADirectory", ""},
    {EINVAL, "Error", "Invalid input"},
    {ETIMEDOUT, "TimedOut", "Timed out"},
    {EBUSY, "Busy", ""},
    {EINTR, "Interrupted", "Interrupted"},
    {ENOSYS, "NotSupported", "Unsupported"},
    {EOPNOTSUPP, "NotSupported", "Unsupported"},
    {ENOMEM, "Error", "Out of memory"},
    {io_code::unexpected_eof, "UnexpectedEof", "Unexpected EOF"},
    {io_code::invalid_data, "InvalidData", "Invalid data"},
    {io_code::write_zero, "WriteZero", "Write zero"},
};
const Kind& kind_of(int code) {
    static constexpr Kind nameless{0, "Error", ""};
    const auto found = std::ranges::find(kinds, code, &Kind::code);
    return found == std::end(kinds) ? nameless : *found;
}

}

IoError system_error(int number) {
    return {number, system_error_text(number) + " (os error " + std::to_string(number) + ")"};
}

std::string_view kind_name(int code) { return kind_of(code).name; }

std::string short_text(const IoError& error) {
    const std::string_view text = kind_of(error.code).text;
    return text.empty() ? "I/O error: " + error.text : std::string(text);
}

std::string describe(const IoError& error, std::string_view context) {
    return std::string(kind_name(error.code)) + ": " + error.text + ", " + std::string(context);
}

}
