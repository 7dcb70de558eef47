#include "extensions/window/windows.h"

#include <algorithm>

namespace quillmere::window {

Windows::~Windows() {
    windows_.clear();
    if (sdl_) sdl_->SDL_Quit();
}

Result<> Windows::start() {
    if (sdl_) return {};
    const Result<Sdl> started = start_sdl();
    if (!started) return std::unexpected(started.error());
    sdl_ = *started;
    return {};
}

Result<std::uint32_t> Windows::open(const Options& options) {
    const std::uint32_t id = next_id_++;
    Result<NativeWindow> window = NativeWindow::open(*sdl_, options);
    if (!window) return std::unexpected(window.error());
    windows_.emplace(id, *std::move(window));
    return id;
}

NativeWindow* Windows::find(std::uint32_t id) {
    const auto found = windows_.find(id);
    return found == windows_.end() ? nullptr : &found->second;
}

void Windows::pump() {
    if (!sdl_) return;
    sdl_->SDL_PumpEvents();
    const auto take = [&](SDL_Event& event, SDL_eventaction action) {
        return sdl_->SDL_PeepEvents(&event, 1, action, SDL_FIRSTEVENT, SDL_LASTEVENT) > 0;
    };
    SDL_Event event, next;
    while (take(event, SDL_GETEVENT)) {
        // The text that a key produces comes right behind it.
        const bool has_text = event.type == SDL_KEYDOWN && take(next, SDL_PEEKEVENT) && next.type == SDL_TEXTINPUT;
        handle(event, has_text ? next.text.text : "");
    }
    for (auto& [id, window] : windows_) window.restore_picture();
}

void Windows::handle(const SDL_Event& event, std::string_view typed) {
    // All events that Input describes have the window's number at the same place.
    const auto row =
        std::ranges::find(windows_, event.window.windowID, [](const auto& entry) { return entry.second.sdl_id(); });
    const bool is_open = row != windows_.end();
    const std::string description = input_.describe(event, typed, is_open ? row->second.extent().scale() : 1);
    if (!is_open) return;
    const auto is = [&](SDL_WindowEventID id) { return event.type == SDL_WINDOWEVENT && event.window.event == id; };
    if (is(SDL_WINDOWEVENT_EXPOSED) || is(SDL_WINDOWEVENT_SIZE_CHANGED)) row->second.lose_picture();
    if (description.empty()) return;
    if (!events_.empty()) events_ += ',';
    events_ += "{\"rid\":" + std::to_string(row->first) + ',' + description + '}';
}

}
