#include "extensions/window/sdl.h"

#include <dlfcn.h>
#include <unistd.h>

#include <cstdlib>
#include <string_view>
#include <utility>

namespace quillmere::window {

namespace {

Result<Sdl> load() {
    void* const library = dlopen("libSDL2-2.0.so.0", RTLD_NOW | RTLD_LOCAL);
    if (!library) return std::unexpected(dlerror());
    Sdl sdl;
#define FUNCTION(name)                                                      \
    sdl.name = reinterpret_cast<decltype(sdl.name)>(dlsym(library, #name)); \
    if (!sdl.name) return std::unexpected(dlerror());
#include "extensions/window/sdl.def"
    return sdl;
}

constexpr std::pair<const char*, const char*> hints[] = {
    {SDL_HINT_VIDEODRIVER, "x11,wayland"},  // else a missing display is answered by windows that nobody sees
    {SDL_HINT_NO_SIGNAL_HANDLERS, "1"},
    {SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1"},
    {SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0"},
    {SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1"},  // the click that brings a window to the front counts, too
};

}

Result<Sdl> start_sdl() {
    if (gettid() != getpid()) return std::unexpected("only the main thread can open windows");
    const Result<Sdl> sdl = load();
    if (!sdl) return sdl;
    if (sdl->SDL_WasInit(SDL_INIT_VIDEO)) return std::unexpected("somebody else in this process has windows already");
    const auto is_set = [](const char* variable) { return std::getenv(variable) != nullptr; };
    if (!is_set("DISPLAY") && !is_set("WAYLAND_DISPLAY") && !is_set("SDL_VIDEODRIVER"))
        return std::unexpected("there is no display, says the environment");
    for (const auto& [name, value] : hints) sdl->SDL_SetHint(name, value);
    if (sdl->SDL_Init(SDL_INIT_VIDEO) != 0) return std::unexpected(sdl->SDL_GetError());
    // Plain memory is painted into sooner than textures are ready. Only Wayland has nothing else.
    if (std::string_view(sdl->SDL_GetCurrentVideoDriver()) != "wayland")
        sdl->SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
    for (const SDL_EventType type : {SDL_DROPFILE, SDL_DROPTEXT}) sdl->SDL_EventState(type, SDL_IGNORE);
    return sdl;
}

}
