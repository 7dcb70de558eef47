#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>

#include "cli/line_editor.h"
#include "cli/repl.h"
#include "io/process.h"
#include "io/report.h"
#include "io/standard_input.h"
#include "io/style.h"
#include "io/terminal.h"
#include "support/project.h"
#include "support/utf.h"

namespace quillmere {

namespace {

constexpr Style title{.color = color::cyan, .bold = true}, yellow{.color = color::yellow}, green{.color = color::green},
    dim{.dim = true}, dim_italic{.dim = true, .italic = true}, failure{.color = color::red, .bold = true};

constexpr const char* examples[] = {"console.log('Hello, World!')",
                                    "Math.sqrt(16)",
                                    "new Date().toISOString()",
                                    "[1, 2, 3].map(x => x * 2)",
                                    "JSON.stringify({name: 'Quillmere'})",
                                    "'hello'.toUpperCase()",
                                    "Array.from({length: 5}, (_, i) => i)",
                                    "Promise.resolve(42).then(console.log)",
                                    "const obj = { x: 1, y: 2 }"};

struct ValueLook {
    Style style;
    std::string_view type;
};

/// In the order of ReplResult::Kind.
constexpr ValueLook value_looks[] = {
    {dim, "undefined"},
    {{.color = color::red}, "null"},
    {yellow, "boolean"},
    {{.color = color::blue}, "number"},
    {green, "string"},
    {{.color = color::magenta}, "array"},
    {{.color = color::cyan}, "object"},
    {{.color = color::bright_blue}, "function"},
    {green, "symbol"},
};

class Repl {
public:
    explicit Repl(ReplEvaluator& evaluator)
        : evaluator_(evaluator),
          editor_([this](const std::function<void()>& before_first) { return run_due(before_first); }) {}

    [[noreturn]] void run() {
        print_banner();
        for (int failures = 0;;) {
            std::string entry;
            switch (read(entry)) {
                case LineEditor::Outcome::Submitted: break;
                case LineEditor::Outcome::Failed:
                    print("Error reading input: " + system_error_text(errno) + "\n");
                    if (++failures == 2) end_process(1);
                    continue;
                default: end_process(0);
            }
            failures = 0;
            const std::string_view trimmed = trim(entry);
            if (trimmed.empty()) continue;
            is_repl_command(trimmed) ? run_command(trimmed) : evaluate(entry);
        }
    }

private:
    void print(const std::string& text) const { write_all(STDOUT_FILENO, text); }

    LineEditor::Outcome read(std::string& entry) {
        const std::string number = std::to_string(counter_);
        if (is_terminal_) return editor_.read({{{.color = color::green, .dim = true}, number}, {{}, " > "}}, entry);
        return read_plain(entry);
    }

    /// Without a terminal there is nothing to edit: lines are taken until they make a complete entry.
    LineEditor::Outcome read_plain(std::string& entry) {
        do {
            const auto line = read_line();
            if (!line) return errno = line.error().code, LineEditor::Outcome::Failed;
            if (!*line) return entry.empty() ? LineEditor::Outcome::Ended : LineEditor::Outcome::Submitted;
            entry += utf::to_valid_utf8(**line) + '\n';
        } while (!is_complete_entry(entry));
        entry.pop_back();
        return LineEditor::Outcome::Submitted;
    }

    void evaluate(const std::string& entry) {
        if (history_.empty() || history_.back() != entry) history_.push_back(entry);
        if (history_.size() > 100) history_.erase(history_.begin());
        const auto start = std::chrono::steady_clock::now();
        const ReplResult result = evaluator_.evaluate(entry);
        const auto elapsed =
            std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
        if (result.error) {
            report_error(*result.error);
        } else if (!result.text) {
            print(paint_(failure, "✗") + " " + paint_(failure, "Error converting result to string") + "\n");
        } else {
            print_value(result);
            print(paint_(dim, "  " + std::to_string(elapsed.count()) + "ms") + "\n");
        }
        run_due([] {});
        print("\n");
        ++counter_;
    }

    void print_value(const ReplResult& result) const {
        if (result.text->empty()) return;
        const auto& [style, type] = value_looks[static_cast<std::size_t>(result.kind)];
        const std::string shown = paint_(style, trim(utf::to_well_formed(*result.text)));
        if (result.kind == ReplResult::Kind::Undefined) return print(paint_(dim, "←") + " " + shown + "\n");
        print(paint_(green, "←") + " " + shown + " " + paint_(dim_italic, "(" + std::string(type) + ")") + "\n");
    }

    bool run_due(const std::function<void()>& before_first) {
        const bool pending = evaluator_.run_due(before_first);
        std::vector<CoreError> errors = evaluator_.take_errors();
        if (!errors.empty()) before_first();
        for (const CoreError& error : errors) report_error(error);
        return pending;
    }

    void run_command(std::string_view command) {
        if (command == "exit" || command == "quit") end_process(0);
        if (command == "help") return print_help();
        if (command == "history") return print_history();
        if (command == "clear") return print("\x1b[2J\x1b[1;1H");
        print(paint_(yellow, "Running garbage collection...") + "\n");
        evaluator_.collect_garbage();
        print(paint_(green, "✓ Garbage collection completed") + "\n");
    }

    void print_banner() const {
        const auto seconds = [] { return static_cast<unsigned long>(std::max<std::time_t>(std::time(nullptr), 0)); };
        std::string text = "\n" + paint_(title, "Quillmere") + " " + std::string(program_version) + "\n";
        text += paint_(dim, "JavaScript/TypeScript Runtime powered by Quor") + "\n";
        text += paint_(yellow, "Type 'help' for commands, 'exit' or Ctrl+C to quit") + "\n\n";
        text += "Try: " + paint_(yellow, examples[seconds() % std::size(examples)]) + "\n";
        if (seconds() % 3 == 0)
            text += paint_(dim, "   Multiline: Start typing function/object syntax, it detects automatically!") + "\n";
        print(text + "\n");
    }

    void print_help() const {
        std::string text = paint_(title, "Available Commands:") + "\n";
        constexpr std::pair<const char*, const char*> commands[] = {{"help", "Show this help message"},
                                                                    {"exit, quit", "Exit the REPL"},
                                                                    {"clear", "Clear the screen"},
                                                                    {"history", "Show command history"},
                                                                    {"gc", "Run garbage collection"}};
        for (const auto& [name, help] : commands) text += "  " + paint_(yellow, name) + "  " + paint_(dim, help) + "\n";
        text += "\n" + paint_(title, "Multiline Support:") + "\n";
        constexpr std::pair<const char*, const char*> notes[] = {
            {"Auto-detection:", "Incomplete syntax triggers multiline mode"},
            {"Manual finish:", "Press Enter on complete syntax"},
            {"Examples:", "function declarations, objects, arrays"}};
        for (const auto& [label, note] : notes) text += "  • " + paint_(yellow, label) + " " + paint_(dim, note) + "\n";
        print(text + "\n" + paint_(dim, "Tip: Use arrow keys to navigate history, syntax highlighting included!") +
              "\n\n");
    }

    void print_history() const {
        if (history_.empty()) return print(paint_(dim, "No command history yet") + "\n");
        constexpr std::size_t most = 20;
        std::string text = paint_(title, "Command History:") + "\n";
        for (std::size_t number = history_.size(); number > 0 && history_.size() - number < most; --number) {
            text += "  " + paint_(dim, (number < 10 ? " " : "") + std::to_string(number) + ".") + " " +
                    history_[number - 1] + "\n";
        }
        if (history_.size() > most)
            text += "  " + paint_(dim, "... and " + std::to_string(history_.size() - most) + " more") + "\n";
        print(text + "\n");
    }

    ReplEvaluator& evaluator_;
    LineEditor editor_;
    const bool is_terminal_ = isatty(STDIN_FILENO) && isatty(STDOUT_FILENO);
    const Painter paint_{colors_enabled(STDOUT_FILENO)};
    unsigned long counter_ = 1;
    std::vector<std::string> history_;  // what the command `history` lists, the oldest first
};

}

void run_repl_loop(ReplEvaluator& evaluator) { Repl(evaluator).run(); }

}
