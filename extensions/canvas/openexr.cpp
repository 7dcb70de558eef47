// OpenEXR images. Their library has no archive to link.

#include <OpenEXR/openexr.h>
#include <dlfcn.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "extensions/canvas/images.h"

namespace quillmere::canvas {

namespace {

struct OpenExr {
#define FUNCTION(name) decltype(&::name) name = nullptr;
#include "extensions/canvas/openexr.def"

    explicit OpenExr(void* library) {
        if (!library) return;
#define FUNCTION(name) name = reinterpret_cast<decltype(name)>(dlsym(library, #name));
#include "extensions/canvas/openexr.def"
    }
};
const OpenExr& openexr() {
    static const OpenExr functions(dlopen("libOpenEXRCore-3_1.so.30", RTLD_NOW | RTLD_LOCAL));
    return functions;
}

void check(exr_result_t result) {
    if (result != EXR_ERR_SUCCESS) throw std::runtime_error(openexr().exr_get_default_error_message(result));
}

exr_context_initializer_t reader_of(std::string_view& file) {
    exr_context_initializer_t start = EXR_DEFAULT_CONTEXT_INITIALIZER;
    start.user_data = &file;
    start.error_handler_fn = [](exr_const_context_t, exr_result_t, const char*) {};
    start.size_fn = [](exr_const_context_t, void* file) {
        return static_cast<std::int64_t>(static_cast<std::string_view*>(file)->size());
    };
    start.read_fn = [](exr_const_context_t, void* user, void* place, std::uint64_t size, std::uint64_t offset,
                       exr_stream_error_func_ptr_t) {
        const std::string_view file = *static_cast<std::string_view*>(user);
        return static_cast<std::int64_t>(
            file.substr(std::min<std::size_t>(offset, file.size())).copy(static_cast<char*>(place), size));
    };
    return start;
}

/// The pixels of some lines. Channels lie apart: what the library does with interleaved ones depends on their order.
struct Strip {
    static constexpr std::string_view names = "RGBAY";

    std::size_t width, size;
    std::vector<float> light =
        std::vector<float>((names.size() + 1) * size);  // the last is for channels of other names
    bool is_grey = false;

    float* plane(std::size_t channel) { return light.data() + channel * size; }
    /// Reads the lines that are stored together with this one.
    void read(exr_context_t context, int line);
    /// Writes the first pixels as images have them.
    std::uint8_t* write(std::size_t count, std::uint8_t* pixel);
};

void Strip::read(exr_context_t context, int line) {
    const OpenExr& exr = openexr();
    exr_chunk_info_t chunk;
    check(exr.exr_read_scanline_chunk_info(context, 0, line, &chunk));
    if (chunk.unpacked_size > 8 * most_pixels) throw std::runtime_error("The image has too many channels");
    exr_decode_pipeline_t decoder = EXR_DECODE_PIPELINE_INITIALIZER;
    check(exr.exr_decoding_initialize(context, 0, &chunk, &decoder));
    const auto end = [&](exr_decode_pipeline_t* decoder) { exr.exr_decoding_destroy(context, decoder); };
    const std::unique_ptr<exr_decode_pipeline_t, decltype(end)> owner(&decoder, end);

    std::ranges::fill(light, 0.f);
    std::fill_n(plane(names.find('A')), size, 1.f);
    is_grey = false;
    for (int i = 0; i < decoder.channel_count; ++i) {
        exr_coding_channel_info_t& channel = decoder.channels[i];
        if (channel.x_samples != 1 || channel.y_samples != 1)
            throw std::runtime_error("OpenEXR images with coarser channels can't be read");
        const std::size_t place = std::min(names.find(channel.channel_name), names.size());
        is_grey |= place == names.find('Y');
        channel.decode_to_ptr = reinterpret_cast<std::uint8_t*>(plane(place));
        channel.user_pixel_stride = sizeof(float);
        channel.user_line_stride = static_cast<std::int32_t>(sizeof(float) * width);
        channel.user_bytes_per_element = sizeof(float);
        channel.user_data_type = EXR_PIXEL_FLOAT;
    }
    check(exr.exr_decoding_choose_default_routines(context, 0, &decoder));
    check(exr.exr_decoding_run(context, 0, &decoder));
}

std::uint8_t* Strip::write(std::size_t count, std::uint8_t* pixel) {
    for (std::size_t i = 0; i < count; ++i) {
        for (std::size_t channel = 0; channel < 4; ++channel) {
            const float part = plane(is_grey && channel < 3 ? names.find('Y') : channel)[i];
            *pixel++ = part > 0 ? static_cast<std::uint8_t>(std::min(part, 1.f) * 255 + 0.5f) : 0;
        }
    }
    return pixel;
}

}

Image decode_exr(std::string_view file) {
    const OpenExr& exr = openexr();
    if (!exr.exr_start_read) throw std::runtime_error("OpenEXR images need libOpenEXRCore-3_1.so.30");
    const exr_context_initializer_t start = reader_of(file);
    struct Opened {
        exr_context_t context = nullptr;
        ~Opened() {
            if (context) openexr().exr_finish(&context);
        }
    } opened;
    check(exr.exr_start_read(&opened.context, "image", &start));
    exr_storage_t storage;
    exr_attr_box2i_t window;
    std::int32_t lines;
    check(exr.exr_get_storage(opened.context, 0, &storage));
    if (storage != EXR_STORAGE_SCANLINE) throw std::runtime_error("OpenEXR images in tiles can't be read");
    check(exr.exr_get_data_window(opened.context, 0, &window));
    check(exr.exr_get_scanlines_per_chunk(opened.context, 0, &lines));
    const std::int64_t width = std::int64_t{window.max.x} - window.min.x + 1,
                       height = std::int64_t{window.max.y} - window.min.y + 1;
    Image image = make_image(static_cast<std::uint64_t>(std::max<std::int64_t>(width, 0)),
                             static_cast<std::uint64_t>(std::max<std::int64_t>(height, 0)));
    auto* pixel = reinterpret_cast<std::uint8_t*>(image.pixels->data());
    const auto size_of = [width](std::int64_t lines) { return static_cast<std::size_t>(width * lines); };
    Strip strip{.width = size_of(1), .size = size_of(std::min<std::int64_t>(lines, height))};
    for (std::int64_t y = 0; y < height; y += lines) {
        strip.read(opened.context, static_cast<int>(window.min.y + y));
        pixel = strip.write(size_of(std::min<std::int64_t>(lines, height - y)), pixel);
    }
    return image;
}

}
