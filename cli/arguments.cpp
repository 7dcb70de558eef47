#include "cli/arguments.h"

#include <unistd.h>

#include <algorithm>
#include <numeric>
#include <utility>

#include "io/style.h"
#include "io/terminal.h"
#include "support/project.h"

namespace quillmere {

namespace {

constexpr Style error_style{.color = color::bright_red, .bold = true}, valid_style{.color = color::green, .bold = true},
    literal_style{.color = color::yellow, .bold = true};

/// How many letters must change to make one word of the other, upper and lower case being the same.
std::size_t distance(std::string_view a, std::string_view b) {
    std::vector<std::size_t> row(b.size() + 1);
    std::iota(row.begin(), row.end(), 0);
    for (std::size_t i = 0; i < a.size(); ++i) {
        std::size_t diagonal = std::exchange(row[0], i + 1);
        for (std::size_t j = 0; j < b.size(); ++j) {
            const std::size_t changed = diagonal + ((a[i] | 0x20) != (b[j] | 0x20));
            diagonal = row[j + 1];
            row[j + 1] = std::min({changed, diagonal + 1, row[j] + 1});
        }
    }
    return row.back();
}

class Parser {
public:
    explicit Parser(const std::vector<std::string>& arguments) : arguments_(arguments) { result_.path = {&program}; }

    std::variant<ParsedArguments, ParserMessage> parse() {
        while (next_ < arguments_.size() && !message_) take(arguments_[next_++]);
        if (!message_) check_complete();
        if (message_) return std::move(*message_);
        return std::move(result_);
    }

private:
    const Command& command() const { return *result_.path.back(); }

    void take(const std::string& word) {
        if (options_ended_ || word == "-" || !word.starts_with('-')) return take_value(word);
        if (word == "--") return void(options_ended_ = true);
        word.starts_with("--") ? take_named(word) : take_letters(word);
    }

    void take_named(const std::string& word) {
        const std::size_t equals = word.find('=');
        const std::string name = word.substr(2, equals == word.npos ? equals : equals - 2);
        if (name == "help") return print_help(result_.path, true);
        if (name == "version" && result_.path.size() == 1) return print_version();
        const Argument* option = find_option([&](const Argument& argument) { return argument.name == name; });
        if (!option) return take_unknown(word, "--" + name);
        take_option(*option, "--" + name, equals == word.npos ? std::nullopt : std::optional(word.substr(equals + 1)));
    }

    /// One option, or several flags in one word; the rest of the word may be an option's value.
    void take_letters(const std::string& word) {
        const auto known = [&](char letter) {
            return find_option([&](const Argument& argument) { return argument.letter == letter; });
        };
        // `run tool.js -version` sets nothing of ours: the word is the tool's as a whole.
        const Argument* const positional = next_positional();
        const auto is_ours = [&](char letter) { return letter == 'h' || known(letter); };
        if (positional && positional->rest && !std::ranges::all_of(word.substr(1), is_ours)) return take_value(word);
        for (std::size_t at = 1; at < word.size() && !message_; ++at) {
            if (word[at] == 'h') return print_help(result_.path, false);
            if (word[at] == 'V' && result_.path.size() == 1) return print_version();
            const Argument* option = known(word[at]);
            if (!option) return take_unknown(word, {'-', word[at]});
            if (option->is_flag()) {
                result_.values[option->id];
                continue;
            }
            const std::size_t value = at + 1 + (at + 1 < word.size() && word[at + 1] == '=');
            return take_option(*option, {'-', word[at]},
                               value < word.size() ? std::optional(word.substr(value)) : std::nullopt);
        }
    }

    const Argument* find_option(auto&& matches) const {
        const auto found = std::ranges::find_if(command().arguments, [&](const Argument& argument) {
            return !argument.is_positional() && matches(argument);
        });
        return found == command().arguments.end() ? nullptr : &*found;
    }

    void take_option(const Argument& option, const std::string& shown, std::optional<std::string> value) {
        if (option.is_flag()) {
            if (value)
                return fail("unexpected value '" + *value + "' for '" + shown + "' found; no more were expected");
            result_.values[option.id];
            return;
        }
        if (!value) {
            if (next_ == arguments_.size() || (arguments_[next_].starts_with('-') && arguments_[next_] != "-")) {
                return fail("a value is required for '" + shown + " <" + std::string(option.value_name) +
                            ">' but none was supplied" + possible_values(option));
            }
            value = arguments_[next_++];
        }
        store(option, *value);
    }

    /// An unknown option may be the first value of an argument that takes all the rest.
    void take_unknown(const std::string& word, const std::string& shown) {
        const Argument* positional = next_positional();
        if (positional && positional->rest) return take_value(word);
        std::vector<std::string> names;
        for (const Argument& argument : command().arguments) {
            if (!argument.name.empty()) names.push_back("--" + std::string(argument.name));
        }
        fail("unexpected argument '" + paint(error_style, shown) + "' found" + similar("argument", shown, names));
    }

    void take_value(const std::string& word) {
        if (!command().commands.empty()) return take_command(word);
        const Argument* positional = next_positional();
        if (!positional) return fail("unexpected argument '" + paint(error_style, word) + "' found");
        store(*positional, word);
        if (positional->rest) {
            auto& values = result_.values[positional->id];
            values.insert(values.end(), arguments_.begin() + static_cast<std::ptrdiff_t>(next_), arguments_.end());
            next_ = arguments_.size();
        } else {
            ++positionals_;
        }
    }

    void take_command(const std::string& word) {
        if (word == "help") return take_help();
        const auto& commands = command().commands;
        const auto found = std::ranges::find(commands, word, &Command::name);
        if (found != commands.end()) return result_.path.push_back(&*found);
        std::vector<std::string> names;
        for (const Command& inner : commands) names.emplace_back(inner.name);
        fail("unrecognized subcommand '" + paint(error_style, word) + "'" + similar("subcommand", word, names));
    }

    /// help COMMAND...: the help of that command.
    void take_help() {
        for (; next_ < arguments_.size(); ++next_) {
            const auto& commands = command().commands;
            const auto found = std::ranges::find(commands, arguments_[next_], &Command::name);
            if (found == commands.end())
                return fail("unrecognized subcommand '" + paint(error_style, arguments_[next_]) + "'");
            result_.path.push_back(&*found);
        }
        print_help(result_.path, true);
    }

    const Argument* next_positional() const {
        std::size_t index = 0;
        for (const Argument& argument : command().arguments) {
            if (argument.is_positional() && index++ == positionals_) return &argument;
        }
        return nullptr;
    }

    void store(const Argument& argument, const std::string& value) {
        if (argument.values.empty() || std::ranges::find(argument.values, value) != argument.values.end()) {
            result_.values[argument.id] = {value};
            return;
        }
        const std::string name =
            argument.is_positional() ? "[" + std::string(argument.value_name) + "]" : "--" + std::string(argument.name);
        fail("invalid value '" + paint(error_style, value) + "' for '" + paint(literal_style, name) + "'" +
             possible_values(argument) + similar("value", value, {argument.values.begin(), argument.values.end()}));
    }

    std::string possible_values(const Argument& argument) const {
        std::string text;
        for (const std::string_view value : argument.values)
            text += (text.empty() ? "\n  [possible values: " : ", ") + paint(valid_style, value);
        return text.empty() ? text : text + "]";
    }

    std::string similar(std::string_view kind, std::string_view word, const std::vector<std::string>& names) const {
        const auto nearest =
            std::ranges::min_element(names, {}, [&](const std::string& name) { return distance(word, name); });
        if (nearest == names.end() || distance(word, *nearest) > nearest->size() / 3) return "";
        return "\n\n  " + paint(valid_style, "tip:") + " a similar " + std::string(kind) + " exists: '" +
               paint(valid_style, *nearest) + "'";
    }

    void check_complete() {
        if (!command().commands.empty()) {
            message_ = {2, help_text(result_.path, false, colors_enabled(STDERR_FILENO))};
            return;
        }
        for (const Argument& argument : command().arguments) {
            if (result_.values.contains(argument.id)) continue;
            if (argument.required) {
                return fail("the following required arguments were not provided:\n  " +
                            paint(valid_style, "<" + std::string(argument.value_name) + ">"));
            }
            if (!argument.default_value.empty()) result_.values[argument.id] = {std::string(argument.default_value)};
        }
    }

    void print_help(const std::vector<const Command*>& path, bool is_long) {
        message_ = {0, help_text(path, is_long, colors_enabled(STDOUT_FILENO))};
    }
    void print_version() { message_ = {0, std::string(program.name) + " " + std::string(program_version) + "\n"}; }

    // Asked for by messages only: most calls are right.
    static Painter painter() { return {colors_enabled(STDERR_FILENO)}; }
    static std::string paint(const Style& style, std::string_view text) { return painter()(style, text); }

    void fail(const std::string& text) {
        message_ = {2, paint(error_style, "error:") + " " + text + "\n\n" + usage_line(result_.path, painter()) +
                           "\n\nFor more information, try '" + paint(literal_style, "--help") + "'.\n"};
    }

    const std::vector<std::string>& arguments_;
    ParsedArguments result_;
    std::optional<ParserMessage> message_;
    std::size_t next_ = 0, positionals_ = 0;
    bool options_ended_ = false;
};

}

std::variant<ParsedArguments, ParserMessage> parse_arguments(const std::vector<std::string>& arguments) {
    return Parser(arguments).parse();
}

}
