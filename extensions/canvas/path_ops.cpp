// The operations on paths: a context's current one, and those that Path2D objects stand for.

#include "extensions/canvas/clip.h"
#include "extensions/canvas/drawing.h"
#include "extensions/profile.h"
#include "runtime/host_data.h"

namespace quillmere {

using namespace canvas;

namespace {

/// The id of a Path2D's path. One that was made from malformed data has null for an id, which names nothing.
struct PathId : std::optional<std::uint32_t> {};
ThrowOr<PathId> convert_path_id(Agent& agent, Value value, Gc gc) {
    if (value == quor::null) return PathId();
    return PathId{TRY(quor::ToUint32(agent, value, gc))};
}

/// ToNumber, or NaN when that throws.
struct Lenient : Real {};
ThrowOr<Lenient> convert_leniently(Agent& agent, Value value, Gc gc) {
    ThrowOr<double> number = quor::ToNumber(agent, value, gc);
    return Lenient{number.threw() ? NAN : number.take()};
}

/// The text "evenodd"; any other stands for the non-zero rule.
struct EvenOdd : Flag {};
ThrowOr<EvenOdd> convert_fill_rule(Agent& agent, Value value, Gc gc) {
    if (value.is_undefined()) return EvenOdd();
    return EvenOdd{TRY(convert_text(agent, value, gc)) == "evenodd"};
}

/// A list of numbers as text, or else a number.
struct RadiusList {
    std::vector<double> radii;
    /// The radii of all corners, as CSS spreads one to four of them.
    Radii spread() const {
        const std::size_t count = std::min<std::size_t>(radii.size(), 4);
        constexpr int places[][4] = {{0, 0, 0, 0}, {0, 1, 0, 1}, {0, 1, 2, 1}, {0, 1, 2, 3}};
        Radii all;
        for (int corner = 0; corner < 4; ++corner) all[corner] = radii[places[count - 1][corner]];
        return all;
    }
};
ThrowOr<RadiusList> convert_radii(Agent& agent, Value value, Gc gc) {
    if (!value.is_undefined()) {
        ThrowOr<UnicodeText> text = convert_unicode_text(agent, value, gc);
        if (!text.threw()) {
            if (RadiusList list{read_numbers(text.take().value_or(""))}; !list.radii.empty()) return list;
        }
    }
    ThrowOr<double> number = quor::ToNumber(agent, value, gc);
    return RadiusList{{number.threw() ? 0 : number.take()}};
}

}

/// The path that an id names, or null.
template <>
struct Parameter<Path*> : ConvertedParameter<PathId, convert_path_id> {
    Path* get(Agent& agent, Arguments, std::uint32_t) {
        StoredPath* const found = value ? storage<CanvasStore>(agent).paths.get_mut(*value) : nullptr;
        return found ? &found->path : nullptr;
    }
};
template <>
struct Parameter<PathId> : ConvertedParameter<PathId, convert_path_id> {};
template <>
struct Parameter<Lenient> : ConvertedParameter<Lenient, convert_leniently> {};
template <>
struct Parameter<EvenOdd> : ConvertedParameter<EvenOdd, convert_fill_rule> {};
template <>
struct Parameter<RadiusList> : ConvertedParameter<RadiusList, convert_radii> {};

namespace {

/// A canvas stands for its current path.
Path* path_of(Path* path) { return path; }
Path* path_of(Canvas* canvas) { return canvas ? &canvas->path : nullptr; }

// --- Building. Owner is a Path or a Canvas. They differ where a curve comes first: a context's path then begins at its
// end, and takes nothing else of it.

template <class Owner>
bool begins_with_curve(Path& path, Point to) {
    if (std::is_same_v<Owner, Path> || !path.is_empty()) return false;
    path.move_to(to);
    return true;
}

template <class Owner>
void move_to(Owner* owner, Real x, Real y) {
    if (Path* const path = path_of(owner)) path->move_to({x, y});
}
template <class Owner>
void line_to(Owner* owner, Real x, Real y) {
    if (Path* const path = path_of(owner)) path->line_to({x, y});
}
template <class Owner>
void quadratic_to(Owner* owner, Real control_x, Real control_y, Real x, Real y) {
    Path* const path = path_of(owner);
    if (path && !begins_with_curve<Owner>(*path, {x, y})) path->quadratic_to({control_x, control_y}, {x, y});
}
template <class Owner>
void cubic_to(Owner* owner, Real x1, Real y1, Real x2, Real y2, Real x, Real y) {
    Path* const path = path_of(owner);
    if (path && !begins_with_curve<Owner>(*path, {x, y})) path->cubic_to({x1, y1}, {x2, y2}, {x, y});
}
template <class Owner>
void arc_to(Owner* owner, Real x1, Real y1, Real x2, Real y2, Real radius) {
    if (Path* const path = path_of(owner)) path->arc_to({x1, y1}, {x2, y2}, radius);
}
template <class Owner>
void rect(Owner* owner, Real x, Real y, Real width, Real height) {
    if (Path* const path = path_of(owner)) path->rect({x, y}, {width, height});
}
template <class Owner>
void close_path(Owner* owner) {
    if (Path* const path = path_of(owner)) path->close();
}

void arc(Canvas* canvas, Real x, Real y, Real radius, Real start, Real end, Flag anticlockwise) {
    if (canvas) canvas->path.ellipse({x, y}, {radius, radius}, 0, start, end, anticlockwise);
}
void path_arc(Path* path, Real x, Real y, Real radius, Real start, Real end, Flag anticlockwise) {
    if (path && radius >= 0) path->ellipse({x, y}, {radius, radius}, 0, start, end, anticlockwise);
}
/// Here numbers can say that it goes anticlockwise, too.
void ellipse(Agent& agent, Canvas* canvas, Real x, Real y, Real radius_x, Real radius_y, Real rotation, Real start,
             Real end, Value anticlockwise) {
    const bool is_set = anticlockwise == quor::boolean(true) ||
                        (anticlockwise.is_number() &&
                         static_cast<std::int32_t>(quor::wrap(quor::number_of(agent.heap, anticlockwise))) != 0);
    if (canvas) canvas->path.ellipse({x, y}, {radius_x, radius_y}, rotation, start, end, is_set);
}
void path_ellipse(Path* path, Real x, Real y, Real radius_x, Real radius_y, Real rotation, Real start, Real end,
                  Flag anticlockwise) {
    if (path && radius_x >= 0 && radius_y >= 0)
        path->ellipse({x, y}, {radius_x, radius_y}, rotation, start, end, anticlockwise);
}

void round_rect(Canvas* canvas, Real x, Real y, Real width, Real height, Lenient top_left, Lenient top_right,
                Lenient bottom_right, Lenient bottom_left) {
    const Radii radii{top_left, top_right, bottom_right, bottom_left};
    if (canvas) canvas->path.round_rect({x, y}, {width, height}, radii, Fit::Together);
}
void path_round_rect(Path* path, Real x, Real y, Real width, Real height, RadiusList radii) {
    if (path) path->round_rect({x, y}, {width, height}, radii.spread(), Fit::Apart);
}

void begin_path(Canvas* canvas) {
    if (canvas) canvas->path.clear();
}

// --- Path2D as a whole

std::uint32_t create_path(CanvasStore& store) { return store.paths.add({}); }
std::uint32_t copy_path(CanvasStore& store, Path* source) { return store.paths.add({source ? *source : Path()}); }
/// Null when the text is malformed.
ThrowOr<> create_svg_path(Agent& agent, CanvasStore& store, UnicodeText text) {
    std::optional<Path> path = text ? parse_svg_path(*text) : std::nullopt;
    return path ? to_value(agent, store.paths.add({*std::move(path)})) : quor::null;
}
/// A path lives as long as the buffer that is answered, or for ever if nobody asks for one.
ThrowOr<> own_path(Agent& agent, CanvasStore& store, PathId id) {
    StoredPath* const found = id ? store.paths.get_mut(*id) : nullptr;
    if (!found) return quor::undefined;
    return own(agent, found->life);
}
void add_path(Path* path, Path* source, Lenient a, Lenient b, Lenient c, Lenient d, Lenient e, Lenient f) {
    const auto finite = [](double number, double otherwise) { return std::isfinite(number) ? number : otherwise; };
    if (path && source)
        path->add(*source, {finite(a, 1), finite(b, 0), finite(c, 0), finite(d, 1), finite(e, 0), finite(f, 0)});
}

// --- Drawing and clipping

void fill_current(Canvas* canvas, EvenOdd rule) {
    if (canvas) fill(*canvas, canvas->path, rule);
}
void fill_path(Canvas* canvas, Path* path, EvenOdd rule) {
    if (canvas && path) fill(*canvas, *path, rule);
}
void stroke_current(Canvas* canvas) {
    if (canvas) stroke(*canvas, canvas->path);
}
void stroke_path(Canvas* canvas, Path* path) {
    if (canvas && path) stroke(*canvas, *path);
}
void clip_to_current(Canvas* canvas, EvenOdd rule) {
    if (canvas) clip(*canvas, canvas->path, rule);
}
void clip_to_path(Canvas* canvas, Path* path, EvenOdd rule) {
    if (canvas && path) clip(*canvas, *path, rule);
}
/// Converts its arguments and does nothing with them: contexts clip with the two above.
void note_clip(U32, U32) {}

void fill_rect(Canvas* canvas, Real x, Real y, Real width, Real height) {
    if (canvas) canvas::fill_rect(*canvas, {x, y}, {width, height});
}
void stroke_rect(Canvas* canvas, Real x, Real y, Real width, Real height) {
    Path path;
    path.rect({x, y}, {width, height});
    if (canvas) stroke(*canvas, path);
}
void clear_rect(Canvas* canvas, Real x, Real y, Real width, Real height) {
    if (canvas) canvas::clear_rect(*canvas, {x, y}, {width, height});
}

// --- Hit tests, which know no transform. Every subpath of a context's path counts as closed; Path2D works in single
// precision.

bool is_point_in_current_path(Canvas* canvas, Real x, Real y, EvenOdd rule) {
    return canvas && canvas->path.contains({x, y}, rule, true);
}
bool is_point_in_path(Path* path, Real x, Real y, EvenOdd rule) {
    return path && path->contains({static_cast<float>(x), static_cast<float>(y)}, rule, false);
}
bool is_point_in_current_stroke(Canvas* canvas, Real x, Real y, Real width) {
    return canvas && width > 0 && canvas->path.distance({x, y}, true) <= width / 2;
}
bool is_point_in_stroke(Path* path, Real x, Real y, Real width) {
    return path &&
           path->distance({static_cast<float>(x), static_cast<float>(y)}, false) <= static_cast<float>(width) * 0.5;
}

constexpr Op ops[] = {
    {"internal_canvas_begin_path", op<begin_path>, 1},
    {"internal_canvas_close_path", op<close_path<Canvas>>, 1},
    {"internal_canvas_move_to", op<move_to<Canvas>>, 3},
    {"internal_canvas_line_to", op<line_to<Canvas>>, 3},
    {"internal_canvas_quadratic_curve_to", op<quadratic_to<Canvas>>, 5},
    {"internal_canvas_bezier_curve_to", op<cubic_to<Canvas>>, 7},
    {"internal_canvas_arc", op<arc>, 6},
    {"internal_canvas_arc_to", op<arc_to<Canvas>>, 5},
    {"internal_canvas_ellipse", op<ellipse>, 9},
    {"internal_canvas_rect", op<rect<Canvas>>, 5},
    {"internal_canvas_round_rect", op<round_rect>, 9},

    {"internal_path2d_create", op<create_path>, 0},
    {"internal_path2d_create_from_path", op<copy_path>, 1},
    {"internal_path2d_create_from_svg", op<create_svg_path>, 1},
    {"internal_path2d_add_path", op<add_path>, 8},
    {"internal_path2d_close_path", op<close_path<Path>>, 1},
    {"internal_path2d_move_to", op<move_to<Path>>, 3},
    {"internal_path2d_line_to", op<line_to<Path>>, 3},
    {"internal_path2d_quadratic_curve_to", op<quadratic_to<Path>>, 5},
    {"internal_path2d_bezier_curve_to", op<cubic_to<Path>>, 7},
    {"internal_path2d_arc", op<path_arc>, 7},
    {"internal_path2d_arc_to", op<arc_to<Path>>, 6},
    {"internal_path2d_ellipse", op<path_ellipse>, 9},
    {"internal_path2d_rect", op<rect<Path>>, 5},
    {"internal_path2d_round_rect", op<path_round_rect>, 6},

    {"internal_canvas_fill", op<fill_current>, 1},
    {"internal_canvas_fill_path2d", op<fill_path>, 2},
    {"internal_canvas_stroke", op<stroke_current>, 1},
    {"internal_canvas_stroke_path2d", op<stroke_path>, 2},
    {"internal_canvas_clip_current", op<clip_to_current>, 1},
    {"internal_canvas_clip_path2d", op<clip_to_path>, 2},
    {"internal_canvas_clip", op<note_clip>, 2},
    {"internal_canvas_fill_rect", op<fill_rect>, 5},
    {"internal_canvas_stroke_rect", op<stroke_rect>, 5},
    {"internal_canvas_clear_rect", op<clear_rect>, 5},

    {"internal_canvas_is_point_in_current_path", op<is_point_in_current_path>, 4},
    {"internal_canvas_is_point_in_current_stroke", op<is_point_in_current_stroke>, 4},
    {"internal_canvas_is_point_in_path", op<is_point_in_path>, 4},
    {"internal_canvas_is_point_in_stroke", op<is_point_in_stroke>, 4},
};
constexpr Op native_ops[] = {{"ownPath", op<own_path>, 1}};

}

constinit const Extension canvas_paths_extension{
    .name = "quillmere:canvas/paths", .ops = ops, .native_ops = native_ops};

}
