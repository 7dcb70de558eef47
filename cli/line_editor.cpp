/*
 * Edits one REPL entry, possibly of several lines, on a terminal in raw mode. read runs the loop:
 * it waits for a key, looks its bytes up in a table of actions and repaints, until an action, the
 * end of input or a failure sets outcome_. The actions share text_ and cursor_, a byte offset that
 * has to stay on a character boundary. History entries are copied into text_ for editing, with the
 * unsent draft kept aside. While it waits, due work runs, and the entry is hidden if that prints.
 */
#include "cli/line_editor.h"

#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "io/raw_terminal.h"
#include "io/terminal.h"
#include "support/utf.h"

namespace quillmere {

namespace {

constexpr std::string_view end_of_marks = "\x1b[?2004l";
constexpr std::string_view escape = "\x1b", paste_start = "\x1b[200~", paste_end = "\x1b[201~";
constexpr std::size_t most_history = 1000;

int poll_input(int milliseconds) {
    pollfd input{.fd = STDIN_FILENO, .events = POLLIN, .revents = 0};
    return poll(&input, 1, milliseconds);
}

}

struct LineEditor::Binding {
    std::string_view key;
    void (LineEditor::*action)();
};

// Each key is the full byte sequence that read_key returns. Where b, d or f follows \x1b the
// literal is split, as the hex escape would swallow the letter.
constinit const LineEditor::Binding LineEditor::bindings[] = {
    {"\r", &LineEditor::submit_or_break},
    {"\n", &LineEditor::submit_or_break},
    {"\x1b\r", &LineEditor::break_line},  // Alt and Enter
    {"\x03", &LineEditor::interrupt},
    {"\x04", &LineEditor::end_or_delete},
    {"\x7f", &LineEditor::erase_left},
    {"\b", &LineEditor::erase_left},
    {"\x1b[3~", &LineEditor::erase_right},
    {"\x17", &LineEditor::cut_word_left},
    {"\x1b\x7f", &LineEditor::cut_word_left},
    {"\x1b"
     "d",
     &LineEditor::cut_word_right},
    {"\x15", &LineEditor::cut_line_left},
    {"\x0b", &LineEditor::cut_line_right},
    {"\x19", &LineEditor::paste_cut},
    {"\x1b[D", &LineEditor::go_left},
    {"\x02", &LineEditor::go_left},
    {"\x1b[C", &LineEditor::go_right},
    {"\x06", &LineEditor::go_right},
    {"\x1b[1;5D", &LineEditor::go_word_left},
    {"\x1b"
     "b",
     &LineEditor::go_word_left},
    {"\x1b[1;5C", &LineEditor::go_word_right},
    {"\x1b"
     "f",
     &LineEditor::go_word_right},
    {"\x01", &LineEditor::go_line_start},
    {"\x1b[H", &LineEditor::go_line_start},
    {"\x1bOH", &LineEditor::go_line_start},
    {"\x1b[1~", &LineEditor::go_line_start},
    {"\x05", &LineEditor::go_line_end},
    {"\x1b[F", &LineEditor::go_line_end},
    {"\x1bOF", &LineEditor::go_line_end},
    {"\x1b[4~", &LineEditor::go_line_end},
    {"\x1b[A", &LineEditor::go_up},
    {"\x1bOA", &LineEditor::go_up},
    {"\x10", &LineEditor::go_up},
    {"\x1b[B", &LineEditor::go_down},
    {"\x1bOB", &LineEditor::go_down},
    {"\x0e", &LineEditor::go_down},
    {"\x0c", &LineEditor::clear_screen},
    {"\x12", &LineEditor::search},
    {paste_start, &LineEditor::paste},
};

/// Pasted text comes between marks as long as an entry is being edited.
void LineEditor::begin_keys() {
    if (!enter_raw_mode()) return;
    write_all(STDOUT_FILENO, "\x1b[?2004h");
    set_exit_sequence(std::string(end_of_marks));
}
void LineEditor::end_keys() {
    write_all(STDOUT_FILENO, end_of_marks);
    set_exit_sequence("");
    leave_raw_mode();
}

LineEditor::Outcome LineEditor::read(std::vector<StyledText> prompt, std::string& entry) {
    begin_keys();
    prompt_ = std::move(prompt);
    text_.clear();
    draft_.clear();
    cursor_ = cursor_row_ = 0;
    // One past the last entry stands for the draft.
    history_index_ = history_.size();
    outcome_.reset();
    pending_ = true;
    paint();
    while (!outcome_) {
        std::string key;
        if (!read_key(key)) {
            outcome_ = Outcome::Failed;
        } else if (key.empty()) {
            outcome_ = Outcome::Ended;
        } else {
            handle(key);
            if (!outcome_ && poll_input(0) <= 0) paint();  // once for text that comes faster than it is typed
        }
    }
    // Painting and leaving raw mode may change errno, which tells the caller why Outcome::Failed
    // came.
    const int reason = errno;
    paint(true);
    end_keys();
    errno = reason;
    if (outcome_ == Outcome::Submitted && !trim(text_).empty() && (history_.empty() || history_.back() != text_)) {
        history_.push_back(text_);
        if (history_.size() > most_history) history_.erase(history_.begin());
    }
    entry = text_;
    return *outcome_;
}

/// Waits for a key and meanwhile runs what comes due. What that prints appears above the entry.
bool LineEditor::wait_for_input() {
    while (true) {
        // While work is pending the wait ends after 5 ms to run it; otherwise it lasts until input
        // or a signal comes.
        const int ready = poll_input(pending_ ? 5 : -1);
        if (ready > 0) return true;
        if (ready < 0 && errno != EINTR) return false;
        bool hidden = false;
        pending_ = run_due_([&] {
            if (!std::exchange(hidden, true)) hide();
        });
        if (hidden) {
            begin_keys();
            leave_started_line();
            paint();
        }
    }
}

/// The next byte; -1: none came in time, -2: the input has ended or failed.
int LineEditor::read_byte(int milliseconds) {
    if (poll_input(milliseconds) == 0) return -1;
    unsigned char byte;
    ssize_t count;
    do count = ::read(STDIN_FILENO, &byte, 1);
    while (count < 0 && errno == EINTR);
    return count == 1 ? byte : -2;
}

bool LineEditor::read_key(std::string& key) {
    if (!wait_for_input()) return false;
    // At the end of input the system's read gives 0 and leaves errno alone, so clearing it first
    // separates the end, true with an empty key, from a failure, false.
    errno = 0;
    int byte = read_byte(-1);
    if (byte < 0) return errno == 0;
    key = static_cast<char>(byte);
    constexpr int soon = 50;  // a control sequence comes at once, a lone Escape does not
    if (key == escape) {
        if ((byte = read_byte(soon)) < 0) return true;
        key += static_cast<char>(byte);
        if (byte != '[' && byte != 'O') return true;
        const bool is_long = byte == '[';
        // After ESC O one byte is taken. After ESC [ bytes are taken up to a final one from 0x40
        // to 0x7E: in ESC [ 3 ~ the 3 goes on and the ~ ends it.
        do {
            if ((byte = read_byte(soon)) < 0) return true;
            key += static_cast<char>(byte);
        } while (is_long && (byte < 0x40 || byte > 0x7E));
    } else if (byte >= 0xC0) {
        // The lead byte tells how many bytes follow: 0xE2 asks for 2. If they do not come in time,
        // the key stays short and handle drops it as invalid.
        for (int rest = byte >= 0xF0 ? 3 : byte >= 0xE0 ? 2 : 1; rest > 0 && (byte = read_byte(soon)) >= 0; --rest) {
            key += static_cast<char>(byte);
        }
    }
    return true;
}

void LineEditor::handle(const std::string& key) {
    const auto binding = std::ranges::find(bindings, key, &Binding::key);
    if (binding != std::end(bindings)) return (this->*binding->action)();
    if (key == "\t") return insert("  ");
    if (static_cast<unsigned char>(key[0]) >= ' ' && utf::is_valid_utf8(key)) insert(key);
}

/// Takes everything up to the end mark as text: a pasted line end submits nothing.
void LineEditor::paste() {
    std::string text;
    for (int byte; !text.ends_with(paste_end) && (byte = read_byte(1000)) >= 0;) text += static_cast<char>(byte);
    if (text.ends_with(paste_end)) text.resize(text.size() - paste_end.size());
    std::string lines;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] == '\r') {
            // Each line end becomes one \n: in \r\n the \r is dropped, alone it is replaced.
            if (at + 1 == text.size() || text[at + 1] != '\n') lines += '\n';
        } else if (static_cast<unsigned char>(text[at]) >= ' ' || text[at] == '\n' || text[at] == '\t') {
            lines += text[at];
        }
    }
    insert(utf::to_valid_utf8(lines));
}

/// Looks for the latest entry that contains what is being typed; the same key again looks further back.
void LineEditor::search() {
    constexpr std::string_view again = "\x12", cancel = "\x07";
    const std::vector<StyledText> prompt = prompt_;
    const std::string text = text_;
    std::string term;
    std::size_t shown = history_.size();
    bool found = true;
    while (true) {
        prompt_ = {{{.color = color::cyan}, std::string(found ? "(" : "(failing ") + "reverse-search: " + term + ") "}};
        paint();
        std::string key;
        if (!read_key(key) || key.empty()) break;
        // `limit` is one past the newest entry that may match. With entry 2 of 0 to 2 shown, more
        // typing keeps limit at 3, so entry 2 can match again, while the repeated key sets it to 2
        // and the search starts at entry 1.
        std::size_t limit = std::min(shown + 1, history_.size());  // entries from here on are passed over
        if (key == again) {
            limit = shown;
        } else if (key == "\x7f" || key == "\b") {
            while (!term.empty() && (term.back() & 0xC0) == 0x80) term.pop_back();
            if (!term.empty()) term.pop_back();
            // A shorter term can match newer entries, so the search starts afresh from the latest.
            limit = history_.size();
        } else if (static_cast<unsigned char>(key[0]) >= ' ') {
            term += key;
        } else {
            // Another control key ends the search and acts on the entry found, so Enter submits it
            // if it is complete; cancel and Escape bring back the text from before.
            prompt_ = prompt;
            if (key != cancel && key != escape) return handle(key);
            text_ = text, cursor_ = text_.size();
            return;
        }
        while (limit > 0 && !history_[limit - 1].contains(term)) --limit;
        found = limit > 0;
        if (found) show_history(shown = limit - 1);
    }
    prompt_ = prompt;
}

void LineEditor::insert(std::string_view text) {
    text_.insert(cursor_, text);
    cursor_ += text.size();
}

void LineEditor::submit_or_break() {
    if (is_complete_entry(text_)) {
        outcome_ = Outcome::Submitted;
    } else {
        break_line();
    }
}

void LineEditor::break_line() { text_.insert(text_.begin() + static_cast<std::ptrdiff_t>(cursor_++), '\n'); }

void LineEditor::end_or_delete() { text_.empty() ? void(outcome_ = Outcome::Ended) : erase_right(); }

void LineEditor::erase(std::size_t start, std::size_t end) {
    text_.erase(start, end - start);
    cursor_ = start;
}

void LineEditor::cut(std::size_t start, std::size_t end) {
    cut_ = text_.substr(start, end - start);
    erase(start, end);
}

// At the end of a line the cut takes the line break itself and so joins the next line on.
void LineEditor::cut_line_right() { cut(cursor_, line_end() == cursor_ ? right(cursor_) : line_end()); }

/// One line up, in about the same column; from the first line into the history.
void LineEditor::go_up() {
    const std::size_t start = line_start();
    if (start == 0) return history_index_ > 0 ? show_history(history_index_ - 1) : void();
    const std::size_t column = display_width(std::string_view(text_).substr(start, cursor_ - start));
    // start - 1 is the line break above, from which line_start finds the start of that line. In
    // abc\ndefg with the cursor behind de, start is 4 and column 2, and two steps from 0 lead
    // behind ab.
    cursor_ = start - 1;
    cursor_ = line_start();
    for (std::size_t width = 0; width < column && cursor_ < start - 1; ++width) go_right();
}

void LineEditor::go_down() {
    const std::size_t end = line_end();
    // The last line leads on to newer entries, and the index after the newest brings the draft
    // back.
    if (end == text_.size()) return history_index_ < history_.size() ? show_history(history_index_ + 1) : void();
    const std::size_t column = display_width(std::string_view(text_).substr(line_start(), cursor_ - line_start()));
    cursor_ = end + 1;
    for (std::size_t width = 0; width < column && cursor_ < line_end(); ++width) go_right();
}

void LineEditor::show_history(std::size_t index) {
    // Saves the text only when leaving the draft. Changes to a recalled entry are lost on the next
    // move, as history_ itself is not touched.
    if (history_index_ == history_.size()) draft_ = text_;
    history_index_ = index;
    text_ = index == history_.size() ? draft_ : history_[index];
    cursor_ = text_.size();
}

void LineEditor::clear_screen() {
    write_all(STDOUT_FILENO, "\x1b[H\x1b[2J");
    cursor_row_ = 0;
}

// Steps back over continuation bytes to a lead byte and goes on past characters without width, so
// a letter and its combining marks count as one step.
std::size_t LineEditor::left(std::size_t position) const {
    while (position > 0) {
        do --position;
        while (position > 0 && (text_[position] & 0xC0) == 0x80);
        std::size_t at = position;
        if (const char32_t point = utf::next(text_, at); display_width(point) > 0) break;
    }
    return position;
}

std::size_t LineEditor::right(std::size_t position) const {
    if (position >= text_.size()) return text_.size();
    utf::next(text_, position);
    // Takes along what has no width behind the character, so the cursor does not stop between a
    // letter and its mark.
    for (std::size_t next = position; next < text_.size(); position = next) {
        if (display_width(utf::next(text_, next)) > 0) break;
    }
    return position;
}

namespace {

// Each byte of a multi-byte character has the top bit set and counts as part of a word, so word
// moves do not stop inside one.
bool is_word_byte(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '$' || (c & 0x80); }

}

// Passes what is no word first, then the word: in foo(bar the cursor goes from 7 to 4, and from 4
// to 0.
std::size_t LineEditor::word_left() const {
    std::size_t position = cursor_;
    while (position > 0 && !is_word_byte(text_[position - 1])) --position;
    while (position > 0 && is_word_byte(text_[position - 1])) --position;
    return position;
}

// Stops behind the word: in foo(bar the cursor goes from 3 to 7.
std::size_t LineEditor::word_right() const {
    std::size_t position = cursor_;
    while (position < text_.size() && !is_word_byte(text_[position])) ++position;
    while (position < text_.size() && is_word_byte(text_[position])) ++position;
    return position;
}

}
