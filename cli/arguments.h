#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "cli/commands.h"
#include "io/style.h"

namespace quillmere {

/// A command line that was understood.
struct ParsedArguments {
    std::vector<const Command*> path;  // the program, then the commands that were named
    std::map<std::string_view, std::vector<std::string>> values;

    bool flag(std::string_view id) const { return values.contains(id); }
    std::optional<std::string> text(std::string_view id) const {
        const auto found = values.find(id);
        return found == values.end() ? std::nullopt : std::optional(found->second.front());
    }
    std::vector<std::string> list(std::string_view id) const {
        const auto found = values.find(id);
        return found == values.end() ? std::vector<std::string>() : found->second;
    }
};

/// What the parser says in place of a command: help or version (status 0, for standard output), or what is wrong
/// (status 2, for standard error).
struct ParserMessage {
    int status;
    std::string text;
};

/// `arguments` without the program's own name.
std::variant<ParsedArguments, ParserMessage> parse_arguments(const std::vector<std::string>& arguments);

/// How the last command of `path` is called, and its whole help.
std::string usage_line(const std::vector<const Command*>& path, const Painter& paint);
std::string help_text(const std::vector<const Command*>& path, bool is_long, bool colors);

/// The script that completes the program's command line in `shell`, one of `shells`.
std::string completion_script(std::string_view shell);

}
