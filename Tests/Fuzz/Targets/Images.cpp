#include "Classes/Images/Font.h"
#include "Classes/Images/Icon.h"
#include "Classes/Images/SaveTexture.h"
#include "Classes/Materials/Texture.h"
#include "Tests/Engine/Loaders/Fixtures.h"
#include "Tests/Fuzz/FuzzTarget.h"
#include "Tests/Fuzz/Targets/Frame.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"

namespace BrelkEngine::Testing {
namespace {

/// Larger pictures only cost time.
constexpr int LARGEST_SIDE = 128;

bool ReadPixmap(const std::string& bytes, int level = 0, int face = 0) {
    const auto pixmap = LoadPixmap(MakeStream(bytes), level, face);
    if (pixmap && Max(pixmap->size.x, pixmap->size.y) <= LARGEST_SIDE) pixmap->Convert(TEXTURE_RGBA);
    return pixmap != nullptr;
}

bool ReadTexture(const std::string& bytes) {
    const Frame frame;
    ReadPixmap(bytes);
    ReadPixmap(bytes, 1, 1);
    return LoadTexture(MakeStream(bytes)) != nullptr;
}

Seeds MakeDDSFiles() {
    Seeds seeds;
    const auto add = [&](TextureType type, TextureFormat format, int layers, int flags) {
        const std::vector images(layers, MakeNoise(8, 8, format));
        seeds.push_back(
            SavedBytes("seed.dds", [&](const String& path) { return SaveTexture(path, type, images, layers, flags); }));
    };
    for (const TextureFormat format : {TEXTURE_RGBA, TEXTURE_BC1, TEXTURE_BC2, TEXTURE_BC3, TEXTURE_BC4, TEXTURE_BC5,
                                       TEXTURE_BC6H_UFLOAT, TEXTURE_BC7, TEXTURE_RGBA16, TEXTURE_RGBA32_SFLOAT})
        add(TEXTURE_2D, format, 1, SAVE_DEFAULT);
    add(TEXTURE_2D, TEXTURE_RGBA, 1, SAVE_BUILD_MIPMAPS);
    add(TEXTURE_CUBE, TEXTURE_RGBA, 6, SAVE_BUILD_MIPMAPS);
    add(TEXTURE_3D, TEXTURE_RGBA, 2, SAVE_DEFAULT);
    return seeds;
}

Seeds MakeLegacyTextures() {
    return {MakeLegacyTexture(1, TEXTURE_RGBA8, 4, 3), MakeLegacyTexture(6, TEXTURE_BC3, 8, 4),
            MakeLegacyTexture(20, TEXTURE_BC3, 8, 4), MakeLegacyTexture(7, TEXTURE_RGB8, 2, 2, 4)};
}

bool ReadImage(const std::string& bytes) {
    static const auto plugin = LoadImagePlugin();
    return ReadPixmap(bytes);
}

Seeds MakeImages() {
    const std::vector<String> kinds[] = {
        {"png8:-"}, {"png24:-"}, {"png64:-"}, {"-interlace", "PNG", "png32:-"}, {"-type", "Grayscale", "png:-"},
        {"jpg:-"},  {"bmp:-"},   {"bmp3:-"},  {"-interlace", "JPEG", "jpg:-"},  {"-colorspace", "CMYK", "jpg:-"},
        {"tga:-"},  {"gif:-"},   {"hdr:-"},   {"-compress", "RLE", "tga:-"},    {"-colors", "4", "bmp3:-"}};
    Seeds seeds;
    for (std::vector<String> arguments : kinds) {
        arguments.back().pop_back();
        arguments.back() += FuzzFolder() / "seed";
        arguments.insert(arguments.begin(), {"rose:", "-resize", "12x8", "-strip"});
        RunImageMagick(arguments);
        seeds.push_back(ReadBytes(FuzzFolder() / "seed"));
    }
    return seeds;
}

bool ReadFont(const std::string& bytes) {
    const auto font = LoadFont(MakeStream(bytes));
    if (!font) return false;
    font->GetFamilyName();
    font->GetTextWidth("AB\nA?", 12);
    return font->GetAtlas(12) != nullptr;
}

/// A TrueType font whose "A" and "B" are triangles; real ones take too long to draw.
std::string MakeOutlineFont() {
    const auto words = [](std::initializer_list<size_t> values) {
        std::string bytes;
        for (const size_t value : values) bytes += {char(value >> 8), char(value)};
        return bytes;
    };
    const std::string triangle = words({1, 0, 0, 600, 700, 2, 0, 0x0101, 0x0100, 0, 0x0100, 0x0100, 0, 0x0200, 0});
    const std::pair<std::string, std::string> tables[] = {
        {"cmap", words({0, 1, 3, 1, 0, 12, 6, 14, 0, 'A', 2, 1, 2})},
        {"glyf", triangle + triangle},
        {"head", words({1, 0, 1, 0, 0, 0, 0x5f0f, 0x3cf5, 0, 1000}) + std::string(16, 0) +
                     words({0, 0, 600, 700, 0, 8, 2, 0, 0})},
        {"hhea", words({1, 0, 800, 0xff38, 0, 600, 0, 0, 600, 1, 0, 0, 0, 0, 0, 0, 0, 3})},
        {"hmtx", words({600, 0, 600, 0, 600, 0})},
        {"loca", words({0, 0, triangle.size() / 2, triangle.size()})},
        {"maxp", words({1, 0, 3, 3, 1, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0})}};

    std::string directory = words({1, 0, std::size(tables), 64, 2, 48}), contents;
    const size_t start = directory.size() + 16 * std::size(tables);
    for (const auto& [tag, table] : tables) {
        directory += tag + words({0, 0, 0, start + contents.size(), 0, table.size()});
        contents += table;
    }
    return directory + contents;
}

Seeds MakeFonts() {
    return {MakeOutlineFont(),
            "STARTFONT 2.1\nFONT a\nSIZE 12 72 72\nFONTBOUNDINGBOX 8 2 0 0\nSTARTPROPERTIES 3\nPIXEL_SIZE 12\n"
            "CHARSET_REGISTRY \"ISO10646\"\nCHARSET_ENCODING \"1\"\nENDPROPERTIES\nCHARS 1\nSTARTCHAR A\nENCODING 65\n"
            "SWIDTH 500 0\nDWIDTH 8 0\nBBX 8 2 0 0\nBITMAP\nF0\n0F\nENDCHAR\nENDFONT\n"};
}

bool ReadIcon(const std::string& bytes) {
    const auto icon = LoadIcon(MakeStream(bytes));
    return icon && icon->Rasterize(32.0f / Max(icon->size.x, icon->size.y));
}

const FuzzRegistration registration = {
    {"dds", {ReadTexture, MakeDDSFiles}},
    {"tex", {ReadTexture, MakeLegacyTextures}},
    {"image", {ReadImage, MakeImages}},
    {"font", {ReadFont, MakeFonts}},
    {"icon", {ReadIcon, [] { return FindSeeds(RepositoryFolder() + "/Data/Icons", ".svg"); }}},
};

} // namespace
} // namespace BrelkEngine::Testing
