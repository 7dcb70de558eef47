#pragma once

#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "cli/config.h"
#include "support/error.h"

namespace quillmere {

struct ReplOptions {
    bool expose_internals = false, print_internals = false, disable_gc = false;
};

/// Reads, evaluates and prints until the user leaves, which ends the process. Returns only when the runtime cannot be
/// set up.
std::expected<void, CoreError> run_repl(const ReplOptions& options, const QuillmereConfig& config);

/// What an entry came to.
struct ReplResult {
    enum class Kind {
        Undefined,
        Null,
        Boolean,
        Number,
        String,
        Array,
        Object,
        Function,
        Symbol
    };  // a BigInt counts as a number

    std::optional<CoreError> error;   // it does not parse, or it threw
    std::optional<std::string> text;  // of its value; none when the value cannot be turned into text
    Kind kind = Kind::Undefined;
};

/// The runtime behind the REPL: one realm that serves every entry.
class ReplEvaluator {
public:
    virtual ~ReplEvaluator() = default;
    virtual ReplResult evaluate(const std::string& entry) = 0;
    virtual void collect_garbage() = 0;
    /// Runs the tasks and jobs that are due without waiting for others, and calls `before_first` in front of the first.
    /// The answer: whether something is still pending.
    virtual bool run_due(const std::function<void()>& before_first) = 0;
    /// The errors that callbacks threw since the last call, unhandled rejections among them.
    virtual std::vector<CoreError> take_errors() = 0;
};

/// The loop itself. Ends the process.
[[noreturn]] void run_repl_loop(ReplEvaluator& evaluator);

}
