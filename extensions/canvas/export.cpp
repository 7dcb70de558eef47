// The operations that make files, bytes and data URLs of canvases.

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <stdexcept>

#include "extensions/canvas/encoders.h"
#include "extensions/profile.h"
#include "io/files.h"
#include "runtime/bytes.h"
#include "runtime/host_data.h"
#include "support/ascii.h"
#include "support/base64.h"

namespace quillmere {

using namespace canvas;

namespace {

/// ToNumber, or the usual quality when that throws.
struct Quality : Real {};
ThrowOr<Quality> convert_quality(Agent& agent, Value value, Gc gc) {
    ThrowOr<double> number = quor::ToNumber(agent, value, gc);
    return Quality{number.threw() ? 0.92 : number.take()};
}

}

template <>
struct Parameter<Quality> : ConvertedParameter<Quality, convert_quality> {};

namespace {

constexpr int usual_quality = 92;

/// From 0 to 1 becomes 0 to 100; NaN is 0.
int to_percent(double quality) { return quality > 0 ? static_cast<int>(std::round(std::min(quality, 1.) * 100)) : 0; }

/// The file of a canvas, or an error. That for a canvas that is gone names the `caller`.
ThrowOr<std::string> encode(Agent& agent, const Canvas* canvas, bool as_jpeg, int quality, std::string_view caller) {
    const auto fail = [&](const std::string& message) { return agent.throw_error(quor::ErrorType::Error, message); };
    if (!canvas) return fail(std::string(caller) + ": canvas has no associated renderer");
    try {
        return as_jpeg ? encode_jpeg(*canvas, quality) : encode_png(*canvas);
    } catch (const std::runtime_error& error) {
        return fail((as_jpeg ? "JPEG encode failed: " : "PNG encode failed: ") + std::string(error.what()));
    }
}

ThrowOr<ByteString> to_png(Agent& agent, Canvas* canvas) {
    return ByteString{TRY(encode(agent, canvas, false, 0, "toBuffer"))};
}
ThrowOr<ByteString> to_jpeg(Agent& agent, Canvas* canvas, Real quality) {
    const int percent = std::isfinite(quality) ? to_percent(quality) : usual_quality;
    return ByteString{TRY(encode(agent, canvas, true, percent, "toBuffer"))};
}
ThrowOr<std::string> to_data_url(Agent& agent, Canvas* canvas, UnicodeText type, Quality quality) {
    const bool as_jpeg = type == "image/jpeg" || type == "image/jpg";
    const std::string file = TRY(encode(agent, canvas, as_jpeg, to_percent(quality), "toDataURL"));
    return (as_jpeg ? "data:image/jpeg;base64," : "data:image/png;base64,") + base64_encode(file);
}

/// Whether the file was written. Its name says what it becomes. What was there stays when the picture can't be encoded.
bool save(Canvas* canvas, UnicodeText path) {
    if (!canvas || !path || path->contains('\0')) return false;
    const std::string extension = to_lower(std::filesystem::path(*path).extension().string());
    const bool as_jpeg = extension == ".jpg" || extension == ".jpeg";
    if (!as_jpeg && extension != ".png" && extension != ".apng") return false;
    try {
        return write_file(path->c_str(), as_jpeg ? encode_jpeg(*canvas, usual_quality) : encode_png(*canvas))
            .has_value();
    } catch (const std::runtime_error&) { return false; }
}

constexpr Op ops[] = {
    {"internal_canvas_encode_png", op<to_png>, 1},
    {"internal_canvas_encode_jpeg", op<to_jpeg>, 2},
    {"internal_canvas_encode_data_url", op<to_data_url>, 3},
    {"internal_canvas_save_as_png", op<save>, 2},
};

}

constinit const Extension canvas_export_extension{.name = "quillmere:canvas/export", .ops = ops};

}
