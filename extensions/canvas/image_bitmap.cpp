// The operations that load images from files.

#include <cstdio>

#include "engine/objects/array.h"
#include "extensions/canvas/images.h"
#include "extensions/profile.h"
#include "io/files.h"
#include "runtime/host_data.h"

namespace quillmere {

using namespace canvas;

namespace {

/// The image in a file. One that can't be read has no pixels, and standard error says why.
Image load(const UnicodeText& path) {
    const auto fail = [&](const std::string& reason) {
        std::fprintf(stderr, "Failed to load image '%s': %s\n", path.value_or("").c_str(), reason.c_str());
        return Image();
    };
    if (!path || path->contains('\0')) return fail("The path is no valid text");
    const auto file = read_file(*path);
    if (!file) return fail(file.error().text);
    try {
        return decode_image(*file);
    } catch (const std::runtime_error& error) { return fail(error.what()); }
}

std::uint32_t create_bitmap(CanvasStore& store, UnicodeText path) {
    store.images.drop_lost_rows();
    Image image = load(path);
    image.pin = image.pixels;
    return store.images.add(std::make_shared<Image>(std::move(image)));
}
/// [id, width, height, buffer]: the image lives as long as the buffer.
ThrowOr<> load_bitmap(Agent& agent, CanvasStore& store, UnicodeText path) {
    store.images.drop_lost_rows();
    Image image = load(path);
    const Value buffer = image.pixels ? Value(quor::create_buffer(agent, image.pixels, false)) : quor::null;
    const Value width = Value::integer(image.width), height = Value::integer(image.height);
    const std::uint32_t id = store.images.add(std::make_shared<Image>(std::move(image)));
    return quor::create_array(agent, std::to_array<Value>({Value::integer(id), width, height, buffer}));
}

constexpr Op ops[] = {{"internal_image_bitmap_create", op<create_bitmap>, 1}};
constexpr Op native_ops[] = {{"loadImage", op<load_bitmap>, 1}};

}

constinit const Extension canvas_images_extension{
    .name = "quillmere:canvas/images", .ops = ops, .native_ops = native_ops};

}
