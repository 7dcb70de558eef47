#pragma once

// The system's fonts: which of them shows a character, and the glyphs that a piece of text becomes.

#include <cairo.h>
#include <fontconfig/fontconfig.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "extensions/canvas/canvas.h"

struct hb_font_t;

namespace quillmere::canvas {

/// A glyph of a font of size 1.
struct Glyph {
    unsigned long index;
    double x, y;
    bool has_width, is_blank;  // blanks stand for white space
};

/// A font file's face in one weight, style and stretch.
class Face {
public:
    explicit Face(FcPattern* pattern);
    Face(const Face&) = delete;
    ~Face();

    bool has(char32_t character) const { return characters_ && FcCharSetHasChar(characters_, character); }
    cairo_font_face_t* cairo() const;
    /// How far the font reaches above and below the baseline, for a size of 1.
    double ascent() const { return extents().ascent; }
    double descent() const { return extents().descent; }

    /// Appends the glyphs of text[start, end), placed behind `x`, which moves on.
    void shape(std::u16string_view text, std::size_t start, std::size_t end, bool right_to_left, double& x,
               std::vector<Glyph>& glyphs) const;

private:
    const cairo_font_extents_t& extents() const;
    cairo_scaled_font_t* measure() const;

    FcPattern* pattern_;
    FcCharSet* characters_ = nullptr;
    // Opened when they are first needed.
    mutable cairo_font_face_t* cairo_ = nullptr;
    mutable cairo_scaled_font_t* measure_ = nullptr;
    mutable hb_font_t* shaper_ = nullptr;
    mutable cairo_font_extents_t extents_{};
};

/// The faces for a font, the best first and then those that have what it lacks.
using Faces = std::vector<std::unique_ptr<Face>>;

class Fonts {
public:
    /// None when the system has no fonts. Good until the next call.
    const Faces& find(const Font& font, FontStretch stretch);

private:
    std::map<std::string, Faces> known_;
};

}
