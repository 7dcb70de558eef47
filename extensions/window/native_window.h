#pragma once

#include <memory>

#include "extensions/canvas/canvas.h"
#include "extensions/window/sdl.h"
#include "runtime/event_loop.h"

namespace quillmere::window {

struct Options {
    std::string title = "Quillmere";
    std::uint32_t width = 800, height = 600;
    bool resizable = true, visible = true;
};

/// What a window shows. It stays there, also when the window was covered or gets another size.
struct Picture {
    quor::BlockPointer pixels;  // of a canvas
    canvas::Source source;

    explicit Picture(const canvas::Canvas& canvas);
    /// A colour in linear light, its channels from 0 to 1.
    Picture(float red, float green, float blue);
    Picture() = default;
};

/// The inner size: in the units of the system, and in those of the display, which may be finer.
struct Extent {
    int width = 0, height = 0, pixel_width = 0, pixel_height = 0;
    double scale() const { return width > 0 ? static_cast<double>(pixel_width) / width : 1; }
};

/// The names that other libraries know a window by.
struct NativeHandle {
    std::string_view system;
    std::uintptr_t window, display;
};

class NativeWindow {
public:
    static Result<NativeWindow> open(const Sdl& sdl, const Options& options);

    void set_title(const std::string& title) { sdl_.SDL_SetWindowTitle(window_.get(), title.c_str()); }
    void set_size(std::uint32_t width, std::uint32_t height);
    void set_visible(bool visible) { (visible ? sdl_.SDL_ShowWindow : sdl_.SDL_HideWindow)(window_.get()); }
    Extent extent() const;
    Result<NativeHandle> handle() const;
    /// The id that SDL's events have for it.
    Uint32 sdl_id() const { return sdl_.SDL_GetWindowID(window_.get()); }

    /// Waits for its turn: a window never shows more pictures than its display.
    Result<> present(Picture picture);
    /// The picture is gone: the window was covered, or has another size.
    void lose_picture() { is_lost_ = true; }
    /// Paints a lost picture again.
    void restore_picture() {
        if (is_lost_) (void)paint();  // what fails here fails again when the script presents
    }

private:
    NativeWindow(const Sdl& sdl, SDL_Window* window) : sdl_(sdl), window_(window, sdl.SDL_DestroyWindow) {}
    void wait_for_turn();
    Result<> paint();

    const Sdl& sdl_;
    std::unique_ptr<SDL_Window, decltype(&SDL_DestroyWindow)> window_;
    Picture picture_;
    Clock::time_point next_turn_;
    bool is_lost_ = false;
};

}
