// Text on canvases. A text is laid out line by line: runs of one direction in the order in which they are seen, each in
// the faces that have its characters.

#include <unicode/ubidi.h>
#include <unicode/uchar.h>

#include <algorithm>

#include "extensions/canvas/drawing.h"
#include "extensions/canvas/fonts.h"
#include "extensions/profile.h"
#include "runtime/host_data.h"
#include "support/number_text.h"
#include "support/utf.h"

namespace quillmere {

using namespace canvas;

namespace {

/// Glyphs of one face in a line.
struct Run {
    const Face* face;
    std::vector<Glyph> glyphs;
};
struct Line {
    std::vector<Run> runs;
    double width = 0;
};

/// Whether a character has no shape of its own, so that it stays in the face of those before it.
bool is_companion(char32_t character) {
    const auto point = static_cast<UChar32>(character);
    return u_isUWhiteSpace(point) || u_hasBinaryProperty(point, UCHAR_DEFAULT_IGNORABLE_CODE_POINT) ||
           u_getCombiningClass(point) != 0;
}

/// The face for a character: the first that has it, or the best one.
const Face* choose_face(const Faces& faces, char32_t character) {
    const auto found = std::ranges::find_if(faces, [&](const auto& face) { return face->has(character); });
    return found == faces.end() ? faces.front().get() : found->get();
}

/// Adds the glyphs of a part of the text that runs in one direction.
void add_part(Line& line, const Faces& faces, std::u16string_view text, std::size_t start, std::size_t end,
              bool right_to_left) {
    struct Piece {
        const Face* face;
        std::size_t start, end;
    };
    std::vector<Piece> pieces;
    for (std::size_t at = start; at < end;) {
        char32_t character = text[at];
        const bool is_pair = utf::is_lead_surrogate(character) && at + 1 < end;
        if (is_pair) character = utf::join_surrogates(character, text[at + 1]);
        const std::size_t next = at + (is_pair ? 2 : 1);
        const Face* const face =
            !pieces.empty() && is_companion(character) ? pieces.back().face : choose_face(faces, character);
        if (pieces.empty() || pieces.back().face != face) pieces.push_back({face, at, at});
        pieces.back().end = next;
        at = next;
    }
    if (right_to_left) std::ranges::reverse(pieces);
    for (const Piece& piece : pieces) {
        if (line.runs.empty() || line.runs.back().face != piece.face) line.runs.push_back({piece.face, {}});
        piece.face->shape(text, piece.start, piece.end, right_to_left, line.width, line.runs.back().glyphs);
    }
}

Line lay_out(const Faces& faces, std::u16string_view text) {
    Line line;
    const bool is_simple = std::ranges::all_of(text, [](char16_t unit) { return unit < 0x590; });
    if (is_simple || text.empty()) {  // faster: nothing before Hebrew runs from right to left
        add_part(line, faces, text, 0, text.size(), false);
        return line;
    }
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UBiDi, decltype(&ubidi_close)> order(ubidi_open(), ubidi_close);
    ubidi_setPara(order.get(), text.data(), static_cast<int>(text.size()), UBIDI_DEFAULT_LTR, nullptr, &error);
    const int count = ubidi_countRuns(order.get(), &error);
    if (U_FAILURE(error)) throw std::bad_alloc();
    for (int i = 0; i < count; ++i) {
        int start, length;
        const UBiDiDirection direction = ubidi_getVisualRun(order.get(), i, &start, &length);
        add_part(line, faces, text, start, start + length, direction == UBIDI_RTL);
    }
    return line;
}

/// All that measuring and drawing need of a text in a canvas's font, in pixels.
struct Layout {
    std::vector<Line> lines;
    double size, width = 0;  // of the longest line, without spacing
    double ascent, descent;  // from the baseline to the ends of a line
    double letter_spacing, word_spacing;
    std::size_t characters = 0, blanks = 0;
    bool has_glyphs;
};
constexpr double line_height = 1.2;

/// None when the font can't be read, or the system has none.
std::optional<Layout> lay_out(Fonts& fonts, const State& state, const std::string& text) {
    const auto font = parse_font(state.font);
    const Faces* const faces = font ? &fonts.find(*font, state.font_stretch) : nullptr;
    if (!faces || faces->empty()) return {};
    Layout layout{.size = font->size};
    const Face& face = *faces->front();
    layout.ascent = std::max((line_height + face.ascent() - face.descent()) / 2 * layout.size, 0.);
    layout.descent = std::max(line_height * layout.size - layout.ascent, 0.);
    layout.letter_spacing = static_cast<float>(parse_length(state.letter_spacing, font->size).value_or(0));
    layout.word_spacing = static_cast<float>(parse_length(state.word_spacing, font->size).value_or(0));
    for (std::size_t at = 0; at < text.size(); ++layout.characters)
        layout.blanks += u_isUWhiteSpace(static_cast<UChar32>(utf::next(text, at)));
    layout.has_glyphs = layout.blanks < layout.characters;

    const std::u16string units = utf::to_utf16(text);
    for (std::u16string_view rest = units;;) {
        const std::size_t end = rest.find(u'\n');
        std::u16string line(rest.substr(0, end));
        if (end != rest.npos && line.ends_with(u'\r')) line.pop_back();
        // Fonts would show boxes for tabs and the like.
        std::ranges::replace_if(
            line, [](char16_t unit) { return u_charType(unit) == U_CONTROL_CHAR; }, u' ');
        layout.lines.push_back(lay_out(*faces, line));
        layout.width = std::max(layout.width, layout.lines.back().width * layout.size);
        if (end == rest.npos) return layout;
        rest.remove_prefix(end + 1);
    }
}

std::string measure_text(Fonts& fonts, Canvas* canvas, UnicodeText text) {
    const std::optional<Layout> layout = canvas ? lay_out(fonts, canvas->state, text.value_or("")) : std::nullopt;
    float width = 0, ascent = 0, descent = 0, shown_ascent = 0, shown_descent = 0;
    if (layout) {
        ascent = static_cast<float>(layout->ascent), descent = static_cast<float>(layout->descent);
        if (layout->has_glyphs) {
            width = static_cast<float>(layout->width + layout->word_spacing * static_cast<double>(layout->blanks) +
                                       layout->letter_spacing * static_cast<double>(layout->characters - 1));
            shown_ascent = ascent, shown_descent = descent;
        }
    }
    const std::pair<std::string_view, float> metrics[] = {
        {"width", width},
        {"actualBoundingBoxLeft", 0},
        {"actualBoundingBoxRight", width},
        {"fontBoundingBoxAscent", ascent},
        {"fontBoundingBoxDescent", descent},
        {"actualBoundingBoxAscent", shown_ascent},
        {"actualBoundingBoxDescent", shown_descent},
        {"emHeightAscent", ascent},
        {"emHeightDescent", descent},
        {"hangingBaseline", 0.8f * ascent},
        {"alphabeticBaseline", 0},
        {"ideographicBaseline", 0 - descent},
    };
    std::string json;
    for (const auto& [name, value] : metrics)
        json.append(json.empty() ? "{\"" : ",\"").append(name).append("\":") += positional(value);
    return json + "}";
}

/// The size of the largest letters in pixels. A face that was asked for larger ones, or for letters as flat as a line,
/// draws nothing ever after.
constexpr double largest_size = 65535;

void draw_text(Fonts& fonts, Canvas* canvas, const UnicodeText& text, Point to, Paint State::*style) {
    if (!canvas || !text || !std::isfinite(to.x + to.y)) return;
    const State& state = canvas->state;
    const std::optional<Layout> layout = lay_out(fonts, state, *text);
    if (!layout || !layout->has_glyphs || !(layout->size > 0)) return;
    const Transform& zoom = state.transform;
    const double across = std::hypot(zoom.a, zoom.b), down = std::hypot(zoom.c, zoom.d);
    const double size = layout->size * std::max(across, down);
    const bool is_flat = std::abs(zoom.determinant()) < 1e-4 * across * down;
    if (!(size <= largest_size) || is_flat) return;

    const double width = layout->width + layout->letter_spacing * static_cast<double>(layout->characters) +
                         layout->word_spacing * static_cast<double>(layout->blanks);
    constexpr double parts_to_the_left[] = {0, 1, 0, 1, 0.5};  // start, end, left, right, center
    to.x -= width * parts_to_the_left[static_cast<int>(state.text_align)];
    switch (state.text_baseline) {
        case TextBaseline::Top: to.y += layout->ascent; break;
        case TextBaseline::Hanging: to.y += 0.8 * layout->ascent; break;
        case TextBaseline::Middle: to.y += (layout->ascent - layout->descent) / 2; break;
        case TextBaseline::Alphabetic: break;
        case TextBaseline::Ideographic:
        case TextBaseline::Bottom: to.y -= layout->descent; break;
    }
    const Paint& paint = state.*style;
    // All of it lies in this frame, with accents, and letters that spacing moves to the left.
    const double line = line_height * layout->size, spacing = std::clamp(width - layout->width, -1e6, 1e6);
    const Point corner{to.x + std::min(spacing, 0.) - line, to.y - 2 * line};
    const Point frame{layout->width + std::abs(spacing) + 2 * line,
                      (static_cast<double>(layout->lines.size()) + 3) * line};
    draw(*canvas, paint.shading ? Color() : paint.color, corner, frame, [&](cairo_t* cr) {
        cairo_set_font_size(cr, layout->size);
        const auto is_near = [](Point place) { return std::abs(place.x) < 1e6 && std::abs(place.y) < 1e6; };
        std::vector<cairo_glyph_t> glyphs;
        for (const Line& line : layout->lines) {
            double x = to.x;  // moves on by the spacing
            for (const Run& run : line.runs) {
                glyphs.clear();
                for (const Glyph& glyph : run.glyphs) {
                    const Point place{x + glyph.x * layout->size, to.y + glyph.y * layout->size};
                    if (is_near(zoom(place))) glyphs.push_back({glyph.index, place.x, place.y});
                    if (glyph.has_width) x += layout->letter_spacing;
                    if (glyph.is_blank) x += layout->word_spacing;
                }
                cairo_set_font_face(cr, run.face->cairo());
                const auto count = static_cast<int>(glyphs.size());
                if (size < 500) {
                    cairo_show_glyphs(cr, glyphs.data(), count);
                } else {  // quicker than to keep pictures of them
                    cairo_glyph_path(cr, glyphs.data(), count);
                    cairo_fill(cr);
                }
            }
            to.y += line_height * layout->size;
        }
    });
}
/// The greatest width is converted and has no effect.
void fill_text(Fonts& fonts, Canvas* canvas, UnicodeText text, Real x, Real y, Real) {
    draw_text(fonts, canvas, text, {x, y}, &State::fill_style);
}
void stroke_text(Fonts& fonts, Canvas* canvas, UnicodeText text, Real x, Real y, Real) {
    draw_text(fonts, canvas, text, {x, y}, &State::stroke_style);
}

constexpr Op ops[] = {
    {"internal_canvas_measure_text", op<measure_text>, 2},
    {"internal_canvas_fill_text", op<fill_text>, 4},
    {"internal_canvas_stroke_text", op<stroke_text>, 4},
};

}

constinit const Extension canvas_text_extension{
    .name = "quillmere:canvas/text",
    .ops = ops,
};

}
