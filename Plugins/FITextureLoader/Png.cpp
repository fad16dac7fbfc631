#include "Plugins/FITextureLoader/Codecs.h"

#include <png.h>

namespace BrelkEngine::FITextureLoader {
namespace {

constexpr int SIGNATURE_BYTES = 8;
constexpr int MAX_DEFLATE_RATIO = 1032;

/// The first row that fits a decoded image gives its format.
constexpr struct Layout {
    TextureFormat format;
    int colorType, bitDepth;
} LAYOUTS[] = {
    {TEXTURE_R8, PNG_COLOR_TYPE_GRAY, 8},           {TEXTURE_RGB, PNG_COLOR_TYPE_RGB, 8},
    {TEXTURE_BGR, PNG_COLOR_TYPE_RGB, 8},           {TEXTURE_RGBA, PNG_COLOR_TYPE_RGBA, 8},
    {TEXTURE_BGRA, PNG_COLOR_TYPE_RGBA, 8},         {TEXTURE_R16_UNORM, PNG_COLOR_TYPE_GRAY, 16},
    {TEXTURE_R16_UINT, PNG_COLOR_TYPE_GRAY, 16},    {TEXTURE_RGB16_UNORM, PNG_COLOR_TYPE_RGB, 16},
    {TEXTURE_RGB16_UINT, PNG_COLOR_TYPE_RGB, 16},   {TEXTURE_RGBA16_UNORM, PNG_COLOR_TYPE_RGBA, 16},
    {TEXTURE_RGBA16_UINT, PNG_COLOR_TYPE_RGBA, 16},
};

template <class Matches>
const Layout& FindLayout(Matches matches) {
    const auto layout = std::ranges::find_if(LAYOUTS, matches);
    if (layout == std::end(LAYOUTS)) throw FormatError("unsupported pixel format");
    return *layout;
}

// The library only asks that its error handler does not return; unlike longjmp, an exception runs our destructors.
[[noreturn]] void Throw(png_structp, png_const_charp message) {
    throw FormatError(message);
}

void IgnoreWarning(png_structp, png_const_charp) {}

struct Reader {
    png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, Throw, IgnoreWarning);
    png_infop info = png_create_info_struct(png);
    ~Reader() { png_destroy_read_struct(&png, &info, nullptr); }
};

struct Writer {
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, Throw, IgnoreWarning);
    png_infop info = png_create_info_struct(png);
    ~Writer() { png_destroy_write_struct(&png, &info); }
};

/// Grey becomes RGB so that it shows as grey, except plain 16-bit grey, which is a height map.
void ChooseTransforms(png_structp png, png_infop info) {
    const bool isHeightMap = png_get_color_type(png, info) == PNG_COLOR_TYPE_GRAY &&
                             png_get_bit_depth(png, info) == 16 && !png_get_valid(png, info, PNG_INFO_tRNS);
    png_set_expand(png);
    if (!isHeightMap) png_set_gray_to_rgb(png);
    png_set_swap(png);
}

} // namespace

bool IsPng(Bytes file) {
    return file.size() >= SIGNATURE_BYTES && png_sig_cmp(file.data(), 0, SIGNATURE_BYTES) == 0;
}

Image DecodePng(Bytes file, Extent extent) {
    MemReader in(file);
    Reader reader;
    const auto [png, info] = std::pair(reader.png, reader.info);
    png_set_read_fn(png, &in, [](png_structp png, png_bytep data, size_t size) {
        static_cast<MemReader*>(png_get_io_ptr(png))->Read(data, size);
    });
    // Texts, profiles and the like are not used, and their stated lengths would be allocated unchecked.
    png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
    png_read_info(png, info);

    Image image{.width = int(png_get_image_width(png, info)), .height = int(png_get_image_height(png, info))};
    CheckPlausibleSize(png_get_rowbytes(png, info) * image.height, file, MAX_DEFLATE_RATIO);
    if (extent == Extent::Header) return image;
    ChooseTransforms(png, info);
    const int passes = png_set_interlace_handling(png);
    png_read_update_info(png, info);

    const int colorType = png_get_color_type(png, info), bitDepth = png_get_bit_depth(png, info);
    image.format =
        FindLayout([&](const Layout& row) { return row.colorType == colorType && row.bitDepth == bitDepth; }).format;
    const size_t rowBytes = png_get_rowbytes(png, info);
    CheckDecodedSize(uint64_t(rowBytes) * image.height, file);
    image.Allocate(rowBytes);
    for (int pass = 0; pass < passes; ++pass)
        for (int y = 0; y < image.height; ++y) png_read_row(png, image.pixels.get() + y * rowBytes, nullptr);
    return image;
}

void EncodePng(const PluginTextureSource& source, MemWriter& file) {
    const Layout& layout = FindLayout([&](const Layout& row) { return row.format == source.format; });
    Writer writer;
    const auto [png, info] = std::pair(writer.png, writer.info);
    const auto write = [](png_structp png, png_bytep data, size_t size) {
        static_cast<MemWriter*>(png_get_io_ptr(png))->Write(data, size);
    };
    png_set_write_fn(png, &file, write, [](png_structp) {});
    png_set_IHDR(png, info, source.width, source.height, layout.bitDepth, layout.colorType, PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_write_info(png, info);
    png_set_swap(png);
    if (source.format == TEXTURE_BGR || source.format == TEXTURE_BGRA) png_set_bgr(png);

    MemReader pixels(source.images[0], source.sizes[0]);
    for (int y = 0; y < source.height; ++y) png_write_row(png, pixels.Bytes(png_get_rowbytes(png, info)).data());
    png_write_end(png, nullptr);
}

} // namespace BrelkEngine::FITextureLoader
