#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "io/style.h"

namespace quillmere {

/// A part of an entry and how it looks.
struct StyledText {
    Style style;
    std::string text;
};

std::string_view trim(std::string_view text);

/// Whether the entry is one of the REPL's own commands.
bool is_repl_command(std::string_view trimmed);

/// Whether Enter submits the text, or begins a further line because a bracket, string or comment is still open.
bool is_complete_entry(std::string_view text);

/// The text in colours. The parts joined are the text, but for white space around a command.
std::vector<StyledText> highlight_entry(std::string_view text);

}
