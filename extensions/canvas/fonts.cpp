#include "extensions/canvas/fonts.h"

#include <cairo-ft.h>
#include <dlfcn.h>
#include <harfbuzz/hb.h>
#include <unicode/uchar.h>

#include <algorithm>

#include "support/utf.h"

namespace quillmere::canvas {

namespace {

/// HarfBuzz has no archive to link, and Latin does without it.
struct HarfBuzz {
#define FUNCTION(name) decltype(&::name) name = nullptr;
#include "extensions/canvas/harfbuzz.def"

    explicit HarfBuzz(void* library) {
        if (!library) return;
#define FUNCTION(name) name = reinterpret_cast<decltype(name)>(dlsym(library, #name));
#include "extensions/canvas/harfbuzz.def"
    }
};
const HarfBuzz& harfbuzz() {
    static const HarfBuzz functions(dlopen("libharfbuzz.so.0", RTLD_NOW | RTLD_LOCAL));
    return functions;
}

constexpr int units = 1 << 16;  // of a font of size 1, as HarfBuzz counts

}

Face::Face(FcPattern* pattern) : pattern_(pattern) { FcPatternGetCharSet(pattern, FC_CHARSET, 0, &characters_); }

Face::~Face() {
    if (shaper_) harfbuzz().hb_font_destroy(shaper_);
    cairo_scaled_font_destroy(measure_);
    cairo_font_face_destroy(cairo_);
    FcPatternDestroy(pattern_);
}

cairo_font_face_t* Face::cairo() const {
    if (!cairo_) cairo_ = cairo_ft_font_face_create_for_pattern(pattern_);
    return cairo_;
}

cairo_scaled_font_t* Face::measure() const {
    if (measure_) return measure_;
    // Small sizes would be rounded, so it measures in a large one.
    cairo_matrix_t size, identity;
    cairo_matrix_init_scale(&size, 1000, 1000);
    cairo_matrix_init_identity(&identity);
    cairo_font_options_t* const options = cairo_font_options_create();
    cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_OFF);
    cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_NONE);
    measure_ = cairo_scaled_font_create(cairo(), &size, &identity, options);
    cairo_font_options_destroy(options);
    return measure_;
}

const cairo_font_extents_t& Face::extents() const {
    if (extents_.height == 0) {
        cairo_scaled_font_extents(measure(), &extents_);
        extents_.ascent /= 1000, extents_.descent /= 1000;
    }
    return extents_;
}

void Face::shape(std::u16string_view text, std::size_t start, std::size_t end, bool right_to_left, double& x,
                 std::vector<Glyph>& glyphs) const {
    const HarfBuzz& hb = harfbuzz();
    FcChar8* file = nullptr;
    if (hb.hb_shape && !shaper_ && FcPatternGetString(pattern_, FC_FILE, 0, &file) == FcResultMatch) {
        int index = 0;
        FcPatternGetInteger(pattern_, FC_INDEX, 0, &index);
        hb_blob_t* const blob = hb.hb_blob_create_from_file(reinterpret_cast<const char*>(file));
        hb_face_t* const face = hb.hb_face_create(blob, index & 0xFFFF);
        shaper_ = hb.hb_font_create(face);
        hb.hb_font_set_scale(shaper_, units, units);
        hb.hb_face_destroy(face);
        hb.hb_blob_destroy(blob);
    }
    if (shaper_) {
        hb_buffer_t* const buffer = hb.hb_buffer_create();
        // With the text around it: letters join across a change of the face.
        hb.hb_buffer_add_utf16(buffer, reinterpret_cast<const std::uint16_t*>(text.data()),
                               static_cast<int>(text.size()), static_cast<unsigned>(start),
                               static_cast<int>(end - start));
        hb.hb_buffer_set_direction(buffer, right_to_left ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
        hb.hb_buffer_guess_segment_properties(buffer);
        hb.hb_shape(shaper_, buffer, nullptr, 0);
        unsigned count;
        const hb_glyph_info_t* const infos = hb.hb_buffer_get_glyph_infos(buffer, &count);
        const hb_glyph_position_t* const places = hb.hb_buffer_get_glyph_positions(buffer, &count);
        for (unsigned i = 0; i < count; ++i) {
            glyphs.push_back({infos[i].codepoint, x + static_cast<double>(places[i].x_offset) / units,
                              -static_cast<double>(places[i].y_offset) / units, places[i].x_advance > 0,
                              bool(u_isUWhiteSpace(text[infos[i].cluster]))});
            x += static_cast<double>(places[i].x_advance) / units;
        }
        hb.hb_buffer_destroy(buffer);
        return;
    }
    std::u16string piece(text.substr(start, end - start));
    if (right_to_left) std::ranges::reverse(piece);
    const std::string utf8 = utf::to_well_formed(utf::from_utf16(piece));
    cairo_glyph_t* plain = nullptr;
    int count = 0;
    cairo_scaled_font_text_to_glyphs(measure(), 0, 0, utf8.data(), static_cast<int>(utf8.size()), &plain, &count,
                                     nullptr, nullptr, nullptr);
    for (int i = 0; i < count; ++i) {
        cairo_text_extents_t extents;
        cairo_scaled_font_glyph_extents(measure(), &plain[i], 1, &extents);
        const bool is_blank = count == static_cast<int>(piece.size()) && u_isUWhiteSpace(piece[i]);
        glyphs.push_back({plain[i].index, x, 0, extents.x_advance > 0, is_blank});
        x += extents.x_advance / 1000;
    }
    cairo_glyph_free(plain);
}

const Faces& Fonts::find(const Font& font, FontStretch stretch) {
    const std::string key = font.family + '\0' + std::to_string(font.weight) + (font.is_italic ? 'i' : 'n') +
                            std::to_string(static_cast<int>(stretch));
    if (const auto found = known_.find(key); found != known_.end()) return found->second;
    if (known_.size() >= 100) known_.clear();  // a script that tries all fonts

    constexpr int widths[] = {50, 63, 75, 87, 100, 113, 125, 150, 200};
    FcPattern* const wanted = FcPatternCreate();
    FcPatternAddString(wanted, FC_FAMILY, reinterpret_cast<const FcChar8*>(font.family.c_str()));
    FcPatternAddInteger(wanted, FC_WEIGHT, FcWeightFromOpenType(font.weight));
    FcPatternAddInteger(wanted, FC_SLANT, font.is_italic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
    FcPatternAddInteger(wanted, FC_WIDTH, widths[static_cast<int>(stretch)]);
    FcConfigSubstitute(nullptr, wanted, FcMatchPattern);
    FcDefaultSubstitute(wanted);
    FcResult result;
    Faces faces;
    if (FcFontSet* const sorted = FcFontSort(nullptr, wanted, FcTrue, nullptr, &result)) {
        for (int i = 0; i < sorted->nfont; ++i)
            faces.push_back(std::make_unique<Face>(FcFontRenderPrepare(nullptr, wanted, sorted->fonts[i])));
        FcFontSetDestroy(sorted);
    }
    FcPatternDestroy(wanted);
    return known_[key] = std::move(faces);
}

}
