#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace quillmere {

struct ReplaceFailure {
    std::string_view operation;  // which step
    std::string text;
};

/// The path of the running executable; empty: it cannot be told. Once another upgrade has ended, it names a file that
/// is gone.
std::string program_path();

/// Puts `program` in the place of the executable at `path`. The new file appears whole or not at all; a failure leaves
/// nothing behind, and neither does a signal that ends the process meanwhile.
std::optional<ReplaceFailure> replace_program(const std::string& path, std::string_view program);

}
