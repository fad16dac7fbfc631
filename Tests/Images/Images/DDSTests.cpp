#include "Classes/Images/Color.h"
#include "Classes/Images/DDSTextureLoader.h"
#include "Classes/Images/SaveTexture.h"
#include "Classes/Images/TextureTarget.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;
using Chain = std::vector<PixmapPtr>;

// Offsets in a file.
constexpr int SIZE_FIELD = 4, HEIGHT = 12, WIDTH = 16, DEPTH = 24, MIPMAP_COUNT = 28, CAPS2 = 112;
constexpr int DXGI_FORMAT = 128, DIMENSION = 132, ARRAY_SIZE = 140;

/// Stands in for a GPU texture.
struct RecordedTexture : Asset, TextureTarget {
    void BeginImage(const TextureDescription& value) override { description = value; }
    void ReceivePixels(const std::shared_ptr<Buffer>& pixels, int level, int layer) override {
        uploads[{level, layer}].assign(pixels->Bytes().begin(), pixels->Bytes().end());
    }
    void KeepPixmap(PixmapPtr pixmap) override { kept.push_back(pixmap); }
    void SetPreview(PixmapPtr pixmap) override { preview = pixmap; }

    TextureDescription description;
    std::map<std::pair<int, int>, ByteList> uploads; // by level and layer
    Chain kept;
    PixmapPtr preview;
};

std::shared_ptr<Buffer> Encode(TextureType type, const Chain& chain, int layers = 1, int flags = SAVE_DEFAULT) {
    const auto stream = CreateBufferStream(nullptr, "image.DDS");
    return SaveTexture(stream, type, chain, layers, flags) ? stream->GetBuffer() : nullptr;
}

PixmapPtr ReadImage(const std::shared_ptr<Buffer>& file, int level = 0, int face = 0) {
    return LoadPixmap(CreateBufferStream(file), level, face);
}

std::shared_ptr<RecordedTexture> ReadTexture(const std::shared_ptr<Buffer>& file, const WString& path = {}) {
    auto texture = std::make_shared<RecordedTexture>();
    return Core::DDSTextureLoader().Load(CreateBufferStream(file, path), texture, LOAD_KEEP_PIXMAPS) ? texture
                                                                                                     : nullptr;
}

Chain MakeLayers(int count, int width, int height, TextureFormat format) {
    Chain layers;
    for (int i = 0; i < count; ++i) layers.push_back(MakeNoise(width, height, format, i));
    return layers;
}

TEST(DDS, FilesFromImageMagickLoadAsItDecodesThem) {
    const TempFolder folder;
    const String path = folder / "foreign.dds";
    const struct {
        const char *compression, *size, *alpha;
        int tolerance;
    } cases[] = {
        {"none", "64x32!", "off", 0},  {"none", "64x32!", "copy", 0}, {"dxt1", "64x32!", "off", 2},
        {"dxt5", "64x32!", "copy", 2}, {"dxt1", "30x21!", "off", 2},
    };
    for (const auto& [compression, size, alpha, tolerance] : cases) {
        SCOPED_TRACE(String(compression) + " " + size);
        RunImageMagick(
            {"rose:", "-resize", size, "-alpha", alpha, "-define", "dds:compression=" + String(compression), path});
        const auto top = LoadPixmap(path, LOAD_UNMANAGED);
        ASSERT_LE(LargestDifference(top, DecodeWithImageMagick(path)), tolerance);
        if (top->size.x != 64) continue;
        EXPECT_GT(ColorPsnr(LoadPixmap(path, 1), top->Convert(TEXTURE_RGBA)->Resize(32, 16)), 22);
        EXPECT_EQ(LoadPixmap(path, 6)->size, iVec2(1));
    }
}

TEST(DDS, PillowReadsOurUncompressedFiles) {
    const TempFolder folder;
    for (TextureFormat format : {TEXTURE_RGB, TEXTURE_RGBA, TEXTURE_BGRA}) {
        const auto pixmap = MakeNoise(8, 4, format);
        ASSERT_TRUE(pixmap->Save(folder / "ours.dds", SAVE_BUILD_MIPMAPS));
        EXPECT_EQ(LargestDifference(DecodeWithPillow(folder / "ours.dds"), pixmap), 0) << format;
    }
}

TEST(DDS, EveryWritableFormatReadsBack) {
    const std::map<int, int> readsBackAs = {{74, 70}, {131, 133}, {136, 135}};
    for (int format :
         {23, 37, 41, 44, 70, 74, 97, 100, 109, 131, 133, 135, 136, 137, 139, 140, 141, 142, 143, 144, 145, 146}) {
        const auto written = MakeNoise(8, 4, TextureFormat(format));
        const auto read = ReadImage(Encode(TEXTURE_2D, {written}));
        ASSERT_TRUE(read) << format;
        EXPECT_EQ(read->format, readsBackAs.contains(format) ? readsBackAs.at(format) : format);
        EXPECT_EQ(std::tie(read->blocks, read->blocksize, read->bytesperblock),
                  std::tie(written->blocks, written->blocksize, written->bytesperblock));
        EXPECT_EQ(BytesOf(read), BytesOf(written)) << format;
    }
}

TEST(DDS, TexturesGetTheLevelsThatFillABlockAndAlwaysTheTop) {
    const struct {
        iVec2 size;
        TextureFormat format;
        int fileLevels, textureLevels;
        iVec2 preview;
    } cases[] = {
        {{64, 64}, TEXTURE_BC1, 7, 5, {4, 4}},
        {{16, 8}, TEXTURE_BC3, 4, 2, {8, 4}},
        {{2, 2}, TEXTURE_BC3, 2, 1, {2, 2}},
        {{64, 32}, TEXTURE_RGBA, 6, 6, {4, 2}},
        {{256, 1}, TEXTURE_R32_SFLOAT, 1, 1, {256, 1}},
    };
    for (const auto& [size, format, fileLevels, textureLevels, preview] : cases) {
        SCOPED_TRACE(size.ToString());
        const auto file = Encode(TEXTURE_2D, MakeLayers(1, size.x, size.y, format), 1, SAVE_BUILD_MIPMAPS);
        EXPECT_EQ(file->PeekInt(MIPMAP_COUNT), fileLevels);
        EXPECT_TRUE(ReadImage(file, fileLevels - 1));
        EXPECT_FALSE(ReadImage(file, fileLevels));

        const auto texture = ReadTexture(file);
        EXPECT_EQ(texture->description.mipmaps, textureLevels);
        EXPECT_EQ(std::ssize(texture->uploads), textureLevels);
        EXPECT_EQ(texture->preview->size, preview);
    }
}

TEST(DDS, CubeMapsAreStoredFaceByFaceAndWidenedForTheGpu) {
    const Chain faces = MakeLayers(6, 4, 4, TEXTURE_RGB);
    const auto file = Encode(TEXTURE_CUBE, faces, 6, SAVE_BUILD_MIPMAPS);
    EXPECT_EQ(file->PeekInt(CAPS2), 0xFE00);
    EXPECT_EQ(file->PeekByte(128 + 3 * (16 + 4 + 1)), faces[1]->Data()[0]);
    EXPECT_EQ(BytesOf(ReadImage(file, 1, 4)), BytesOf(faces[4]->Resize(2, 2)));
    EXPECT_FALSE(ReadImage(file, 0, 6));

    const auto texture = ReadTexture(file);
    EXPECT_EQ(texture->description.type, TEXTURE_CUBE);
    EXPECT_EQ(texture->description.format, TEXTURE_RGBA);
    EXPECT_EQ(texture->uploads.at({0, 5}), BytesOf(faces[5]->Convert(TEXTURE_RGBA)));
    EXPECT_EQ(texture->kept.size(), 18u);
}

TEST(DDS, TheArraySizeGivesATextureItsLayers) {
    const auto file = Encode(TEXTURE_CUBE, MakeLayers(6, 4, 4, TEXTURE_BC7), 6);
    file->PokeInt(CAPS2, 0);
    file->PokeInt(DEPTH, 0);
    file->PokeInt(ARRAY_SIZE, 4);
    const auto texture = ReadTexture(file);
    EXPECT_EQ(texture->description.type, TEXTURE_2D);
    EXPECT_EQ(texture->description.layers, 4);
    EXPECT_EQ(texture->uploads.at({0, 3}), BytesOf(MakeNoise(4, 4, TEXTURE_BC7, 3)));
}

TEST(DDS, VolumeLevelsAverageNeighbouringSlicesPerChannel) {
    Chain slices;
    for (int value : {255, 257, 1000, 3000}) {
        slices.push_back(CreatePixmap(2, 2, TEXTURE_R16_UNORM));
        slices.back()->Fill(uint32_t(value));
    }
    const auto file = Encode(TEXTURE_3D, slices, 4, SAVE_BUILD_MIPMAPS);
    ASSERT_TRUE(file);
    const auto texture = ReadTexture(file);
    EXPECT_EQ(texture->description.type, TEXTURE_3D);
    EXPECT_EQ(texture->description.mipmaps, 3);
    EXPECT_EQ(texture->uploads.at({1, 0}), BytesOf<uint16_t>({256, 2000}));
    EXPECT_EQ(texture->uploads.at({2, 0}), BytesOf<uint16_t>({1128}));
    EXPECT_EQ(ReadImage(file, 1, 1)->ReadPixel(0, 0), 2000u);
    EXPECT_TRUE(Encode(TEXTURE_3D, MakeLayers(2, 16, 4, TEXTURE_BC1), 2, SAVE_BUILD_MIPMAPS));
}

TEST(DDS, AVolumeListedWithAllSlicesOnEveryLevelStillReadsBack) {
    Chain images = MakeLayers(2, 4, 4, TEXTURE_RGBA);
    for (int side : {2, 2, 1, 1}) images.push_back(MakeNoise(side, side, TEXTURE_RGBA, 10 + side));
    EXPECT_EQ(BytesOf(ReadImage(Encode(TEXTURE_3D, images, 2), 2)), BytesOf(images[4]));
}

TEST(DDS, LevelsPaddedToOneBlockAreAccepted) {
    const Chain chain = {MakeNoise(8, 4, TEXTURE_BC3), MakeNoise(4, 4, TEXTURE_BC3, 2)};
    const auto level = ReadImage(Encode(TEXTURE_2D, chain), 1);
    EXPECT_EQ(level->size, iVec2(4, 2));
    EXPECT_EQ(BytesOf(level), BytesOf(chain[1]));
}

TEST(DDS, TheMinimumSizeChoosesTheSmallestLevelThatCoversIt) {
    const auto file = Encode(TEXTURE_2D, {CreatePixmap(64, 32)}, 1, SAVE_BUILD_MIPMAPS);
    for (const auto& [minimum, width] : {std::pair(8, 16), std::pair(9, 32), std::pair(100, 64)}) {
        Core::DDSTextureLoader loader;
        loader.minimumSize = minimum;
        const auto pixmap = std::make_shared<Pixmap>();
        ASSERT_TRUE(loader.Load(CreateBufferStream(file), pixmap, LOAD_DEFAULT));
        EXPECT_EQ(pixmap->size.x, width);
        EXPECT_EQ(pixmap->textureextent, iVec3(64, 32, 1));
    }
}

TEST(DDS, TheSideFileSetsClampingAndFilter) {
    const TempFolder folder;
    const auto file = Encode(TEXTURE_2D, {CreatePixmap(2, 2)});
    const struct {
        const char* meta;
        TextureFlags flags;
        TextureFilter filter;
    } cases[] = {
        {R"({"metaInfo": {"texture": {"clamp": [true, 1, true, true], "filter": 0.9}}})",
         TEXTURE_CLAMP_U | TEXTURE_CLAMP_W, TEXTUREFILTER_NEAREST},
        {R"({"metaInfo": {"texture": {"clamp": true, "filter": "0"}}})", TEXTURE_DEFAULT, TEXTUREFILTER_LINEAR},
        {R"({"clamp": [true], "filter": 0, "metaInfo": 3})", TEXTURE_DEFAULT, TEXTUREFILTER_LINEAR},
        {"{broken", TEXTURE_DEFAULT, TEXTUREFILTER_LINEAR},
    };
    for (const auto& [meta, flags, filter] : cases) {
        folder.Write("a.dds.meta", meta);
        const TextureDescription description = ReadTexture(file, folder / "a.dds")->description;
        EXPECT_EQ(description.flags, flags) << meta;
        EXPECT_EQ(description.filter, filter) << meta;
    }
}

TEST(DDS, PixelsWithoutAlphaAreOpaqueWhateverTheirFourthByte) {
    constexpr int ALPHA_MASK = 104;
    for (TextureFormat format : {TEXTURE_RGBA, TEXTURE_BGRA}) {
        const auto clear = CreatePixmap(4, 4, format), solid = CreatePixmap(4, 4, format);
        clear->Fill(Rgba(10, 20, 30, 0));
        solid->Fill(Rgba(10, 20, 30, 255));
        const auto file = Encode(TEXTURE_2D, {clear});
        file->PokeInt(ALPHA_MASK, 0);
        EXPECT_EQ(BytesOf(ReadImage(file)), BytesOf(solid)) << format;
        EXPECT_EQ(ReadTexture(file)->uploads.at({0, 0}), BytesOf(solid)) << format;
    }
}

TEST(DDS, MipmapsOfACutoutStayCutOutAndBright) {
    // Green, but for the right half and for one pixel in every square of the left.
    const auto leaf = CreatePixmap(32, 32);
    for (int y = 0; y < 32; ++y)
        for (int x = 0; x < 16; ++x)
            if (x % 2 || y % 2) leaf->WritePixel(x, y, Rgba(0, 255, 0));
    const auto file = Encode(TEXTURE_2D, {leaf->Convert(TEXTURE_BC1_RGBA)}, 1, SAVE_BUILD_MIPMAPS);
    for (int level = 0; level < 4; ++level) {
        const auto image = ReadImage(file, level)->Convert(TEXTURE_RGBA);
        EXPECT_EQ(image->ReadPixel(1, 1), Rgba(0, 255, 0)) << level;
        EXPECT_EQ(image->ReadPixel(image->size.x - 1, 0), Rgba(0, 0, 0, 0)) << level;
        if (level == 0) {
            EXPECT_EQ(image->ReadPixel(2, 2), Rgba(0, 0, 0, 0));
        }
    }
}

TEST(DDS, HeadersThatLieAreRefused) {
    const PrintCapture log;
    const std::pair<int, int> cases[] = {{SIZE_FIELD, 123}, {WIDTH, 0},       {WIDTH, 1 << 30},
                                         {HEIGHT, -4},      {HEIGHT, 12},     {MIPMAP_COUNT, 1 << 30},
                                         {DIMENSION, 2},    {DXGI_FORMAT, 29}};
    for (const auto& [offset, value] : cases) {
        const auto file = Encode(TEXTURE_2D, MakeLayers(1, 8, 8, TEXTURE_BC7));
        file->PokeInt(offset, value);
        EXPECT_FALSE(ReadImage(file)) << offset;
        EXPECT_FALSE(ReadTexture(file)) << offset;
    }
    EXPECT_THAT(log.Lines(), ElementsAre("Unknown texture format 29", "Unknown texture format 29"));
}

TEST(SaveTexture, ARefusalSaysWhyAndLeavesTheOldFile) {
    const TempFolder folder;
    const String path = folder.Write("kept.dds", "old");
    const auto square = CreatePixmap(8, 8);
    const struct {
        TextureType type;
        Chain chain;
        int layers, flags;
        const char* message;
    } cases[] = {
        {TEXTURE_2D, {}, 1, 0, "at least one pixmap"},
        {TEXTURE_2D, {square, std::make_shared<Pixmap>()}, 1, 0, "virtual pixmap"},
        {TEXTURE_2D, {square, CreatePixmap(4, 4, TEXTURE_BGRA)}, 1, 0, "same pixel format"},
        {TEXTURE_2D, {CreatePixmap(12, 16)}, 1, SAVE_BUILD_MIPMAPS, "power-of-two"},
        {TEXTURE_2D, {square, square}, 2, 0, "layers be set to 1"},
        {TEXTURE_2D, {square, CreatePixmap(2, 2)}, 1, 0, "Failed to save"},
        {TEXTURE_2D, {CreatePixmap(4, 4, TEXTURE_BGR)}, 1, 0, "Unsupported pixel format 30 "},
        {TEXTURE_2D, {CreatePixmap(4, 4, TEXTURE_BC6H_UFLOAT)}, 1, SAVE_BUILD_MIPMAPS, "Failed to convert compressed"},
        {TEXTURE_CUBE, {square}, 1, 0, "layers be set to 6"},
        {TEXTURE_CUBE, {square}, 6, SAVE_BUILD_MIPMAPS, "expects 6 images"},
        {TEXTURE_3D, MakeLayers(3, 16, 4, TEXTURE_BC1), 2, 0, "Incorrect numbers of images"},
        {TEXTURE_3D, {square}, 0, 0, "Failed to save"},
    };
    for (const auto& [type, chain, layers, flags, message] : cases) {
        const PrintCapture log;
        EXPECT_FALSE(SaveTexture(path, type, chain, layers, flags)) << message;
        EXPECT_TRUE(log.Contains(message) && log.Contains("Error: Failed to save texture")) << message;
    }
    EXPECT_EQ(ReadBytes(path), "old");
}

} // namespace
} // namespace BrelkEngine::Testing
