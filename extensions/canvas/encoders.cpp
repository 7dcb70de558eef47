#include "extensions/canvas/encoders.h"

#include <jpeglib.h>
#include <png.h>

#include <algorithm>
#include <cstdio>  // jpeglib.h needs it
#include <stdexcept>

#include "extensions/canvas/drawing.h"

namespace quillmere::canvas {

// Both libraries want their error function not to return. An exception leaves them as well as a jump, and releases what
// is on the way.

std::string encode_png(const Canvas& canvas) {
    struct Writer {
        png_structp png = nullptr;
        png_infop info = nullptr;
        ~Writer() { png_destroy_write_struct(&png, &info); }
    } writer;
    std::string file;
    writer.png = png_create_write_struct(
        PNG_LIBPNG_VER_STRING, nullptr, [](png_structp, png_const_charp reason) { throw std::runtime_error(reason); },
        [](png_structp, png_const_charp) {});
    writer.info = writer.png ? png_create_info_struct(writer.png) : nullptr;
    if (!writer.info) throw std::bad_alloc();
    const auto append = [](png_structp png, png_bytep data, std::size_t size) {
        static_cast<std::string*>(png_get_io_ptr(png))->append(reinterpret_cast<const char*>(data), size);
    };
    png_set_write_fn(writer.png, &file, append, nullptr);
    png_set_IHDR(writer.png, writer.info, canvas.width, canvas.height, 8, PNG_COLOR_TYPE_RGBA, PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_set_compression_level(writer.png, 3);  // half the time of the usual 6, for files that are hardly larger
    png_write_info(writer.png, writer.info);
    std::vector<std::byte> row(std::size_t{4} * canvas.width);
    for (std::uint32_t y = 0; y < canvas.height; ++y) {
        read_pixels(canvas, 0, y, canvas.width, 1, row.data());
        png_write_row(writer.png, reinterpret_cast<png_const_bytep>(row.data()));
    }
    png_write_end(writer.png, nullptr);
    return file;
}

std::string encode_jpeg(const Canvas& canvas, int quality) {
    struct Writer {
        jpeg_compress_struct jpeg{};
        jpeg_error_mgr errors;
        unsigned char* file = nullptr;
        unsigned long size = 0;
        ~Writer() {
            jpeg_destroy_compress(&jpeg);
            std::free(file);
        }
    } writer;
    jpeg_compress_struct& jpeg = writer.jpeg;
    jpeg.err = jpeg_std_error(&writer.errors);
    writer.errors.error_exit = [](j_common_ptr failed) {
        char reason[JMSG_LENGTH_MAX];
        failed->err->format_message(failed, reason);
        throw std::runtime_error(reason);
    };
    jpeg_create_compress(&jpeg);
    jpeg_mem_dest(&jpeg, &writer.file, &writer.size);
    jpeg.image_width = canvas.width;
    jpeg.image_height = canvas.height;
    jpeg.input_components = 3;
    jpeg.in_color_space = JCS_RGB;
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, std::clamp(quality, 1, 100), true);
    for (int i = 0; i < jpeg.num_components; ++i) {  // no colour is blurred
        jpeg.comp_info[i].h_samp_factor = jpeg.comp_info[i].v_samp_factor = 1;
    }
    jpeg_start_compress(&jpeg, true);
    std::vector<std::byte> pixels(std::size_t{4} * canvas.width);
    std::vector<unsigned char> row(std::size_t{3} * canvas.width);
    for (std::uint32_t y = 0; y < canvas.height; ++y) {
        read_pixels(canvas, 0, y, canvas.width, 1, pixels.data());
        for (std::uint32_t x = 0; x < canvas.width; ++x) {
            const auto alpha = static_cast<unsigned>(pixels[4 * x + 3]);
            for (int i = 0; i < 3; ++i)
                row[3 * x + i] =
                    static_cast<unsigned char>((static_cast<unsigned>(pixels[4 * x + i]) * alpha + 127) / 255);
        }
        unsigned char* rows[] = {row.data()};
        jpeg_write_scanlines(&jpeg, rows, 1);
    }
    jpeg_finish_compress(&jpeg);
    return {reinterpret_cast<const char*>(writer.file), writer.size};
}

}
