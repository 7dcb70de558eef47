#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cli/entry_text.h"

namespace quillmere {

/// Edits one entry at a time on the terminal of standard input and output. Entries may have several lines.
class LineEditor {
public:
    /// Runs the tasks that are due without waiting, and calls `before_first` in front of the first. The answer: whether
    /// others are still pending.
    using RunDue = std::function<bool(const std::function<void()>& before_first)>;

    explicit LineEditor(RunDue run_due) : run_due_(std::move(run_due)) {}

    enum class Outcome { Submitted, Interrupted, Ended, Failed };

    /// Shows the prompt and lets the user type. `Failed` leaves the reason in errno.
    Outcome read(std::vector<StyledText> prompt, std::string& entry);

private:
    struct Binding;
    static const Binding bindings[];

    // Keys. A key is a character, or the control sequence that the terminal sends for it; empty: the input has ended.
    bool read_key(std::string& key);
    bool wait_for_input();
    int read_byte(int milliseconds);
    void handle(const std::string& key);
    void search();
    void paste();

    // What keys do.
    void insert(std::string_view text);
    void submit_or_break();
    void break_line();
    void interrupt() { outcome_ = Outcome::Interrupted; }
    void end_or_delete();
    void erase_left() { erase(left(cursor_), cursor_); }
    void erase_right() { erase(cursor_, right(cursor_)); }
    void cut_word_left() { cut(word_left(), cursor_); }
    void cut_word_right() { cut(cursor_, word_right()); }
    void cut_line_left() { cut(line_start(), cursor_); }
    void cut_line_right();
    void paste_cut() { insert(std::string(cut_)); }
    void go_left() { cursor_ = left(cursor_); }
    void go_right() { cursor_ = right(cursor_); }
    void go_word_left() { cursor_ = word_left(); }
    void go_word_right() { cursor_ = word_right(); }
    void go_line_start() { cursor_ = line_start(); }
    void go_line_end() { cursor_ = line_end(); }
    void go_up();
    void go_down();
    void clear_screen();
    void show_history(std::size_t index);

    // Positions in the text, in bytes. A character is a code point with the marks that combine with it.
    std::size_t left(std::size_t position) const;
    std::size_t right(std::size_t position) const;
    std::size_t word_left() const;
    std::size_t word_right() const;
    std::size_t line_start() const { return cursor_ == 0 ? 0 : text_.rfind('\n', cursor_ - 1) + 1; }
    std::size_t line_end() const { return std::min(text_.find('\n', cursor_), text_.size()); }
    void erase(std::size_t start, std::size_t end);
    void cut(std::size_t start, std::size_t end);

    /// Draws prompt and text over what was drawn before; `finished` leaves the cursor on the row below.
    void paint(bool finished = false);
    /// Takes the entry off the screen and puts the terminal back, for others to print.
    void hide();
    void begin_keys();
    void end_keys();
    /// Goes to the next line if something was printed that didn't end its own.
    void leave_started_line();

    RunDue run_due_;
    std::vector<std::string> history_;  // the entries that were submitted, the oldest first
    std::size_t history_index_ = 0;     // the one being shown; the history's size: none
    std::string draft_;                 // the entry that was being typed before the user went into the history
    std::string text_, cut_;
    std::vector<StyledText> prompt_;
    std::size_t cursor_ = 0;
    std::size_t cursor_row_ = 0;  // on the terminal, counted from the first row that was painted
    bool pending_ = false;        // tasks may come due while the editor waits
    std::optional<Outcome> outcome_;
};

}
