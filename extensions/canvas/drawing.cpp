#include "extensions/canvas/drawing.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <optional>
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

void clip_to(cairo_t* cr, const Clip& clip) {
    clip.path.trace(cr, {});
    cairo_set_fill_rule(cr, clip.even_odd ? CAIRO_FILL_RULE_EVEN_ODD : CAIRO_FILL_RULE_WINDING);
    cairo_clip(cr);
}

/// Gives the canvas a new context with the clips of all states.
void renew_context(Canvas& canvas) {
    canvas.surface = picture_on(canvas.pixels->data(), canvas.width, canvas.height);
    canvas.cairo.reset(cairo_create(canvas.surface.get()));
    std::size_t next = 0;
    const auto clip_as = [&](const State& state) {
        while (next < state.clip_count) clip_to(canvas.cairo.get(), canvas.clips[next++]);
    };
    for (const State& state : canvas.saved) {
        clip_as(state);
        cairo_save(canvas.cairo.get());
    }
    clip_as(canvas.state);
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
    return mode == Mode::SourceIn || mode == Mode::SourceOut || mode == Mode::DestinationIn ||
           mode == Mode::DestinationAtop;
}

/// What is drawn while it lives becomes a source. It ignores the clip.
class Layer {
public:
    explicit Layer(cairo_t* cr) : cr_(cairo_reference(cr)) {
        cairo_push_group(cr);
        cairo_reset_clip(cr);
    }
    ~Layer() {
        if (cr_) take();
    }
    Source take() { return Source(cairo_pop_group(std::exchange(cr_, nullptr).get())); }

private:
    Context cr_;
};

/// The pixels that the clip leaves, when they are a rectangle.
std::optional<Area> plain_clip(const Canvas& canvas) {
    if (canvas.clips.empty()) return Area{0, 0, int(canvas.width), int(canvas.height)};
    cairo_rectangle_list_t* const clip = cairo_copy_clip_rectangle_list(canvas.cairo.get());
    std::optional<Area> area;
    if (clip->status == CAIRO_STATUS_SUCCESS && clip->num_rectangles < 2) {
        const cairo_rectangle_t all = clip->num_rectangles == 1 ? clip->rectangles[0] : cairo_rectangle_t{};
        area = {int(all.x), int(all.y), int(all.width), int(all.height)};
    }
    cairo_rectangle_list_destroy(clip);
    return area;
}

/// The pixels around all that the clip leaves.
Area clip_area(cairo_t* cr) {
    double left, top, right, bottom;
    cairo_clip_extents(cr, &left, &top, &right, &bottom);
    return {int(left), int(top), int(right - left), int(bottom - top)};
}

/// Whether Cairo would lose the source's place: with modes that reach beyond the shape, under a clip of any other form than
/// a rectangle.
bool needs_steps(const Canvas& canvas) {
    return reaches_beyond(canvas.state.global_composite_operation) && !plain_clip(canvas);
}

/// Mixes what `paint` draws, as one shape, with a copy of the canvas. Then the clip chooses between that and the canvas.
void mix_in_steps(Canvas& canvas, auto&& paint) {
    struct KeptMode {
        Mode& place;
        const Mode mode = place;
        ~KeptMode() { place = mode; }
    };
    cairo_t* const cr = canvas.cairo.get();
    const KeptMode kept{canvas.state.global_composite_operation};
    Layer drawn(cr);
    kept.place = Mode::SourceOver;
    paint();
    const Source shape = drawn.take();
    Layer copy(cr);
    cairo_set_operator(cr, CAIRO_OPERATOR_SOURCE);
    cairo_set_source_surface(cr, canvas.surface.get(), 0, 0);
    cairo_paint(cr);
    cairo_set_operator(cr, operators[static_cast<int>(kept.mode)]);
    cairo_set_source(cr, shape.get());
    cairo_paint(cr);
    const Source mixed = copy.take();
    cairo_set_operator(cr, CAIRO_OPERATOR_SOURCE);
    cairo_set_source(cr, mixed.get());
    cairo_paint(cr);
    finish(canvas);
}

void set_color(cairo_t* cr, Color color, float alpha) {
    const auto held = [](float channel) { return channel > 0 ? std::min(channel, 1.f) : 0; };  // NaN is 0
    cairo_set_source_rgba(cr, held(color.r), held(color.g), held(color.b), held(color.a) * alpha);
}

void clear_within_clip(cairo_t* cr) {
    cairo_set_operator(cr, CAIRO_OPERATOR_CLEAR);
    cairo_paint(cr);
}

/// Readies the canvas for the state's mode. Null when nothing can be seen through the transform.
cairo_t* begin(Canvas& canvas) {
    cairo_t* const cr = canvas.cairo.get();
    const State& state = canvas.state;
    if (!state.transform.is_invertible()) return nullptr;
    if (state.global_composite_operation == Mode::Copy) clear_within_clip(cr);
    cairo_set_operator(cr, operators[static_cast<int>(state.global_composite_operation)]);
    cairo_set_fill_rule(cr, CAIRO_FILL_RULE_WINDING);
    return cr;
}

void trace_rect(cairo_t* cr, const Transform& transform, Point corner, Point size) {
    const Point from = transform(corner), to = transform(corner + size);
    const auto is_near = [](double x) { return std::abs(x) < longest_side; };
    if (transform.is_upright() && is_near(from.x) && is_near(from.y) && is_near(to.x) && is_near(to.y)) {
        cairo_new_path(cr);
        cairo_rectangle(cr, from.x, from.y, to.x - from.x, to.y - from.y);
        return;
    }
    Path path;
    path.rect(corner, size);
    path.trace(cr, transform);
}

cairo_matrix_t to_cairo(const Transform& t) { return {t.a, t.b, t.c, t.d, t.e, t.f}; }

/// Calls `use` with Cairo's matrix set to the transform.
void with_matrix(cairo_t* cr, const Transform& transform, auto&& use) {
    const cairo_matrix_t matrix = to_cairo(transform);
    cairo_set_matrix(cr, &matrix);
    const struct Reset {  // also when `use` throws
        cairo_t* cr;
        ~Reset() { cairo_identity_matrix(cr); }
    } reset{cr};
    use();
}

/// The pixels that Cairo's path touches when it is filled, as far as the clip goes.
Area touched(cairo_t* cr) {
    double left, top, right, bottom;
    cairo_fill_extents(cr, &left, &top, &right, &bottom);
    return part_of(clip_area(cr), {left, top}, {right, bottom});
}

/// Makes a source of what `paint` draws on an area: for what Cairo can't do in one step. Cairo's path is lost.
void set_painted_source(cairo_t* cr, const Area& area, auto&& paint) {
    cairo_save(cr);
    cairo_new_path(cr);
    cairo_rectangle(cr, area.x, area.y, area.width, area.height);
    cairo_clip(cr);
    cairo_push_group(cr);
    cairo_set_operator(cr, CAIRO_OPERATOR_OVER);
    paint();
    const Source painted(cairo_pop_group(cr));
    cairo_restore(cr);
    cairo_set_source(cr, painted.get());
}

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

/// Whether Cairo can paint an image through a transform from the largest canvas to its pixels. It counts them in 16 bits;
/// what goes further would end in an error that the canvas never gets over.
bool can_show(const Transform& to_image) {
    const double step = std::abs(to_image.a) + std::abs(to_image.b) + std::abs(to_image.c) + std::abs(to_image.d);
    return step * longest_side + std::abs(to_image.e) + std::abs(to_image.f) < 32000;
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
    if (area.is_empty()) return;
    coverage.begin(area);
    shape.add_to(coverage, transform);
    coverage.show(shape.even_odd, visit);
}

/// Draws a shape over the canvas in a colour. Cairo would take several times as long.
void paint_plain(Canvas& canvas, const Shape& shape, const Transform& transform, const Area& clip, Color color) {
    color.a = std::min(color.a, 1.f) * canvas.state.global_alpha;
    const std::uint32_t whole = to_pixel(color);
    const std::size_t width = canvas.width;
    auto* const pixels = reinterpret_cast<std::uint32_t*>(canvas.pixels->data());
    cairo_surface_flush(canvas.surface.get());
    cover(shape, transform, shape.area(transform, clip),
          [=](int x, int y, int count, unsigned part) { blend(pixels + width * y + x, count, times(whole, part)); });
    cairo_surface_mark_dirty(canvas.surface.get());
}

/// Paints a shape as Cairo can: through a mask.
void paint_masked(cairo_t* cr, const State& state, const Shape& shape, const Transform& transform, const Paint& paint) {
    const Area area = shape.area(transform, clip_area(cr));
    if (area.is_empty() && !reaches_beyond(state.global_composite_operation)) return;
    const Surface mask(cairo_image_surface_create(CAIRO_FORMAT_A8, area.width, area.height));
    if (cairo_surface_status(mask.get()) != CAIRO_STATUS_SUCCESS) throw std::bad_alloc();
    unsigned char* const parts = cairo_image_surface_get_data(mask.get());
    const std::ptrdiff_t row_size = cairo_image_surface_get_stride(mask.get());
    int left = area.x + area.width, right = area.x, top = area.y + area.height, bottom = area.y;  // of what is covered
    cover(shape, transform, area, [&](int x, int y, int count, unsigned part) {
        std::memset(parts + row_size * (y - area.y) + x - area.x, static_cast<int>(part), count);
        left = std::min(left, x), right = std::max(right, x + count);
        top = std::min(top, y), bottom = y + 1;
    });
    cairo_surface_mark_dirty(mask.get());
    if (!paint.shading) {
        set_color(cr, paint.color, state.global_alpha);
    } else if (!set_tiles(cr, *paint.shading, state)) {
        const Area covered{left, top, std::max(right - left, 0), std::max(bottom - top, 0)};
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
    if (needs_steps(canvas)) return mix_in_steps(canvas, [&] { paint_shape(canvas, paint, shape); });
    const State& state = canvas.state;
    cairo_t* const cr = begin(canvas);
    if (!cr || !shape.is_visible()) return;
    const std::optional<Area> clip = plain_clip(canvas);
    const bool is_plain =
        clip && cairo_get_group_target(cr) == canvas.surface.get() && cairo_get_operator(cr) == CAIRO_OPERATOR_OVER;
    const auto show = [&](const Transform& transform, const Paint& paint) {
        is_plain && !paint.shading ? paint_plain(canvas, shape, transform, *clip, paint.color)
                                   : paint_masked(cr, state, shape, transform, paint);
    };
    const bool is_moved = state.shadow_offset_x != 0 || state.shadow_offset_y != 0;
    if ((state.shadow_blur > 0 || is_moved) && state.shadow_color.a > 0) {
        Transform moved = state.transform;
        moved.e += state.shadow_offset_x, moved.f += state.shadow_offset_y;
        show(moved, {.color = state.shadow_color});
    }
    show(state.transform, paint);
    finish(canvas);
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
    canvas.clips.clear();
    canvas.state.clip_count = 0;
    for (State& state : canvas.saved) state.clip_count = 0;
    renew_context(canvas);
    finish(canvas);
    std::memset(canvas.pixels->data(), 0, canvas.pixels->length);
}

void save(Canvas& canvas) {
    canvas.saved.push_back(canvas.state);
    cairo_save(canvas.cairo.get());
    finish(canvas);
}

void restore(Canvas& canvas) {
    if (canvas.saved.empty()) return;
    canvas.state = std::move(canvas.saved.back());
    canvas.saved.pop_back();
    canvas.clips.erase(canvas.clips.begin() + static_cast<std::ptrdiff_t>(canvas.state.clip_count), canvas.clips.end());
    cairo_restore(canvas.cairo.get());
}

void clip(Canvas& canvas, const Path& path, bool even_odd) {
    if (!path.has_area()) return;
    Clip clip{.path = {}, .even_odd = even_odd};
    if (canvas.state.transform.is_invertible()) clip.path.add(path, canvas.state.transform);  // else nothing is inside
    if (!canvas.clips.empty() && clip == canvas.clips.back()) return;
    canvas.clips.push_back(std::move(clip));
    ++canvas.state.clip_count;
    clip_to(canvas.cairo.get(), canvas.clips.back());
    finish(canvas);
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
    paint_shape(canvas, canvas.state.stroke_style, {path.to_lines(canvas.state.transform), &canvas.state, false});
}

void fill_rect(Canvas& canvas, Point corner, Point size) {
    const Point opposite = corner + size;
    if (!std::isfinite(corner.x + corner.y + opposite.x + opposite.y)) return;
    const std::vector<Vertex> corners{{corner, Vertex::Start},
                                      {{opposite.x, corner.y}, Vertex::Corner},
                                      {opposite, Vertex::Corner},
                                      {{corner.x, opposite.y}, Vertex::Corner}};
    paint_shape(canvas, canvas.state.fill_style, {corners, nullptr, false});
}

void clear_rect(Canvas& canvas, Point corner, Point size) {
    if (!canvas.state.transform.is_invertible()) return;
    cairo_t* const cr = canvas.cairo.get();
    trace_rect(cr, canvas.state.transform, corner, size);
    cairo_set_operator(cr, CAIRO_OPERATOR_CLEAR);
    cairo_fill(cr);
    finish(canvas);
}

void draw(Canvas& canvas, Color color, const std::function<void(cairo_t*)>& show) {
    // It may draw one part after the other, of which each would wipe out those before.
    if (reaches_beyond(canvas.state.global_composite_operation))
        return mix_in_steps(canvas, [&] { draw(canvas, color, show); });
    cairo_t* const cr = begin(canvas);
    if (!cr) return;
    set_color(cr, color, canvas.state.global_alpha);
    cairo_new_path(cr);
    with_matrix(cr, canvas.state.transform, [&] { show(cr); });
    finish(canvas);
}

// --- Images

void draw_image(Canvas& canvas, const Image& image, Point from, Point from_size, Point to, Point to_size) {
    cairo_surface_t* const surface = premultiplied(image);
    const double sum = from.x + from.y + from_size.x + from_size.y + to.x + to.y + to_size.x + to_size.y;
    if (!surface || !std::isfinite(sum) || from_size.x * from_size.y * to_size.x * to_size.y == 0) return;
    if (needs_steps(canvas))
        return mix_in_steps(canvas, [&] { draw_image(canvas, image, from, from_size, to, to_size); });
    cairo_t* const cr = begin(canvas);
    if (!cr) return;
    const State& state = canvas.state;
    const double alpha = state.global_alpha;
    const Point scale{from_size.x / to_size.x, from_size.y / to_size.y};
    const Transform to_image =
        Transform{scale.x, 0, 0, scale.y, from.x - to.x * scale.x, from.y - to.y * scale.y} * state.transform.inverse();
    if (!to_image.is_invertible()) return;
    const bool is_whole = from == Point{} && from_size == Point{double(image.width), double(image.height)};
    const bool is_bounded = !reaches_beyond(state.global_composite_operation);
    if (!can_show(to_image)) {
        trace_rect(cr, state.transform, to, to_size);
        const Area area = touched(cr);
        const Shading once{.kind = Shading::Kind::Pattern, .repetition = Shading::Repetition::None};
        const Surface picture = pattern_picture(once, surface, to_image.inverse(), state.global_alpha, area);
        cairo_set_source_surface(cr, picture.get(), area.x, area.y);
        cairo_fill(cr);
        return finish(canvas);
    }
    if (is_whole && is_bounded && !state.transform.is_upright()) {
        // The source's own edges are as smooth as a rectangle's around it, and take less than half the time.
        cairo_set_source(cr, image_source(surface, to_image, CAIRO_EXTEND_NONE).get());
        cairo_paint_with_alpha(cr, alpha);
        return finish(canvas);
    }
    const Source source = image_source(surface, to_image, CAIRO_EXTEND_PAD);
    trace_rect(cr, state.transform, to, to_size);
    if (alpha == 1) {
        cairo_set_source(cr, source.get());
        cairo_fill(cr);
    } else if (is_bounded) {
        cairo_save(cr);
        cairo_clip(cr);
        cairo_set_source(cr, source.get());
        cairo_paint_with_alpha(cr, alpha);
        cairo_restore(cr);
    } else {
        set_painted_source(cr, touched(cr), [&] {
            cairo_set_source(cr, source.get());
            cairo_paint_with_alpha(cr, alpha);
        });
        trace_rect(cr, state.transform, to, to_size);
        cairo_fill(cr);
    }
    finish(canvas);
}

void put_image(Canvas& canvas, const Image& image, Point to) {
    // Only what the canvas shows, since images may be longer than Cairo's pictures.
    to = {std::round(to.x), std::round(to.y)};
    const Point from{std::max(-to.x, 0.), std::max(-to.y, 0.)};
    const Point end{std::min<double>(image.width, canvas.width - to.x),
                    std::min<double>(image.height, canvas.height - to.y)};
    if (!image.pixels || !(from.x < end.x) || !(from.y < end.y)) return;
    const Point size = end - from;
    const auto width = static_cast<int>(size.x), height = static_cast<int>(size.y);
    const Surface part = make_picture(width, height);
    auto* pixels = reinterpret_cast<std::uint32_t*>(cairo_image_surface_get_data(part.get()));
    const std::byte* row =
        rgba_of(image) + 4 * (static_cast<std::size_t>(from.y) * image.width + static_cast<std::size_t>(from.x));
    for (int y = 0; y < height; ++y, pixels += width, row += std::size_t{4} * image.width)
        premultiply(row, pixels, static_cast<std::size_t>(width));
    cairo_surface_mark_dirty(part.get());

    cairo_t* const cr = canvas.cairo.get();
    const Point corner = to + from;
    cairo_set_operator(cr, CAIRO_OPERATOR_SOURCE);
    cairo_set_source_surface(cr, part.get(), corner.x, corner.y);
    trace_rect(cr, {}, corner, size);
    cairo_fill(cr);
    finish(canvas);
}

}
