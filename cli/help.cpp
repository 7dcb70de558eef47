/*
 * Builds the usage line and the help text of a command from its description. help_text collects
 * rows for subcommands, positionals and options, and add_rows then lays out each section with its
 * help aligned. Since painted text can hold colour codes that take no room on the screen, every
 * row carries its visible width beside the painted term. The path runs down to the command in
 * question, which is its last element, so it must not be empty.
 */
#include <algorithm>

#include "cli/arguments.h"
#include "io/style.h"

namespace quillmere {

namespace {

constexpr Style header{.color = color::bright_cyan, .bold = true}, literal{.color = color::yellow, .bold = true},
    placeholder{.color = color::bright_blue};

struct Row {
    std::string term;   // painted
    std::size_t width;  // without its colours
    std::string help;
};

void add_rows(std::string& text, const Painter& paint, std::string_view title, const std::vector<Row>& rows) {
    if (rows.empty()) return;
    text += "\n" + paint(header, title) + "\n";
    // The widest term plus two blanks fixes the column of the help: beside a term of 13, one of 10
    // gets 5 blanks.
    std::size_t width = 0;
    for (const Row& row : rows) width = std::max(width, row.width);
    for (const Row& row : rows) {
        text += "  " + row.term;
        if (!row.help.empty()) text += std::string(width - row.width + 2, ' ') + row.help;
        text += '\n';
    }
}

std::string notes(const Argument& argument) {
    std::string text(argument.help);
    if (!argument.default_value.empty()) text += " [default: " + std::string(argument.default_value) + "]";
    if (!argument.values.empty()) {
        text += " [possible values: ";
        // The last value is known by its text, so the values must differ for the bracket to close
        // just once.
        for (const std::string_view value : argument.values)
            text += std::string(value) + (value == argument.values.back() ? "]" : ", ");
    }
    return text;
}

Row option_row(const Painter& paint, const Argument& option) {
    const std::string letter = option.letter ? std::string{'-', option.letter} : "";
    const std::string name = option.name.empty() ? "" : "--" + std::string(option.name);
    const std::string value = option.is_flag() ? "" : " <" + std::string(option.value_name) + ">";
    // Four blanks stand in for a dash, letter, comma and blank, so that the long names line up.
    const std::string gap = letter.empty() ? "    " : ", ";
    return {(letter.empty() ? "" : paint(literal, letter)) + gap + paint(literal, name) +
                (value.empty() ? "" : paint(placeholder, value)),
            letter.size() + gap.size() + name.size() + value.size(), notes(option)};
}

// A required argument gives <name>, an optional one [name], and one that takes the rest has dots
// behind it.
std::string positional_name(const Argument& argument) {
    const std::string name(argument.value_name);
    return (argument.required ? "<" + name + ">" : "[" + name + "]") + (argument.rest ? "..." : "");
}

}

std::string usage_line(const std::vector<const Command*>& path, const Painter& paint) {
    const Command& command = *path.back();
    std::string names;
    for (const Command* part : path) names += (names.empty() ? "" : " ") + std::string(part->name);
    std::string text = paint(header, "Usage:") + " " + paint(literal, names);
    // A command with subcommands ends here, so arguments of its own do not appear in the line.
    if (!command.commands.empty()) return text + " " + paint(placeholder, "<COMMAND>");
    // Looks at declared options alone; the --help that help_text adds does not count.
    if (std::ranges::any_of(command.arguments, [](const Argument& argument) { return !argument.is_positional(); })) {
        text += " " + paint(placeholder, "[OPTIONS]");
    }
    for (const Argument& argument : command.arguments) {
        if (argument.is_positional()) text += " " + paint(placeholder, positional_name(argument));
    }
    return text;
}

std::string help_text(const std::vector<const Command*>& path, bool is_long, bool colors) {
    const Painter paint{colors};
    const Command& command = *path.back();
    std::string text(is_long && !command.long_about.empty() ? command.long_about : command.about);
    text += "\n\n" + usage_line(path, paint) + "\n";

    std::vector<Row> commands, positionals, options;
    for (const Command& inner : command.commands) {
        commands.push_back({paint(literal, inner.name), inner.name.size(), std::string(inner.about)});
    }
    if (!commands.empty())
        commands.push_back({paint(literal, "help"), 4, "Print this message or the help of the given subcommand(s)"});
    for (const Argument& argument : command.arguments) {
        if (argument.is_positional()) {
            const std::string name = positional_name(argument);
            positionals.push_back({paint(placeholder, name), name.size(), notes(argument)});
        } else {
            options.push_back(option_row(paint, argument));
        }
    }
    options.push_back(option_row(paint, {.id = "help", .letter = 'h', .name = "help", .help = "Print help"}));
    // A path of one is the top command itself, and there alone the version option is listed.
    if (path.size() == 1)
        options.push_back(
            option_row(paint, {.id = "version", .letter = 'V', .name = "version", .help = "Print version"}));
    add_rows(text, paint, "Commands:", commands);
    add_rows(text, paint, "Arguments:", positionals);
    add_rows(text, paint, "Options:", options);
    return text;
}

}
