// The operations on canvases and on pixels.

#include "extensions/canvas/canvas.h"

#include <algorithm>

#include "engine/objects/array.h"
#include "extensions/canvas/drawing.h"
#include "extensions/canvas/pixels.h"
#include "extensions/profile.h"
#include "runtime/bytes.h"
#include "runtime/host_data.h"
#include "support/number_text.h"
#include "support/utf.h"

namespace quillmere {

namespace canvas {

ThrowOr<UnicodeText> convert_unicode_text(Agent& agent, Value value, Gc gc) {
    const quor::String string = TRY(quor::ToString(agent, value, gc));
    const std::string_view text = quor::text_of(agent, string);
    return utf::is_valid_utf8(text) ? UnicodeText{std::string(text)} : UnicodeText();
}

}

using namespace canvas;

quor::Object canvas::own(Agent& agent, quor::BlockPointer& life) {
    if (!life) life = quor::BlockPointer::allocate(0, 0, false);
    if (!life) throw std::bad_alloc();
    return quor::create_buffer(agent, life, false);
}

namespace {

ThrowOr<void> check_size(Agent& agent, double width, double height) {
    if (width < 0 || height < 0 || width * height > most_pixels)
        return agent.throw_range_error("An image can't have more than 8192 × 8192 pixels");
    return {};
}

// --- Canvases

/// Adds a canvas and answers its id. Its pixels belong to `buffer`.
ThrowOr<std::uint32_t> add_canvas(Agent& agent, CanvasStore& store, std::uint32_t width, std::uint32_t height,
                                  quor::Object& buffer) {
    const auto fits = [](std::uint32_t side) { return side >= 1 && side <= longest_side; };
    if (!fits(width) || !fits(height)) return agent.throw_range_error("The sides of a canvas have 1 to 8192 pixels");
    buffer = TRY(quor::AllocateArrayBuffer(agent, std::uint64_t{4} * width * height));
    return store.canvases.add(make_canvas(agent.heap[quor::Index<quor::BufferHeapData>(buffer)].block, width, height));
}

ThrowOr<std::uint32_t> create_canvas(Agent& agent, CanvasStore& store, U32 width, U32 height) {
    quor::Object buffer;
    const std::uint32_t id = TRY(add_canvas(agent, store, width, height, buffer));
    Canvas& canvas = *store.canvases.get_mut(id);
    canvas.pin = canvas.pixels;
    return id;
}
/// [id, buffer]: the canvas lives as long as the buffer.
ThrowOr<> create_owned_canvas(Agent& agent, CanvasStore& store, U32 width, U32 height) {
    quor::Object buffer;
    const std::uint32_t id = TRY(add_canvas(agent, store, width, height, buffer));
    return quor::create_array(agent, std::to_array<Value>({Value::integer(id), buffer}));
}

std::uint32_t get_width(Canvas* canvas) { return canvas ? canvas->width : 0; }
std::uint32_t get_height(Canvas* canvas) { return canvas ? canvas->height : 0; }
bool dispose(CanvasStore& store, U32 id) { return store.canvases.remove(id).has_value(); }
/// Drawing is never put off, so there is nothing left to do.
bool render(Canvas* canvas) { return canvas; }
void reset_bitmap(Canvas* canvas) {
    if (canvas) clear(*canvas);
}

// --- Images of pixels that scripts give or take. The operations on `__quillmere__` pass them as numbers between
// commas.

ThrowOr<std::uint32_t> add_image(Agent& agent, CanvasStore& store, std::uint32_t width, std::uint32_t height,
                                 auto&& fill) {
    TRY(check_size(agent, width, height));
    const std::uint64_t size = std::uint64_t{4} * width * height;
    Image image{.width = width, .height = height, .pixels = quor::BlockPointer::allocate(size, size, false)};
    if (!image.pixels) return agent.throw_allocation_exception();
    fill(image.pixels->data());
    image.pin = image.pixels;
    return store.images.add(std::make_shared<Image>(std::move(image)));
}

ThrowOr<std::uint32_t> create_image_data(Agent& agent, CanvasStore& store, U32 width, U32 height) {
    return add_image(agent, store, width, height, [](std::byte*) {});
}
ThrowOr<std::uint32_t> get_image_data(Agent& agent, CanvasStore& store, Canvas* canvas, U32 x, U32 y, U32 width,
                                      U32 height) {
    return add_image(agent, store, width, height, [&](std::byte* pixels) {
        if (canvas)
            read_pixels(*canvas, static_cast<std::int32_t>(x), static_cast<std::int32_t>(y), width, height, pixels);
    });
}
void put_image_data(Canvas* canvas, Image* image, Real x, Real y) {
    if (canvas && image) put_image(*canvas, *image, {x, y});
}
void draw_image(Canvas* canvas, Image* image, Real sx, Real sy, Real sw, Real sh, Real dx, Real dy, Real dw, Real dh) {
    if (canvas && image) canvas::draw_image(*canvas, *image, {sx, sy}, {sw, sh}, {dx, dy}, {dw, dh});
}

std::uint32_t get_image_width(Image* image) { return image ? image->width : 0; }
std::uint32_t get_image_height(Image* image) { return image ? image->height : 0; }

ThrowOr<> get_image_bytes(Agent& agent, Image* image) {
    if (!image || !image->pixels) return quor::undefined;
    const Bytes pixels{{rgba_of(*image), image->pixels->length}};
    return to_value(agent, "[" + to_byte_text(pixels.text()) + "]");
}
void set_image_bytes(Image* image, UnicodeText given) {
    if (!image) return;
    if (!image->pixels) image->pixels = image->pin = quor::BlockPointer::allocate(0, 0, false);  // could not be read
    std::string_view text = given ? std::string_view(*given) : "";
    if (text.size() >= 2 && text.starts_with('[') && text.ends_with(']')) text = text.substr(1, text.size() - 2);
    image->premultiplied.reset(), image->tile.reset();
    std::byte *next = image->pixels->data(), *const end = next + image->pixels->length;
    while (next != end && !text.empty()) {
        const std::size_t comma = std::min(text.find(','), text.size());
        const auto number = read_integer<std::uint32_t>(trim(text.substr(0, comma)));
        if (number) *next++ = static_cast<std::byte>(std::min(*number, 255u));
        text.remove_prefix(std::min(comma + 1, text.size()));
    }
    std::fill(next, end, std::byte());
}

// --- The same for embedded sources, as bytes

/// A number for an image that is stored when somebody asks for it by number.
ThrowOr<std::uint32_t> reserve_image(Agent& agent, CanvasStore& store, Real width, Real height) {
    TRY(check_size(agent, width, height));
    return store.images.reserve();
}
Image copy_image(std::uint32_t width, std::uint32_t height, Bytes bytes) {
    const std::uint64_t size = std::uint64_t{4} * width * height;
    Image image{.width = width, .height = height, .pixels = quor::BlockPointer::allocate(size, size, false)};
    if (!image.pixels) throw std::bad_alloc();
    std::copy_n(bytes.data(), std::min<std::uint64_t>(bytes.size(), size), image.pixels->data());
    return image;
}
/// Stores an image under its reserved number. It lives as long as the buffer that is answered.
ThrowOr<> store_image(Agent& agent, CanvasStore& store, U32 id, U32 width, U32 height, Bytes bytes) {
    TRY(check_size(agent, width, height));
    Image image = copy_image(width, height, bytes);
    const quor::Object buffer = quor::create_buffer(agent, image.pixels, false);
    store.images.put(id, std::make_shared<Image>(std::move(image)));
    return buffer;
}
/// The pixels of a part of the canvas, as a Uint8ClampedArray.
ThrowOr<> get_pixels(Agent& agent, Canvas* canvas, U32 x, U32 y, U32 width, U32 height) {
    TRY(check_size(agent, width, height));
    const quor::Object array =
        TRY(quor::create_typed_array(agent, quor::Element::Uint8Clamped, std::uint64_t{4} * width * height));
    if (canvas)
        read_pixels(*canvas, static_cast<std::int32_t>(x), static_cast<std::int32_t>(y), width, height,
                    bytes_of(agent, array).data());
    return array;
}
ThrowOr<void> put_pixels(Agent& agent, Canvas* canvas, Bytes bytes, U32 width, U32 height, Real x, Real y) {
    TRY(check_size(agent, width, height));
    if (canvas) put_image(*canvas, copy_image(width, height, bytes), {x, y});
    return {};
}

constexpr Op ops[] = {
    {"internal_canvas_create", op<create_canvas>, 2},
    {"internal_canvas_dispose", op<dispose>, 1},
    {"internal_canvas_get_width", op<get_width>, 1},
    {"internal_canvas_get_height", op<get_height>, 1},
    {"internal_canvas_render", op<render>, 1},
    {"internal_canvas_reset_bitmap", op<reset_bitmap>, 1},

    {"internal_canvas_draw_image", op<draw_image>, 9},
    {"internal_canvas_create_image_data", op<create_image_data>, 2},
    {"internal_canvas_get_image_data", op<get_image_data>, 5},
    {"internal_canvas_put_image_data", op<put_image_data>, 4},
    {"internal_image_bitmap_get_width", op<get_image_width>, 1},
    {"internal_image_bitmap_get_height", op<get_image_height>, 1},
    {"internal_image_data_get_width", op<get_image_width>, 1},
    {"internal_image_data_get_height", op<get_image_height>, 1},
    {"internal_image_data_get_data", op<get_image_bytes>, 1},
    {"internal_image_data_set_data", op<set_image_bytes>, 2},
};
constexpr Op native_ops[] = {
    {"createCanvas", op<create_owned_canvas>, 2}, {"getPixels", op<get_pixels>, 5},   {"putPixels", op<put_pixels>, 6},
    {"reserveImage", op<reserve_image>, 2},       {"storeImage", op<store_image>, 4},
};

}

extern const ScriptSource canvas_modules[];

constinit const Extension canvas_extension{
    .name = "quillmere:canvas",
    .ops = ops,
    .native_ops = native_ops,
    .modules = canvas_modules,
};

}
