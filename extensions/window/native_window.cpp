#include "extensions/window/native_window.h"

#include <algorithm>
#include <cmath>
#include <thread>

// Last: X11's header defines macros like None and Status.
#include <SDL2/SDL_syswm.h>

namespace quillmere::window {

namespace {

/// The longest side. SDL counts the bytes of a picture in 32 bits.
constexpr std::uint32_t longest_side = 16384;
int to_side(std::uint32_t length) { return static_cast<int>(std::min(length, longest_side)); }

/// How Cairo names the pixels of a window.
std::optional<cairo_format_t> format_of(const SDL_Surface& surface) {
    switch (surface.format->format) {
        case SDL_PIXELFORMAT_RGB888:
        case SDL_PIXELFORMAT_ARGB8888: return CAIRO_FORMAT_RGB24;
        case SDL_PIXELFORMAT_RGB565: return CAIRO_FORMAT_RGB16_565;
        case SDL_PIXELFORMAT_ARGB2101010: return CAIRO_FORMAT_RGB30;
        default: return std::nullopt;
    }
}

/// A channel as displays have it.
double from_linear(double light) {
    if (!(light > 0)) return 0;
    return light <= 0.0031308 ? 12.92 * light : std::min(1.055 * std::pow(light, 1 / 2.4) - 0.055, 1.0);
}

}

Picture::Picture(const canvas::Canvas& canvas)
    : pixels(canvas.pixels), source(cairo_pattern_create_for_surface(canvas.surface.get())) {
    cairo_pattern_set_filter(source.get(), CAIRO_FILTER_BILINEAR);
    cairo_pattern_set_extend(source.get(), CAIRO_EXTEND_PAD);
}
Picture::Picture(float red, float green, float blue)
    : source(cairo_pattern_create_rgb(from_linear(red), from_linear(green), from_linear(blue))) {}

Result<NativeWindow> NativeWindow::open(const Sdl& sdl, const Options& options) {
    const Uint32 flags = SDL_WINDOW_ALLOW_HIGHDPI | (options.resizable ? SDL_WINDOW_RESIZABLE : 0) |
                         (options.visible ? SDL_WINDOW_SHOWN : SDL_WINDOW_HIDDEN);
    SDL_Window* const window =
        sdl.SDL_CreateWindow(options.title.c_str(), SDL_WINDOWPOS_UNDEFINED, SDL_WINDOWPOS_UNDEFINED,
                             to_side(options.width), to_side(options.height), flags);
    if (!window) return std::unexpected(sdl.SDL_GetError());
    return NativeWindow(sdl, window);
}

void NativeWindow::set_size(std::uint32_t width, std::uint32_t height) {
    sdl_.SDL_SetWindowSize(window_.get(), to_side(width), to_side(height));
}

Extent NativeWindow::extent() const {
    Extent extent;
    sdl_.SDL_GetWindowSize(window_.get(), &extent.width, &extent.height);
    sdl_.SDL_GetWindowSizeInPixels(window_.get(), &extent.pixel_width, &extent.pixel_height);
    return extent;
}

Result<NativeHandle> NativeWindow::handle() const {
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (!sdl_.SDL_GetWindowWMInfo(window_.get(), &info)) return std::unexpected(sdl_.SDL_GetError());
    const auto number = [](const void* pointer) { return reinterpret_cast<std::uintptr_t>(pointer); };
    switch (info.subsystem) {
        case SDL_SYSWM_X11: return NativeHandle{"x11", info.info.x11.window, number(info.info.x11.display)};
        case SDL_SYSWM_WAYLAND:
            return NativeHandle{"wayland", number(info.info.wl.surface), number(info.info.wl.display)};
        default: return std::unexpected("this kind of display has none");
    }
}

Result<> NativeWindow::present(Picture picture) {
    picture_ = std::move(picture);
    wait_for_turn();
    // What nobody sees now is painted when it appears.
    if (sdl_.SDL_GetWindowFlags(window_.get()) & (SDL_WINDOW_HIDDEN | SDL_WINDOW_MINIMIZED)) return {};
    return paint();
}

void NativeWindow::wait_for_turn() {
    SDL_DisplayMode mode;
    const int display = sdl_.SDL_GetWindowDisplayIndex(window_.get());
    const bool is_known = sdl_.SDL_GetCurrentDisplayMode(display, &mode) == 0 && mode.refresh_rate > 0;
    const std::chrono::nanoseconds period(1'000'000'000 / (is_known ? mode.refresh_rate : 60));
    std::this_thread::sleep_until(next_turn_);
    next_turn_ = std::max(next_turn_ + period, Clock::now());
}

Result<> NativeWindow::paint() {
    is_lost_ = false;
    cairo_pattern_t* const source = picture_.source.get();
    if (!source) return {};
    SDL_Surface* const surface = sdl_.SDL_GetWindowSurface(window_.get());  // another one after each resize
    if (!surface) return std::unexpected(sdl_.SDL_GetError());
    const auto format = format_of(*surface);
    if (!format) return std::unexpected("the display has an unknown pixel format");

    if (cairo_surface_t * canvas; cairo_pattern_get_surface(source, &canvas) == CAIRO_STATUS_SUCCESS) {
        const double width = cairo_image_surface_get_width(canvas), height = cairo_image_surface_get_height(canvas);
        cairo_matrix_t to_canvas;
        cairo_matrix_init_scale(&to_canvas, width / surface->w, height / surface->h);
        cairo_pattern_set_matrix(source, &to_canvas);
    }
    const canvas::Surface target(cairo_image_surface_create_for_data(static_cast<unsigned char*>(surface->pixels),
                                                                     *format, surface->w, surface->h, surface->pitch));
    const canvas::Context cr(cairo_create(target.get()));
    cairo_set_operator(cr.get(), CAIRO_OPERATOR_SOURCE);  // what is transparent becomes black
    cairo_set_source(cr.get(), source);
    cairo_paint(cr.get());
    if (cairo_status(cr.get()) != CAIRO_STATUS_SUCCESS) throw std::bad_alloc();
    if (sdl_.SDL_UpdateWindowSurface(window_.get()) != 0) return std::unexpected(sdl_.SDL_GetError());
    return {};
}

}
