// Image formats that are read in a few lines.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "extensions/canvas/file_reader.h"

namespace quillmere::canvas {

/// P1 to P6 hold bits, greys and colours, first as text and then as bytes; P7 says how many channels there are.
Image decode_pnm(std::string_view file) {
    Input input(file);
    const int kind = input.take(2)[1] - '0';
    std::uint32_t width = 0, height = 0, most = 1, channels = kind == 3 || kind == 6 ? 3 : 1;
    if (kind == 7) {
        for (std::string_view name; (name = input.word()) != "ENDHDR";) {
            if (name == "WIDTH")
                width = input.number();
            else if (name == "HEIGHT")
                height = input.number();
            else if (name == "DEPTH")
                channels = input.number();
            else if (name == "MAXVAL")
                most = input.number();
            else
                input.word();
        }
    } else {
        width = input.number(), height = input.number();
        if (kind != 1 && kind != 4) most = input.number();
    }
    if (most == 0 || most > 65535 || channels == 0 || channels > 4) throw std::runtime_error("The header is damaged");
    if (kind > 3) input.take(1);
    Image image = make_image(width, height);
    const auto read = [&]() -> std::uint32_t {
        if (kind == 1) return input.peek_word(), 1 - (input.byte() - '0');  // digits may stand side by side
        const std::uint32_t value = kind < 4 ? input.number() : input.big_endian(most > 255 ? 2 : 1);
        return (std::min(value, most) * 255 + most / 2) / most;
    };
    std::uint32_t place = 0, bits = 0;
    for_each_pixel(image, [&](std::uint8_t* pixel) {
        std::uint32_t values[4] = {0, 0, 0, 255};
        if (kind == 4) {  // each row begins with a new byte; 1 is black
            if (place % 8 == 0) bits = input.byte();
            values[0] = bits >> (7 - place % 8) & 1 ? 0 : 255;
            if (++place == width) place = 0;
        } else {
            for (std::uint32_t i = 0; i < channels; ++i) values[i] = read();
            if (kind == 1) values[0] *= 255;
        }
        if (channels == 2) values[3] = values[1];
        if (channels < 3) values[1] = values[2] = values[0];
        for (int i = 0; i < 4; ++i) pixel[i] = static_cast<std::uint8_t>(values[i]);
    });
    return image;
}

/// Radiance: three channels with a common exponent. Rows hold them one after the other, in runs, or else pixel by
/// pixel.
Image decode_hdr(std::string_view file) {
    Input input(file);
    while (!input.line().empty()) {}
    if (input.word() != "-Y") throw std::runtime_error("HDR images that are turned can't be read");
    const std::uint32_t height = input.number();
    if (input.word() != "+X") throw std::runtime_error("HDR images that are mirrored can't be read");
    const std::uint32_t width = input.number();
    input.take(1);
    Image image = make_image(width, height);
    std::uint8_t* pixel = bytes(image);
    std::string row(std::size_t{4} * width, '\0');
    for (std::uint32_t y = 0; y < height; ++y) {
        const std::string_view start = input.take(4);
        const auto length =
            static_cast<std::uint32_t>(static_cast<std::uint8_t>(start[2]) << 8 | static_cast<std::uint8_t>(start[3]));
        if (start.starts_with("\2\2") && length == width && width >= 8) {
            for (std::size_t channel = 0; channel < 4; ++channel) {
                for (std::size_t x = 0; x < width;) {
                    const std::size_t code = input.byte(), count = code > 128 ? code - 128 : code;
                    if (count == 0 || count > width - x) throw std::runtime_error("The picture is damaged");
                    const std::string_view parts = input.take(code > 128 ? 1 : count);
                    for (std::size_t i = 0; i < count; ++i, ++x) row[4 * x + channel] = parts[code > 128 ? 0 : i];
                }
            }
        } else {
            row.assign(start).append(input.take(std::size_t{4} * (width - 1)));
        }
        for (std::size_t i = 0; i < row.size(); i += 4, pixel += 4) {
            const float scale = std::ldexp(255.f, static_cast<std::uint8_t>(row[i + 3]) - 136);
            for (std::size_t channel = 0; channel < 3; ++channel) {
                const float light = static_cast<float>(static_cast<std::uint8_t>(row[i + channel])) * scale;
                pixel[channel] = static_cast<std::uint8_t>(std::min(light + 0.5f, 255.f));
            }
            pixel[3] = 255;
        }
    }
    return image;
}

Image decode_farbfeld(std::string_view file) {
    Input input(file.substr(8));
    const std::uint32_t width = input.big_endian(4), height = input.big_endian(4);
    Image image = make_image(width, height);
    for_each_pixel(image, [&](std::uint8_t* pixel) {
        for (int i = 0; i < 4; ++i) pixel[i] = static_cast<std::uint8_t>((input.big_endian(2) * 255 + 32767) / 65535);
    });
    return image;
}

Image decode_qoi(std::string_view file) {
    Input input(file.substr(4));
    const std::uint32_t width = input.big_endian(4), height = input.big_endian(4);
    input.take(2);  // channels and colour space: nothing depends on them
    Image image = make_image(width, height);
    using Pixel = std::array<std::uint8_t, 4>;
    Pixel now{0, 0, 0, 255}, seen[64] = {};
    int repeats = 0;
    for_each_pixel(image, [&](std::uint8_t* pixel) {
        const auto change = [&](int red, int green, int blue) {
            now[0] = static_cast<std::uint8_t>(now[0] + red), now[1] = static_cast<std::uint8_t>(now[1] + green);
            now[2] = static_cast<std::uint8_t>(now[2] + blue);
        };
        if (repeats > 0) {
            --repeats;
        } else if (const int code = input.byte(); code >= 0xFE) {
            input.take(code == 0xFE ? 3 : 4).copy(reinterpret_cast<char*>(now.data()), 4);
        } else if (code < 0x40) {
            now = seen[code];
        } else if (code < 0x80) {
            change((code >> 4 & 3) - 2, (code >> 2 & 3) - 2, (code & 3) - 2);
        } else if (code < 0xC0) {
            const int green = (code & 63) - 32, others = input.byte();
            change(green + (others >> 4) - 8, green, green + (others & 15) - 8);
        } else {
            repeats = code & 63;
        }
        seen[(now[0] * 3 + now[1] * 5 + now[2] * 7 + now[3] * 11) % 64] = now;
        std::memcpy(pixel, now.data(), 4);
    });
    return image;
}

/// Pictures in blocks of 4 × 4 pixels: DXT1, DXT3 and DXT5.
Image decode_dds(std::string_view file) {
    Input input(file.substr(4));
    input.take(8);
    const std::uint32_t height = input.little_endian(4), width = input.little_endian(4);
    input.take(64);
    const std::string_view kind = input.take(4);
    input.take(40);
    if (kind != "DXT1" && kind != "DXT3" && kind != "DXT5") throw std::runtime_error("This kind of DDS can't be read");
    Image image = make_image(width, height);
    for (std::uint32_t top = 0; top < height; top += 4) {
        for (std::uint32_t left = 0; left < width; left += 4) {
            std::uint8_t alphas[16];
            std::ranges::fill(alphas, 255);
            if (kind == "DXT3") {
                for (int i = 0; i < 16; i += 2) {
                    const int pair = input.byte();
                    alphas[i] = static_cast<std::uint8_t>((pair & 15) * 17),
                    alphas[i + 1] = static_cast<std::uint8_t>((pair >> 4) * 17);
                }
            } else if (kind == "DXT5") {
                int steps[8] = {input.byte(), input.byte()};
                const int count = steps[0] > steps[1] ? 7 : 5;  // parts between the two ends
                for (int i = 1; i < count; ++i) steps[i + 1] = ((count - i) * steps[0] + i * steps[1]) / count;
                if (count == 5) steps[6] = 0, steps[7] = 255;
                const std::uint64_t low = input.little_endian(3), high = input.little_endian(3),
                                    places = low | high << 24;
                for (int i = 0; i < 16; ++i) alphas[i] = static_cast<std::uint8_t>(steps[places >> 3 * i & 7]);
            }
            const std::uint32_t ends[] = {input.little_endian(2), input.little_endian(2)};
            const std::uint32_t places = input.little_endian(4);
            const bool has_hole = kind == "DXT1" && ends[0] <= ends[1];  // then the last of the colours is transparent
            int colors[4][4] = {};
            for (int i = 0; i < 2; ++i) {
                const std::uint32_t red = ends[i] >> 11, green = ends[i] >> 5 & 63, blue = ends[i] & 31;
                colors[i][0] = static_cast<int>(red << 3 | red >> 2),
                colors[i][1] = static_cast<int>(green << 2 | green >> 4);
                colors[i][2] = static_cast<int>(blue << 3 | blue >> 2);
            }
            for (int i = 0; i < 3; ++i) {
                const int a = colors[0][i], b = colors[1][i];
                colors[2][i] = has_hole ? (a + b) / 2 : (2 * a + b) / 3;
                colors[3][i] = has_hole ? 0 : (a + 2 * b) / 3;
            }
            for (std::uint32_t i = 0; i < 16; ++i) {
                const std::uint32_t x = left + i % 4, y = top + i / 4, place = places >> 2 * i & 3;
                if (x >= width || y >= height) continue;
                std::uint8_t* const pixel = bytes(image) + 4 * (std::size_t{y} * width + x);
                for (int channel = 0; channel < 3; ++channel)
                    pixel[channel] = static_cast<std::uint8_t>(colors[place][channel]);
                pixel[3] = has_hole && place == 3 ? 0 : alphas[i];
            }
        }
    }
    return image;
}

}
