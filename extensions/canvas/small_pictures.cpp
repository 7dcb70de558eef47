#include "extensions/canvas/small_pictures.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

#include "extensions/canvas/pixels.h"
#include "extensions/canvas/shape.h"

namespace quillmere::canvas {

namespace {

/// Some pixels of a row or column, in 256ths: the first and last may have a share only.
struct Span {
    int begin, end;

    /// Those from a place on, as far as they are among `count` from the first one on.
    Span(double from, double length, int first, int count) {
        const auto held = [=](double place) {
            return static_cast<int>(std::clamp(256 * place + 0.5, 256. * first, 256. * (first + count)));
        };
        begin = held(from), end = held(from + length);
        if (end - begin >= 256) return;
        begin = std::min(begin / 256, first + count - 1) * 256;  // less than one is taken whole
        end = std::max((end + 255) / 256 * 256, begin + 256);
    }
    int size() const { return end - begin; }
    void visit(auto&& pixel) const {
        for (int i = begin / 256; 256 * i < end; ++i)
            pixel(i, static_cast<std::uint16_t>(std::min(end, 256 * i + 256) - std::max(begin, 256 * i)));
    }
};

/// Adds a share of a byte, in 256ths, to each of the sums, which leave out the last bits of it.
void add_bytes(std::span<std::uint16_t> sums, const unsigned char* bytes, std::uint16_t share, int left_out) {
    typedef std::uint8_t Bytes [[gnu::vector_size(16)]];
    typedef std::uint16_t Sums [[gnu::vector_size(32)]];
    const auto half = static_cast<std::uint16_t>((1 << left_out) / 2);
    std::size_t i = 0;
    for (; i + 16 <= sums.size(); i += 16) {
        Bytes next;
        Sums sum;
        std::memcpy(&next, bytes + i, sizeof next), std::memcpy(&sum, &sums[i], sizeof sum);
        sum += (__builtin_convertvector(next, Sums) * share + half) >> left_out;
        std::memcpy(&sums[i], &sum, sizeof sum);
    }
    for (; i < sums.size(); ++i) sums[i] += (bytes[i] * share + half) >> left_out;
}

/// A picture in which each pixel is the mean of a step of an image's, from a place on and within a part of it. Steps have 1
/// to 255 pixels each way.
Surface mean_picture(cairo_surface_t* image, const Area& part, Point from, Point step, int width, int height) {
    typedef float Channels [[gnu::vector_size(16)]];
    typedef std::int32_t Integers [[gnu::vector_size(16)]];  // converted fast, unlike shorter ones
    typedef std::uint8_t Pixel [[gnu::vector_size(4)]];
    Surface picture = make_picture(width, height);
    unsigned char* mean = cairo_image_surface_get_data(picture.get());
    const unsigned char* const pixels = cairo_image_surface_get_data(image);
    const std::ptrdiff_t row_size = cairo_image_surface_get_stride(image);
    std::vector<Span> columns;
    for (int x = 0; x < width; ++x) columns.emplace_back(from.x + x * step.x, step.x, part.x, part.width);
    const int left = columns.front().begin / 256, right = (columns.back().end + 255) / 256;
    std::vector<std::uint16_t> sums(std::size_t{4} * (right - left));  // of each column's channels
    for (int y = 0; y < height; ++y) {
        const Span rows(from.y + y * step.y, step.y, part.y, part.height);
        const int left_out = std::bit_width(static_cast<unsigned>(rows.size() - 1)) - 8;  // as few as fit in 16 bits
        std::ranges::fill(sums, 0);
        rows.visit([&](int row, std::uint16_t share) {
            add_bytes(sums, pixels + row_size * row + std::ptrdiff_t{4} * left, share, left_out);
        });
        for (const Span& span : columns) {
            Channels total{};
            span.visit([&](int column, std::uint16_t share) {
                std::uint16_t sum [[gnu::vector_size(8)]];
                std::memcpy(&sum, &sums[std::size_t{4} * (column - left)], sizeof sum);
                total += __builtin_convertvector(__builtin_convertvector(sum, Integers), Channels) *
                         static_cast<float>(share);
            });
            total *=
                static_cast<float>(1 << left_out) / (static_cast<float>(rows.size()) * static_cast<float>(span.size()));
            total += 0.5f;
            const auto pixel =
                __builtin_convertvector(__builtin_convertvector(total < 255 ? total : 255, Integers), Pixel);
            std::memcpy(mean, &pixel, 4), mean += 4;
        }
    }
    cairo_surface_mark_dirty(picture.get());
    return picture;
}

/// How many pixels of an image's side become one when a step on the canvas is so many long. Cairo is fast below 4/3 only.
double pixels_a_step(double length) { return length < 4. / 3 ? 1 : std::min(length, 255.); }

/// What an area shows of a part of an image: at least the pixel next to it, as edges go on beyond the part.
Area seen_part(const Shape& area, const Transform& to_image, const Area& part) {
    Area seen = area.area(to_image, part);
    if (seen.width == 0) seen.x = std::min(seen.x, part.x + part.width - 1), seen.width = 1;
    if (seen.height == 0) seen.y = std::min(seen.y, part.y + part.height - 1), seen.height = 1;
    return seen;
}

}

Surface make_small(cairo_surface_t* image, Point from, Point from_size, const Area& area, Transform& to_image) {
    const auto step_along = [](double right, double down) {
        const double length = std::hypot(right, down);
        const auto [shorter, longer] = std::minmax({std::abs(right), std::abs(down)});
        if (shorter <= 1e-6 * longer) return pixels_a_step(length);
        // A turned image is left twice as large as it is drawn: its small pixels don't lie on the canvas's, and would blur.
        return length < 4 ? 1 : pixels_a_step(length / 2);
    };
    const Point step{step_along(to_image.a, to_image.c), step_along(to_image.b, to_image.d)};
    if (step == Point{1, 1} || !std::isfinite(to_image.e + to_image.f)) return nullptr;
    const Area part = seen_part(rectangle(from, from_size), {},
                                {0, 0, cairo_image_surface_get_width(image), cairo_image_surface_get_height(image)});
    // Two pixels beside the area still have a share in its edge.
    const Area seen =
        seen_part(rectangle({area.x - 2., area.y - 2.}, {area.width + 4., area.height + 4.}), to_image, part);
    // Unless the image is turned, its small pixels lie on those of the canvas.
    const auto first_place = [](int seen, double step, double origin) {
        const double place = step == 1 ? 0 : std::fmod(origin, step);
        return place + std::floor((seen - place) / step) * step;
    };
    const Point start{first_place(seen.x, step.x, to_image.e), first_place(seen.y, step.y, to_image.f)};
    to_image = Transform{1 / step.x, 0, 0, 1 / step.y, -start.x / step.x, -start.y / step.y} * to_image;
    return mean_picture(image, part, start, step, static_cast<int>(std::ceil((seen.x + seen.width - start.x) / step.x)),
                        static_cast<int>(std::ceil((seen.y + seen.height - start.y) / step.y)));
}

cairo_surface_t* tile_of(const Image& image, Transform& to_image) {
    cairo_surface_t* const whole = premultiplied(image);
    if (!whole) return nullptr;
    // Tiles have whole numbers of pixels, so these don't lie on the canvas's either.
    const auto pixels_along = [](double size, double right, double down) {
        return static_cast<int>(std::ceil(size / pixels_a_step(std::hypot(right, down) / 2)));
    };
    const Point size{double(image.width), double(image.height)};
    const int columns = pixels_along(size.x, to_image.a, to_image.c),
              rows = pixels_along(size.y, to_image.b, to_image.d);
    const Point step{size.x / columns, size.y / rows};
    if (step == Point{1, 1}) return whole;
    cairo_surface_t* const last = image.tile.get();
    if (!last || cairo_image_surface_get_width(last) != columns || cairo_image_surface_get_height(last) != rows)
        image.tile = mean_picture(whole, {0, 0, int(image.width), int(image.height)}, {}, step, columns, rows);
    to_image = Transform{1 / step.x, 0, 0, 1 / step.y, 0, 0} * to_image;
    return image.tile.get();
}

}
