#include "extensions/canvas/shading.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <numbers>
#include <span>

#include "extensions/canvas/pixels.h"

namespace quillmere::canvas {

namespace {

/// The colours along a gradient, premultiplied. As many as there are steps to see on the largest canvas.
class Ramp {
public:
    Ramp(std::vector<Stop> stops, float alpha) {
        std::ranges::stable_sort(stops, {}, &Stop::offset);
        auto next = stops.begin();
        for (int i = 0; i < steps; ++i) {
            const float place = static_cast<float>(i) / (steps - 1);
            while (next != stops.end() && next->offset <= place) ++next;
            Color color;
            if (next == stops.begin()) {
                color = stops.front().color;
            } else if (next == stops.end()) {
                color = stops.back().color;
            } else {
                const Stop& last = next[-1];
                const float t = (place - last.offset) / (next->offset - last.offset);
                color = mix(last.color, next->color, t * t * (3 - 2 * t));
            }
            color.a *= alpha;
            colors_[i] = to_pixel(color);
        }
    }
    std::uint32_t operator[](float place) const {
        const float step = place * (steps - 1) + 0.5f;
        return colors_[step > 0 ? static_cast<int>(std::min(step, steps - 1.f)) : 0];
    }

private:
    static constexpr int steps = 2048;
    static Color mix(Color a, Color b, float t) {
        const auto between = [t](float from, float to) { return from + (to - from) * t; };
        return {between(a.r, b.r), between(a.g, b.g), between(a.b, b.b), between(a.a, b.a)};
    }

    std::uint32_t colors_[steps];
};

/// Gives each pixel the colour of its centre in user space.
void fill_picture(cairo_surface_t* picture, const Area& area, const Transform& to_user, auto&& color) {
    unsigned char* row = cairo_image_surface_get_data(picture);
    for (int y = 0; y < area.height; ++y, row += cairo_image_surface_get_stride(picture)) {
        auto* const pixels = reinterpret_cast<std::uint32_t*>(row);
        const Point first = to_user({area.x + 0.5, area.y + y + 0.5});
        for (int x = 0; x < area.width; ++x) pixels[x] = color(first.x + x * to_user.a, first.y + x * to_user.b);
    }
}

/// Part of the way from one pixel to another, in 256ths.
std::uint32_t mix_pixels(std::uint32_t a, std::uint32_t b, std::uint32_t part) {
    constexpr std::uint32_t even = 0xFF00FF, half = 0x800080;  // two channels at once, rounded
    const std::uint32_t low = (a & even) * (256 - part) + (b & even) * part + half;
    const std::uint32_t high = (a >> 8 & even) * (256 - part) + (b >> 8 & even) * part + half;
    return (low >> 8 & even) | (high & ~even);
}

/// Images side by side, as a pattern repeats them.
class Tiles {
public:
    Tiles(const Shading& pattern, cairo_surface_t* image)
        : pixels_(reinterpret_cast<const std::uint32_t*>(cairo_image_surface_get_data(image))),
          columns_(cairo_image_surface_get_width(image), pattern.repetition != Shading::Repetition::Vertical &&
                                                             pattern.repetition != Shading::Repetition::None),
          rows_(cairo_image_surface_get_height(image), pattern.repetition != Shading::Repetition::Horizontal &&
                                                           pattern.repetition != Shading::Repetition::None) {}

    /// The colour at a place, mixed of the four pixels around it.
    std::uint32_t operator()(double x, double y) const {
        if (!columns_.has(x) || !rows_.has(y)) return 0;
        const auto [left, right, across] = columns_.around(x);
        const auto [above, below, down] = rows_.around(y);
        const std::uint32_t* const upper = pixels_ + std::ptrdiff_t{above} * columns_.size;
        const std::uint32_t* const lower = pixels_ + std::ptrdiff_t{below} * columns_.size;
        return mix_pixels(mix_pixels(upper[left], upper[right], across), mix_pixels(lower[left], lower[right], across),
                          down);
    }

private:
    struct Neighbours {
        int first, second;
        std::uint32_t part;  // of the way from one to the other, in 256ths
    };
    struct Side {
        int size;
        bool repeats;
        double images_a_pixel = 1. / size;

        Side(int size, bool repeats) : size(size), repeats(repeats) {}
        bool has(double place) const { return repeats || (place >= 0 && place < size); }
        Neighbours around(double place) const {
            place -= 0.5;  // where the pixels have their middle
            if (repeats) place -= std::floor(place * images_a_pixel) * size;
            if (!(place > 0)) place = 0;  // NaN, too
            const int first = place < size ? static_cast<int>(place) : size - 1;
            const int second = first + 1 < size ? first + 1 : repeats ? 0 : first;
            return {first, second, static_cast<std::uint32_t>((std::min(place, size - 1e-3) - first) * 256)};
        }
    };

    const std::uint32_t* pixels_;
    Side columns_, rows_;
};

/// Some pixels of a row or column, in 256ths: the first and last may have a share only.
struct Span {
    int begin, end;

    /// Those from a place on, as far as they are among `count` from the first one on.
    Span(double from, double length, int first, int count) {
        const auto held = [=](double place) {
            return static_cast<int>(std::clamp(256 * place + 0.5, 256. * first, 256. * (first + count)));
        };
        begin = held(from), end = held(from + length);
        if (end - begin >= 512) return;
        begin = std::min(begin / 256, first + count - 1) * 256;  // few are taken whole, and at least one
        end = std::max((end + 255) / 256 * 256, begin + 256);
    }
    int size() const { return end - begin; }
    void visit(auto&& pixel) const {
        for (int i = begin / 256; 256 * i < end; ++i)
            pixel(i, static_cast<std::uint16_t>(std::min(end, 256 * i + 256) - std::max(begin, 256 * i)));
    }
};

/// Adds a share of a byte, in 256ths, to each of the sums.
void add_bytes(std::span<std::uint16_t> sums, const unsigned char* bytes, std::uint16_t share) {
    typedef std::uint8_t Bytes [[gnu::vector_size(8)]];
    typedef std::uint16_t Sums [[gnu::vector_size(16)]];
    std::size_t i = 0;
    for (; i + 8 <= sums.size(); i += 8) {
        Bytes next;
        Sums sum;
        std::memcpy(&next, bytes + i, sizeof next), std::memcpy(&sum, &sums[i], sizeof sum);
        sum += (__builtin_convertvector(next, Sums) * share + 128) >> 8;
        std::memcpy(&sums[i], &sum, sizeof sum);
    }
    for (; i < sums.size(); ++i) sums[i] += (bytes[i] * share + 128) >> 8;
}

}

Surface make_picture(int width, int height) {
    Surface picture(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, width, height));
    if (cairo_surface_status(picture.get()) != CAIRO_STATUS_SUCCESS) throw std::bad_alloc();
    return picture;
}

Surface mean_picture(cairo_surface_t* image, const Area& part, Point from, Point step, int width, int height) {
    typedef float Channels [[gnu::vector_size(16)]];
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
        std::ranges::fill(sums, 0);
        rows.visit([&](int row, std::uint16_t share) {
            add_bytes(sums, pixels + row_size * row + std::ptrdiff_t{4} * left, share);
        });
        for (const Span& span : columns) {
            Channels total{};
            span.visit([&](int column, std::uint16_t share) {
                std::uint16_t sum [[gnu::vector_size(8)]];
                std::memcpy(&sum, &sums[std::size_t{4} * (column - left)], sizeof sum);
                total += __builtin_convertvector(sum, Channels) * static_cast<float>(share);
            });
            total *= 256 / (static_cast<float>(rows.size()) * static_cast<float>(span.size()));
            for (int i = 0; i < 4; ++i) *mean++ = static_cast<unsigned char>(std::min(total[i] + 0.5f, 255.f));
        }
    }
    cairo_surface_mark_dirty(picture.get());
    return picture;
}

Surface gradient_picture(const Shading& gradient, const Transform& transform, float alpha, const Area& area) {
    Surface picture = make_picture(area.width, area.height);
    if (gradient.stops.empty() || area.width == 0 || area.height == 0) return picture;
    const Ramp ramp(gradient.stops, alpha);
    const Transform to_user = transform.inverse();
    const auto fill = [&](auto&& color) { fill_picture(picture.get(), area, to_user, color); };

    const Point from = gradient.from, way = gradient.to - from;
    const double square = way.x * way.x + way.y * way.y, r0 = gradient.from_radius, dr = gradient.to_radius - r0;
    if (gradient.kind == Shading::Kind::Conic) {
        const double start = gradient.start / (2 * std::numbers::pi);
        fill([&](double x, double y) {
            const double turns = std::atan2(y - from.y, x - from.x) / (2 * std::numbers::pi) - start;
            return ramp[static_cast<float>(turns - std::floor(turns))];
        });
    } else if (square == 0 && dr == 0) {  // from one place to the same
        fill([&, color = ramp[0]](double, double) { return color; });
    } else if (gradient.kind == Shading::Kind::Linear) {
        const Point step = way * (1 / square);
        fill([&](double x, double y) {
            return ramp[static_cast<float>((x - from.x) * step.x + (y - from.y) * step.y)];
        });
    } else {
        // The largest t whose circle, between both and beyond them, runs through the point: |p - way t| = r0 + dr t.
        const double a = square - dr * dr;
        fill([&](double x, double y) -> std::uint32_t {
            const Point p = Point{x, y} - from;
            const double b = p.x * way.x + p.y * way.y + r0 * dr, c = p.x * p.x + p.y * p.y - r0 * r0;
            const double root = std::sqrt(b * b - a * c);
            const double t1 = a == 0 ? c / (2 * b) : (b + root) / a, t2 = a == 0 ? t1 : (b - root) / a;
            const double high = std::max(t1, t2), low = std::min(t1, t2);
            if (r0 + high * dr >= 0) return ramp[static_cast<float>(high)];
            return r0 + low * dr >= 0 ? ramp[static_cast<float>(low)] : 0;  // 0 for NaN, too
        });
    }
    cairo_surface_mark_dirty(picture.get());
    return picture;
}

Surface pattern_picture(const Shading& pattern, cairo_surface_t* image, const Transform& transform, float alpha,
                        const Area& area) {
    Surface picture = make_picture(area.width, area.height);
    if (!image || area.width == 0 || area.height == 0) return picture;
    const Tiles tiles(pattern, image);
    const Transform to_user = transform.inverse();
    const auto visible = static_cast<std::uint32_t>(alpha * 256 + 0.5f);
    const auto fill = [&](auto&& color) {
        fill_picture(picture.get(), area, to_user,
                     [&](double x, double y) { return mix_pixels(0, color(x, y), visible); });
    };
    const double step = std::max(std::hypot(to_user.a, to_user.b), std::hypot(to_user.c, to_user.d));
    if (step <= 1.01) {
        fill(tiles);
    } else {  // images look smaller than they are: the mean of four places in a pixel
        const Point right{to_user.a / 4, to_user.b / 4}, down{to_user.c / 4, to_user.d / 4};
        const Point one = right + down, other = right - down;
        fill([&](double x, double y) {
            return mix_pixels(mix_pixels(tiles(x - one.x, y - one.y), tiles(x + one.x, y + one.y), 128),
                              mix_pixels(tiles(x - other.x, y - other.y), tiles(x + other.x, y + other.y), 128), 128);
        });
    }
    cairo_surface_mark_dirty(picture.get());
    return picture;
}

}
