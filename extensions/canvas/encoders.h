#pragma once

// Canvases as files. Both encoders throw a std::runtime_error with the library's reason when they fail.

#include <string>

#include "extensions/canvas/canvas.h"

namespace quillmere::canvas {

/// With alpha, 8 bits a channel.
std::string encode_png(const Canvas& canvas);
/// Over black, since JPEG knows no alpha. The quality goes from 1 to 100; what lies beyond is held there.
std::string encode_jpeg(const Canvas& canvas, int quality);

}
