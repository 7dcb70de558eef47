#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace quillmere {

struct ReplaceFailure {
    std::string_view operation;  // which step
    std::string text;
};

/// Puts `program` in the place of the running executable, which goes on running. The new file appears whole or not at
/// all, and a failure leaves nothing behind.
std::optional<ReplaceFailure> replace_program(std::string_view program);

}
