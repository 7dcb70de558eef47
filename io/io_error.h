#pragma once

#include <cerrno>
#include <expected>
#include <string>
#include <string_view>

namespace quillmere {

/// What went wrong with a file, a socket, a process: a number of errno, or one of those below.
struct IoError {
    int code;
    std::string text;  // "Connection refused (os error 111)"
};

/// Failures that the system has no number for.
namespace io_code {
constexpr int unexpected_eof = -1, invalid_data = -2, write_zero = -3, other = -4;
}

/// The result of a call that reaches the system.
template <class T = void>
using Io = std::expected<T, IoError>;

/// The error of the system call that has just failed.
IoError system_error(int number = errno);

/// The class of script errors that a failure belongs to: "ConnectionRefused"; "Error" for those without one.
std::string_view kind_name(int code);
/// The failure in a few words without its number: "Connection refused". What has none is told in full:
/// "I/O error: No route to host (os error 113)".
std::string short_text(const IoError& error);
/// The failure as scripts get it: "NotFound: No such file or directory (os error 2), open 'x'".
std::string describe(const IoError& error, std::string_view context);

}
