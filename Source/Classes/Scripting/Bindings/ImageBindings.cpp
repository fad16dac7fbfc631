#include "Classes/Files/Buffer.h"
#include "Classes/Images/Font.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Images/SaveTexture.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {
namespace {

/// Scripts count levels and faces from 1.
std::shared_ptr<Pixmap> LoadNumberedPixmap(const WString& path, int mipmap, int face, int flags) {
    return LoadPixmap(path, Max(mipmap, 0) - 1, Max(face, 0) - 1, flags);
}

/// Skips the entries that are not pixmaps.
bool SavePixmapsOfTable(const WString& path, TextureType type, const std::vector<Reference>& entries, int layers,
                        int flags) {
    std::vector<std::shared_ptr<Pixmap>> mipchain;
    for (const Reference& entry : entries)
        if (auto pixmap = ToObject<Pixmap>(entry)) mipchain.push_back(std::move(pixmap));
    return !mipchain.empty() && SaveTexture(path, type, mipchain, layers, flags);
}

void BindPixmap() {
    Class<Pixmap, Asset>("PixmapClass")
        .Method("WritePixel", Overload<int, int, uint32_t>(&Pixmap::WritePixel))
        .Method("WritePixel", Overload<int, int, const Vec4&>(&Pixmap::WritePixel))
        .Method("ReadPixel", &Pixmap::ReadPixel)
        .Method("CopyRect", &Pixmap::CopyRect)
        .Method("Convert", &Pixmap::Convert, nullptr)
        .Method("Downsample", &Pixmap::Downsample)
        .Property("pixels", [](Pixmap& pixmap) { return pixmap.pixels; })
        .Property("size", [](Pixmap& pixmap) { return pixmap.size; })
        .Property("blocksize", [](Pixmap& pixmap) { return pixmap.blocksize; })
        .Property("format", [](Pixmap& pixmap) { return pixmap.format; })
        .Debug([](Pixmap& pixmap, const Table& table) {
            table.Set("size", pixmap.size);
            table.Set("format", pixmap.format);
            table.Set("blocksize", pixmap.blocksize);
            table.Set("blocks", pixmap.blocks);
            table.Set("pixels", pixmap.pixels);
        });

    Function("LoadPixmap", &LoadNumberedPixmap, 1, 1, LOAD_DEFAULT);
    Function(
        "CreatePixmap", [](int width, int height, TextureFormat format) { return CreatePixmap(width, height, format); },
        TEXTURE_RGBA);
    Function(
        "CreatePixmap", [](const iVec2& size, TextureFormat format) { return CreatePixmap(size, format); },
        TEXTURE_RGBA);
    Function("SaveTexture", &SavePixmapsOfTable, 1, SAVE_DEFAULT);

    Function("Rgba", &Rgba);
    Function("Red", &Red);
    Function("Green", &Green);
    Function("Blue", &Blue);
    Function("Alpha", &Alpha);
}

} // namespace

void BindImages() {
    BindPixmap();

    Class<Font, Asset>("Font").Method("GetHeight", &Font::GetHeight);
    Function("LoadFont", [](const WString& path, int flags) { return LoadFont(path, flags); }, LOAD_DEFAULT);

    Constants({BRELK_CONSTANT(TEXTURE_2D), BRELK_CONSTANT(TEXTURE_3D), BRELK_CONSTANT(TEXTURE_CUBE)});
    Constants({BRELK_CONSTANT(TEXTURE_RGB), BRELK_CONSTANT(TEXTURE_RGB8), BRELK_CONSTANT(TEXTURE_BGR),
               BRELK_CONSTANT(TEXTURE_BGR8), BRELK_CONSTANT(TEXTURE_RGBA), BRELK_CONSTANT(TEXTURE_RGBA8),
               BRELK_CONSTANT(TEXTURE_BGRA), BRELK_CONSTANT(TEXTURE_BGRA8), BRELK_CONSTANT(TEXTURE_R16),
               BRELK_CONSTANT(TEXTURE_RGBA16), BRELK_CONSTANT(TEXTURE_BC1), BRELK_CONSTANT(TEXTURE_DXT1),
               BRELK_CONSTANT(TEXTURE_BC3), BRELK_CONSTANT(TEXTURE_DXT5), BRELK_CONSTANT(TEXTURE_BC5),
               BRELK_CONSTANT(TEXTURE_BC7), BRELK_CONSTANT(TEXTURE_DEPTH)});
    Constants({
        {"VK_FORMAT_R8G8_UNORM", TEXTURE_RG8},
        {"VK_FORMAT_R8G8B8_UNORM", TEXTURE_RGB8},
        {"VK_FORMAT_B8G8R8_UNORM", TEXTURE_BGR8},
        {"VK_FORMAT_R8G8B8A8_UNORM", TEXTURE_RGBA8},
        {"VK_FORMAT_R8G8B8A8_UINT", TEXTURE_RGBA8_UINT},
        {"VK_FORMAT_B8G8R8A8_UNORM", TEXTURE_BGRA8},
        {"VK_FORMAT_R16_UNORM", TEXTURE_R16_UNORM},
        {"VK_FORMAT_R16_SNORM", TEXTURE_R16_SNORM},
        {"VK_FORMAT_BC3_UNORM_BLOCK", TEXTURE_BC3},
        {"VK_FORMAT_BC5_UNORM_BLOCK", TEXTURE_BC5},
    });
}

} // namespace BrelkEngine::Lua
