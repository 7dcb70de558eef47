#include "extensions/canvas/pixels.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>
#include <utility>

namespace quillmere::canvas {

static_assert(std::endian::native == std::endian::little);

std::uint32_t to_pixel(Color color) {
    const auto held = [](float channel) { return channel > 0 ? std::min(channel, 1.f) : 0; };
    const float alpha = held(color.a) * 255;
    const auto byte = [&](float channel) { return static_cast<std::uint32_t>(held(channel) * alpha + 0.5f); };
    return static_cast<std::uint32_t>(alpha + 0.5f) << 24 | byte(color.r) << 16 | byte(color.g) << 8 | byte(color.b);
}

namespace {

std::uint32_t swap_red_and_blue(std::uint32_t pixel) {
    return (pixel & 0xFF00FF00) | (pixel & 0xFF) << 16 | (pixel >> 16 & 0xFF);
}

}

bool is_opaque(const std::byte* rgba, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
        if (rgba[4 * i + 3] != std::byte{255}) return false;
    }
    return true;
}

void premultiply(const std::byte* rgba, std::uint32_t* pixels, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
        std::uint32_t pixel;
        std::memcpy(&pixel, rgba + 4 * i, 4);
        const std::uint32_t alpha = pixel >> 24;
        pixels[i] = swap_red_and_blue(pixel);
        if (alpha != 255) pixels[i] = times(pixels[i] | 0xFF000000, alpha);
    }
}

void unpremultiply(const std::uint32_t* pixels, std::byte* rgba, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
        std::uint32_t pixel = pixels[i];
        const std::uint32_t alpha = pixel >> 24;
        if (alpha == 255) {
            pixel = swap_red_and_blue(pixel);
        } else if (alpha == 0) {
            pixel = 0;
        } else {
            const auto over_alpha = [alpha](std::uint32_t channel) {
                return std::min(((channel & 0xFF) * 255 + alpha / 2) / alpha, 255u);
            };
            pixel = alpha << 24 | over_alpha(pixel) << 16 | over_alpha(pixel >> 8) << 8 | over_alpha(pixel >> 16);
        }
        std::memcpy(rgba + 4 * i, &pixel, 4);
    }
}

namespace {

/// What Cairo has made, unless it had no memory.
Surface existing(cairo_surface_t* surface) {
    Surface picture(surface);
    if (cairo_surface_status(surface) != CAIRO_STATUS_SUCCESS) throw std::bad_alloc();
    return picture;
}

}

Surface make_picture(int width, int height, cairo_format_t format) {
    return existing(cairo_image_surface_create(format, width, height));
}

Surface picture_on(std::byte* pixels, std::uint32_t width, std::uint32_t height) {
    return existing(cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(pixels), CAIRO_FORMAT_ARGB32,
                                                        static_cast<int>(width), static_cast<int>(height),
                                                        static_cast<int>(4 * width)));
}

cairo_surface_t* premultiplied(const Image& image) {
    if (!image.pixels || image.width == 0 || image.height == 0) return nullptr;
    if (!image.premultiplied) {
        std::byte* const rgba = image.pixels->data();
        const std::size_t count = std::size_t{image.width} * image.height;
        Surface surface = is_opaque(rgba, count)
                              ? picture_on(rgba, image.width, image.height)
                              : make_picture(static_cast<int>(image.width), static_cast<int>(image.height));
        premultiply(rgba, reinterpret_cast<std::uint32_t*>(cairo_image_surface_get_data(surface.get())), count);
        cairo_surface_mark_dirty(surface.get());
        image.premultiplied = std::move(surface);
    }
    return image.premultiplied.get();
}

std::byte* rgba_of(const Image& image) {
    std::byte* const pixels = image.pixels->data();
    cairo_surface_t* const surface = image.premultiplied.get();
    if (surface && cairo_image_surface_get_data(surface) == reinterpret_cast<unsigned char*>(pixels)) {
        image.premultiplied.reset();
        unpremultiply(reinterpret_cast<const std::uint32_t*>(pixels), pixels, std::size_t{image.width} * image.height);
    }
    return pixels;
}

}
