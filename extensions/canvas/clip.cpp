#include "extensions/canvas/clip.h"

#include <algorithm>
#include <new>
#include <utility>

#include "extensions/canvas/shape.h"

namespace quillmere::canvas {

// --- Clips

Area clip_area(const Canvas& canvas) {
    return canvas.state.clip ? canvas.state.clip->area : Area{0, 0, int(canvas.width), int(canvas.height)};
}

cairo_surface_t* clip_mask(const Canvas& canvas) {
    const Clip* const clip = canvas.state.clip.get();
    if (!clip) return nullptr;
    if (clip->make_mask) {
        clip->mask = clip->make_mask();
        clip->make_mask = nullptr;
    }
    return clip->mask.get();
}

const unsigned char* visible_parts(const Clip& clip, int x, int y) {
    return cairo_image_surface_get_data(clip.mask.get()) + x - clip.area.x +
           std::ptrdiff_t{cairo_image_surface_get_stride(clip.mask.get())} * (y - clip.area.y);
}

namespace {

/// The mask of a clip, within the one before it: of a pixel, no more is seen than that leaves. Null when all is seen.
Surface make_clip_mask(const Shape& shape, const Transform& transform, const Area& area, const Clip* outer) {
    Surface mask = shape.mask(transform, area);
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

// --- Modes

namespace {

constexpr cairo_operator_t operators[] = {
#define MODE(name, text, cairo) CAIRO_OPERATOR_##cairo,
#include "extensions/canvas/modes.def"
};

/// Whether a mode also changes what lies outside of a shape, as far as the clip lets it.
bool reaches_beyond(Mode mode) {
    return mode == Mode::Copy || mode == Mode::SourceIn || mode == Mode::SourceOut || mode == Mode::DestinationIn ||
           mode == Mode::DestinationAtop;
}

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

}

void draw_within_clip(Canvas& canvas, Mode mode, const Area& touched, const std::function<void(cairo_t*)>& paint) {
    const bool is_everywhere = reaches_beyond(mode);
    const Area clip = clip_area(canvas);
    if ((is_everywhere ? clip : touched).is_empty()) return;
    cairo_t* const cr = canvas.cairo.get();
    cairo_surface_t* const mask = clip_mask(canvas);
    // In the last four modes, Cairo keeps all the blue of a source wherever a mask hides it.
    const bool takes_masks = !is_everywhere && mode < Mode::Hue;
    const bool is_direct = !mask && takes_masks;
    const Area area = is_direct || is_everywhere ? clip : touched;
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
    if (mask && !takes_masks) {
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

}
