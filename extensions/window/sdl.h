#pragma once

// SDL opens windows and brings their events. The library is loaded for the first window.

#define SDL_MAIN_HANDLED
#include <SDL2/SDL.h>

#include <expected>
#include <string>
#include <variant>

// Of SDL_syswm.h, which brings X11's macros along.
extern "C" SDL_bool SDL_GetWindowWMInfo(SDL_Window*, struct SDL_SysWMinfo*);

namespace quillmere::window {

/// What can fail, with the reason.
template <class T = std::monostate>
using Result = std::expected<T, std::string>;

/// The library's functions under their names.
struct Sdl {
#define FUNCTION(name) decltype(&::name) name;
#include "extensions/window/sdl.def"
};

/// Finds the library and a display. Only the main thread can have windows, and only one runtime at a time.
Result<Sdl> start_sdl();

}
