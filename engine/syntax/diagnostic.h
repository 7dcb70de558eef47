#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace quor::syntax {

/// A run of bytes in the original source text.
struct Span {
    std::uint32_t start = 0, end = 0;
};

struct LabelledSpan {
    Span span;
    std::string label;  // may be empty
};

/// What a parse found wrong. A source with a diagnostic does not run.
struct Diagnostic {
    std::string message;
    std::vector<LabelledSpan> spans;  // the first one is the place itself
    bool stack_exhausted = false;     // nesting limit: callers throw a RangeError in place of a SyntaxError
    bool misplaced = false;           // `new.target` or `super`, which an eval text may use only in some places
};

}
