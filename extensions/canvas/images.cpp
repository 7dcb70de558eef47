#include <gif_lib.h>
#include <jerror.h>
#include <jpeglib.h>
#include <png.h>
#include <tiffio.h>
#include <webp/decode.h>

#include <algorithm>
#include <cstdio>  // jpeglib.h needs it
#include <cstring>

#include "extensions/canvas/file_reader.h"
#include "support/memory.h"

namespace quillmere::canvas {

Image make_image(std::uint64_t width, std::uint64_t height) {
    constexpr std::uint64_t longest = 30000;  // Cairo leaves out what is longer, or drawn much smaller
    if (width == 0 || height == 0) throw std::runtime_error("The image has no pixels");
    if (width > longest || height > longest || width * height > most_pixels)
        throw std::runtime_error("The image is too large");
    const std::uint64_t size = 4 * width * height;
    Image image{.width = static_cast<std::uint32_t>(width),
                .height = static_cast<std::uint32_t>(height),
                .pixels = quor::BlockPointer::allocate(size, size, false)};
    if (!image.pixels) throw std::runtime_error("There is no memory for the image");
    expect_filling(image.pixels->data(), size);
    return image;
}

namespace {

[[noreturn]] void fail(const char* reason) { throw std::runtime_error(reason); }

const unsigned char* bytes(std::string_view file) { return reinterpret_cast<const unsigned char*>(file.data()); }

Image decode_png(std::string_view file) {
    struct Reader {
        png_structp png = nullptr;
        png_infop info = nullptr;
        ~Reader() { png_destroy_read_struct(&png, &info, nullptr); }
    } reader;
    // An exception leaves the library as well as a jump, and releases what is on the way.
    reader.png = png_create_read_struct(
        PNG_LIBPNG_VER_STRING, nullptr, [](png_structp, png_const_charp reason) { fail(reason); },
        [](png_structp, png_const_charp) {});
    reader.info = reader.png ? png_create_info_struct(reader.png) : nullptr;
    if (!reader.info) throw std::bad_alloc();
    png_structp png = reader.png;
    png_set_read_fn(png, &file, [](png_structp png, png_bytep place, std::size_t size) {
        auto& rest = *static_cast<std::string_view*>(png_get_io_ptr(png));
        if (rest.size() < size) fail("The file is cut off");
        rest.copy(reinterpret_cast<char*>(place), size);
        rest.remove_prefix(size);
    });
    // Texts and profiles say nothing about the pixels, but may fill the memory once they are unpacked.
    png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
    png_read_info(png, reader.info);
    Image image = make_image(png_get_image_width(png, reader.info), png_get_image_height(png, reader.info));
    // All kinds become RGBA with 8 bits a channel.
    png_set_expand(png);
    png_set_scale_16(png);
    png_set_gray_to_rgb(png);
    png_set_add_alpha(png, 255, PNG_FILLER_AFTER);
    const int passes = png_set_interlace_handling(png);
    png_read_update_info(png, reader.info);
    const std::size_t row = std::size_t{4} * image.width;
    if (png_get_rowbytes(png, reader.info) != row) fail("This kind of PNG can't be read");
    for (int pass = 0; pass < passes; ++pass) {
        for (std::size_t y = 0; y < image.height; ++y) png_read_row(png, bytes(image) + row * y, nullptr);
    }
    return image;
}

Image decode_jpeg(std::string_view file) {
    struct Reader {
        jpeg_decompress_struct jpeg{};
        jpeg_error_mgr errors;
        jpeg_progress_mgr progress{};
        ~Reader() { jpeg_destroy_decompress(&jpeg); }
    } reader;
    jpeg_decompress_struct& jpeg = reader.jpeg;
    jpeg.err = jpeg_std_error(&reader.errors);
    reader.errors.error_exit = [](j_common_ptr failed) {
        char reason[JMSG_LENGTH_MAX];
        failed->err->format_message(failed, reason);
        fail(reason);
    };
    reader.errors.emit_message = [](j_common_ptr warned, int level) {
        // A missing end mark costs no pixels; missing data does.
        const int code = warned->err->msg_code;
        const bool may_lack_scans = reinterpret_cast<j_decompress_ptr>(warned)->progressive_mode;
        if (level < 0 && (code == JWRN_HIT_MARKER || (code == JWRN_JPEG_EOF && may_lack_scans)))
            warned->err->error_exit(warned);
    };
    jpeg_create_decompress(&jpeg);
    // Each scan goes through the whole picture, and a small file may hold thousands.
    reader.progress.progress_monitor = [](j_common_ptr jpeg) {
        if (reinterpret_cast<j_decompress_ptr>(jpeg)->input_scan_number > 100) fail("The JPEG has too many scans");
    };
    jpeg.progress = &reader.progress;
    jpeg_mem_src(&jpeg, bytes(file), file.size());
    jpeg_read_header(&jpeg, true);
    const bool is_print = jpeg.jpeg_color_space == JCS_CMYK || jpeg.jpeg_color_space == JCS_YCCK;
    jpeg.out_color_space = is_print ? JCS_CMYK : JCS_EXT_RGBA;
    Image image = make_image(jpeg.image_width, jpeg.image_height);
    jpeg_start_decompress(&jpeg);
    while (jpeg.output_scanline < jpeg.output_height) {
        unsigned char* row = bytes(image) + std::size_t{4} * image.width * jpeg.output_scanline;
        jpeg_read_scanlines(&jpeg, &row, 1);
        for (std::uint32_t x = 0; is_print && x < image.width; ++x, row += 4) {
            // Files of this kind hold how much light each ink leaves.
            for (int i = 0; i < 3; ++i) row[i] = static_cast<unsigned char>(row[i] * row[3] / 255);
            row[3] = 255;
        }
    }
    jpeg_finish_decompress(&jpeg);
    return image;
}

/// The first picture of the file, on its whole screen.
Image decode_gif(std::string_view file) {
    const auto read = [](GifFileType* gif, GifByteType* place, int size) {
        auto& rest = *static_cast<std::string_view*>(gif->UserData);
        const std::size_t count = rest.copy(reinterpret_cast<char*>(place), static_cast<std::size_t>(size));
        rest.remove_prefix(count);
        return static_cast<int>(count);
    };
    int error = 0;
    const auto close = [](GifFileType* gif) { DGifCloseFile(gif, nullptr); };
    const std::unique_ptr<GifFileType, decltype(close)> gif(DGifOpen(&file, read, &error), close);
    const auto check = [&](int result) {
        const char* const reason = GifErrorString(gif ? gif->Error : error);
        if (result == GIF_ERROR) fail(reason ? reason : "The GIF is damaged");
    };
    check(gif ? GIF_OK : GIF_ERROR);
    Image image = make_image(static_cast<std::uint64_t>(gif->SWidth), static_cast<std::uint64_t>(gif->SHeight));
    int transparent = NO_TRANSPARENT_COLOR;
    for (;;) {
        GifRecordType type;
        check(DGifGetRecordType(gif.get(), &type));
        if (type == EXTENSION_RECORD_TYPE) {
            int code;
            GifByteType* data;
            check(DGifGetExtension(gif.get(), &code, &data));
            GraphicsControlBlock control;
            if (code == GRAPHICS_EXT_FUNC_CODE && data && DGifExtensionToGCB(data[0], data + 1, &control) == GIF_OK)
                transparent = control.TransparentColor;
            while (data) check(DGifGetExtensionNext(gif.get(), &data));
        } else if (type == IMAGE_DESC_RECORD_TYPE) {
            break;
        } else {
            fail("The GIF holds no picture");
        }
    }
    check(DGifGetImageDesc(gif.get()));
    const GifImageDesc& part = gif->Image;
    const ColorMapObject* const colors = part.ColorMap ? part.ColorMap : gif->SColorMap;
    if (!colors) fail("The GIF has no colours");
    if (part.Left < 0 || part.Top < 0 || part.Left + part.Width > gif->SWidth || part.Top + part.Height > gif->SHeight)
        fail("The GIF's picture lies outside of its screen");
    std::vector<GifPixelType> row(static_cast<std::size_t>(part.Width));
    constexpr int starts[] = {0, 4, 2, 1, 0}, steps[] = {8, 8, 4, 2, 1};  // of interlaced rows; the last is all of them
    for (int pass = part.Interlace ? 0 : 4; pass < (part.Interlace ? 4 : 5); ++pass) {
        for (int y = starts[pass]; y < part.Height; y += steps[pass]) {
            check(DGifGetLine(gif.get(), row.data(), part.Width));
            unsigned char* pixel = bytes(image) + 4 * (std::size_t{image.width} * static_cast<unsigned>(part.Top + y) +
                                                       static_cast<unsigned>(part.Left));
            for (const GifPixelType index : row) {
                if (index != transparent && index < colors->ColorCount) {
                    const GifColorType& color = colors->Colors[index];
                    pixel[0] = color.Red, pixel[1] = color.Green, pixel[2] = color.Blue, pixel[3] = 255;
                }
                pixel += 4;
            }
        }
    }
    return image;
}

Image decode_webp(std::string_view file) {
    int width, height;
    if (!WebPGetInfo(bytes(file), file.size(), &width, &height)) fail("The WebP's header is damaged");
    Image image = make_image(static_cast<std::uint64_t>(width), static_cast<std::uint64_t>(height));
    if (!WebPDecodeRGBAInto(bytes(file), file.size(), bytes(image), image.pixels->length, 4 * width))
        fail("The WebP is damaged, cut off or animated");
    return image;
}

Image decode_tiff(std::string_view file) {
    struct Source {
        std::string_view file;
        std::size_t at = 0;
        std::string error;
    } source{file};
    const auto report = [](TIFF*, void* source, const char*, const char* format, va_list arguments) {
        char reason[300];
        std::vsnprintf(reason, sizeof reason, format, arguments);
        static_cast<Source*>(source)->error = reason;
        return 1;
    };
    const auto ignore = [](TIFF*, void*, const char*, const char*, va_list) { return 1; };
    const std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)> options(TIFFOpenOptionsAlloc(),
                                                                                   TIFFOpenOptionsFree);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), report, &source);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), ignore, nullptr);
    // Tiles may claim to be far larger than the picture. This is enough for any that can be read.
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), 8 * most_pixels);
    const auto read = [](thandle_t handle, void* place, tmsize_t size) {
        auto& source = *static_cast<Source*>(handle);
        const std::size_t count = source.file.substr(std::min(source.at, source.file.size()))
                                      .copy(static_cast<char*>(place), static_cast<std::size_t>(size));
        source.at += count;
        return static_cast<tmsize_t>(count);
    };
    const auto write = [](thandle_t, void*, tmsize_t) { return tmsize_t{-1}; };
    const auto seek = [](thandle_t handle, toff_t offset, int from) {
        auto& source = *static_cast<Source*>(handle);
        source.at = offset + (from == SEEK_CUR ? source.at : from == SEEK_END ? source.file.size() : 0);
        return static_cast<toff_t>(source.at);
    };
    const auto close = [](thandle_t) { return 0; };
    const auto size = [](thandle_t handle) { return static_cast<toff_t>(static_cast<Source*>(handle)->file.size()); };
    const std::unique_ptr<TIFF, decltype(&TIFFClose)> tiff(
        TIFFClientOpenExt("image", "rm", &source, read, write, seek, close, size, nullptr, nullptr, options.get()),
        TIFFClose);
    std::uint32_t width = 0, height = 0;
    const bool has_size = tiff && TIFFGetField(tiff.get(), TIFFTAG_IMAGEWIDTH, &width) &&
                          TIFFGetField(tiff.get(), TIFFTAG_IMAGELENGTH, &height);
    const auto give_up = [&] { fail(source.error.empty() ? "The TIFF is damaged" : source.error.c_str()); };
    if (!has_size) give_up();
    Image image = make_image(width, height);
    auto* const raster = reinterpret_cast<std::uint32_t*>(bytes(image));
    if (!TIFFReadRGBAImageOriented(tiff.get(), width, height, raster, ORIENTATION_TOPLEFT, 1)) give_up();
    for (std::size_t i = 0; i < image.pixels->length; i += 4) {  // comes with colours multiplied by their alpha
        unsigned char* const pixel = bytes(image) + i;
        for (int channel = 0; pixel[3] != 0 && pixel[3] != 255 && channel < 3; ++channel)
            pixel[channel] =
                static_cast<unsigned char>(std::min((pixel[channel] * 255 + pixel[3] / 2) / pixel[3], 255));
    }
    return image;
}

/// Reads little numbers at places that exist.
std::uint32_t number_at(std::string_view file, std::size_t at, std::size_t size) {
    return Input(file.substr(std::min(at, file.size()))).little_endian(size);
}

/// The largest picture of an icon: a PNG, or a BMP that lacks its first header and has a mask below.
Image decode_ico(std::string_view file) {
    std::size_t best = 0;
    const auto side = [&](std::size_t entry, std::size_t at) {
        const std::uint32_t length = number_at(file, 6 + 16 * entry + at, 1);
        return length == 0 ? 256 : length;
    };
    for (std::size_t entry = 1, count = number_at(file, 4, 2); entry < count; ++entry) {
        if (side(entry, 0) * side(entry, 1) > side(best, 0) * side(best, 1)) best = entry;
    }
    const std::size_t size = number_at(file, 6 + 16 * best + 8, 4), start = number_at(file, 6 + 16 * best + 12, 4);
    if (start > file.size() || size > file.size() - start) fail("The file is cut off");
    const std::string_view picture = file.substr(start, size);
    if (picture.starts_with("\x89PNG")) return decode_png(picture);

    const std::uint32_t header = number_at(picture, 0, 4), width = number_at(picture, 4, 4);
    const std::uint32_t height = number_at(picture, 8, 4) / 2, depth = number_at(picture, 14, 2);
    const std::uint32_t used = number_at(picture, 32, 4);
    const std::uint32_t colors = depth > 8 ? 0 : used != 0 ? std::min(used, 256u) : 1u << depth;
    const std::uint32_t pixels = 14 + header + 4 * colors;  // where they begin
    std::string bmp = "BM" + std::string(12, '\0') + std::string(picture);
    const auto total = static_cast<std::uint32_t>(bmp.size());
    std::memcpy(&bmp[2], &total, 4);
    std::memcpy(&bmp[10], &pixels, 4);
    std::memcpy(&bmp[14 + 8], &height, 4);
    Image image = decode_bmp(bmp);
    if (image.width != width || image.height != height) fail("The icon is damaged");
    if (depth == 32) return image;
    const std::size_t mask_row = (std::size_t{width} + 31) / 32 * 4;
    const std::size_t mask = pixels + (std::size_t{width} * depth + 31) / 32 * 4 * height;
    if (mask + mask_row * height > bmp.size()) fail("The file is cut off");
    for (std::size_t y = 0; y < height; ++y) {
        for (std::size_t x = 0; x < width; ++x) {
            const auto bits = static_cast<unsigned char>(bmp[mask + mask_row * (height - 1 - y) + x / 8]);
            if (bits >> (7 - x % 8) & 1) std::memset(bytes(image) + 4 * (y * width + x), 0, 4);
        }
    }
    return image;
}

}

Image decode_image(std::string_view file) {
    using namespace std::string_view_literals;
    struct Format {
        std::string_view start;
        Image (*decode)(std::string_view);
    };
    constexpr Format formats[] = {
        {"\x89PNG\r\n\x1A\n", decode_png},
        {"\xFF\xD8\xFF", decode_jpeg},
        {"GIF89a", decode_gif},
        {"GIF87a", decode_gif},
        {"MM\0*"sv, decode_tiff},
        {"II*\0"sv, decode_tiff},
        {"DDS ", decode_dds},
        {"BM", decode_bmp},
        {"\0\0\1\0"sv, decode_ico},
        {"#?RADIANCE", decode_hdr},
        {"v/1\1", decode_exr},
        {"qoif", decode_qoi},
        {"farbfeld", decode_farbfeld},
    };
    for (const Format& format : formats) {
        if (file.starts_with(format.start)) return format.decode(file);
    }
    if (file.starts_with("RIFF") && file.substr(0, 12).ends_with("WEBP")) return decode_webp(file);
    if (file.size() > 1 && file[0] == 'P' && file[1] >= '1' && file[1] <= '7') return decode_pnm(file);
    if (file.substr(0, 12).ends_with("ftypavif")) fail("AVIF images can't be read");
    fail("The image format could not be determined");
}

}
