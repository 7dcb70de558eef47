#include "extensions/canvas/drawing.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>
#include <vector>

#include "extensions/canvas/clip.h"
#include "extensions/canvas/pixels.h"
#include "extensions/canvas/shading.h"
#include "extensions/canvas/shape.h"
#include "extensions/canvas/small_pictures.h"

namespace quillmere::canvas {

// --- The canvas

namespace {

void renew_context(Canvas& canvas) {
    canvas.surface = picture_on(canvas.pixels->data(), canvas.width, canvas.height);
    canvas.cairo.reset(cairo_create(canvas.surface.get()));
}

/// Ends a drawing. Throws when Cairo has found no memory, and lets the next drawing begin anew: a context that has seen an
/// error draws nothing any more. All else that would make errors is kept from Cairo.
void finish(Canvas& canvas) {
    cairo_t* const cr = canvas.cairo.get();
    cairo_set_source_rgba(cr, 0, 0, 0, 1);  // Cairo must not keep an image that may go
    if (cairo_status(cr) == CAIRO_STATUS_SUCCESS) return;
    renew_context(canvas);
    throw std::bad_alloc();
}

/// A place in the canvas's pixels.
std::uint32_t* pixels_at(Canvas& canvas, int x, int y) {
    return reinterpret_cast<std::uint32_t*>(canvas.pixels->data()) + std::size_t{canvas.width} * y + x;
}

}

Canvas make_canvas(quor::BlockPointer pixels, std::uint32_t width, std::uint32_t height) {
    Canvas canvas{.width = width, .height = height, .pixels = std::move(pixels)};
    std::memset(canvas.pixels->data(), 0xFF, canvas.pixels->length);
    renew_context(canvas);
    finish(canvas);
    return canvas;
}

void clear(Canvas& canvas) {
    canvas.state.clip = nullptr;
    for (State& state : canvas.saved) state.clip = nullptr;
    renew_context(canvas);
    finish(canvas);
    std::memset(canvas.pixels->data(), 0, canvas.pixels->length);
}

void read_pixels(const Canvas& canvas, std::int64_t x, std::int64_t y, std::uint32_t width, std::uint32_t height,
                 std::byte* pixels) {
    const auto* const own = reinterpret_cast<const std::uint32_t*>(canvas.pixels->data());
    const std::int64_t left = std::clamp<std::int64_t>(-x, 0, width);  // columns outside, to the left and in all
    const std::int64_t right = std::clamp<std::int64_t>(canvas.width - x, left, width);
    for (std::uint32_t row = 0; row < height; ++row, pixels += std::size_t{4} * width) {
        const std::int64_t own_row = y + row;
        if (own_row < 0 || own_row >= canvas.height || left == right) {
            std::memset(pixels, 0, std::size_t{4} * width);
            continue;
        }
        std::memset(pixels, 0, 4 * left);
        unpremultiply(own + own_row * canvas.width + x + left, pixels + 4 * left, right - left);
        std::memset(pixels + 4 * right, 0, 4 * (width - right));
    }
}

// --- Shapes

namespace {

void set_color(cairo_t* cr, Color color, float alpha) {
    const auto held = [](float channel) { return channel > 0 ? std::min(channel, 1.f) : 0; };  // NaN is 0
    cairo_set_source_rgba(cr, held(color.r), held(color.g), held(color.b), held(color.a) * alpha);
}

/// Lets Cairo repeat a pattern's image itself, which is much faster, where that needs no more than copies of its pixels.
bool set_tiles(cairo_t* cr, const Shading& shading, const State& state) {
    const Transform& place = state.transform;
    const bool is_moved = place.a == 1 && place.d == 1 && place.is_upright() && std::round(place.e) == place.e &&
                          std::round(place.f) == place.f;
    if (!shading.image || shading.repetition != Shading::Repetition::Both || state.global_alpha != 1 || !is_moved)
        return false;
    cairo_surface_t* const image = premultiplied(*shading.image);
    if (!image) return false;
    cairo_set_source_surface(cr, image, std::fmod(place.e, shading.image->width),
                             std::fmod(place.f, shading.image->height));
    cairo_pattern_set_extend(cairo_get_source(cr), CAIRO_EXTEND_REPEAT);
    return true;
}

/// Draws a shape over the canvas in a colour. Cairo would take several times as long.
void blend_shape(Canvas& canvas, const Shape& shape, const Transform& transform, Color color) {
    const Area area = shape.area(transform, clip_area(canvas));
    if (area.is_empty()) return;
    color.a = std::min(color.a, 1.f) * canvas.state.global_alpha;
    const std::uint32_t whole = to_pixel(color);
    const bool is_masked = clip_mask(canvas);
    std::uint32_t* const first = pixels_at(canvas, 0, 0);
    const std::size_t width = canvas.width;
    cairo_surface_flush(canvas.surface.get());
    shape.cover(transform, area, [=, &canvas](int x, int y, int count, unsigned part) {
        std::uint32_t* const pixels = first + width * y + x;
        const std::uint32_t own = times(whole, part);
        if (!is_masked) return blend(pixels, count, own);
        const unsigned char* const visible = visible_parts(*canvas.state.clip, x, y);
        for (int i = 0, next = 0; i < count; i = next) {
            while (next < count && visible[next] == visible[i]) ++next;
            blend(pixels + i, next - i, times(own, visible[i]));
        }
    });
    cairo_surface_mark_dirty(canvas.surface.get());
}

/// Paints a shape with Cairo, on the area that it may touch.
void paint_masked(cairo_t* cr, const State& state, const Shape& shape, const Transform& transform, const Area& area,
                  const Paint& paint) {
    if (area.is_empty()) return;
    Area covered;
    const Surface mask = shape.mask(transform, area, 1, &covered);
    if (!paint.shading) {
        set_color(cr, paint.color, state.global_alpha);
    } else if (!set_tiles(cr, *paint.shading, state)) {
        const Surface picture = shaded_picture(*paint.shading, state.transform, state.global_alpha, covered);
        cairo_set_source_surface(cr, picture.get(), covered.x, covered.y);
        cairo_pattern_set_filter(cairo_get_source(cr), CAIRO_FILTER_NEAREST);
    }
    cairo_mask_surface(cr, mask.get(), area.x, area.y);
}

/// Paints a shape, under its shadow if there is one.
void paint_shape(Canvas& canvas, const Paint& paint, const Shape& shape) {
    const State& state = canvas.state;
    if (!state.transform.is_invertible()) return;
    Mode mode = state.global_composite_operation;
    const auto show = [&](const Transform& transform, const Paint& one) {
        if (mode == Mode::SourceOver && !one.shading) return blend_shape(canvas, shape, transform, one.color);
        const Area touched = shape.area(transform, clip_area(canvas));
        draw_within_clip(canvas, mode, touched,
                         [&](cairo_t* cr) { paint_masked(cr, state, shape, transform, touched, one); });
    };
    const bool is_moved = state.shadow_offset_x != 0 || state.shadow_offset_y != 0;
    if ((state.shadow_blur > 0 || is_moved) && state.shadow_color.a > 0) {
        Transform moved = state.transform;
        moved.e += state.shadow_offset_x, moved.f += state.shadow_offset_y;
        show(moved, {.color = state.shadow_color});
        if (mode == Mode::Copy) mode = Mode::SourceOver;
    }
    show(state.transform, paint);
    finish(canvas);
}

}

void fill(Canvas& canvas, const Path& path, bool even_odd) {
    paint_shape(canvas, canvas.state.fill_style, {path.to_lines(canvas.state.transform), nullptr, even_odd});
}

void stroke(Canvas& canvas, const Path& path) {
    const State& state = canvas.state;
    paint_shape(canvas, state.stroke_style, {path.to_lines(state.transform, pen_radius(state)), &state});
}

void fill_rect(Canvas& canvas, Point corner, Point size) {
    if (!std::isfinite(corner.x + corner.y + size.x + size.y)) return;
    paint_shape(canvas, canvas.state.fill_style, rectangle(corner, size));
}

// --- What Cairo draws

namespace {

cairo_matrix_t to_cairo(const Transform& t) { return {t.a, t.b, t.c, t.d, t.e, t.f}; }

/// Fills a rectangle, which touches an area, with a part of Cairo's source.
void fill_with_source(cairo_t* cr, const Transform& transform, Point corner, Point size, const Area& area,
                      float visible) {
    const Point from = transform(corner), to = transform(corner + size);
    const auto is_near = [](double x) { return std::abs(x) < longest_side; };
    if (transform.is_upright() && is_near(from.x) && is_near(from.y) && is_near(to.x) && is_near(to.y)) {
        cairo_new_path(cr);
        cairo_rectangle(cr, from.x, from.y, to.x - from.x, to.y - from.y);
        if (visible == 1) return cairo_fill(cr);
        cairo_save(cr);
        cairo_clip(cr);
        cairo_paint_with_alpha(cr, visible);
        cairo_restore(cr);
    } else if (!area.is_empty()) {
        const Surface mask = rectangle(corner, size).mask(transform, area, visible);
        cairo_mask_surface(cr, mask.get(), area.x, area.y);
    }
}

}

void draw(Canvas& canvas, Color color, Point corner, Point size, const std::function<void(cairo_t*)>& show) {
    const State& state = canvas.state;
    if (!state.transform.is_invertible()) return;
    const Area touched = rectangle(corner, size).area(state.transform, clip_area(canvas));
    draw_within_clip(canvas, state.global_composite_operation, touched, [&](cairo_t* cr) {
        set_color(cr, color, state.global_alpha);
        const cairo_matrix_t matrix = to_cairo(state.transform);
        cairo_set_matrix(cr, &matrix);
        show(cr);
    });
    finish(canvas);
}

void clear_rect(Canvas& canvas, Point corner, Point size) {
    const Transform& transform = canvas.state.transform;
    if (!transform.is_invertible() || !std::isfinite(corner.x + corner.y + size.x + size.y)) return;
    const Area touched = rectangle(corner, size).area(transform, clip_area(canvas));
    draw_within_clip(canvas, Mode::DestinationOut, touched, [&](cairo_t* cr) {
        cairo_set_source_rgba(cr, 0, 0, 0, 1);
        fill_with_source(cr, transform, corner, size, touched, 1);
    });
    finish(canvas);
}

// --- Images

namespace {

/// Whether Cairo can paint an image through a transform from the canvas, and a little around it, to its pixels. It counts
/// them in 16 bits; what goes further would end in an error that the canvas never gets over.
bool can_show(const Transform& to_image, const Canvas& canvas) {
    const double width = canvas.width + 16., height = canvas.height + 16.;
    return (std::abs(to_image.a) + std::abs(to_image.b)) * width +
               (std::abs(to_image.c) + std::abs(to_image.d)) * height + std::abs(to_image.e) + std::abs(to_image.f) <
           32000;
}

/// The source that paints an image through a transform from pixels of the canvas to its own.
Source image_source(cairo_surface_t* surface, const Transform& to_image, cairo_extend_t extend) {
    Source source(cairo_pattern_create_for_surface(surface));
    const cairo_matrix_t matrix = to_cairo(to_image);
    cairo_pattern_set_matrix(source.get(), &matrix);
    cairo_pattern_set_extend(source.get(), extend);
    return source;
}

}

void draw_image(Canvas& canvas, const Image& image, Point from, Point from_size, Point to, Point to_size) {
    cairo_surface_t* surface = premultiplied(image);
    const State& state = canvas.state;
    const double sum = from.x + from.y + from_size.x + from_size.y + to.x + to.y + to_size.x + to_size.y;
    if (!surface || !std::isfinite(sum) || from_size.x * from_size.y * to_size.x * to_size.y == 0 ||
        !state.transform.is_invertible())
        return;
    const Point scale{from_size.x / to_size.x, from_size.y / to_size.y};
    Transform to_image =
        Transform{scale.x, 0, 0, scale.y, from.x - to.x * scale.x, from.y - to.y * scale.y} * state.transform.inverse();
    if (!to_image.is_invertible()) return;
    const Area touched = rectangle(to, to_size).area(state.transform, clip_area(canvas));
    const Surface small = make_small(surface, from, from_size, touched, to_image);
    if (small) surface = small.get();
    const bool is_whole = !small && from == Point{} && from_size == Point{double(image.width), double(image.height)};
    const bool is_enlarged = std::min(std::hypot(to_image.a, to_image.c), std::hypot(to_image.b, to_image.d)) < 0.99;
    draw_within_clip(canvas, state.global_composite_operation, touched, [&](cairo_t* cr) {
        if (!can_show(to_image, canvas)) {
            const Surface picture = tiled_picture(surface, Shading::Repetition::None, to_image, 1, touched);
            cairo_set_source_surface(cr, picture.get(), touched.x, touched.y);
        } else if (is_whole && !is_enlarged && !state.transform.is_upright()) {
            // The source's own edges, a pixel of its own wide, are as smooth as a rectangle's, and take less time.
            cairo_set_source(cr, image_source(surface, to_image, CAIRO_EXTEND_NONE).get());
            return cairo_paint_with_alpha(cr, state.global_alpha);
        } else {
            cairo_set_source(cr, image_source(surface, to_image, CAIRO_EXTEND_PAD).get());
        }
        fill_with_source(cr, state.transform, to, to_size, touched, state.global_alpha);
    });
    finish(canvas);
}

void put_image(Canvas& canvas, const Image& image, Point to) {
    if (!image.pixels) return;
    to = {std::round(to.x), std::round(to.y)};
    const Area clip = clip_area(canvas),
               area = part_of(clip, to, to + Point{double(image.width), double(image.height)});
    if (area.is_empty()) return;
    const auto count = static_cast<std::size_t>(area.width);
    const std::byte* row = rgba_of(image) + 4 * (static_cast<std::size_t>(area.y - to.y) * image.width +
                                                 static_cast<std::size_t>(area.x - to.x));
    std::vector<std::uint32_t> mixed(clip_mask(canvas) ? count : 0);
    cairo_surface_flush(canvas.surface.get());
    for (int y = area.y; y < area.y + area.height; ++y, row += std::size_t{4} * image.width) {
        std::uint32_t* const pixels = pixels_at(canvas, area.x, y);
        if (mixed.empty()) {
            premultiply(row, pixels, count);
            continue;
        }
        premultiply(row, mixed.data(), count);
        const unsigned char* const visible = visible_parts(*canvas.state.clip, area.x, y);
        for (std::size_t i = 0; i < count; ++i)
            pixels[i] = times(mixed[i], visible[i]) + times(pixels[i], 255 - visible[i]);
    }
    cairo_surface_mark_dirty(canvas.surface.get());
}

}
