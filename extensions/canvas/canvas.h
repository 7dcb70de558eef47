#pragma once

// What lies behind the 2D canvas of scripts: its pixels, the state that drawing follows, and the images, paths,
// gradients and patterns that scripts know by number.
//
// Pixels lie in the blocks of array buffers. A script's object holds the buffer, and the row of the table shares its
// block. So the collector knows how much memory an object holds, and a block that only its row still owns shows that
// the object is gone: such rows are dropped when others come. What scripts make through `__quillmere__` has no object
// and stays until it is disposed of: its row owns the block twice, by a `pin`. Gradients, patterns and paths have an
// empty block for this, `life`.

#include <cairo.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/objects/buffer.h"
#include "extensions/canvas/coverage.h"
#include "extensions/canvas/css.h"
#include "extensions/canvas/path.h"
#include "runtime/op.h"
#include "runtime/resource_table.h"

namespace quillmere::canvas {

/// The longest side of a canvas. Images may have other shapes, but not more pixels.
constexpr std::uint32_t longest_side = 8192;
constexpr std::uint64_t most_pixels = std::uint64_t{longest_side} * longest_side;

// --- Cairo's objects

struct Release {
    void operator()(cairo_t* cr) const { cairo_destroy(cr); }
    void operator()(cairo_surface_t* surface) const { cairo_surface_destroy(surface); }
    void operator()(cairo_pattern_t* pattern) const { cairo_pattern_destroy(pattern); }
};
using Context = std::unique_ptr<cairo_t, Release>;
using Surface = std::unique_ptr<cairo_surface_t, Release>;
using Source = std::unique_ptr<cairo_pattern_t, Release>;

// --- Paints

/// Pixels, top row first, without gaps between the rows.
struct Image {
    std::uint32_t width = 0, height = 0;
    quor::BlockPointer pixels;  // RGBA, not premultiplied, behind rgba_of()
    quor::BlockPointer pin;     // owns the same for images that scripts know by id alone
    /// The same as Cairo has it, once the image was drawn. That of an opaque one lies in `pixels` itself.
    mutable Surface premultiplied;
    mutable Surface tile;  // all of it, as small as a pattern last showed it
};

struct Stop {
    Color color;
    float offset;
};

/// A gradient or a pattern. States share what they paint with, so it changes no more once it is used.
struct Shading {
    enum class Kind : std::uint8_t { Linear, Radial, Conic, Pattern };
    enum class Repetition : std::uint8_t { Both, Horizontal, Vertical, None };

    Kind kind;
    std::uint32_t id = 0;
    // Gradients run from one circle to another one, or around `from` behind the angle `start`.
    Point from{}, to{};
    double from_radius = 0, to_radius = 0, start = 0;
    std::vector<Stop> stops;
    // Patterns
    std::uint32_t image_id = 0;
    Repetition repetition = Repetition::Both;
    std::shared_ptr<const Image> image;  // set when it becomes a state's paint
    quor::BlockPointer life;             // none until a script's object stands for it
};

/// The path of a Path2D.
struct StoredPath {
    Path path;
    quor::BlockPointer life;
};

/// What shapes are painted with: the gradient or pattern if there is one, else the colour.
struct Paint {
    Color color{};
    std::shared_ptr<const Shading> shading;
};

// --- The state of a context

enum class LineCap : std::uint8_t { Butt, Round, Square };
enum class LineJoin : std::uint8_t { Bevel, Round, Miter };
enum class TextAlign : std::uint8_t { Start, End, Left, Right, Center };
enum class TextBaseline : std::uint8_t { Top, Hanging, Middle, Alphabetic, Ideographic, Bottom };
enum class Direction : std::uint8_t { LeftToRight, RightToLeft, Inherit };
enum class FontKerning : std::uint8_t { Auto, Normal, None };
enum class FontStretch : std::uint8_t { UltraCondensed, Normal = 4, UltraExpanded = 8 };
enum class FontVariantCaps : std::uint8_t { Normal };
enum class TextRendering : std::uint8_t { Auto };
enum class Mode : std::uint8_t {
#define MODE(name, text, cairo) name,
#include "extensions/canvas/modes.def"
};

/// Where drawing is seen: on an area, and there on a part of each pixel if clip_mask() has one.
struct Clip {
    Area area;
    mutable Surface mask;
    mutable std::function<Surface()> make_mask;  // until something is drawn there
};

struct State {
#define SETTING(type, name, initial, rule) type name = initial;
#include "extensions/canvas/settings.def"
    std::vector<double> line_dash;
    double line_dash_offset = 0;
    Paint fill_style, stroke_style;
    Transform transform;
    std::shared_ptr<const Clip> clip;  // null: the whole canvas
};

// --- What scripts know by number

struct Canvas {
    std::uint32_t width, height;
    quor::BlockPointer pixels;  // of `surface`: BGRA, premultiplied
    quor::BlockPointer pin;     // see Image
    Surface surface;
    Context cairo;  // its matrix is the identity whenever nobody draws
    Path path;
    State state;
    std::vector<State> saved;
};

/// A table whose rows go when nobody but them owns their block any more.
template <class Row>
class OwnedTable : public ResourceTable<Row> {
public:
    std::uint32_t add(Row row) {
        count(row);
        return ResourceTable<Row>::add(std::move(row));
    }
    void put(std::uint32_t id, Row row) {
        count(row);
        ResourceTable<Row>::put(id, std::move(row));
    }
    /// This looks at every row, so it waits until many are new, or hold much memory.
    void drop_lost_rows() {
        if (bytes_since_ < 16'000'000 && rows_since_ * 2 < this->size()) return;
        this->remove_if([](const Row& row) { return block_of(row) && block_of(row)->owners == 1 && !is_used(row); });
        rows_since_ = bytes_since_ = 0;
    }

private:
    void count(const Row& row) {
        drop_lost_rows();
        ++rows_since_, bytes_since_ += size_of(row);
    }
    static const quor::BlockPointer& block_of(const Canvas& canvas) { return canvas.pixels; }
    static const quor::BlockPointer& block_of(const std::shared_ptr<Image>& image) { return image->pixels; }
    static const quor::BlockPointer& block_of(const std::shared_ptr<Shading>& shading) { return shading->life; }
    static const quor::BlockPointer& block_of(const StoredPath& path) { return path.life; }
    /// A context that paints with a gradient still answers its number.
    static bool is_used(const std::shared_ptr<Shading>& shading) { return shading.use_count() > 1; }
    static bool is_used(const auto&) { return false; }
    static std::uint64_t size_of(const Row& row) { return block_of(row) ? block_of(row)->length.load() : 0; }

    std::uint64_t rows_since_ = 0, bytes_since_ = 0;
};

/// All that scripts of a runtime know by number, each kind counting from 0.
struct CanvasStore {
    OwnedTable<Canvas> canvases;
    OwnedTable<std::shared_ptr<Image>> images;  // of ImageBitmap and ImageData
    OwnedTable<StoredPath> paths;
    OwnedTable<std::shared_ptr<Shading>> shadings;
};

/// A buffer without bytes that owns a row's block, which is made for the first of them.
quor::Object own(Agent& agent, quor::BlockPointer& life);

/// A text that has a UTF-8 form: none when the string holds a lone surrogate.
struct UnicodeText : std::optional<std::string> {};
ThrowOr<UnicodeText> convert_unicode_text(Agent& agent, Value value, Gc gc);

}

namespace quillmere {

/// What an id names, or null.
template <>
struct Parameter<canvas::Canvas*> : Parameter<U32> {
    canvas::Canvas* get(Agent& agent, Arguments, std::uint32_t) {
        return storage<canvas::CanvasStore>(agent).canvases.get_mut(value);
    }
};
template <>
struct Parameter<canvas::Image*> : Parameter<U32> {
    canvas::Image* get(Agent& agent, Arguments, std::uint32_t) {
        const auto* const image = storage<canvas::CanvasStore>(agent).images.get_mut(value);
        return image ? image->get() : nullptr;
    }
};
template <>
struct Parameter<canvas::UnicodeText> : ConvertedParameter<canvas::UnicodeText, canvas::convert_unicode_text> {};

}
