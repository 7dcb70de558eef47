#pragma once

#include <map>
#include <optional>

#include "extensions/window/input.h"
#include "extensions/window/native_window.h"

namespace quillmere::window {

/// The windows of a runtime, by numbers that count from 1, and what the user did in them.
class Windows {
public:
    Windows() = default;
    Windows(const Windows&) = delete;
    ~Windows();

    /// To be called before a window is opened. Does nothing once it has succeeded.
    Result<> start();
    Result<std::uint32_t> open(const Options& options);
    void close(std::uint32_t id) { windows_.erase(id); }
    bool is_any_open() const { return !windows_.empty(); }
    /// Null when there is none, or none any more.
    NativeWindow* find(std::uint32_t id);

    /// Takes in what has happened so far, without waiting.
    void pump();
    /// All events since the last call, as a JSON array.
    std::string take_events() { return '[' + std::exchange(events_, {}) + ']'; }

private:
    void handle(const SDL_Event& event, std::string_view typed);

    std::optional<Sdl> sdl_;
    std::map<std::uint32_t, NativeWindow> windows_;
    std::uint32_t next_id_ = 1;
    Input input_;
    std::string events_;  // JSON objects with commas between them
};

}
