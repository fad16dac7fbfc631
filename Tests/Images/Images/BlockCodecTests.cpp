#include "Libraries/BlockCodecs/BlockDecoders.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {
namespace {

PixmapPtr DecodeElsewhere(const PixmapPtr& pixmap) {
    const TempFolder folder;
    EXPECT_TRUE(pixmap->Save(folder / "blocks.dds", SAVE_QUIET));
    return DecodeWithPillow(folder / "blocks.dds");
}

TEST(BlockDecoders, BC7AgreesWithPillowInEveryModeAndPartition) {
    // Each row of blocks has one mode. The six bits after the mode, which hold the partition, count along the row.
    constexpr int MODES = 8, BLOCKS_PER_MODE = 256;
    const auto blocks = MakeNoise(4 * BLOCKS_PER_MODE, 4 * MODES, TEXTURE_BC7);
    for (int i = 0; i < MODES * BLOCKS_PER_MODE; ++i) {
        const int mode = i / BLOCKS_PER_MODE;
        const int noise = blocks->pixels->PeekShort(16 * i) << (mode + 7);
        blocks->pixels->PokeShort(16 * i, uint16_t(noise | (i % 64) << (mode + 1) | 1 << mode));
    }
    EXPECT_EQ(LargestDifference(blocks, DecodeElsewhere(blocks)), 0);

    blocks->pixels->PokeShort(16 * 100, 0x100);
    EXPECT_FALSE(blocks->Convert(TEXTURE_RGBA));
    EXPECT_FALSE(CreatePixmap(4, 4, TEXTURE_BC7)->Convert(TEXTURE_RGBA));
}

TEST(BlockDecoders, ArbitraryBlocksAgreeWithPillowWithinRounding) {
    for (TextureFormat format : {TEXTURE_BC2, TEXTURE_BC3, TEXTURE_BC5}) {
        const auto blocks = MakeNoise(64, 32, format);
        EXPECT_LE(LargestDifference(blocks, DecodeElsewhere(blocks)), 1) << format;
    }
}

TEST(BlockDecoders, PalettesRoundAsDefined) {
    const struct {
        TextureFormat format;
        ByteList block;
        uint32_t pixel;
    } cases[] = {
        {TEXTURE_BC1_RGBA, {0, 0, 255, 255, 3, 0, 0, 0}, Rgba(0, 0, 0, 0)},
        {TEXTURE_BC1, {0, 0, 255, 255, 3, 0, 0, 0}, Rgba(0, 0, 0, 255)},
        {TEXTURE_BC1, {0, 0, 255, 255, 2, 0, 0, 0}, Rgba(127, 127, 127)},
        {TEXTURE_BC1, {255, 255, 0, 0, 2, 0, 0, 0}, Rgba(170, 170, 170)},
        {TEXTURE_BC1, {25, 20 << 3, 0, 0, 0, 0, 0, 0}, Rgba(164, 0, 205)},
        {TEXTURE_BC4, {255, 0, 2, 0, 0, 0, 0, 0}, Rgba(218, 218, 218)},
        {TEXTURE_BC4, {10, 20, 7, 0, 0, 0, 0, 0}, Rgba(255, 255, 255)},
        {TEXTURE_BC4_SNORM, {0x7F, 0x80, 1, 0, 0, 0, 0, 0}, Rgba(0, 0, 0)},
        {TEXTURE_BC4_SNORM, {0, 0x80, 0, 0, 0, 0, 0, 0}, Rgba(127, 127, 127)},
    };
    for (const auto& [format, block, pixel] : cases)
        EXPECT_EQ(MakePixmap(4, 4, format, block)->Convert(TEXTURE_RGBA)->ReadPixel(0, 0), pixel) << format;
}

TEST(BlockDecoders, BC2FollowsTheChannelOrder) {
    const uint8_t faintRed[16] = {1, 0, 0, 0, 0, 0, 0, 0, 0, 0xF8};
    const ByteList expected[] = {{0, 0, 255, 17}, {255, 0, 0, 17}, {17, 255, 0, 0}, {17, 0, 0, 255}, {0, 0, 255, 17}};
    for (int order = 0; order < 5; ++order) {
        ByteList pixel(4);
        SetBC2ChannelOrder(order);
        DecodeBC2(1, 1, faintRed, pixel.data());
        EXPECT_EQ(pixel, expected[order]) << order;
    }
}

TEST(BlockDecoders, ImagesBelowOneBlockAreTheBlocksCorner) {
    for (TextureFormat format : {TEXTURE_BC1, TEXTURE_BC2, TEXTURE_BC3, TEXTURE_BC4, TEXTURE_BC5_SNORM, TEXTURE_BC7}) {
        const auto block = MakeNoise(4, 4, format);
        const auto corner = block->Convert(TEXTURE_RGBA)->ExtractRect(0, 0, 2, 3);
        EXPECT_EQ(LargestDifference(CreatePixmap(2, 3, format, block->pixels), corner), 0) << format;
    }
}

TEST(BlockEncoders, APhotographKeepsItsQuality) {
    const auto plugin = LoadImagePlugin();
    const auto photograph = LoadPixmap(PHOTOGRAPH, LOAD_QUIET)->Convert(TEXTURE_RGBA)->ExtractRect(200, 200, 256, 256);
    const std::pair<TextureFormat, double> cases[] = {{TEXTURE_BC1, 30}, {TEXTURE_BC3, 30}, {TEXTURE_BC7, 35}};
    for (const auto& [format, decibels] : cases) {
        const auto decoded = DecodeElsewhere(photograph->Convert(format));
        EXPECT_GT(ColorPsnr(decoded, photograph), decibels) << format;
        for (int i = 0; i < 256; ++i) ASSERT_EQ(Alpha(decoded->ReadPixel(i, i)), 255) << format;
    }
}

TEST(BlockEncoders, RampsSurviveAtEverySize) {
    const auto plugin = LoadImagePlugin();
    const struct {
        TextureFormat format, compared;
    } cases[] = {
        {TEXTURE_BC1, TEXTURE_RGB},      {TEXTURE_BC3, TEXTURE_RGBA}, {TEXTURE_BC4, TEXTURE_R8},
        {TEXTURE_BC4_SNORM, TEXTURE_R8}, {TEXTURE_BC5, TEXTURE_RG8},  {TEXTURE_BC5_SNORM, TEXTURE_RG8},
        {TEXTURE_BC7, TEXTURE_RGBA},
    };
    for (const iVec2 size : {iVec2(1, 1), iVec2(2, 3), iVec2(8, 2), iVec2(16, 8)}) {
        const auto ramp = CreatePixmap(size);
        for (int y = 0; y < size.y; ++y)
            for (int x = 0; x < size.x; ++x) ramp->WritePixel(x, y, Rgba(100 + 8 * x, 8 * x, 200, 250 - 12 * x));
        for (const auto& [format, compared] : cases)
            EXPECT_LE(LargestDifference(ramp->Convert(format)->Convert(compared), ramp->Convert(compared)), 6)
                << format << " at " << size;
    }
}

} // namespace
} // namespace BrelkEngine::Testing
