#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/ImageDecoder.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Materials/TextureBuffer.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <gmock/gmock.h>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;

TEST(Texture, LevelsHalveDownwardsAndEndAtABlock) {
    const struct {
        int width, height;
        TextureFormat format;
        int levels, lastWidth, lastHeight;
    } cases[] = {
        {512, 256, TEXTURE_RGBA, 10, 1, 1},
        {512, 256, TEXTURE_BC3, 8, 4, 2},
        {5, 5, TEXTURE_RGBA, 3, 1, 1},
        {2, 2, TEXTURE_BC1, 1, 2, 2},
    };
    for (const auto& [width, height, format, levels, lastWidth, lastHeight] : cases) {
        const auto texture = CreateTexture(TEXTURE_2D, width, height, format, {}, 1, TEXTURE_MIPMAPS);
        EXPECT_EQ(texture->CountMipmaps(), levels);
        EXPECT_EQ(texture->GetMipmapSize(levels - 1), iVec3(lastWidth, lastHeight, 1));
        EXPECT_EQ(texture->GetWidth(1), width / 2);
    }
}

TEST(Texture, ImpossibleDescriptionsGiveNull) {
    PrintCapture printed;
    const auto image = CreatePixmap(8, 8);
    EXPECT_FALSE(CreateTexture(TEXTURE_2D, 8, 8, TEXTURE_RGB));
    EXPECT_FALSE(CreateTexture(TEXTURE_2D, 0, 8));
    EXPECT_FALSE(CreateTexture(TEXTURE_2D, 8, 8, TEXTURE_RGBA, {image}, 0));
    EXPECT_FALSE(CreateTexture(TEXTURE_CUBE, 8, 8));
    EXPECT_FALSE(CreateTexture(TEXTURE_2D, 8, 8, TEXTURE_RGBA, {image}, 1, TEXTURE_MIPMAPS));
    EXPECT_EQ(printed.Count("Error: "), 2);
    EXPECT_FALSE(CreateTextureBuffer(0, 8) || CreateTextureBuffer(8, 8, 0, false) || CreateTextureBuffer(8, 8, 5));
}

TEST(Texture, UploadsAreCheckedBeforeTheyReachTheRenderer) {
    const auto slice = CreatePixmap(4, 4);
    const auto volume = CreateTexture(TEXTURE_3D, 4, 4, TEXTURE_RGBA, {slice, slice, slice}, 3);
    EXPECT_EQ(volume->GetMipmapBytes(0), 4u * 4 * 3 * 4);

    const auto texture = CreateTexture(TEXTURE_2D, 4, 4);
    EXPECT_THROW(texture->SetPixels(slice, 0, 1), std::runtime_error);
    EXPECT_THROW(texture->SetPixels(CreateBuffer(63)), std::runtime_error);
    EXPECT_THROW(texture->SetSubPixels(slice, 1, 1, 2, 2, 0, 0, 1), std::runtime_error);
    EXPECT_NO_THROW(texture->SetSubPixels(CreatePixmap(8, 8), 0, 0, 4, 4, 0, 0));
    EXPECT_NO_THROW(texture->SetSubPixels(slice, INT_MIN, 0, INT_MAX, 4, INT_MAX, 0));
}

TEST(Texture, APictureWithoutAPluginSaysWhatIsMissing) {
    const TempFolder folder;
    const WString picture = folder.Write("a.png", "\x89PNG");
    const auto countHints = [&](auto load) {
        ClearWarnings();
        const PrintCapture printed;
        EXPECT_FALSE(load(picture, LOAD_DEFAULT));
        return printed.Count("LoadPlugin(");
    };
    const auto loadTexture = [](const WString& path, int flags) { return LoadTexture(path, flags); };
    const auto loadPixmap = [](const WString& path, int flags) { return LoadPixmap(path, 0, 0, flags); };
    EXPECT_EQ(countHints(loadTexture), 1);
    EXPECT_EQ(countHints(loadPixmap), 1);
    const auto plugin = LoadPlugin("Plugins/FITextureLoader");
    EXPECT_EQ(countHints(loadTexture), 0) << "the file is damaged";
}

TEST(Texture, PluginFilesLoadOnceWithTheirSideFile) {
    const auto plugin = LoadPlugin("Plugins/FITextureLoader");
    TempFolder folder;
    ASSERT_TRUE(CreatePixmap(16, 4, TEXTURE_RGB)->Save(folder / "a.png"));
    folder.Write("a.png.meta",
                 R"({"clamp": [true], "metaInfo": {"texture": {"clamp": [false, false, true], "filter": 0}}})");

    const auto texture = LoadTexture(folder / "a.png", LOAD_KEEP_PIXMAPS);
    ASSERT_TRUE(texture);
    EXPECT_EQ(texture->GetFormat(), TEXTURE_RGBA);
    EXPECT_EQ(texture->GetFlags() & TEXTURE_CLAMP_UVW, TEXTURE_CLAMP_U | TEXTURE_CLAMP_W);
    EXPECT_EQ(texture->GetFilter(), TEXTUREFILTER_NEAREST);
    EXPECT_EQ(texture->GetPixmaps().at(0)->size, iVec2(16, 4));
    EXPECT_EQ(LoadTexture(folder / "x/../a.png"), texture);

    PrintCapture printed;
    EXPECT_FALSE(LoadTexture(folder.Write("bad.png", "not a picture")));
    EXPECT_FALSE(LoadTexture(ReadFile(folder / "bad.png")));
    EXPECT_EQ(printed.Count("Error: Failed to load texture"), 2);
    EXPECT_FALSE(printed.Contains("Deleting"));
}

TEST(Texture, LoadsWhileItsPluginReadsAPackageForAnotherThread) {
    const auto plugin = LoadPlugin(BuildFolder() + "/TestPlugins/SamplePlugin");
    TempFolder folder;
    const auto package = LoadPackage(folder.Write("a.lines", "GREYabc\n"));
    const WString picture = folder / "GREYabc";
    const std::jthread thread([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) EXPECT_TRUE(ReadFile(picture));
    });
    for (int i = 0; i < 300; ++i) EXPECT_TRUE(LoadTexture(picture, LOAD_UNMANAGED | LOAD_QUIET));
}

TEST(ImageDecoder, GivesTheLevelsThatATextureWouldMakeItself) {
    const auto plugin = LoadImagePlugin();
    const auto colors = MakeNoise(512, 256, TEXTURE_RGB), cutout = MakeNoise(256, 256, TEXTURE_RGBA);
    std::vector<Core::ImageDecoder::File> files;
    for (const auto& image : {colors, cutout}) {
        const auto stream = CreateBufferStream(nullptr, "image.png");
        ASSERT_TRUE(image->Save(stream));
        files.push_back({stream->GetBuffer(), "image.png"});
    }
    files.push_back({CreateBuffer(100), "broken.png"});

    const Core::ImageDecoder decoder(files);
    for (const auto& [file, image] : {std::pair(files[0], colors->Convert(TEXTURE_RGBA)), {files[1], cutout}}) {
        const auto record = Core::ImageDecoder::Find(*file.bytes, file.path);
        ASSERT_TRUE(record);
        const int last = record->header.mipmaps - 1;
        ASSERT_EQ(last, std::bit_width(unsigned(image->size.x)) - 1);
        const auto level = [&](int number) { return Core::TakeImage(*record, number, 0); };
        EXPECT_EQ(LargestDifference(level(0), image), 0);
        EXPECT_EQ(LargestDifference(level(1), image->Resize(image->size.x / 2, image->size.y / 2)), 0);
        EXPECT_EQ(level(last)->size, iVec2(1));
        EXPECT_EQ(LoadTexture(CreateBufferStream(file.bytes, file.path), LOAD_QUIET)->CountMipmaps(), last + 1);
    }
    EXPECT_FALSE(Core::ImageDecoder::Find(*files[2].bytes, files[2].path));
    EXPECT_FALSE(Core::ImageDecoder::Find(*files[0].bytes, "other.png"));
}
