#include "Classes/Images/TextureFormatName.h"

namespace BrelkEngine {
namespace {

constexpr const char* BYTE_TYPES = "UNORM SNORM USCALED SSCALED UINT SINT SRGB";
constexpr const char* SHORT_TYPES = "UNORM SNORM USCALED SSCALED UINT SINT SFLOAT";

/// From number 1 on: every layout of a row comes with every type, in order.
constexpr struct {
    const char *layouts, *types, *suffix;
} FAMILIES[] = {
    {"R4G4", "UNORM", "_PACK8"},
    {"R4G4B4A4 B4G4R4A4 R5G6B5 B5G6R5 R5G5B5A1 B5G5R5A1 A1R5G5B5", "UNORM", "_PACK16"},
    {"R8 R8G8 R8G8B8 B8G8R8 R8G8B8A8 B8G8R8A8", BYTE_TYPES, ""},
    {"A8B8G8R8", BYTE_TYPES, "_PACK32"},
    {"A2R10G10B10 A2B10G10R10", "UNORM SNORM USCALED SSCALED UINT SINT", "_PACK32"},
    {"R16 R16G16 R16G16B16 R16G16B16A16", SHORT_TYPES, ""},
    {"R32 R32G32 R32G32B32 R32G32B32A32 R64 R64G64 R64G64B64 R64G64B64A64", "UINT SINT SFLOAT", ""},
    {"B10G11R11 E5B9G9R9", "UFLOAT", "_PACK32"},
    {"D16", "UNORM", ""},
    {"X8_D24", "UNORM", "_PACK32"},
    {"D32", "SFLOAT", ""},
    {"S8 D16_UNORM_S8 D24_UNORM_S8 D32_SFLOAT_S8", "UINT", ""},
    {"BC1_RGB BC1_RGBA BC2 BC3", "UNORM SRGB", "_BLOCK"},
    {"BC4 BC5", "UNORM SNORM", "_BLOCK"},
    {"BC6H", "UFLOAT SFLOAT", "_BLOCK"},
    {"BC7", "UNORM SRGB", "_BLOCK"},
};

} // namespace

String TextureFormatName(int format) {
    int number = 1;
    for (const auto& family : FAMILIES)
        for (const String& layout : String(family.layouts).Split(" "))
            for (const String& type : String(family.types).Split(" "))
                if (number++ == format) return layout + "_" + type + family.suffix;
    return String(format);
}

} // namespace BrelkEngine
