#include "Plugins/FITextureLoader/Codecs.h"

#include <bit>
#include <filesystem>
#include <strings.h>

using namespace BrelkEngine;
using namespace BrelkEngine::FITextureLoader;

namespace {

constexpr auto PLUGIN_INFO = R"({
    "title": "Image formats",
    "description": "Reads PNG, JPEG, TGA, BMP, GIF and HDR images, writes PNG and JPEG, and compresses to BC7.",
    "threadSafe": true,
    "loadTextureExtensions": [
        {"extension": "png", "description": "Portable Network Graphics"},
        {"extension": "jpg,jpeg", "description": "JPEG"},
        {"extension": "tga", "description": "Targa"},
        {"extension": "bmp", "description": "Bitmap"},
        {"extension": "gif", "description": "Graphics Interchange Format"},
        {"extension": "hdr", "description": "Radiance HDR"}
    ],
    "saveTextureExtensions": [
        {"extension": "png", "description": "Portable Network Graphics", "mipmaps": false,
         "formats": [9, 23, 30, 37, 44, 70, 74, 84, 88, 91, 95]},
        {"extension": "jpg,jpeg", "description": "JPEG", "mipmaps": false, "formats": [9, 23, 30, 37, 44]}
    ]
})";

struct Context {
    Image image;
    MemWriter answer;
};

/// Runs a job that fills the context's answer. A failure must not cross into the engine: it declines the job, and the
/// engine reports the file.
template <class Job>
const void* Answer(void* opaque, uint64_t* resultSize, Job job) {
    auto& context = *static_cast<Context*>(opaque);
    context = {};
    try {
        job(context);
    } catch (const std::exception&) {
        return nullptr;
    }
    *resultSize = context.answer.GetSize();
    return context.answer.Data();
}

Image Decode(Bytes file, const char* path, Extent extent) {
    if (IsPng(file)) return DecodePng(file, extent);
    if (IsJpeg(file)) return DecodeJpeg(file, extent);
    const std::filesystem::path extension = std::filesystem::path(path ? path : "").extension();
    return DecodeWithStb(file, extension.empty() || strcasecmp(extension.c_str(), ".tga") == 0, extent);
}

void WriteRecord(const Image& image, MemWriter& record) {
    if (image.size > UINT32_MAX) throw FormatError("the image is too big for a texture record");
    PluginTextureHeader header;
    header.width = image.width;
    header.height = image.height;
    header.format = image.format;
    header.genmipmaps = std::has_single_bit(unsigned(image.width)) && std::has_single_bit(unsigned(image.height));
    record.Write(header);
    record.Write(uint32_t(image.size));
    record.Write(reinterpret_cast<uint64_t>(image.pixels.get()));
}

} // namespace

namespace PluginExports {

const char* GetPluginInfo() {
    return PLUGIN_INFO;
}

void* CreateContext() {
    return new Context;
}

void FreeContext(void* context) {
    delete static_cast<Context*>(context);
}

const void* LoadTexture(void* opaque, const void* data, uint64_t size, const char* path, uint64_t* resultSize) {
    return Answer(opaque, resultSize, [&](Context& context) {
        context.image = Decode({static_cast<const uint8_t*>(data), size}, path, Extent::WholeImage);
        WriteRecord(context.image, context.answer);
    });
}

int32_t MeasureTexture(const void* data, uint64_t size, const char* path, int32_t* width, int32_t* height) {
    try {
        const Image image = Decode({static_cast<const uint8_t*>(data), size}, path, Extent::Header);
        *width = image.width;
        *height = image.height;
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

const void* SaveTexture(void* opaque, const char* extension, const PluginTextureSource* source, uint64_t* resultSize,
                        int32_t) {
    if (source->layers != 1) return nullptr;
    const auto encode = std::string_view(extension) == "png" ? EncodePng : EncodeJpeg;
    return Answer(opaque, resultSize, [&](Context& context) { encode(*source, context.answer); });
}

int32_t CanConvertPixmap(int32_t, int32_t, int32_t sourceFormat, int32_t targetFormat) {
    return sourceFormat == TEXTURE_RGBA && (targetFormat == TEXTURE_BC7 || targetFormat == TEXTURE_BC7_SRGB);
}

int32_t ConvertPixmap(void*, int32_t width, int32_t height, int32_t sourceFormat, const void* source,
                      uint64_t sourceSize, int32_t targetFormat, void* target, uint64_t targetSize) {
    if (!CanConvertPixmap(width, height, sourceFormat, targetFormat)) return false;
    const uint64_t blocks = (uint64_t(width) + 3) / 4 * ((uint64_t(height) + 3) / 4);
    if (sourceSize < uint64_t(width) * height * 4 || targetSize < blocks * 16) return false;
    EncodeBC7(static_cast<uint8_t*>(target), static_cast<const uint8_t*>(source), width, height);
    return true;
}

} // namespace PluginExports
