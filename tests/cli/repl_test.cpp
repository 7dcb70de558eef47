// Sessions of the REPL in a pseudo-terminal, with an evaluator that knows a few entries.

#include "cli/repl.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <regex>

#include "io/terminal.h"
#include "support/utf.h"

using namespace quillmere;
using ::testing::HasSubstr;

namespace {

class FakeEvaluator : public ReplEvaluator {
public:
    ReplResult evaluate(const std::string& entry) override {
        using Kind = ReplResult::Kind;
        if (entry == "throw 1") return {.error = make_error(ErrorKind::RuntimeError, {"1"})};
        if (entry == "Symbol()") return {};
        if (entry == "42n") return {.text = "42", .kind = Kind::Number};
        if (entry == "later" || entry == "half")
            timer_ = std::chrono::steady_clock::now() + std::chrono::milliseconds(150);
        text_ = entry == "half" ? "half a line" : "tick\n";
        if (entry == "undefined" || timer_) return {.text = "undefined"};
        std::string text = entry;
        std::ranges::replace(text, '\n', '|');
        return {.text = text, .kind = Kind::String};
    }
    void collect_garbage() override {}
    bool run_due(const std::function<void()>& before_first) override {
        if (!timer_ || std::chrono::steady_clock::now() < *timer_) return timer_.has_value();
        timer_.reset();
        before_first();
        write_all(STDOUT_FILENO, text_);
        if (text_ == "tick\n") errors_.push_back(make_error(ErrorKind::RuntimeError, {"late"}));
        return false;
    }
    std::vector<CoreError> take_errors() override { return std::exchange(errors_, {}); }

private:
    std::optional<std::chrono::steady_clock::time_point> timer_;
    std::string text_;  // that it prints
    std::vector<CoreError> errors_;
};

/// As if no entry had taken a whole millisecond.
std::string at_once(const std::string& text) { return std::regex_replace(text, std::regex("[0-9]+ms"), "0ms"); }

/// What a terminal of 40 columns shows of the sequences that the editor uses.
class Screen {
public:
    void feed(std::string_view bytes) {
        pending_ += bytes;
        while (!pending_.empty() && take()) {}
    }
    std::string text() const {
        std::string text;
        for (const std::u32string& line : lines_) {
            std::string shown;
            for (const char32_t point : line) utf::append(shown, point);
            shown.resize(shown.find_last_not_of(' ') + 1);
            text += shown + "\n";
        }
        return at_once(text);
    }
    std::pair<std::size_t, std::size_t> cursor() const { return {row_, column_}; }
    static constexpr unsigned short columns = 40, rows = 100;

private:
    bool take() {
        const char first = pending_[0];
        std::size_t used = 1;
        if (first == '\x1b') {
            used = pending_.find_first_not_of("0123456789;?", 2);
            if (pending_.size() < 3 || used == pending_.npos) return false;
            control(pending_[used], std::atoi(pending_.c_str() + 2));
            ++used;
        } else if (first == '\r') {
            column_ = 0;
        } else if (first == '\n') {
            go_to_row(row_ + 1);
        } else {
            used = (first & 0x80) == 0 ? 1 : (first & 0xE0) == 0xC0 ? 2 : (first & 0xF0) == 0xE0 ? 3 : 4;
            if (pending_.size() < used) return false;
            if (column_ == columns) go_to_row(row_ + 1), column_ = 0;
            std::size_t at = 0;
            auto& line = lines_[row_];
            line.resize(std::max(line.size(), column_ + 1), ' ');
            line[column_++] = utf::next(pending_, at);
        }
        pending_.erase(0, used);
        return true;
    }
    void control(char code, int number) {
        const auto count = static_cast<std::size_t>(std::max(number, 1));
        if (code == 'A') row_ -= std::min(row_, count);
        if (code == 'C') column_ += count;
        if (code == 'J') lines_.resize(row_ + 1), lines_[row_].resize(std::min(column_, lines_[row_].size()));
    }
    void go_to_row(std::size_t row) {
        row_ = row;
        lines_.resize(std::max(lines_.size(), row + 1));
    }
    std::string pending_;
    std::vector<std::u32string> lines_{1};
    std::size_t row_ = 0, column_ = 0;
};

class Session {
public:
    Session() {
        const winsize size{.ws_row = Screen::rows, .ws_col = Screen::columns, .ws_xpixel = 0, .ws_ypixel = 0};
        std::fflush(stdout);
        child_ = forkpty(&terminal_, nullptr, nullptr, &size);
        if (child_ == 0) {
            unsetenv("NO_COLOR"), unsetenv("CLICOLOR"), setenv("TERM", "xterm", 1);
            FakeEvaluator evaluator;
            run_repl_loop(evaluator);
        }
        wait_for("1 >");
        banner = screen.text();
        screen = {};
    }
    ~Session() {
        if (child_ > 0) kill(child_, SIGKILL), waitpid(child_, nullptr, 0);
        close(terminal_);
    }

    /// Types, then reads until the screen shows `wanted`; the answer is all that came, colours included.
    std::string type(std::string_view keys, std::string_view wanted) {
        write_all(terminal_, keys);
        return wait_for(wanted);
    }
    std::string wait_for(std::string_view wanted) {
        std::string got;
        char buffer[4096];
        while (!screen.text().contains(wanted)) {
            pollfd ready{.fd = terminal_, .events = POLLIN, .revents = 0};
            if (poll(&ready, 1, 10'000) <= 0) break;
            const ssize_t count = read(terminal_, buffer, sizeof buffer);
            if (count <= 0) break;
            got.append(buffer, static_cast<std::size_t>(count));
            screen.feed({buffer, static_cast<std::size_t>(count)});
        }
        EXPECT_THAT(screen.text(), HasSubstr(wanted));
        return at_once(got);
    }
    int status() {
        char buffer[4096];
        while (read(terminal_, buffer, sizeof buffer) > 0) {}
        int status = -1;
        waitpid(std::exchange(child_, 0), &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

    std::string banner;
    Screen screen;

private:
    int terminal_ = -1;
    pid_t child_ = 0;
};

constexpr std::string_view up = "\x1b[A", down = "\x1b[B", left = "\x1b[D", home = "\x1b[H", end = "\x1b[F",
                           control_left = "\x1b[1;5D";

std::string keys(std::initializer_list<std::string_view> parts) {
    std::string all;
    for (const std::string_view part : parts) all += part;
    return all;
}

}

TEST(Repl, shows_values_errors_and_numbers) {
    Session session;
    EXPECT_THAT(session.banner, HasSubstr("Quillmere 0.2.0\nJavaScript/TypeScript Runtime powered by\n Quor\n"));
    const std::string output = session.type("42n\r", "2 >");
    EXPECT_THAT(
        output,
        HasSubstr("\x1b[32m←\x1b[0m \x1b[34m42\x1b[0m \x1b[2m\x1b[3m(number)\x1b[0m\r\n\x1b[2m  0ms\x1b[0m\r\n\r\n"));
    EXPECT_THAT(session.screen.text(), HasSubstr("← 42 (number)\n  0ms\n\n2 >"));
    session.type("undefined\r", "← undefined\n  0ms\n\n3 >");
    session.type("throw 1\r", "quillmere::cli::runtime_error\n\n  × 1\n\n\n4 >");
    session.type("Symbol()\r", "✗ Error converting result to string\n\n5 >");
    session.type("  \r", "\n5 >\n5 >");
    session.type("gc\r", "Running garbage collection...\n✓ Garbage collection completed\n5 >");
    session.type("history\r", "Command History:\n   4. Symbol()\n   3. throw 1\n   2. undefined\n   1. 42n\n\n5 >");
    session.type("exit\r", "exit");
    EXPECT_EQ(session.status(), 0);
}

TEST(Repl, edits_lines_and_remembers_them) {
    Session session;
    session.type("hello wrld", "wrld");
    session.type(keys({left, left, left, "o", control_left, control_left, "\x0b", "bye ", home, "good", end, "!\r"}),
                 "1 > goodbye !\n← goodbye ! (string)\n  0ms\n\n2 >");
    session.type("f(1,\r2)\r", "2 > f(1,\n...2)\n← f(1,|2) (string)\n  0ms\n\n3 >");
    session.type(keys({up, up, up, "x\r"}), "← goodbye !x (string)\n  0ms\n\n4 >");
    session.type(keys({"draft", up, down, "s\r"}), "← drafts (string)\n  0ms\n\n5 >");
    session.type(
        "\x12"
        "f(",
        "(reverse-search: f() f(1,\n...2)");
    session.type("y", "(failing reverse-search: f(y) f(1,\n...2)");
    session.type("\x7f\r", "5 > f(1,\n...2)\n← f(1,|2) (string)\n  0ms\n\n6 >");
    session.type("\x1b[200~a = [\r\nb]\x1b[201~;\r", "6 > a = [\n...b];\n← a = [|b]; (string)\n  0ms\n\n7 >");
    const std::string wide(50, 'x');
    session.type(wide + "\r", "7 > " + wide.substr(0, 36) + "\n" + wide.substr(36) + "\n← ");
    session.wait_for("8 >");
    session.type("\xC3\xA4\xC3\xB6\x7f\xE6\x97\xA5\r", "← \xC3\xA4\xE6\x97\xA5 (string)\n  0ms\n\n9 >");
    session.type("open(\x03", "9 > open(");
    EXPECT_EQ(session.status(), 0);
}

TEST(Repl, prints_above_the_entry_what_happens_meanwhile) {
    Session session;
    session.type("later\r", "2 >");
    session.type("typing", "2 > typing");
    session.wait_for("tick\nquillmere::cli::runtime_error\n\n  × late\n\n2 > typing");
    EXPECT_EQ(session.screen.cursor().second, 10u);
    session.type(keys({left, left, "!"}), "2 > typi!ng");
    session.type("\x05\x15half\r", "3 >");
    session.wait_for("half a line\n3 >");
    session.type("\x04", "3 >");
    EXPECT_EQ(session.status(), 0);
}

TEST(Repl, draws_text_that_comes_at_once_only_once) {
    Session session;
    const std::string output = session.type(std::string(1000, 'x') + "\r", "2 >");
    EXPECT_LT(output.size(), 10'000u);
}
