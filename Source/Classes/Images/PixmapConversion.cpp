#include "Classes/Images/Pixmap.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Images/PixelLayout.h"
#include "Libraries/BlockCodecs/BlockDecoders.h"
#include "Libraries/BlockCodecs/BlockEncoders.h"
#include "Libraries/bc7_gpu/bc7_decompress.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace BrelkEngine {
namespace {

using PixmapPtr = std::shared_ptr<Pixmap>;

constexpr float SHORT_RANGE = 65535;

/// One conversion: what is asked for, and where the result may go.
struct Job {
    const Pixmap& source;
    TextureFormat format;
    const PixmapPtr& destination;

    /// Null when no image of this size exists in the format.
    PixmapPtr Output() const { return destination ? destination : CreatePixmap(source.size, format); }
    size_t CountPixels() const { return size_t(source.size.x) * source.size.y; }
};

/// The formats of one to four unsigned normalised bytes, which differ only in which bytes they keep, and where.
bool IsPlainBytes(TextureFormat format) {
    return format == TEXTURE_R8 || format == TEXTURE_RG8 || format == TEXTURE_RGB || format == TEXTURE_RGBA ||
           IsBlueFirst(format);
}

/// The signed kind receives the same bytes as the unsigned one.
bool IsRgba8(TextureFormat format) {
    return format == TEXTURE_RGBA || format == TEXTURE_RGBA8_SNORM;
}

bool IsBC1(TextureFormat format) {
    return format >= TEXTURE_BC1 && format <= TEXTURE_BC1_RGBA_SRGB;
}

bool IsBC3(TextureFormat format) {
    return format == TEXTURE_BC3 || format == TEXTURE_BC3_SRGB;
}

/// More than eight bits for each channel of a colour from 0 to 1 or beyond.
bool IsDeepColor(TextureFormat format) {
    const ChannelType type = GetPixelLayout(format).type;
    return type == ChannelType::Short || type == ChannelType::Half || type == ChannelType::Float;
}

PixmapPtr ConvertWithPlugins(const Job& job) {
    const Pixmap& source = job.source;
    for (const auto& plugin : GetPlugins()) {
        if (!plugin->CanConvertPixmap(source.size.x, source.size.y, source.format, job.format)) continue;
        const auto output = job.Output();
        if (output && plugin->ConvertPixmap(source.size.x, source.size.y, source.format, source.pixels->Bytes(),
                                            job.format, output->pixels->Bytes()))
            return output;
    }
    return nullptr;
}

template <int FROM, int TO, int COUNT>
void RepackRun(const uint8_t* from, uint8_t* to, bool swapRedAndBlue) {
    uint32_t words[COUNT];
    for (int i = 0; i < COUNT; ++i) {
        words[i] = Rgba(0, 0, 0, 255);
        std::memcpy(&words[i], from + i * FROM, FROM);
    }
    if (swapRedAndBlue)
        for (uint32_t& word : words) word = Rgba(word >> 16, 0, word, 0) | (word & Rgba(0, 255, 0, 255));
    for (int i = 0; i < COUNT; ++i) std::memcpy(to + i * TO, &words[i], TO);
}

template <int FROM, int TO>
void RepackBytes(const uint8_t* from, uint8_t* to, size_t count, bool swapRedAndBlue) {
    constexpr int RUN = 4; // a fixed length lets the compiler use vector instructions
    size_t i = 0;
    for (; i + RUN <= count; i += RUN) RepackRun<FROM, TO, RUN>(from + i * FROM, to + i * TO, swapRedAndBlue);
    for (; i < count; ++i) RepackRun<FROM, TO, 1>(from + i * FROM, to + i * TO, swapRedAndBlue);
}

template <int FROM>
constexpr std::array REPACK_FROM = {RepackBytes<FROM, 1>, RepackBytes<FROM, 2>, RepackBytes<FROM, 3>,
                                    RepackBytes<FROM, 4>};

PixmapPtr Repack(const Job& job) {
    constexpr std::array REPACK = {REPACK_FROM<1>, REPACK_FROM<2>, REPACK_FROM<3>, REPACK_FROM<4>};
    const auto output = job.destination ? job.destination : CreateUnfilledPixmap(job.source.size, job.format);
    const auto repack = REPACK[job.source.bytesperblock - 1][output->bytesperblock - 1];
    repack(job.source.Data(), output->Data(), job.CountPixels(),
           IsBlueFirst(job.source.format) != IsBlueFirst(job.format));
    return output;
}

/// Stores `word(x, y)` in every pixel.
template <class MakeWord>
PixmapPtr FillWithWords(const Job& job, MakeWord word) {
    const auto output = job.Output();
    for (int y = 0; y < job.source.size.y; ++y)
        for (int x = 0; x < job.source.size.x; ++x) output->WritePixel(x, y, word(x, y));
    return output;
}

/// A pixel as a colour from 0 to 1, opaque unless the format has alpha.
Vec4 SampleColor(const Pixmap& source, int x, int y) {
    const PixelLayout layout = GetPixelLayout(source.format);
    Vec4 color = source.Sample(iVec2(x, y));
    if (layout.type == ChannelType::Short) color /= SHORT_RANGE;
    if (layout.channels < 4) color.w = 1;
    return color;
}

PixmapPtr ConvertEachPixel(const Job& job) {
    const PixelLayout target = GetPixelLayout(job.format);
    if (!GetPixelLayout(job.source.format).HoldsColors() || !target.HoldsColors()) return nullptr;
    const float scale = target.type == ChannelType::Short ? SHORT_RANGE : 1;
    const auto output = CreatePixmap(job.source.size, job.format);
    for (int y = 0; y < job.source.size.y; ++y)
        for (int x = 0; x < job.source.size.x; ++x) output->WritePixel(x, y, SampleColor(job.source, x, y) * scale);
    return output;
}

/// Single channels of 16-bit integers and 32-bit floats are heights or masks, and come out grey.
PixmapPtr NarrowToRgba8(const Job& job) {
    const Pixmap& source = job.source;
    const auto grey = [](int value) { return Rgba(value, value, value); };
    if (source.format == TEXTURE_R16_UNORM || source.format == TEXTURE_R16_UINT)
        return FillWithWords(job, [&](int x, int y) { return grey(source.ReadPixel(x, y) * 255 / 65535); });

    return FillWithWords(job, [&](int x, int y) {
        const Vec4 color = SampleColor(source, x, y);
        const auto byte = [](float value) { return Round(Clamp(value, 0, 1) * 255); };
        if (source.format == TEXTURE_R32_SFLOAT) return grey(byte(color.x));
        return Rgba(byte(color.x), byte(color.y), byte(color.z), byte(color.w));
    });
}

/// Colours whose channels share a word of two or four bytes.
struct PackedFormat {
    TextureFormat format;
    std::array<uint32_t, 4> masks; ///< red, green, blue, alpha
};
constexpr PackedFormat PACKED_FORMATS[] = {
    {TEXTURE_RGBA4, {0xF000, 0xF00, 0xF0, 0xF}},
    {TEXTURE_R5G6B5, {0xF800, 0x7E0, 0x1F, 0}},
    {TEXTURE_A1R5G5B5, {0x7C00, 0x3E0, 0x1F, 0x8000}},
    {TEXTURE_A2B10G10R10, {0x3FF, 0xFFC00, 0x3FF00000, 0xC0000000}},
};

const PackedFormat* FindPackedFormat(TextureFormat format) {
    const auto found = std::ranges::find(PACKED_FORMATS, format, &PackedFormat::format);
    return found == std::end(PACKED_FORMATS) ? nullptr : found;
}

PixmapPtr Unpack(const Job& job, const PackedFormat& packed) {
    const auto getByte = [](uint32_t word, uint32_t mask) {
        if (mask == 0) return 255;
        const uint32_t most = mask >> std::countr_zero(mask);
        return int(((word & mask) / (mask / most) * 255 + most / 2) / most);
    };
    const Pixmap& source = job.source;
    return FillWithWords(job, [&](int x, int y) {
        uint32_t word = 0;
        std::memcpy(&word, source.Data() + (x + size_t(y) * source.size.x) * source.bytesperblock,
                    source.bytesperblock);
        const auto [red, green, blue, alpha] = packed.masks;
        return Rgba(getByte(word, red), getByte(word, green), getByte(word, blue), getByte(word, alpha));
    });
}

/// BC7 decodes only whole blocks, so partial ones are cropped afterwards.
bool DecodePaddedBC7(const Pixmap& source, const PixmapPtr& output) {
    const iVec2 padded = source.blocks * COMPRESSED_BLOCK_SIZE;
    if (padded == source.size) return DecodeBC7(output->Data(), source.Data(), padded.x, padded.y);
    const auto whole = CreatePixmap(padded, output->format);
    return DecodeBC7(whole->Data(), source.Data(), padded.x, padded.y) &&
           whole->CopyRect(0, 0, source.size.x, source.size.y, output, 0, 0);
}

PixmapPtr Decode(const Job& job) {
    const auto output = job.Output();
    const auto [width, height] = std::pair(job.source.size.x, job.source.size.y);
    const uint8_t* blocks = job.source.Data();
    uint8_t* pixels = output->Data();
    switch (job.source.format) {
    case TEXTURE_BC1:
    case TEXTURE_BC1_SRGB:
    case TEXTURE_BC1_RGBA:
    case TEXTURE_BC1_RGBA_SRGB: DecodeBC1(width, height, blocks, pixels, HasCutouts(job.source.format)); break;
    case TEXTURE_BC2:
    case TEXTURE_BC2_SRGB:
        SetBC2ChannelOrder(BC2_RGBA);
        DecodeBC2(width, height, blocks, pixels);
        SetBC2ChannelOrder(BC2_BGRA);
        break;
    case TEXTURE_BC3:
    case TEXTURE_BC3_SRGB: DecodeBC3(width, height, blocks, pixels); break;
    case TEXTURE_BC4: DecodeBC4(blocks, pixels, width, height); break;
    case TEXTURE_BC4_SNORM: DecodeBC4Signed(blocks, pixels, width, height); break;
    case TEXTURE_BC5: DecodeBC5(blocks, pixels, width, height); break;
    case TEXTURE_BC5_SNORM: DecodeBC5Signed(blocks, pixels, width, height); break;
    case TEXTURE_BC7:
    case TEXTURE_BC7_SRGB: return DecodePaddedBC7(job.source, output) ? output : nullptr;
    default: return nullptr;
    }
    return output;
}

/// `encode` takes the blocks, the source's pixels, its size and the options.
template <class Encoder, class... Options>
PixmapPtr Encode(const Job& job, Encoder encode, Options... options) {
    const auto output = job.Output();
    if (output) encode(output->Data(), job.source.Data(), job.source.size.x, job.source.size.y, options...);
    return output;
}

PixmapPtr ConvertThrough(TextureFormat step, const Job& job) {
    const auto intermediate = job.source.Convert(step);
    return intermediate ? intermediate->Convert(job.format, job.destination) : nullptr;
}

PixmapPtr ConvertToCompressed(const Job& job) {
    const TextureFormat from = job.source.format, to = job.format;
    if ((IsBC1(to) || IsBC3(to)) && from != TEXTURE_RGBA) return nullptr;
    if (IsBC1(to)) return Encode(job, EncodeBC1, HasCutouts(to));
    if (IsBC3(to)) return Encode(job, EncodeBC3);
    if (to == TEXTURE_BC4 || to == TEXTURE_BC4_SNORM)
        return from == TEXTURE_R8 ? Encode(job, EncodeBC4, to == TEXTURE_BC4_SNORM) : ConvertThrough(TEXTURE_R8, job);

    // A plug-in may encode from RGBA what it declined to encode from this format.
    if (from != TEXTURE_RGBA) return ConvertThrough(TEXTURE_RGBA, job);
    return to == TEXTURE_BC5 || to == TEXTURE_BC5_SNORM ? Encode(job, EncodeBC5, to == TEXTURE_BC5_SNORM) : nullptr;
}

/// Whether the pair is better off without the usual step through RGBA8, which would cost precision and range.
bool KeepsDepth(TextureFormat from, TextureFormat to) {
    if (!IsDeepColor(from) || !IsDeepColor(to)) return false;
    const PixelLayout source = GetPixelLayout(from), target = GetPixelLayout(to);
    const bool widensGrey = source.channels == 1 && target.channels > 1;
    if (source.type != ChannelType::Float) return !widensGrey;
    return !widensGrey || target.type != ChannelType::Short;
}

PixmapPtr ConvertToUncompressed(const Job& job) {
    const TextureFormat from = job.source.format, to = job.format;
    if (IsPlainBytes(from) && (IsPlainBytes(to) || (IsRgba8(to) && !IsRgba8(from)))) return Repack(job);
    if (IsRgba8(to) && IsCompressedFormat(from)) return Decode(job);
    if (IsRgba8(to) && IsDeepColor(from)) return NarrowToRgba8(job);
    if (const auto* packed = FindPackedFormat(from); packed && IsRgba8(to)) return Unpack(job, *packed);
    if (to == TEXTURE_R16_UNORM && IsPlainBytes(from) && !IsBlueFirst(from))
        return FillWithWords(job, [&](int x, int y) { return Red(job.source.ReadPixel(x, y)) * 257u; });
    if (from == TEXTURE_RGBA || to == TEXTURE_RGBA || KeepsDepth(from, to)) return ConvertEachPixel(job);
    return ConvertThrough(TEXTURE_RGBA, job);
}

} // namespace

std::shared_ptr<Pixmap> Pixmap::Convert(TextureFormat target, std::shared_ptr<Pixmap> destination) const {
    if (!Data()) return nullptr;
    if (destination && (destination->size != size || destination->format != target || !destination->Data()))
        RuntimeError("Destination pixmap does not match source pixmap size or destination format.");
    if (target == format) return Clone();
    Assert(GetBytesPerBlock(target) != 0, "Unknown texture format");

    const Job job{*this, target, destination};
    if (auto converted = ConvertWithPlugins(job)) return converted;
    return IsCompressedFormat(target) ? ConvertToCompressed(job) : ConvertToUncompressed(job);
}

} // namespace BrelkEngine
