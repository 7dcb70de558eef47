#include "extensions/canvas/drawing.h"

#include <gtest/gtest.h>

#include <new>

#include "extensions/canvas/clip.h"

using namespace quillmere::canvas;

TEST(Canvas, draws_on_within_the_clips_when_cairo_has_failed) {
    Canvas canvas = make_canvas(quor::BlockPointer::allocate(400, 400, false), 10, 10);
    const auto red_at = [&](std::int64_t x, std::int64_t y) {
        std::byte pixel[4];
        read_pixels(canvas, x, y, 1, 1, pixel);
        return std::to_integer<int>(pixel[0]);
    };
    Path left, top;
    left.rect({0, 0}, {5, 10});
    top.rect({0, 0}, {10, 5});
    clip(canvas, left, false);
    canvas.saved.push_back(canvas.state);
    clip(canvas, top, false);
    cairo_pattern_destroy(cairo_pop_group(canvas.cairo.get()));  // an error, as there is none
    EXPECT_THROW(fill_rect(canvas, {0, 0}, {10, 10}), std::bad_alloc);
    fill_rect(canvas, {0, 0}, {10, 10});
    EXPECT_EQ(red_at(1, 1), 0);
    EXPECT_EQ(red_at(1, 8), 255);
    canvas.state = canvas.saved.back();
    fill_rect(canvas, {0, 0}, {10, 10});
    EXPECT_EQ(red_at(1, 8), 0);
    EXPECT_EQ(red_at(8, 1), 255);
}
