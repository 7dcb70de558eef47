#pragma once

#include <cstdint>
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

/// What can go wrong, as a user sees it. Code, label and help of each kind stand in the table of error.cpp.
enum class ErrorKind : std::uint8_t {
#define ERROR_KIND(name, code, label, help) name,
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

struct ErrorDescription {
    std::string_view code, label, help;  // empty: none
};

const ErrorDescription& describe(ErrorKind kind);

}
