#include "Editor/AssetEditor/TextureInfo.h"

#include "Classes/Images/Color.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Images/TextureFormatName.h"
#include "Classes/Materials/Texture.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <gtest/gtest.h>

namespace BrelkEngine::Testing {
namespace {

using Editor::TextureInfo;

/// Layer i is filled with the red value 40 i.
TextureInfo MakeInfo(TextureType type, iVec2 size, int layers, TextureFormat format = TEXTURE_RGBA) {
    MipChain images;
    for (int i = 0; i < layers; ++i) {
        const auto image = CreatePixmap(size);
        image->Fill(Rgba(40 * i, 0, 0));
        images.push_back(image->Convert(format));
    }
    return TextureInfo(type, images, layers);
}

TEST(TextureInfo, BuiltMipmapsSurviveSavingAndLoading) {
    const struct {
        TextureType type;
        iVec2 size;
        int layers;
        TextureFormat format;
        int levels, images;
    } cases[] = {
        {TEXTURE_2D, {256, 128}, 1, TEXTURE_RGBA, 9, 9}, {TEXTURE_2D, {64, 16}, 1, TEXTURE_BC1, 3, 3},
        {TEXTURE_CUBE, {8, 8}, 6, TEXTURE_RGBA, 4, 24},  {TEXTURE_3D, {16, 16}, 4, TEXTURE_RGBA, 5, 9},
        {TEXTURE_3D, {16, 16}, 2, TEXTURE_BC3, 3, 4},
    };
    const TempFolder folder;
    for (const auto& [type, size, layers, format, levels, images] : cases) {
        SCOPED_TRACE(TextureFormatName(format) + " of type " + String(int(type)));
        TextureInfo info = MakeInfo(type, size, layers, format);
        ASSERT_TRUE(info.BuildMipmaps());
        ASSERT_TRUE(info.Save(folder / "a.dds"));
        const auto texture = LoadTexture(folder / "a.dds", LOAD_UNMANAGED);
        ASSERT_TRUE(texture);

        TextureInfo loaded(*texture);
        EXPECT_EQ(loaded.CountMipmaps(), levels);
        EXPECT_EQ(std::ssize(loaded.GetPixmaps()), images);
        EXPECT_FALSE(loaded.GetTexturePixmap(levels, 0) || loaded.GetTexturePixmap(0, -1) ||
                     loaded.GetTexturePixmap(0, layers));
        if (type == TEXTURE_CUBE) {
            EXPECT_EQ(Red(loaded.GetTexturePixmap(2, 3)->ReadPixel(1, 1)), 120);
        }
        ASSERT_TRUE(loaded.ClearMipmaps());
        EXPECT_EQ(std::ssize(loaded.GetPixmaps()), layers);
    }
}

TEST(TextureInfo, VolumeSlicesAreAveragedInTheirOwnType) {
    for (const TextureFormat format : {TEXTURE_R16_SFLOAT, TEXTURE_RGBA32_SFLOAT}) {
        const MipChain slices = {CreatePixmap(4, 4, format), CreatePixmap(4, 4, format)};
        slices[0]->Fill(Vec4(-3));
        slices[1]->Fill(Vec4(8));
        TextureInfo info(TEXTURE_3D, slices, 2);
        ASSERT_TRUE(info.BuildMipmaps());
        EXPECT_FLOAT_EQ(info.GetTexturePixmap(2)->Sample(iVec2(0, 0)).x, 2.5f);
    }
}

TEST(TextureInfo, CompressingDropsTheLevelsBelowOneBlock) {
    const TempFolder folder;
    for (const auto& [type, layers] : {std::pair(TEXTURE_2D, 1), {TEXTURE_CUBE, 6}, {TEXTURE_3D, 4}}) {
        TextureInfo info = MakeInfo(type, {16, type == TEXTURE_2D ? 4 : 16}, layers);
        ASSERT_TRUE(info.BuildMipmaps() && info.Convert(TEXTURE_BC1));
        EXPECT_EQ(info.CountMipmaps(), 3);
        EXPECT_EQ(info.CountLayers(), layers);
        EXPECT_TRUE(info.Save(folder / "a.dds"));
    }
}

TEST(TextureInfo, AnyByteFormatCanFollowAnyOther) {
    constexpr TextureFormat formats[] = {TEXTURE_R8,  TEXTURE_RG8, TEXTURE_RGB, TEXTURE_BGRA,
                                         TEXTURE_BC1, TEXTURE_BC3, TEXTURE_BC4, TEXTURE_BC5};
    for (const TextureFormat from : formats) {
        for (const TextureFormat to : formats) {
            SCOPED_TRACE(TextureFormatName(from) + " to " + TextureFormatName(to));
            TextureInfo info = MakeInfo(TEXTURE_CUBE, {4, 4}, 6);
            ASSERT_TRUE(info.Convert(from) && info.Convert(to) && info.Convert(TEXTURE_RGBA));
            EXPECT_NEAR(Red(info.GetTexturePixmap(0, 5)->ReadPixel(0, 0)), 200, 8);
        }
    }
}

TEST(TextureInfo, AFailedOperationSaysWhyAndChangesNothing) {
    const PrintCapture printed;
    TextureInfo odd = MakeInfo(TEXTURE_2D, {30, 16}, 1);
    EXPECT_FALSE(odd.BuildMipmaps());
    EXPECT_TRUE(printed.Contains("Error: Mipmaps require power-of-two sized images."));

    TextureInfo packed(TEXTURE_2D, {CreatePixmap(8, 8, TEXTURE_A2B10G10R10_UINT)}, 1);
    EXPECT_FALSE(packed.BuildMipmaps() || packed.Convert(TEXTURE_BC1));
    EXPECT_FALSE(packed.edited);
    EXPECT_EQ(packed.CountMipmaps(), 1);
    EXPECT_FALSE(TextureInfo(TEXTURE_2D, {}, 1).BuildMipmaps());
}

TEST(TextureFormatName, FollowsTheVulkanNumbers) {
    const std::pair<int, const char*> cases[] = {
        {0, "0"},
        {9, "R8_UNORM"},
        {44, "B8G8R8A8_UNORM"},
        {64, "A2B10G10R10_UNORM_PACK32"},
        {97, "R16G16B16A16_SFLOAT"},
        {109, "R32G32B32A32_SFLOAT"},
        {129, "D24_UNORM_S8_UINT"},
        {144, "BC6H_SFLOAT_BLOCK"},
        {500, "500"},
    };
    for (const auto& [format, name] : cases) EXPECT_EQ(TextureFormatName(format), name);
}

} // namespace
} // namespace BrelkEngine::Testing
