#pragma once

// Image files. They come from strangers: sizes are looked at before anything is decoded, and every decoder gets the
// exact length of its input. Whatever is wrong is thrown as a std::runtime_error that says so.

#include <stdexcept>
#include <string_view>

#include "extensions/canvas/canvas.h"

namespace quillmere::canvas {

/// The picture in a file, whose first bytes tell the format.
Image decode_image(std::string_view file);

/// A transparent image. Too many pixels are an error.
Image make_image(std::uint64_t width, std::uint64_t height);

// Formats without a library (bmp.cpp and small_formats.cpp, and OpenEXR's is looked for when it is needed).
Image decode_bmp(std::string_view file);
Image decode_hdr(std::string_view file);
Image decode_pnm(std::string_view file);
Image decode_qoi(std::string_view file);
Image decode_farbfeld(std::string_view file);
Image decode_dds(std::string_view file);
Image decode_exr(std::string_view file);

}
