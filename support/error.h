#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quillmere {

/// A run of bytes in a source text.
struct SourceSpan {
    std::uint32_t start = 0, end = 0;
};

/// A source text with the name under which reports show it.
struct NamedSource {
    std::string name, text;
};

/// What can go wrong, as a user sees it. error_kinds.def holds code, message, label and help of each kind.
enum class ErrorKind : std::uint8_t {
#define ERROR_KIND(name, code, message, label, help) name,
#include "support/error_kinds.def"
};

/// The one error record of the runtime and the command line. The report renderer takes this and nothing else.
struct CoreError {
    ErrorKind kind;
    std::string message;
    std::vector<std::string> causes;
    std::optional<SourceSpan> span;
    std::optional<NamedSource> source;
};

/// Where a byte of a text stands, as editors count.
struct TextPosition {
    std::size_t line, column;  // from 1, in UTF-16 units
};
TextPosition position_in(std::string_view text, std::size_t at);

struct ErrorDescription {
    std::string_view code, message, label, help;  // empty: none
};

const ErrorDescription& describe(ErrorKind kind);

/// An error whose message is the kind's own text with `fields` in its gaps, in order:
///
///     make_error(ErrorKind::CommandError, {"sort", "spawn", "No such file"})
///
/// says "Command 'sort' error during spawn: No such file".
CoreError make_error(ErrorKind kind, std::initializer_list<std::string_view> fields,
                     std::vector<std::string> causes = {});

/// The text of a system error number, as causes show it.
std::string system_error_text(int number);

}
