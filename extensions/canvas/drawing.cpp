#include "extensions/canvas/drawing.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <utility>

#include "extensions/canvas/pixels.h"
#include "extensions/canvas/shading.h"
#include "extensions/canvas/shape.h"

namespace quillmere::canvas {

namespace {

constexpr cairo_operator_t operators[] = {
#define MODE(name, text, cairo) CAIRO_OPERATOR_##cairo,
#include "extensions/canvas/modes.def"
};

/// A picture of Cairo's in memory that exists.
Surface picture_on(std::byte* pixels, std::uint32_t width, std::uint32_t height) {
    Surface picture(cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(pixels), CAIRO_FORMAT_ARGB32,
                                                        static_cast<int>(width), static_cast<int>(height),
                                                        static_cast<int>(4 * width)));
    if (cairo_surface_status(picture.get()) != CAIRO_STATUS_SUCCESS) throw std::bad_alloc();
    return picture;
}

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

/// Whether a mode also changes what lies outside of a shape, as far as the clip lets it.
bool reaches_beyond(Mode mode) {
    return mode == Mode::Copy || mode == Mode::SourceIn || mode == Mode::SourceOut || mode == Mode::DestinationIn ||
           mode == Mode::DestinationAtop;
}

/// Whether Cairo heeds a mask in a mode. In the last four, a source keeps all its blue wherever it is hidden.
bool heeds_masks(Mode mode) { return mode < Mode::Hue; }

/// What is drawn while it lives becomes a source.
class Layer {
public:
    explicit Layer(cairo_t* cr) : cr_(cairo_reference(cr)) { cairo_push_group(cr); }
    ~Layer() {
        if (cr_) take();
    }
    Source take() { return Source(cairo_pop_group(std::exchange(cr_, nullptr).get())); }

private:
    Context cr_;
};

Area clip_area(const Canvas& canvas) {
    return canvas.state.clip ? canvas.state.clip->area : Area{0, 0, int(canvas.width), int(canvas.height)};
}

/// Null when all pixels of the clip's area are seen.
cairo_surface_t* clip_mask(const Canvas& canvas) {
    const Clip* const clip = canvas.state.clip.get();
    if (!clip) return nullptr;
    if (clip->make_mask) {
        clip->mask = clip->make_mask();
        clip->make_mask = nullptr;
    }
    return clip->mask.get();
}

/// A place in a row of a clip's mask.
const unsigned char* visible_parts(const Clip& clip, int x, int y) {
    return cairo_image_surface_get_data(clip.mask.get()) + x - clip.area.x +
           std::ptrdiff_t{cairo_image_surface_get_stride(clip.mask.get())} * (y - clip.area.y);
}
std::uint32_t* pixels_at(Canvas& canvas, int x, int y) {
    return reinterpret_cast<std::uint32_t*>(canvas.pixels->data()) + std::size_t{canvas.width} * y + x;
}

/// Lets paint(cr) draw something that touches an area, in a mode and as far as the clip goes.
void draw_within_clip(Canvas& canvas, Mode mode, const Area& touched, auto&& paint) {
    if ((reaches_beyond(mode) ? clip_area(canvas) : touched).is_empty()) return;
    cairo_t* const cr = canvas.cairo.get();
    cairo_surface_t* const mask = clip_mask(canvas);
    const bool is_whole = reaches_beyond(mode) || !heeds_masks(mode);  // to be combined without a mask
    const bool is_direct = !mask && !is_whole;
    const Area area = is_direct || reaches_beyond(mode) ? clip_area(canvas) : touched;
    const struct Kept {
        cairo_t* cr;
        explicit Kept(cairo_t* cr) : cr(cr) { cairo_save(cr); }
        ~Kept() { cairo_restore(cr); }
    } kept(cr);
    cairo_new_path(cr);
    cairo_rectangle(cr, area.x, area.y, area.width, area.height);
    cairo_clip(cr);
    if (is_direct) {
        cairo_set_operator(cr, operators[static_cast<int>(mode)]);
        return paint(cr);
    }
    Layer drawn(cr);
    paint(cr);
    Source source = drawn.take();  // as one shape
    if (mask && is_whole) {
        // The mask chooses between the canvas and what it would be without a clip.
        Layer copy(cr);
        cairo_set_operator(cr, CAIRO_OPERATOR_SOURCE);
        cairo_set_source_surface(cr, canvas.surface.get(), 0, 0);
        cairo_paint(cr);
        cairo_set_operator(cr, operators[static_cast<int>(mode)]);
        cairo_set_source(cr, source.get());
        cairo_paint(cr);
        source = copy.take();
        mode = Mode::Copy;
    }
    cairo_set_operator(cr, operators[static_cast<int>(mode)]);
    cairo_set_source(cr, source.get());
    mask ? cairo_mask_surface(cr, mask, canvas.state.clip->area.x, canvas.state.clip->area.y) : cairo_paint(cr);
}

void set_color(cairo_t* cr, Color color, float alpha) {
    const auto held = [](float channel) { return channel > 0 ? std::min(channel, 1.f) : 0; };  // NaN is 0
    cairo_set_source_rgba(cr, held(color.r), held(color.g), held(color.b), held(color.a) * alpha);
}

cairo_matrix_t to_cairo(const Transform& t) { return {t.a, t.b, t.c, t.d, t.e, t.f}; }

/// The image as Cairo has it; null when it has no pixels.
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

/// Calls visit(x, y, count, part) with the pixels of an area that a shape covers through a transform: see Coverage.
void cover(const Shape& shape, const Transform& transform, const Area& area, auto&& visit) {
    static thread_local Coverage coverage;
    if (area.is_empty() || !shape.is_visible()) return;
    coverage.begin(area);
    shape.add_to(coverage, transform);
    coverage.show(shape.even_odd, visit);
}

/// A mask of an area, with a part of what a shape covers there.
Surface make_mask(const Shape& shape, const Transform& transform, const Area& area, float visible, Area* covered) {
    Surface mask(cairo_image_surface_create(CAIRO_FORMAT_A8, area.width, area.height));
    if (cairo_surface_status(mask.get()) != CAIRO_STATUS_SUCCESS) throw std::bad_alloc();
    unsigned char* const parts = cairo_image_surface_get_data(mask.get());
    const std::ptrdiff_t row_size = cairo_image_surface_get_stride(mask.get());
    int left = area.x + area.width, right = area.x, top = area.y + area.height, bottom = area.y;
    cover(shape, transform, area, [&](int x, int y, int count, unsigned part) {
        const int value = static_cast<int>(static_cast<float>(part) * visible + 0.5f);
        std::memset(parts + row_size * (y - area.y) + x - area.x, value, count);
        left = std::min(left, x), right = std::max(right, x + count);
        top = std::min(top, y), bottom = y + 1;
    });
    cairo_surface_mark_dirty(mask.get());
    if (covered) *covered = {left, top, std::max(right - left, 0), std::max(bottom - top, 0)};
    return mask;
}

/// The mask of a clip, within the one before it: of a pixel, no more is seen than that leaves. Null: all is seen, as often.
Surface make_clip_mask(const Shape& shape, const Transform& transform, const Area& area, const Clip* outer) {
    Surface mask = make_mask(shape, transform, area, 1, nullptr);
    bool is_whole = true;
    for (int y = 0; y < area.height; ++y) {
        unsigned char* const row =
            cairo_image_surface_get_data(mask.get()) + std::ptrdiff_t{cairo_image_surface_get_stride(mask.get())} * y;
        if (outer && outer->mask) {
            const unsigned char* const old = visible_parts(*outer, area.x, area.y + y);
            for (int x = 0; x < area.width; ++x) row[x] = std::min(row[x], old[x]);
        }
        is_whole = is_whole && std::all_of(row, row + area.width, [](unsigned char part) { return part == 255; });
    }
    return is_whole ? nullptr : std::move(mask);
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
    cover(shape, transform, area, [=, &canvas](int x, int y, int count, unsigned part) {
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
    const Surface mask = make_mask(shape, transform, area, 1, &covered);
    if (!paint.shading) {
        set_color(cr, paint.color, state.global_alpha);
    } else if (!set_tiles(cr, *paint.shading, state)) {
        cairo_surface_t* const image = paint.shading->image ? premultiplied(*paint.shading->image) : nullptr;
        const Surface picture =
            paint.shading->kind == Shading::Kind::Pattern
                ? pattern_picture(*paint.shading, image, state.transform, state.global_alpha, covered)
                : gradient_picture(*paint.shading, state.transform, state.global_alpha, covered);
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

Shape rectangle(Point corner, Point size) {
    const Point opposite = corner + size;
    return {{{corner, Vertex::Start},
             {{opposite.x, corner.y}, Vertex::Corner},
             {opposite, Vertex::Corner},
             {{corner.x, opposite.y}, Vertex::Corner}},
            nullptr,
            false};
}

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
        const Surface mask = make_mask(rectangle(corner, size), transform, area, visible, nullptr);
        cairo_mask_surface(cr, mask.get(), area.x, area.y);
    }
}

/// What an area shows of a part of an image: at least the pixel next to it, as edges go on beyond the part.
Area seen_part(const Shape& area, const Transform& to_image, const Area& part) {
    Area seen = area.area(to_image, part);
    if (seen.width == 0) seen.x = std::min(seen.x, part.x + part.width - 1), seen.width = 1;
    if (seen.height == 0) seen.y = std::min(seen.y, part.y + part.height - 1), seen.height = 1;
    return seen;
}

/// Makes small what an area shows of a part of an image, if it is drawn at half its size or less. Each pixel is the mean of
/// several then, and `to_image` leads to the small picture. Cairo would take long, or leave most pixels out.
Surface make_small(cairo_surface_t* image, const Area& part, const Area& area, Transform& to_image) {
    const auto pixels_a_step = [](double x, double y) {
        // A turned image is left twice as large as it is drawn: its small pixels don't lie on the canvas's, and would blur.
        const bool is_turned = std::min(std::abs(x), std::abs(y)) > 1e-6 * std::max(std::abs(x), std::abs(y));
        const double length = std::hypot(x, y) / (is_turned ? 2 : 1);
        return length < 2 ? 1 : std::min(length, 256.);
    };
    const Point step{pixels_a_step(to_image.a, to_image.c), pixels_a_step(to_image.b, to_image.d)};
    if (step == Point{1, 1} || !std::isfinite(to_image.e + to_image.f)) return nullptr;
    // Two pixels beside the area still have a share in its edge.
    const Area seen =
        seen_part(rectangle({area.x - 2., area.y - 2.}, {area.width + 4., area.height + 4.}), to_image, part);
    // Unless the image is turned, its small pixels lie on those of the canvas.
    const auto first_place = [](int seen, double step, double origin) {
        const double place = step == 1 ? 0 : std::fmod(origin, step);
        return place + std::floor((seen - place) / step) * step;
    };
    const Point from{first_place(seen.x, step.x, to_image.e), first_place(seen.y, step.y, to_image.f)};
    to_image = Transform{1 / step.x, 0, 0, 1 / step.y, -from.x / step.x, -from.y / step.y} * to_image;
    return mean_picture(image, part, from, step, static_cast<int>(std::ceil((seen.x + seen.width - from.x) / step.x)),
                        static_cast<int>(std::ceil((seen.y + seen.height - from.y) / step.y)));
}

/// Throws when saved states would hold more masks than there is reason for.
void demand_mask(const Canvas& canvas, const Area& area) {
    constexpr std::uint64_t most = std::uint64_t{1} << 31;
    const auto size_of = [](const Area& masked) { return std::uint64_t(masked.width) * masked.height; };
    std::uint64_t held = size_of(area);
    if (held * canvas.saved.size() < most) return;
    const Clip* last = nullptr;  // states in a row may share it
    for (const State& state : canvas.saved) {
        if (state.clip && state.clip.get() != last && state.clip->mask) held += size_of(state.clip->area);
        last = state.clip.get();
    }
    if (held > most) throw std::bad_alloc();
}

}

// --- The canvas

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

void clip(Canvas& canvas, const Path& path, bool even_odd) {
    if (!path.has_area()) return;
    const Transform& transform = canvas.state.transform;
    Clip clip{.area = clip_area(canvas)};
    if (transform.is_invertible()) {
        Shape shape{path.to_lines(transform), nullptr, even_odd};
        clip.area = shape.area(transform, clip.area);
        clip_mask(canvas);  // makes it: only the last clip may lack its mask
        demand_mask(canvas, clip.area);
        clip.make_mask = [shape = std::move(shape), transform, area = clip.area, outer = canvas.state.clip] {
            return make_clip_mask(shape, transform, area, outer.get());
        };
    } else {
        clip.area.width = 0;  // nothing is inside
    }
    canvas.state.clip = std::make_shared<const Clip>(std::move(clip));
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

void fill(Canvas& canvas, const Path& path, bool even_odd) {
    paint_shape(canvas, canvas.state.fill_style, {path.to_lines(canvas.state.transform), nullptr, even_odd});
}

void stroke(Canvas& canvas, const Path& path) {
    const State& state = canvas.state;
    paint_shape(canvas, state.stroke_style, {path.to_lines(state.transform, pen_radius(state)), &state, false});
}

void fill_rect(Canvas& canvas, Point corner, Point size) {
    if (!std::isfinite(corner.x + corner.y + size.x + size.y)) return;
    paint_shape(canvas, canvas.state.fill_style, rectangle(corner, size));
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

// --- Images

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
    const Area part = seen_part(rectangle(from, from_size), {}, {0, 0, int(image.width), int(image.height)});
    const Surface small = make_small(surface, part, touched, to_image);
    if (small) surface = small.get();
    const bool is_whole = !small && from == Point{} && from_size == Point{double(image.width), double(image.height)};
    draw_within_clip(canvas, state.global_composite_operation, touched, [&](cairo_t* cr) {
        if (!can_show(to_image, canvas)) {
            const Shading once{.kind = Shading::Kind::Pattern, .repetition = Shading::Repetition::None};
            const Surface picture = pattern_picture(once, surface, to_image.inverse(), 1, touched);
            cairo_set_source_surface(cr, picture.get(), touched.x, touched.y);
        } else if (is_whole && !state.transform.is_upright()) {
            // The source's own edges are as smooth as a rectangle's around it, and take less than half the time.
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
