// Windows' bitmaps. Pixels are places in a palette, or hold their channels themselves. The lowest row usually comes
// first.

#include <bit>

#include "extensions/canvas/file_reader.h"

namespace quillmere::canvas {

namespace {

/// How the pixels are stored.
enum : std::uint32_t { Plain, Packed8, Packed4, WithMasks, WithAllMasks = 6 };

/// The bits of a pixel that are a channel.
struct Mask {
    std::uint32_t bits;
    std::uint8_t of(std::uint32_t pixel) const {
        if (bits == 0) return 0;
        const int shift = std::countr_zero(bits);
        const std::uint64_t most = bits >> shift, value = (pixel & bits) >> shift;
        return static_cast<std::uint8_t>(most == 255 ? value : (value * 255 + most / 2) / most);
    }
};

/// The places in the palette that packed rows name, one byte each: pairs of a count and a value. Behind a count of 0
/// comes something else.
std::string unpack(Input input, std::size_t width, std::size_t height, std::uint32_t depth) {
    std::string places(width * height, '\0');
    std::size_t x = 0, y = 0;
    const auto put = [&](std::size_t i, std::uint8_t value) {
        if (depth == 4) value = i % 2 ? value & 15 : value >> 4;
        if (x < width) places[y * width + x++] = static_cast<char>(value);
    };
    while (y < height) {
        const std::size_t count = input.byte();
        const std::uint8_t value = input.byte();
        if (count > 0) {
            for (std::size_t i = 0; i < count; ++i) put(i, value);
        } else if (value == 0) {
            x = 0, ++y;
        } else if (value == 1) {
            break;
        } else if (value == 2) {
            x += input.byte(), y += input.byte();
        } else {
            const std::size_t size = depth == 4 ? (value + 1) / 2 : value;
            const std::string_view values = input.take(size + size % 2);
            for (std::size_t i = 0; i < value; ++i) put(i, static_cast<std::uint8_t>(values[depth == 4 ? i / 2 : i]));
        }
    }
    return places;
}

struct Header {
    std::uint32_t width, height, depth, packing;
    bool from_top;
    std::size_t start;  // of the pixels
    Mask masks[4] = {{0xFF0000}, {0xFF00}, {0xFF}, {0}};
    std::uint32_t palette[256] = {};

    bool has_masks() const { return packing == WithMasks || packing == WithAllMasks; }
    bool is_packed() const { return packing == Packed8 || packing == Packed4; }
    bool is_known() const {
        if (has_masks()) return depth == 16 || depth == 32;
        if (is_packed()) return depth == (packing == Packed8 ? 8 : 4);
        return packing == Plain && (std::has_single_bit(depth) || depth == 24) && depth <= 32;
    }
};

Header read_header(Input input) {
    Header header;
    input.take(10);
    header.start = input.little_endian(4);
    const std::size_t size = input.little_endian(4);
    const bool is_old = size == 12;
    if (!is_old && size < 40) throw std::runtime_error("The BMP's header is damaged");
    header.width = input.little_endian(is_old ? 2 : 4), header.height = input.little_endian(is_old ? 2 : 4);
    header.from_top = header.height >> 31;
    if (header.from_top) header.height = 0 - header.height;
    input.take(2);
    header.depth = input.little_endian(2), header.packing = Plain;
    std::size_t colors = 0, taken = 12;
    if (!is_old) {
        header.packing = input.little_endian(4);
        input.take(12);
        colors = input.little_endian(4);
        input.take(4);
        taken = 40;
    }
    if (header.has_masks()) {
        const int count = size >= 56 || header.packing == WithAllMasks ? 4 : 3;
        for (int i = 0; i < count; ++i) header.masks[i] = {input.little_endian(4)}, taken += 4;
    } else if (header.depth == 16) {
        header.masks[0] = {0x7C00}, header.masks[1] = {0x3E0}, header.masks[2] = {0x1F};
    } else if (header.depth == 32) {
        header.masks[3] = {0xFF000000};
    }
    if (taken < size) input.take(size - taken);
    if (!header.is_known()) throw std::runtime_error("This kind of BMP can't be read");
    if (header.depth <= 8) {
        const std::size_t most = std::size_t{1} << header.depth;
        if (colors == 0 || colors > most) colors = most;
        for (std::size_t i = 0; i < colors; ++i) header.palette[i] = input.little_endian(is_old ? 3 : 4);
    }
    return header;
}

}

Image decode_bmp(std::string_view file) {
    const Header header = read_header(Input(file));
    const std::size_t width = header.width, height = header.height, depth = header.depth;
    const std::string_view data = file.substr(std::min(header.start, file.size()));
    const std::size_t row_size = (width * depth + 31) / 32 * 4;
    if (!header.is_packed() && height > 0 && data.size() / height < row_size)
        throw std::runtime_error("The file is cut off");
    Image image = make_image(width, height);
    const std::string places = header.is_packed() ? unpack(Input(data), width, height, header.depth) : "";
    std::uint8_t* pixel = bytes(image);
    bool has_alpha = false;
    for (std::size_t y = 0; y < height; ++y) {
        const std::size_t line = header.from_top ? y : height - 1 - y;
        const char* const row = header.is_packed() ? &places[line * width] : &data[line * row_size];
        for (std::size_t x = 0; x < width; ++x, pixel += 4) {
            std::uint32_t value = 0;
            if (header.is_packed())
                value = static_cast<std::uint8_t>(row[x]);
            else if (depth < 8)
                value =
                    static_cast<std::uint8_t>(row[x * depth / 8]) >> (8 - depth - x * depth % 8) & ((1 << depth) - 1);
            else
                std::memcpy(&value, row + x * depth / 8, depth / 8);
            if (depth <= 8) value = header.palette[value];
            for (int i = 0; i < 3; ++i) pixel[i] = header.masks[i].of(value);
            pixel[3] = header.masks[3].bits ? header.masks[3].of(value) : 255;
            has_alpha |= pixel[3] != 0;
        }
    }
    // Many programs leave the fourth byte empty.
    if (!has_alpha && !header.has_masks()) for_each_pixel(image, [](std::uint8_t* pixel) { pixel[3] = 255; });
    return image;
}

}
