#include "Plugins/FITextureLoader/Codecs.h"

#include <climits>
#include <set>
#include <string_view>

namespace BrelkEngine::FITextureLoader {
namespace {

/// Owns what stb_image allocates on this thread, because a decode may be abandoned by an exception.
class Allocations {
public:
    Allocations() { current = this; }
    Allocations(const Allocations&) = delete;
    ~Allocations() {
        for (void* block : blocks) std::free(block);
    }

    /// Zeroed, since a damaged file can leave parts of an image unwritten.
    static void* Allocate(size_t size) { return *current->blocks.insert(std::calloc(size, 1)).first; }

    static void* Reallocate(void* block, size_t size) {
        return *current->blocks.insert(std::realloc(Release(block), size)).first;
    }

    static void* Release(void* block) {
        current->blocks.erase(block);
        return block;
    }

private:
    static inline thread_local Allocations* current = nullptr;
    std::set<void*> blocks;
};

} // namespace
} // namespace BrelkEngine::FITextureLoader

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_NO_STDIO
#define STBI_ONLY_BMP
#define STBI_ONLY_GIF
#define STBI_ONLY_HDR
#define STBI_ONLY_TGA
#define STBI_MALLOC BrelkEngine::FITextureLoader::Allocations::Allocate
#define STBI_REALLOC BrelkEngine::FITextureLoader::Allocations::Reallocate
#define STBI_FREE(block) std::free(BrelkEngine::FITextureLoader::Allocations::Release(block))
#define STBI_ASSERT(condition) ((condition) ? void() : throw BrelkEngine::FormatError("invalid image data"))
#include <stb/stb_image.h>

namespace BrelkEngine::FITextureLoader {
namespace {

struct Kind {
    std::string_view magic;
    int maxPixelsPerByte;
};

constexpr Kind BMP = {"BM", 8}, GIF = {"GIF8", 4096}, HDR = {"#?", 16}, TGA = {"", 64};

const Kind& Identify(Bytes file, bool mayBeTga) {
    const std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
    for (const Kind* kind : {&BMP, &GIF, &HDR})
        if (text.starts_with(kind->magic)) return *kind;
    if (!mayBeTga) throw FormatError("unknown image format");
    return TGA;
}

/// Feeds stb_image and stops it at the end of the file, where it would carry on with zeros, in some cases for ever.
struct Input {
    MemReader file;
    const char* lookAhead = nullptr; ///< the library's own buffer, which it fills first and need not fill completely

    static int Read(void* self, char* data, int size) {
        auto& [file, lookAhead] = *static_cast<Input*>(self);
        if (!lookAhead) lookAhead = data;
        if (data == lookAhead) size = int(std::clamp<uint64_t>(file.GetRemaining(), 1, size));
        file.Read(data, size);
        return size;
    }

    static void Skip(void* self, int count) {
        MemReader& file = static_cast<Input*>(self)->file;
        file.Skip(std::min<uint64_t>(count, file.GetRemaining()));
    }

    static int Eof(void* self) { return static_cast<Input*>(self)->file.Eof(); }
};

constexpr stbi_io_callbacks CALLBACKS = {Input::Read, Input::Skip, Input::Eof};

/// Of a Targa file's rows. The library only heeds whether they run upwards.
bool StartsAtRight(Bytes file) {
    constexpr size_t DESCRIPTOR_OFFSET = 17;
    constexpr uint8_t RIGHT_TO_LEFT = 0x10;
    return file[DESCRIPTOR_OFFSET] & RIGHT_TO_LEFT;
}

void MirrorRows(Image& image, int pixelBytes) {
    const size_t rowBytes = size_t(image.width) * pixelBytes;
    for (uint8_t* row = image.pixels.get(); row < image.pixels.get() + image.size; row += rowBytes)
        for (size_t left = 0, right = rowBytes - pixelBytes; left < right; left += pixelBytes, right -= pixelBytes)
            std::swap_ranges(row + left, row + left + pixelBytes, row + right);
}

} // namespace

Image DecodeWithStb(Bytes file, bool mayBeTga, Extent extent) {
    const Kind& kind = Identify(file, mayBeTga);
    Allocations allocations;
    Image image;
    int channels = 0;
    if (file.size() > INT_MAX ||
        !stbi_info_from_memory(file.data(), int(file.size()), &image.width, &image.height, &channels) ||
        image.width < 1)
        throw FormatError("invalid image header");
    // A bitmap whose rows run downwards states a negative height.
    const uint64_t pixelCount = std::abs(int64_t(image.width) * image.height);
    CheckPlausibleSize(pixelCount, file, kind.maxPixelsPerByte);
    image.height = std::abs(image.height);
    if (extent == Extent::Header) return image;

    Input input{MemReader(file)};
    const bool isHdr = &kind == &HDR;
    const int wanted = channels == STBI_grey_alpha || channels == STBI_rgb_alpha ? STBI_rgb_alpha : STBI_rgb;
    const int pixelBytes = wanted * (isHdr ? sizeof(float) : 1);
    CheckDecodedSize(pixelCount * pixelBytes, file);
    void* pixels = isHdr ? static_cast<void*>(stbi_loadf_from_callbacks(&CALLBACKS, &input, &image.width, &image.height,
                                                                        &channels, wanted))
                         : stbi_load_from_callbacks(&CALLBACKS, &input, &image.width, &image.height, &channels, wanted);
    if (!pixels || image.width < 1 || image.height < 1) throw FormatError("invalid image data");

    image.format = isHdr ? TEXTURE_RGB32_SFLOAT : wanted == STBI_rgb ? TEXTURE_RGB : TEXTURE_RGBA;
    image.size = uint64_t(image.width) * image.height * pixelBytes;
    image.pixels.reset(static_cast<uint8_t*>(Allocations::Release(pixels)));
    if (&kind == &TGA && StartsAtRight(file)) MirrorRows(image, pixelBytes);
    return image;
}

} // namespace BrelkEngine::FITextureLoader
