#include "Classes/Core/Report.h"
#include "Classes/Images/Bitmap.h"
#include "Classes/Images/TextureTarget.h"
#include "Tests/Images/Support/ImageFixtures.h"

#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;
using testing::ThrowsMessage;

TEST(TextureFormat, SizesCountWholeBlocksWithoutWrapping) {
    const struct {
        int width, height, depth, format;
        uint64_t bytes;
    } cases[] = {
        {2, 2, 1, TEXTURE_DEPTH, 16},
        {3, 1, 1, TEXTURE_RGB, 9},
        {1, 1, 1, TEXTURE_D32_S8, 5},
        {2, 2, 2, TEXTURE_RGB16_SSCALED, 48},
        {1, 1, 1, TEXTURE_BC1, 8},
        {5, 5, 2, TEXTURE_BC5, 128},
        {65536, 65536, 1, TEXTURE_BC3, 1ull << 32},
        {INT_MAX, INT_MAX, INT_MAX, TEXTURE_RGBA, UINT64_MAX},
    };
    for (const auto& [width, height, depth, format, bytes] : cases)
        EXPECT_EQ(TextureMemorySize(width, height, depth, format), bytes) << format;
    for (int unknown : {0, 3, 27, 125, 147, -1003})
        EXPECT_THROW(TextureMemorySize(1, 1, 1, unknown), ReportedError) << unknown;
}

TEST(Pixmap, CreationChecksSidesAndSharesTheBuffer) {
    EXPECT_FALSE(CreatePixmap(0, 5));
    EXPECT_FALSE(CreatePixmap(6, 8, TEXTURE_BC1));
    EXPECT_EQ(CreatePixmap(3, 3, TEXTURE_BC1)->blocks, iVec2(1));
    EXPECT_THAT([] { CreatePixmap(2, 2, TEXTURE_RGBA, CreateBuffer(15)); },
                ThrowsMessage<ReportedError>("Incorrect buffer size."));

    const auto buffer = CreateBuffer(16);
    const auto pixmap = CreatePixmap(2, 2, TEXTURE_RGBA, buffer);
    EXPECT_EQ(pixmap->pixels, buffer);
    EXPECT_NE(pixmap->Clone()->pixels, buffer);

    buffer->Resize(4);
    EXPECT_THROW(pixmap->ReadPixel(1, 1), ReportedError);
    EXPECT_THROW(pixmap->Convert(TEXTURE_BC1), ReportedError);
}

TEST(Pixmap, ColoursAreStoredAndSampledInTheFormatsOwnScale) {
    const struct {
        TextureFormat format;
        Vec4 written;
        ByteList stored;
        Vec4 sampled;
    } cases[] = {
        {TEXTURE_RGBA, {1.2f, -0.1f, 0.5f, 1}, {255, 0, 128, 255}, {1, 0, 128 / 255.0f, 1}},
        {TEXTURE_BGR, {1, 0, 0, 0}, {255, 0, 0}, {1, 0, 0, 1}},
        {TEXTURE_RG16_UNORM, {1000.4f, 1e6f, 5, 5}, BytesOf<uint16_t>({1000, 65535}), {1000, 65535, 0, 0}},
        {TEXTURE_RG16_SFLOAT, {0.5f, -2, 9, 9}, BytesOf<uint16_t>({0x3800, 0xC000}), {0.5f, -2, 0, 1}},
        {TEXTURE_R32_SINT, {-2.5f, 0, 0, 0}, BytesOf({-3}), {-3, 0, 0, 0}},
        {TEXTURE_RGB32_SFLOAT, {1.5f, -2, 3, 4}, BytesOf({1.5f, -2.0f, 3.0f}), {1.5f, -2, 3, 1}},
        {TEXTURE_R16_SINT, {5, 5, 5, 5}, {0, 0}, {0, 0, 0, 1}},
    };
    for (const auto& [format, written, stored, sampled] : cases) {
        const auto pixmap = CreatePixmap(3, 1, format);
        pixmap->Fill(written);
        EXPECT_EQ(BytesOf(pixmap->ExtractRect(2, 0, 1, 1)), stored) << format;
        EXPECT_EQ(pixmap->Sample(iVec2(7, -3)), sampled) << format;
    }
}

TEST(Pixmap, ColourWordsPadMissingChannelsAndRefuseWidePixels) {
    EXPECT_EQ(MakePixmap(2, 1, TEXTURE_R8, {0, 7})->ReadPixel(1, 0), Rgba(7, 0, 0, 255));
    EXPECT_EQ(MakePixmap(1, 1, TEXTURE_R16_UNORM, {1, 2})->ReadPixel(0, 0), 0x201u);
    EXPECT_EQ(MakePixmap(1, 1, TEXTURE_R16, {0, 0x3C})->ReadPixel(0, 0), std::bit_cast<uint32_t>(1.0f));
    EXPECT_THAT([] { CreatePixmap(2, 2)->ReadPixel(2, 0); }, ThrowsMessage<ReportedError>("Read pixel out of bounds."));
    EXPECT_THAT([] { CreatePixmap(2, 2)->WritePixel(0, -1, 0u); },
                ThrowsMessage<ReportedError>("Write pixel out of bounds."));
    EXPECT_THROW(CreatePixmap(4, 4, TEXTURE_BC1)->ReadPixel(0, 0), ReportedError);
    EXPECT_NO_THROW(CreatePixmap(4, 4, TEXTURE_BC7)->Fill(1u));
}

TEST(Pixmap, SamplingInterpolatesBetweenTexelCentres) {
    const auto pixmap = MakePixmap(2, 2, TEXTURE_R32_SFLOAT, BytesOf({0.0f, 4.0f, 8.0f, 20.0f}));
    const struct {
        float u, v, value;
    } cases[] = {{0.25f, 0.25f, 0}, {0.5f, 0.5f, 8}, {0.375f, 0.25f, 1}, {9, 1e30f, 20}, {-1, 0.5f, 4}};
    for (const auto& [u, v, value] : cases) EXPECT_FLOAT_EQ(pixmap->Sample(u, v).x, value) << u << ", " << v;
}

TEST(Pixmap, ConversionGivesTheExpectedBytes) {
    const ByteList rgba = {10, 20, 30, 40};
    const struct {
        TextureFormat from;
        ByteList source;
        TextureFormat to;
        ByteList expected;
    } cases[] = {
        {TEXTURE_RGBA, rgba, TEXTURE_R8, {10}},
        {TEXTURE_RGBA, rgba, TEXTURE_RGB, {10, 20, 30}},
        {TEXTURE_RGBA, rgba, TEXTURE_BGRA, {30, 20, 10, 40}},
        {TEXTURE_BGRA, rgba, TEXTURE_R8, {30}},
        {TEXTURE_BGR, {30, 20, 10}, TEXTURE_RGBA, {10, 20, 30, 255}},
        {TEXTURE_RG8, {10, 20}, TEXTURE_RGB, {10, 20, 0}},
        {TEXTURE_R8, {200}, TEXTURE_R16_UNORM, BytesOf<uint16_t>({51400})},
        {TEXTURE_R16_UNORM, BytesOf<uint16_t>({500}), TEXTURE_RGBA, {1, 1, 1, 255}},
        {TEXTURE_RG16_UNORM, BytesOf<uint16_t>({2570, 65535}), TEXTURE_RGBA, {10, 255, 0, 255}},
        {TEXTURE_RGBA, rgba, TEXTURE_RGBA16_UNORM, BytesOf<uint16_t>({2570, 5140, 7710, 10280})},
        {TEXTURE_RGB16_UNORM, BytesOf<uint16_t>({1, 2, 3}), TEXTURE_RGBA16_UNORM, BytesOf<uint16_t>({1, 2, 3, 65535})},
        {TEXTURE_R32_SFLOAT, BytesOf({0.5f}), TEXTURE_BGRA, {128, 128, 128, 255}},
        {TEXTURE_RGB32_SFLOAT, BytesOf({-2.0f, 7.0f, 0.2f}), TEXTURE_RGBA, {0, 255, 51, 255}},
        {TEXTURE_R32_SFLOAT, BytesOf({0.25f}), TEXTURE_RGBA16, BytesOf<uint16_t>({0x3400, 0, 0, 0x3C00})},
        {TEXTURE_RGB16_SFLOAT, BytesOf<uint16_t>({0x4400, 1, 0}), TEXTURE_RGBA16,
         BytesOf<uint16_t>({0x4400, 1, 0, 0x3C00})},
        {TEXTURE_RGB32_SFLOAT, BytesOf({9.0f, -1.0f, 3.0f}), TEXTURE_RGBA32_SFLOAT, BytesOf({9.0f, -1.0f, 3.0f, 1.0f})},
        {TEXTURE_RGB, {255, 0, 0}, TEXTURE_R16, BytesOf<uint16_t>({0x3C00})},
        {TEXTURE_R5G6B5, BytesOf<uint16_t>({10 << 11 | 63 << 5 | 1}), TEXTURE_RGBA, {82, 255, 8, 255}},
        {TEXTURE_A1R5G5B5, BytesOf<uint16_t>({10 << 10 | 31 << 5 | 1}), TEXTURE_BGRA, {8, 255, 82, 0}},
        {TEXTURE_RGBA4, BytesOf<uint16_t>({0x1F3A}), TEXTURE_RGBA, {17, 255, 51, 170}},
        {TEXTURE_A2B10G10R10, BytesOf<uint32_t>({2u << 30 | 1023 << 20 | 205}), TEXTURE_RGBA, {51, 0, 255, 170}},
        // No conversion exists.
        {TEXTURE_RGBA, rgba, TEXTURE_RGBA8_SRGB, {}},
        {TEXTURE_RGBA8_SRGB, rgba, TEXTURE_RGB, {}},
        {TEXTURE_BGRA, rgba, TEXTURE_BC1, {}},
        {TEXTURE_RGB, {1, 2, 3}, TEXTURE_BC7, {}},
        {TEXTURE_BC6H_UFLOAT, ByteList(16), TEXTURE_BGRA, {}},
    };
    for (const auto& [from, source, to, expected] : cases)
        EXPECT_EQ(BytesOf(MakePixmap(1, 1, from, source)->Convert(to)), expected) << from << " to " << to;
}

TEST(Pixmap, ConversionFillsOnlyAMatchingDestination) {
    const auto source = MakeNoise(4, 4, TEXTURE_BC3), destination = CreatePixmap(4, 4, TEXTURE_BGRA);
    EXPECT_EQ(source->Convert(TEXTURE_BGRA, destination), destination);
    EXPECT_EQ(LargestDifference(source, destination), 0);
    EXPECT_THROW(source->Convert(TEXTURE_RGBA, destination), ReportedError);
    EXPECT_THROW(source->Convert(TEXTURE_RGBA, CreatePixmap(4, 8)), ReportedError);
    EXPECT_FALSE(CreatePixmap(6, 6)->Convert(TEXTURE_BC1));
}

TEST(Pixmap, ResizingCoversTheWholeImage) {
    const struct {
        iVec2 from;
        ByteList source;
        iVec2 to;
        ByteList expected;
    } cases[] = {
        {{4, 2}, {1, 2, 0, 0, 2, 2, 1, 1}, {2, 1}, {2, 1}},
        {{6, 1}, {0, 10, 20, 30, 40, 50}, {2, 1}, {10, 40}},
        {{2, 1}, {0, 100}, {4, 1}, {0, 25, 75, 100}},
        {{1, 4}, {0, 10, 20, 30}, {1, 2}, {5, 25}},
        {{1, 1}, {0}, {0, 4}, {}},
    };
    for (const auto& [from, source, to, expected] : cases)
        EXPECT_EQ(BytesOf(MakePixmap(from.x, from.y, TEXTURE_R8, source)->Resize(to.x, to.y)), expected) << from;

    const auto colors = MakePixmap(2, 2, TEXTURE_RGB, {0, 10, 255, 4, 10, 255, 8, 10, 255, 12, 30, 255});
    EXPECT_EQ(BytesOf(colors->Resize(1, 1)), ByteList({6, 15, 255}));

    const auto half = CreatePixmap(2, 1, TEXTURE_R8_SNORM);
    EXPECT_TRUE(MakePixmap(4, 1, TEXTURE_R8_SNORM, BytesOf<int8_t>({-10, 20, -40, -20}))->Downsample(half));
    EXPECT_EQ(BytesOf(half), BytesOf<int8_t>({5, -30}));
    EXPECT_FALSE(CreatePixmap(3, 4)->Downsample(CreatePixmap(1, 2)));
    EXPECT_FALSE(CreatePixmap(4, 4, TEXTURE_RGBA8_SRGB)->Resize(3, 3));
}

TEST(Pixmap, RectanglesAreClippedWithoutShiftingTheirPixels) {
    const auto source = MakePixmap(3, 2, TEXTURE_R8, {1, 2, 3, 4, 5, 6});
    const struct {
        iVec2 from, to;
        ByteList expected;
    } cases[] = {
        {{0, 0}, {0, 0}, {1, 2, 4, 5}},
        {{1, 0}, {1, 1}, {0, 0, 0, 2}},
        {{1, 0}, {-1, -1}, {6, 0, 0, 0}},
        {{-1, 1}, {0, 0}, {0, 4, 0, 0}},
        {{0, 0}, {INT_MAX, INT_MIN}, {0, 0, 0, 0}},
    };
    for (const auto& [from, to, expected] : cases) {
        const auto destination = CreatePixmap(2, 2, TEXTURE_R8);
        EXPECT_EQ(source->CopyRect(from.x, from.y, 2, 2, destination, to.x, to.y), expected != ByteList(4));
        EXPECT_EQ(BytesOf(destination), expected) << from << " to " << to;
    }

    const auto stretched = CreatePixmap(2, 2, TEXTURE_R8);
    EXPECT_TRUE(source->StretchRect(0, 0, 3, 2, stretched, -1, 1, 3, 2));
    EXPECT_THAT(BytesOf(stretched), ElementsAre(0, 0, 2, 3));

    const auto column = MakePixmap(1, 3, TEXTURE_R8, {1, 2, 3});
    column->CopyRect(0, 0, 1, 2, column, 0, 1);
    EXPECT_THAT(BytesOf(column), ElementsAre(1, 1, 2));
    EXPECT_FALSE(source->CopyRect(0, 0, 1, 1, CreatePixmap(2, 2), 0, 0));
    EXPECT_FALSE(source->ExtractRect(2, 1, 2, 1));
}

TEST(Pixmap, CompressedRectanglesMoveWholeBlocks) {
    const auto source = MakeNoise(12, 8, TEXTURE_BC1);
    EXPECT_EQ(
        LargestDifference(source->ExtractRect(4, 4, 8, 4), source->Convert(TEXTURE_RGBA)->ExtractRect(4, 4, 8, 4)), 0);
    EXPECT_FALSE(source->ExtractRect(2, 0, 4, 4));
}

TEST(Pixmap, NormalMapsLeanAwayFromRisingGround) {
    const auto flat = CreatePixmap(1, 1, TEXTURE_R8);
    EXPECT_THAT(BytesOf(flat->BuildNormalMap(1, TEXTURE_RGB)), ElementsAre(127, 254, 127));
    EXPECT_THAT(BytesOf(flat->BuildNormalMap(1, TEXTURE_RGBA)), ElementsAre(127, 255, 127, 0));
    EXPECT_FALSE(flat->BuildNormalMap(1, TEXTURE_BGRA));

    // Slopes of 45 degrees: 127 x sin 45 is 90.
    EXPECT_EQ(MakePixmap(3, 1, TEXTURE_R8, {0, 51, 102})->BuildNormalMap(5, TEXTURE_RGB)->ReadPixel(1, 0),
              Rgba(37, 217, 127));
    const auto halves = MakePixmap(1, 3, TEXTURE_R16, BytesOf<uint16_t>({0, 0x3800, 0x3C00}));
    EXPECT_EQ(halves->BuildNormalMap(2, TEXTURE_RGB)->ReadPixel(0, 1), Rgba(127, 217, 37));

    const auto normals = MakePixmap(2, 1, TEXTURE_RGBA, {128, 128, 0, 0, 255, 128, 0, 0});
    EXPECT_TRUE(normals->ReconstructNormalZ());
    EXPECT_THAT(BytesOf(normals), ElementsAre(128, 128, 255, 255, 255, 128, 128, 255));
}

TEST(Pixmap, ColorizeScalesRedWhereverItIsStored) {
    const auto pixmap = MakePixmap(1, 1, TEXTURE_BGRA, {100, 100, 100, 100});
    for (const char* bad : {R"({"color": [1, 1, 1]})", R"({"color": [1, 1, 1, "x"]})", "[]"})
        EXPECT_FALSE(pixmap->ApplyFilter("Colorize", Json::parse(bad)));
    const Json parameters = {{"color", {0.5, 3, 1, 1}}};
    EXPECT_FALSE(pixmap->ApplyFilter("Blur", parameters));
    EXPECT_TRUE(pixmap->ApplyFilter("Colorize", parameters));
    EXPECT_THAT(BytesOf(pixmap), ElementsAre(100, 255, 50, 100));
}

TEST(Pixmap, TheBitmapIsPremultipliedAndKeptUntilAPixelChanges) {
    const auto pixmap = MakePixmap(2, 1, TEXTURE_RGBA, {0x10, 0x20, 0x30, 255, 255, 0, 0x40, 0x80});
    const auto bitmap = pixmap->GetBitmap();
    EXPECT_THAT(bitmap->pixels, ElementsAre(0xFF102030, 0x80800020));
    EXPECT_EQ(pixmap->GetBitmap(), bitmap);
    pixmap->WritePixel(0, 0, 0u);
    EXPECT_EQ(pixmap->GetBitmap()->pixels[0], 0u);
    EXPECT_FALSE(CreatePixmap(4, 4, TEXTURE_BC6H_UFLOAT)->GetBitmap());
}

TEST(Pixmap, TheBitmapOfASingleChannelIsGrey) {
    EXPECT_THAT(MakePixmap(2, 1, TEXTURE_R8, {0x80, 0x13})->GetBitmap()->pixels, ElementsAre(0xFF808080, 0xFF131313));
}

TEST(Pixmap, TexturesAreSharedPerFilterWhileHeld) {
    // This layer never looks inside a texture, so any distinct address will do for one.
    SetTextureFactory([](const PixmapPtr&, TextureFlags, TextureFilter, bool) {
        return std::reinterpret_pointer_cast<Texture>(std::make_shared<int>());
    });
    const auto pixmap = CreatePixmap(2, 2);
    auto linear = pixmap->GetTexture(TEXTUREFILTER_LINEAR);
    EXPECT_EQ(pixmap->GetTexture(TEXTUREFILTER_LINEAR), linear);
    EXPECT_NE(pixmap->GetTexture(TEXTUREFILTER_NEAREST), linear);
    EXPECT_EQ(CreateVirtualPixmap(linear, 2, 2, TEXTURE_RGBA)->GetTexture(TEXTUREFILTER_CUBIC), linear);
    EXPECT_EQ(linear.use_count(), 1);
    pixmap->Unload();
    EXPECT_NE(pixmap->GetTexture(TEXTUREFILTER_LINEAR), linear);
    SetTextureFactory(nullptr);
}

} // namespace
} // namespace BrelkEngine::Testing
