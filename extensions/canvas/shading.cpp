#include "extensions/canvas/shading.h"

#include <algorithm>
#include <numbers>

#include "extensions/canvas/pixels.h"
#include "extensions/canvas/small_pictures.h"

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
    using Repetition = Shading::Repetition;

    Tiles(cairo_surface_t* image, Repetition repetition)
        : pixels_(reinterpret_cast<const std::uint32_t*>(cairo_image_surface_get_data(image))),
          columns_(cairo_image_surface_get_width(image),
                   repetition == Repetition::Both || repetition == Repetition::Horizontal),
          rows_(cairo_image_surface_get_height(image),
                repetition == Repetition::Both || repetition == Repetition::Vertical) {}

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

Surface gradient_picture(const Shading& gradient, const Transform& to_user, float alpha, const Area& area) {
    Surface picture = make_picture(area.width, area.height);
    if (gradient.stops.empty() || area.is_empty()) return picture;
    const Ramp ramp(gradient.stops, alpha);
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

}

Surface shaded_picture(const Shading& shading, const Transform& transform, float alpha, const Area& area) {
    Transform to_user = transform.inverse();
    if (shading.kind != Shading::Kind::Pattern) return gradient_picture(shading, to_user, alpha, area);
    cairo_surface_t* const tile = shading.image ? tile_of(*shading.image, to_user) : nullptr;
    return tile ? tiled_picture(tile, shading.repetition, to_user, alpha, area) : make_picture(area.width, area.height);
}

Surface tiled_picture(cairo_surface_t* image, Shading::Repetition repetition, const Transform& to_image, float alpha,
                      const Area& area) {
    Surface picture = make_picture(area.width, area.height);
    const Tiles tiles(image, repetition);
    const auto visible = static_cast<std::uint32_t>(alpha * 256 + 0.5f);
    const auto fill = [&](auto&& color) {
        fill_picture(picture.get(), area, to_image,
                     [&](double x, double y) { return mix_pixels(0, color(x, y), visible); });
    };
    const double step = std::max(std::hypot(to_image.a, to_image.b), std::hypot(to_image.c, to_image.d));
    if (step <= 1.01) {
        fill(tiles);
    } else {  // images look smaller than they are: the mean of four places in a pixel
        const Point right{to_image.a / 4, to_image.b / 4}, down{to_image.c / 4, to_image.d / 4};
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
