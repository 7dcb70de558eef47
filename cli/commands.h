#pragma once

#include <span>
#include <string_view>

namespace quillmere {

/// One argument of a command: an option with a letter or a name, or else a positional argument.
struct Argument {
    std::string_view id;  // by which the program reads it; two rows may share one
    char letter = 0;
    std::string_view name = {};
    std::string_view value_name = {};  // empty: a flag
    std::string_view help = {};
    std::span<const std::string_view> values = {};  // the possible ones; empty: any text
    std::string_view default_value = {};
    bool required = false;
    bool rest = false;  // takes every argument from its first value on

    constexpr bool is_positional() const { return letter == 0 && name.empty(); }
    constexpr bool is_flag() const { return value_name.empty(); }
};

struct Command {
    std::string_view name, about, long_about = {};
    std::span<const Argument> arguments = {};
    std::span<const Command> commands = {};  // when there are some, one of them must be given
};

constexpr std::string_view config_formats[] = {"json", "toml", "yaml"};
constexpr std::string_view shells[] = {"bash", "elvish", "fish", "powershell", "zsh"};

/// The whole command line: parser, help and shell completions all read this.
extern const Command program;

}
