#pragma once

// What the user does in windows, as scripts are told it.

#define SDL_MAIN_HANDLED
#include <SDL2/SDL_events.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

namespace quillmere::window {

/// Keeps which buttons and keys are held, and where the mouse is: once for all windows.
class Input {
public:
    /// The members "type" and "detail" of an event's JSON object; empty for events that scripts are not told of.
    /// `typed` is the text that the pressed key has produced, `scale` how many pixels of the display one of the
    /// window's is.
    std::string describe(const SDL_Event& event, std::string_view typed, double scale);

private:
    std::string describe_key(const SDL_KeyboardEvent& event, std::string_view typed);
    std::string describe_button(const SDL_MouseButtonEvent& event);
    std::string describe_mouse(std::string_view type, int button) const;

    double x_ = 0, y_ = 0;
    std::uint32_t buttons_ = 0;
    std::uint16_t modifiers_ = 0;
    std::unordered_map<SDL_Scancode, std::string> typed_;  // by the keys that are held
};

}
