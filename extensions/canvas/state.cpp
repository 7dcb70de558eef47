// The operations on a context's state: its settings, what it paints with, its transform, and the stack of saved states.

#include <algorithm>

#include "extensions/canvas/drawing.h"
#include "extensions/profile.h"
#include "runtime/host_data.h"
#include "support/number_text.h"

namespace quillmere {

using namespace canvas;

namespace {

// --- Settings

/// The names of an enumeration, in its order.
template <class Enum>
constexpr int names = 0;
template <>
constexpr auto names<LineCap> = std::to_array<std::string_view>({"butt", "round", "square"});
template <>
constexpr auto names<LineJoin> = std::to_array<std::string_view>({"bevel", "round", "miter"});
template <>
constexpr auto names<TextAlign> = std::to_array<std::string_view>({"start", "end", "left", "right", "center"});
template <>
constexpr auto names<TextBaseline> = std::to_array<std::string_view>({"top", "hanging", "middle", "alphabetic",
                                                                      "ideographic", "bottom"});
template <>
constexpr auto names<Direction> = std::to_array<std::string_view>({"ltr", "rtl", "inherit"});
template <>
constexpr auto names<FontKerning> = std::to_array<std::string_view>({"auto", "normal", "none"});
template <>
constexpr auto names<FontStretch> = std::to_array<std::string_view>({"ultra-condensed", "extra-condensed", "condensed",
                                                                     "semi-condensed", "normal", "semi-expanded",
                                                                     "expanded", "extra-expanded", "ultra-expanded"});
template <>
constexpr auto names<FontVariantCaps> = std::to_array<std::string_view>({"normal", "small-caps", "all-small-caps",
                                                                         "petite-caps", "all-petite-caps", "unicase",
                                                                         "titling-caps"});
template <>
constexpr auto names<TextRendering> = std::to_array<std::string_view>({"auto", "optimizeSpeed", "optimizeLegibility",
                                                                       "geometricPrecision"});
template <>
constexpr auto names<Mode> = std::to_array<std::string_view>({
#define MODE(name, text, cairo) text,
#include "extensions/canvas/modes.def"
});

// The rules of settings.def: what becomes of a value that a script gives; none leaves the setting as it is.

std::optional<double> any_number(Real value) { return value; }
std::optional<double> positive(Real value) { return value > 0 ? std::optional<double>(value) : std::nullopt; }
std::optional<double> not_negative(Real value) { return value > 0 ? value : 0.; }
std::optional<float> fraction(Real value) {
    if (std::isnan(value)) return {};
    return static_cast<float>(std::clamp<double>(value, 0, 1));
}

template <class Enum>
std::optional<Enum> name_or_old(UnicodeText text) {
    const auto found = std::ranges::find(names<Enum>, text.value_or(""));
    if (found == names<Enum>.end()) return {};
    return static_cast<Enum>(found - names<Enum>.begin());
}
template <auto setting>
auto name_or_initial(UnicodeText text) {
    const auto initial = State().*setting;
    return std::optional(name_or_old<std::remove_const_t<decltype(initial)>>(std::move(text)).value_or(initial));
}

std::optional<Color> color_or_old(UnicodeText text) {
    const auto color = parse_color(text.value_or("rgba(0,0,0,0)"));
    return color ? std::optional(*color) : std::nullopt;
}
std::optional<std::string> font_or_old(UnicodeText text) {
    if (!text) text.emplace("10px sans-serif");
    if (!parse_font(*text)) return {};
    return text;
}
std::optional<std::string> length_or_old(UnicodeText text) {
    if (!parse_length(text.value_or(""), 1)) return {};
    return text;
}
std::optional<std::string> any_text(UnicodeText text) { return text.value_or(""); }

template <auto setting, auto rule>
struct Setter;
template <auto setting, class Type, class Given, std::optional<Type> (*rule)(Given)>
struct Setter<setting, rule> {
    static void set(Canvas* canvas, Given given) {
        if (!canvas) return;
        if (auto value = rule(std::move(given))) canvas->state.*setting = *std::move(value);
    }
};

std::string answer(std::string text) { return text; }
std::string answer(Color color) { return color_text(color); }
double answer(double number) { return number; }
template <class Enum>
requires std::is_enum_v<Enum> std::string answer(Enum value) {
    return std::string(names<Enum>[static_cast<std::size_t>(value)]);
}
/// An id that names no canvas answers as a new one does.
template <auto setting>
auto get(Canvas* canvas) {
    return answer(canvas ? canvas->state.*setting : State().*setting);
}

// --- Dashes

/// set_line_dash(canvas, lengths, offset): a list that can't be read changes nothing, also when its conversion throws.
ThrowOr<> set_line_dash(Agent& agent, Value, Arguments arguments, Gc gc) {
    const U32 id = TRY(convert_u32(agent, arguments[0], gc));
    std::optional<std::vector<double>> dash;
    if (!arguments[1].is_undefined()) {
        auto text = convert_unicode_text(agent, arguments[1], gc);
        if (auto lengths = text.threw() ? UnicodeText() : text.take()) dash = read_numbers(*lengths);
    }
    if (Canvas* const canvas = storage<CanvasStore>(agent).canvases.get_mut(id)) {
        if (dash) canvas->state.line_dash = *std::move(dash);
        if (arguments[2].is_number()) canvas->state.line_dash_offset = quor::number_of(agent.heap, arguments[2]);
    }
    return quor::undefined;
}

std::string get_line_dash(Canvas* canvas) {
    std::string json = "{\"dash\":[";
    if (canvas) {
        for (const double length : canvas->state.line_dash) {
            if (!json.ends_with('[')) json += ',';
            json += positional(length);
        }
    }
    return json + "],\"offset\":" + positional(canvas ? canvas->state.line_dash_offset : 0.) + "}";
}

double get_line_dash_offset(Canvas* canvas) { return canvas ? canvas->state.line_dash_offset : 0; }

// --- Colours, gradients and patterns to paint with

/// The gradient or pattern that an id names. A pattern takes its image along.
std::optional<Paint> find_paint(CanvasStore& store, std::uint32_t id) {
    const auto found = store.shadings.get(id);
    if (!found) return {};
    if ((*found)->kind != Shading::Kind::Pattern) return Paint{.shading = *found};
    Shading pattern = **found;
    pattern.image = store.images.get(pattern.image_id).value_or(nullptr);
    return Paint{.shading = std::make_shared<const Shading>(std::move(pattern))};
}

/// A number names a gradient or pattern, anything else is the text of a colour. None when there is no such thing.
struct AnyPaint : std::optional<Paint> {};
ThrowOr<AnyPaint> convert_any_paint(Agent& agent, Value value, Gc gc) {
    if (value.is_number())
        return AnyPaint{find_paint(storage<CanvasStore>(agent), TRY(quor::ToUint32(agent, value, gc)))};
    const UnicodeText text = TRY(convert_unicode_text(agent, value, gc));
    const auto color = text ? parse_color(*text) : std::unexpected(std::string());
    return color ? AnyPaint{Paint{.color = *color}} : AnyPaint();
}
/// The same, but nothing other than numbers and texts is a paint.
struct GivenPaint : std::optional<Paint> {};
ThrowOr<GivenPaint> convert_given_paint(Agent& agent, Value value, Gc gc) {
    if (!value.is_number() && !value.is_string()) return GivenPaint();
    return GivenPaint{TRY(convert_any_paint(agent, value, gc))};
}

}

template <>
struct Parameter<AnyPaint> : ConvertedParameter<AnyPaint, convert_any_paint> {};
template <>
struct Parameter<GivenPaint> : ConvertedParameter<GivenPaint, convert_given_paint> {};

namespace {

bool set_fill_style(Canvas* canvas, AnyPaint paint) {
    if (!canvas || !paint) return false;
    canvas->state.fill_style = *std::move(paint);
    return true;
}
void set_stroke_style(Canvas* canvas, GivenPaint paint) {
    if (canvas && paint) canvas->state.stroke_style = *std::move(paint);
}
/// The id of a gradient or pattern, or the text of a colour.
template <auto style>
ThrowOr<> get_style(Agent& agent, Canvas* canvas) {
    const Paint paint = canvas ? canvas->state.*style : Paint();
    return paint.shading ? to_value(agent, paint.shading->id) : to_value(agent, color_text(paint.color));
}

std::uint32_t add_shading(CanvasStore& store, Shading shading) {
    const auto shared = std::make_shared<Shading>(std::move(shading));
    return shared->id = store.shadings.add(shared);
}
/// Gradients keep single precision.
Point rounded(double x, double y) { return {static_cast<float>(x), static_cast<float>(y)}; }

std::uint32_t create_linear_gradient(CanvasStore& store, Real x0, Real y0, Real x1, Real y1) {
    return add_shading(store, {.kind = Shading::Kind::Linear, .from = rounded(x0, y0), .to = rounded(x1, y1)});
}
std::uint32_t create_radial_gradient(CanvasStore& store, Real x0, Real y0, Real r0, Real x1, Real y1, Real r1) {
    const auto [from_radius, to_radius] = rounded(r0, r1);
    return add_shading(store, {.kind = Shading::Kind::Radial,
                               .from = rounded(x0, y0),
                               .to = rounded(x1, y1),
                               .from_radius = from_radius,
                               .to_radius = to_radius});
}
std::uint32_t create_conic_gradient(CanvasStore& store, Real start, Real x, Real y) {
    return add_shading(store,
                       {.kind = Shading::Kind::Conic, .from = rounded(x, y), .start = static_cast<float>(start)});
}
ThrowOr<void> add_color_stop(Agent& agent, CanvasStore& store, U32 id, Real offset, UnicodeText text) {
    std::shared_ptr<Shading>* const gradient = store.shadings.get_mut(id);
    if (!gradient || (*gradient)->kind == Shading::Kind::Pattern)
        return agent.throw_error(quor::ErrorType::Error, "There is no gradient " + std::to_string(id));
    const auto color = parse_color(text.value_or("\uFFFD"));
    if (!color) return agent.throw_error(quor::ErrorType::Error, color.error());
    if (gradient->use_count() > 1) *gradient = std::make_shared<Shading>(**gradient);  // some state paints with it
    (*gradient)->stops.push_back({*color, std::isnan(offset) ? 0 : static_cast<float>(offset)});
    return {};
}
std::uint32_t create_pattern(CanvasStore& store, U32 image, UnicodeText repetition) {
    constexpr std::string_view repetitions[] = {"repeat", "repeat-x", "repeat-y", "no-repeat"};
    const auto found = std::ranges::find(repetitions, repetition.value_or(""));
    const std::size_t number = found == std::end(repetitions) ? 0 : found - repetitions;
    return add_shading(
        store,
        {.kind = Shading::Kind::Pattern, .image_id = image, .repetition = static_cast<Shading::Repetition>(number)});
}
/// A gradient or pattern lives as long as the buffer that is answered, or for ever if nobody asks for one.
ThrowOr<> own_paint(Agent& agent, CanvasStore& store, U32 id) {
    std::shared_ptr<Shading>* const found = store.shadings.get_mut(id);
    if (!found) return quor::undefined;
    return own(agent, (*found)->life);
}

// --- The transform

void transform(Canvas* canvas, Real a, Real b, Real c, Real d, Real e, Real f) {
    if (canvas) canvas->state.transform = canvas->state.transform * Transform{a, b, c, d, e, f};
}
void rotate(Canvas* canvas, Real angle) {
    const double cosine = std::cos(angle), sine = std::sin(angle);
    if (canvas) canvas->state.transform = canvas->state.transform * Transform{cosine, sine, -sine, cosine, 0, 0};
}
// The next two add fewer terms than a product of matrices, so that no rounding and no sign of zero differs.
void scale(Canvas* canvas, Real x, Real y) {
    if (!canvas) return;
    Transform& current = canvas->state.transform;
    current = {current.a * x, current.b * x, current.c * y, current.d * y, current.e, current.f};
}
void translate(Canvas* canvas, Real x, Real y) {
    if (!canvas) return;
    Transform& current = canvas->state.transform;
    current.e = current.a * x + current.e + current.c * y;
    current.f = current.b * x + current.f + current.d * y;
}
void set_transform(Canvas* canvas, Real a, Real b, Real c, Real d, Real e, Real f) {
    if (canvas) canvas->state.transform = {a, b, c, d, e, f};
}
void reset_transform(Canvas* canvas) {
    if (canvas) canvas->state.transform = {};
}
std::string get_transform(Canvas* canvas) {
    const auto [a, b, c, d, e, f] = canvas ? canvas->state.transform : Transform();
    return "{\"a\":" + positional(a) + ",\"b\":" + positional(b) + ",\"c\":" + positional(c) +
           ",\"d\":" + positional(d) + ",\"e\":" + positional(e) + ",\"f\":" + positional(f) + "}";
}

// --- Saved states

void save_state(Canvas* canvas) {
    if (canvas) canvas->saved.push_back(canvas->state);
}
void restore_state(Canvas* canvas) {
    if (!canvas || canvas->saved.empty()) return;
    canvas->state = std::move(canvas->saved.back());
    canvas->saved.pop_back();
}
void reset_state_stack(Canvas* canvas) {
    if (!canvas) return;
    canvas->saved.clear();
    canvas->path.clear();
}
/// Makes all of the canvas as a new one, but for its pixels, which become transparent.
void reset(Canvas* canvas) {
    if (!canvas) return;
    reset_state_stack(canvas);
    canvas->state = {};
    clear(*canvas);
}

constexpr Op ops[] = {
#define SETTING(type, name, initial, rule)                    \
    {"internal_canvas_get_" #name, op<get<&State::name>>, 1}, \
        {"internal_canvas_set_" #name, op<Setter<&State::name, rule>::set>, 2},
#include "extensions/canvas/settings.def"
    {"internal_canvas_get_line_dash", op<get_line_dash>, 1},
    {"internal_canvas_set_line_dash", set_line_dash, 2},

    {"internal_canvas_get_fill_style", op<get_style<&State::fill_style>>, 1},
    {"internal_canvas_set_fill_style", op<set_fill_style>, 2},
    {"internal_canvas_get_stroke_style", op<get_style<&State::stroke_style>>, 1},
    {"internal_canvas_set_stroke_style", op<set_stroke_style>, 2},
    {"internal_canvas_create_linear_gradient", op<create_linear_gradient>, 4},
    {"internal_canvas_create_radial_gradient", op<create_radial_gradient>, 6},
    {"internal_canvas_create_conic_gradient", op<create_conic_gradient>, 3},
    {"internal_canvas_gradient_add_color_stop", op<add_color_stop>, 2},
    {"internal_canvas_create_pattern", op<create_pattern>, 2},

    {"internal_canvas_rotate", op<rotate>, 2},
    {"internal_canvas_scale", op<scale>, 3},
    {"internal_canvas_translate", op<translate>, 3},
    {"internal_canvas_transform", op<transform>, 7},
    {"internal_canvas_set_transform", op<set_transform>, 7},
    {"internal_canvas_reset_transform", op<reset_transform>, 1},
    {"internal_canvas_get_transform", op<get_transform>, 1},

    {"internal_canvas_save", op<save_state>, 1},
    {"internal_canvas_restore", op<restore_state>, 1},
    {"internal_canvas_reset_state_stack", op<reset_state_stack>, 1},
};
constexpr Op native_ops[] = {
    {"getLineDashOffset", op<get_line_dash_offset>, 1},
    {"ownPaint", op<own_paint>, 1},
    {"resetContext", op<reset>, 1},
};

}

constinit const Extension canvas_state_extension{
    .name = "quillmere:canvas/state", .ops = ops, .native_ops = native_ops};

}
