#include "Classes/Images/DDSFormat.h"

#include <algorithm>

namespace BrelkEngine::DDS {
namespace {

constexpr int CODE_RGB24 = -101;
constexpr int CODE_BGR24 = -102;
constexpr int CODE_RGBX32 = -103;
constexpr int CODE_A8 = 65;

constexpr Masks RGB_MASKS = {0xff, 0xff00, 0xff0000, 0};
constexpr Masks BGR_MASKS = {0xff0000, 0xff00, 0xff, 0};
constexpr Masks RGBA_MASKS = {0xff, 0xff00, 0xff0000, 0xff000000};
constexpr Masks BGRA_MASKS = {0xff0000, 0xff00, 0xff, 0xff000000};
constexpr Masks R16_MASKS = {0xffff, 0, 0, 0};

// Older files put Direct3D 9 format numbers in the FourCC field.
constexpr uint32_t FOURCC_RGBA16_FLOAT = 113;
constexpr uint32_t FOURCC_R32_FLOAT = 114;
constexpr uint32_t FOURCC_RGBA32_FLOAT = 116;

constexpr struct {
    uint32_t kind, bitCount;
    Masks masks;
    int code;
} MASK_CODES[] = {
    {PIXELS_RGB, 32, RGBA_MASKS, 28},
    {PIXELS_RGB, 32, BGRA_MASKS, 87},
    {PIXELS_RGB, 32, BGR_MASKS, 88},
    {PIXELS_RGB, 32, RGB_MASKS, CODE_RGBX32},
    {PIXELS_RGB, 32, {0x3ff00000, 0xffc00, 0x3ff, 0xc0000000}, 24},
    {PIXELS_RGB, 32, {0xffff, 0xffff0000, 0, 0}, 35},
    {PIXELS_RGB, 32, {0xffffffff, 0, 0, 0}, 41},
    {PIXELS_RGB, 24, RGB_MASKS, CODE_RGB24},
    {PIXELS_RGB, 24, BGR_MASKS, CODE_BGR24},
    {PIXELS_RGB, 16, {0x7c00, 0x3e0, 0x1f, 0x8000}, 86},
    {PIXELS_RGB, 16, {0xf800, 0x7e0, 0x1f, 0}, 85},
    {PIXELS_RGB, 16, {0xf00, 0xf0, 0xf, 0xf000}, 115},
    {PIXELS_LUMINANCE, 8, {0xff, 0, 0, 0}, 61},
    {PIXELS_LUMINANCE, 16, R16_MASKS, 56},
    {PIXELS_LUMINANCE, 16, {0xff, 0, 0, 0xff00}, 49},
};

constexpr struct {
    uint32_t fourCC;
    int code;
} FOURCC_CODES[] = {
    {FourCC("DXT1"), 71},
    {FourCC("DXT2"), 74},
    {FourCC("DXT3"), 74},
    {FourCC("DXT4"), 77},
    {FourCC("DXT5"), 77},
    {FourCC("ATI1"), 80},
    {FourCC("BC4U"), 80},
    {FourCC("BC4S"), 81},
    {FourCC("ATI2"), 83},
    {FourCC("BC5U"), 83},
    {FourCC("BC5S"), 84},
    {FourCC("RGBG"), 68},
    {FourCC("GRGB"), 69},
    {FourCC("YUY2"), 107},
    {36, 11},
    {110, 13},
    {111, 54},
    {112, 34},
    {FOURCC_RGBA16_FLOAT, 10},
    {FOURCC_R32_FLOAT, 41},
    {115, 16},
    {FOURCC_RGBA32_FLOAT, 2},
};

constexpr TextureFilter NEAREST = TEXTUREFILTER_NEAREST;
constexpr TextureFilter LINEAR = TEXTUREFILTER_LINEAR;

constexpr struct {
    std::array<int, 3> codes; // 0 fills the unused places
    TextureFormat stored;
    TextureFilter filter;
    TextureFormat widened = TEXTURE_UNDEFINED;
    bool opaque = false;
} READ_FORMATS[] = {
    {{1, 3}, TEXTURE_RGBA32_UINT, NEAREST},
    {{2}, TEXTURE_RGBA32_SFLOAT, LINEAR},
    {{4}, TEXTURE_RGBA32_SINT, NEAREST},
    {{5, 7}, TEXTURE_RGB32_UINT, NEAREST},
    {{6}, TEXTURE_RGB32_SFLOAT, LINEAR, TEXTURE_RGBA32_SFLOAT},
    {{8}, TEXTURE_RGB32_SINT, NEAREST},
    {{9, 11}, TEXTURE_RGBA16_UNORM, LINEAR},
    {{10}, TEXTURE_RGBA16_SFLOAT, LINEAR},
    {{12}, TEXTURE_RGBA16_UINT, NEAREST},
    {{13}, TEXTURE_RGBA16_SNORM, LINEAR},
    {{14}, TEXTURE_RGBA16_SINT, NEAREST},
    {{15, 17}, TEXTURE_RG32_UINT, NEAREST},
    {{16}, TEXTURE_RG32_SFLOAT, LINEAR},
    {{18}, TEXTURE_RG32_SINT, NEAREST},
    {{23, 24}, TEXTURE_A2B10G10R10, LINEAR},
    {{25}, TEXTURE_A2B10G10R10_UINT, NEAREST},
    {{27, 28}, TEXTURE_RGBA8, LINEAR},
    {{30}, TEXTURE_RGBA8_UINT, NEAREST},
    {{33, 35}, TEXTURE_RG16_UNORM, LINEAR},
    {{34}, TEXTURE_RG16_SFLOAT, LINEAR},
    {{36}, TEXTURE_RG16_UINT, NEAREST},
    {{37}, TEXTURE_RG16_SNORM, LINEAR},
    {{38}, TEXTURE_RG16_SINT, NEAREST},
    {{39, 42}, TEXTURE_R32_UINT, NEAREST},
    {{41}, TEXTURE_R32_SFLOAT, LINEAR},
    {{43}, TEXTURE_R32_SINT, NEAREST},
    {{48, 50}, TEXTURE_RG8_UINT, NEAREST},
    {{49}, TEXTURE_RG8, LINEAR},
    {{52}, TEXTURE_RG8_SINT, NEAREST},
    {{53, 56}, TEXTURE_R16_UNORM, LINEAR},
    {{54}, TEXTURE_R16_SFLOAT, LINEAR},
    {{57}, TEXTURE_R16_UINT, NEAREST},
    {{58}, TEXTURE_R16_SNORM, LINEAR},
    {{59}, TEXTURE_R16_SINT, NEAREST},
    {{60, 62}, TEXTURE_R8_UINT, NEAREST},
    {{61}, TEXTURE_R8, LINEAR},
    {{64}, TEXTURE_R8_SINT, NEAREST},
    {{70, 71}, TEXTURE_BC1_RGBA, LINEAR},
    {{72}, TEXTURE_BC1_RGBA_SRGB, LINEAR},
    {{73, 74}, TEXTURE_BC2, LINEAR},
    {{75}, TEXTURE_BC2_SRGB, LINEAR},
    {{76, 77}, TEXTURE_BC3, LINEAR},
    {{78}, TEXTURE_BC3_SRGB, LINEAR},
    {{79, 80}, TEXTURE_BC4, LINEAR},
    {{81}, TEXTURE_BC4_SNORM, LINEAR},
    {{82, 83}, TEXTURE_BC5, LINEAR},
    {{84}, TEXTURE_BC5_SNORM, LINEAR},
    {{85}, TEXTURE_R5G6B5, LINEAR},
    {{86}, TEXTURE_A1R5G5B5, LINEAR},
    {{87, 90}, TEXTURE_BGRA8, LINEAR},
    {{88}, TEXTURE_BGRA8, LINEAR, TEXTURE_BGRA8, true},
    {{CODE_RGBX32}, TEXTURE_RGBA8, LINEAR, TEXTURE_RGBA8, true},
    {{94, 95}, TEXTURE_BC6H_UFLOAT, LINEAR},
    {{96}, TEXTURE_BC6H_SFLOAT, LINEAR},
    {{97, 98}, TEXTURE_BC7, LINEAR},
    {{99}, TEXTURE_BC7_SRGB, LINEAR},
    {{CODE_RGB24}, TEXTURE_RGB8, LINEAR, TEXTURE_RGBA8},
    {{CODE_BGR24}, TEXTURE_BGR8, LINEAR, TEXTURE_RGBA8},
};

WriteFormat Masked(uint32_t flags, uint32_t bitCount, const Masks& masks) {
    return {{.flags = flags, .bitCount = bitCount, .masks = masks}};
}

WriteFormat Named(uint32_t fourCC, uint32_t flags = 0) {
    return {{.flags = PIXELS_FOURCC | flags, .fourCC = fourCC}};
}

WriteFormat Extended(int formatCode, WriteFormat format = Named(0)) {
    format.pixelFormat.fourCC = FOURCC_EXTENDED;
    format.formatCode = formatCode;
    return format;
}

} // namespace

int DDSFormatCode(const PixelFormat& format) {
    for (uint32_t kind : {PIXELS_RGB, PIXELS_LUMINANCE}) {
        if (!(format.flags & kind)) continue;
        for (const auto& row : MASK_CODES)
            if (row.kind == kind && row.bitCount == format.bitCount && row.masks == format.masks) return row.code;
        return 0;
    }
    if (format.flags & PIXELS_ALPHA_ONLY) return format.bitCount == 8 ? CODE_A8 : 0;
    for (const auto& row : FOURCC_CODES)
        if ((format.flags & PIXELS_FOURCC) && row.fourCC == format.fourCC) return row.code;
    return 0;
}

std::optional<ReadFormat> FindReadFormat(int formatCode) {
    if (formatCode == 0) return {};
    for (const auto& row : READ_FORMATS)
        if (std::ranges::count(row.codes, formatCode))
            return ReadFormat{row.stored, row.widened == TEXTURE_UNDEFINED ? row.stored : row.widened, row.filter,
                              row.opaque};
    return {};
}

std::optional<WriteFormat> FindWriteFormat(TextureFormat format) {
    constexpr uint32_t PIXELS_RGBA = PIXELS_RGB | PIXELS_HAVE_ALPHA;
    switch (format) {
    case TEXTURE_RGB: return Masked(PIXELS_RGB, 24, RGB_MASKS);
    case TEXTURE_RGBA: return Masked(PIXELS_RGBA, 32, RGBA_MASKS);
    case TEXTURE_RGBA8_UINT: return Extended(30, Masked(PIXELS_RGBA, 32, RGBA_MASKS));
    case TEXTURE_BGRA: return Masked(PIXELS_RGBA, 32, BGRA_MASKS);
    case TEXTURE_R16_UNORM:
    case TEXTURE_R16_UINT: return Masked(PIXELS_LUMINANCE, 16, R16_MASKS);
    case TEXTURE_RGBA16_SFLOAT: return Named(FOURCC_RGBA16_FLOAT);
    case TEXTURE_R32_SFLOAT: return Named(FOURCC_R32_FLOAT);
    case TEXTURE_RGBA32_SFLOAT: return Named(FOURCC_RGBA32_FLOAT);
    case TEXTURE_BC1: return Named(FourCC("DXT1"));
    case TEXTURE_BC1_RGBA: return Named(FourCC("DXT1"), PIXELS_HAVE_ALPHA);
    case TEXTURE_BC2:
    case TEXTURE_BC2_SRGB: return Named(FourCC("DXT3"));
    case TEXTURE_BC3: return Named(FourCC("DXT5"));
    case TEXTURE_BC4: return Extended(80);
    case TEXTURE_BC4_SNORM: return Extended(81);
    case TEXTURE_BC5: return Extended(83);
    case TEXTURE_BC5_SNORM: return Extended(84);
    case TEXTURE_BC6H_UFLOAT: return Extended(95);
    case TEXTURE_BC6H_SFLOAT: return Extended(96);
    case TEXTURE_BC7: return Extended(98);
    case TEXTURE_BC7_SRGB: return Extended(99);
    default: return {};
    }
}

} // namespace BrelkEngine::DDS
