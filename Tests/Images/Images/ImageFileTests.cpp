#include "Classes/Images/Bitmap.h"
#include "Classes/Images/Icon.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <gmock/gmock.h>
#include <random>

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;

/// A file for ImageMagick to write, and how it must load.
struct Sample {
    const char* name;
    const char* options;
    TextureFormat format;
    int tolerance = 0;
};

constexpr Sample SAMPLES[] = {
    {"rgb.png", "", TEXTURE_RGB},
    {"rgba.png", "-alpha copy -interlace PNG", TEXTURE_RGBA},
    {"palette.png", "-colors 12 -type Palette", TEXTURE_RGB},
    {"keyed.png", "-colors 12 -fuzz 30% -transparent red -type PaletteAlpha", TEXTURE_RGBA},
    {"grey.png", "-colorspace Gray -depth 4", TEXTURE_RGB},
    {"heights.png", "-colorspace Gray -define png:bit-depth=16", TEXTURE_R16_UNORM, 1},
    {"deep.png", "-alpha copy -depth 16 -define png:bit-depth=16", TEXTURE_RGBA16_UNORM, 1},
    {"baseline.jpg", "", TEXTURE_RGB, 1},
    {"progressive.jpg", "-colorspace Gray -interlace JPEG", TEXTURE_RGB, 1},
    {"plain.tga", "-orient TopLeft", TEXTURE_RGB},
    {"packed.tga", "-alpha copy -compress RLE -orient TopLeft", TEXTURE_RGBA},
    {"plain.bmp", "-define bmp:format=bmp3", TEXTURE_RGB},
    {"palette.bmp", "-colors 12 -compress None -define bmp:format=bmp3", TEXTURE_RGB},
    {"plain.gif", "", TEXTURE_RGBA},
    {"plain.hdr", "-set colorspace RGB", TEXTURE_RGB32_SFLOAT, 2},
    {"packed.dds", "-define dds:compression=dxt5 -alpha copy", TEXTURE_BC3, 2},
};

class ImageFiles : public testing::Test {
protected:
    String WriteSample(const Sample& sample) const {
        std::vector<String> arguments = ("rose: -resize 23x14! " + String(sample.options)).Split("");
        arguments.push_back(folder / sample.name);
        RunImageMagick(arguments);
        return arguments.back();
    }

    const TempFolder folder;
    const std::shared_ptr<Plugin> plugin = LoadImagePlugin();
};

TEST_F(ImageFiles, ForeignFilesLoadAsImageMagickDecodesThem) {
    for (const Sample& sample : SAMPLES) {
        const String path = WriteSample(sample);
        const auto pixmap = LoadPixmap(path, LOAD_QUIET);
        ASSERT_TRUE(pixmap) << sample.name;
        EXPECT_EQ(pixmap->format, sample.format) << sample.name;
        EXPECT_LE(LargestDifference(pixmap, DecodeWithImageMagick(path)), sample.tolerance) << sample.name;
    }
}

TEST_F(ImageFiles, TruncatedFilesAreRefusedAndDamagedOnesDoNoHarm) {
    std::mt19937 random;
    for (const Sample& sample : SAMPLES) {
        const std::string file = ReadBytes(WriteSample(sample));
        // Files can end in data that no pixel depends on, so only the first half is sure to be needed.
        for (size_t length = 0; length < file.size(); length += 1 + length / 16) {
            const auto pixmap = LoadPixmap(MakeStream(file.substr(0, length), sample.name));
            EXPECT_TRUE(!pixmap || length > file.size() / 2) << sample.name << " cut at " << length;
        }

        // Every bit of the header, then bits anywhere.
        constexpr size_t HEADER_BITS = 8 * 128;
        for (size_t i = 0; i < HEADER_BITS + 500; ++i) {
            std::string damaged = file;
            const size_t bit = (i < HEADER_BITS ? i : random()) % (8 * file.size());
            damaged[bit / 8] ^= 1 << bit % 8;
            const auto pixmap = LoadPixmap(MakeStream(damaged, sample.name));
            ASSERT_LT(pixmap ? pixmap->pixels->GetSize() : 0, 20'000 * file.size()) << sample.name << " bit " << bit;
        }
    }
}

TEST_F(ImageFiles, PrintersInksLoadAsPillowMixesThem) {
    const String path = WriteSample({"inks.jpg", "-colorspace CMYK", TEXTURE_RGB});
    EXPECT_LE(LargestDifference(LoadPixmap(path), DecodeWithPillow(path)), 1);
}

TEST_F(ImageFiles, TargaRowsMayRunEitherWay) {
    using namespace std::string_literals;
    for (const auto& [descriptor, first] : {std::pair('\x20', Rgba(0, 0, 255)), std::pair('\x30', Rgba(255, 0, 0))}) {
        const std::string header = "\0\0\2"s + std::string(9, 0) + "\2\0\1\0\30"s + descriptor;
        const auto image = LoadPixmap(MakeStream(header + "\xFF\0\0\0\0\xFF"s, "two.tga"));
        ASSERT_TRUE(image);
        EXPECT_EQ(image->ReadPixel(0, 0), first);
    }
}

TEST_F(ImageFiles, ABlankImageMayBeTinyButNotExpandToGigabytes) {
    constexpr auto WRITE_BLANK_PALETTE_IMAGE = R"(
import struct, sys, zlib
side = int(sys.argv[1])
def chunk(kind, data): return struct.pack('>I', len(data)) + kind + data + struct.pack('>I', zlib.crc32(kind + data))
open(sys.argv[2], 'wb').write(b'\x89PNG\r\n\x1a\n' + chunk(b'IHDR', struct.pack('>IIBBBBB', side, side, 1, 3, 0, 0, 0))
    + chunk(b'PLTE', b'\xff\0\0') + chunk(b'IDAT', zlib.compress(bytes((side // 8 + 1) * side), 9)) + chunk(b'IEND', b'')))";
    const String script = folder.Write("blank.py", WRITE_BLANK_PALETTE_IMAGE), path = folder / "blank.png";
    for (const auto& [side, loads] : {std::pair(2000, true), std::pair(12000, false)}) {
        ASSERT_EQ(std::system(("/usr/bin/python3 " + script + " " + String(side) + " " + path).c_str()), 0);
        EXPECT_EQ(LoadPixmap(path, 0, 0, LOAD_QUIET | LOAD_UNMANAGED) != nullptr, loads) << side;
    }
}

TEST_F(ImageFiles, SavedFilesLookTheSameElsewhere) {
    const auto photograph = LoadPixmap(PHOTOGRAPH, LOAD_QUIET)->ExtractRect(200, 200, 201, 150);
    for (TextureFormat format : {TEXTURE_RGB, TEXTURE_BGR, TEXTURE_RGBA, TEXTURE_BGRA}) {
        const auto noise = MakeNoise(9, 5, format);
        ASSERT_TRUE(noise->Save(folder / "out.png") && photograph->Convert(format)->Save(folder / "out.JPG"));
        EXPECT_EQ(LargestDifference(DecodeWithImageMagick(folder / "out.png"), noise), 0) << format;
        EXPECT_GT(ColorPsnr(DecodeWithImageMagick(folder / "out.JPG"), photograph), 30) << format;
    }
    for (TextureFormat format : {TEXTURE_R16_UNORM, TEXTURE_RGB16_UNORM, TEXTURE_RGBA16_UNORM}) {
        const auto noise = MakeNoise(9, 5, format);
        ASSERT_TRUE(noise->Save(folder / "deep.png"));
        EXPECT_EQ(BytesOf(LoadPixmap(folder / "deep.png")), BytesOf(noise)) << format;
    }
    EXPECT_FALSE(CreatePixmap(4, 4, TEXTURE_BC1)->Save(folder / "blocks.png"));
    EXPECT_FALSE(photograph->Save(folder / "out.xyz"));
    EXPECT_FALSE(photograph->Save(folder / "missing/out.png"));
}

TEST_F(ImageFiles, OnlyTheTopImageIsCachedAndReloadingUpdatesItInPlace) {
    const String path = folder / "grün.dds";
    CreatePixmap(8, 8)->Save(path, SAVE_BUILD_MIPMAPS);
    const auto level = LoadPixmap(path, 2), top = LoadPixmap(path);
    EXPECT_EQ(top->size.x, 8);
    EXPECT_EQ(LoadPixmap(path), top);
    EXPECT_NE(LoadPixmap(path, LOAD_UNMANAGED), top);
    EXPECT_EQ(LoadPixmap(path, 2)->size.x, 2);
    EXPECT_FALSE(LoadIcon(path));

    top->GetBitmap();
    MakeNoise(4, 4, TEXTURE_BC1)->Save(path);
    ASSERT_TRUE(top->Reload());
    EXPECT_EQ(top->blocksize, 4);
    EXPECT_EQ(top->GetBitmap()->width, 4);
}

TEST_F(ImageFiles, FailuresAreReportedUnlessQuiet) {
    const String path = folder.Write("text.png", "not an image");
    const PrintCapture log;
    EXPECT_FALSE(LoadPixmap(folder / "missing.png", LOAD_QUIET));
    const auto stream = MakeStream("..DDS ");
    stream->Seek(2);
    EXPECT_FALSE(LoadPixmap(stream));
    EXPECT_EQ(stream->GetPosition(), 2u);

    EXPECT_FALSE(LoadPixmap(path));
    EXPECT_THAT(log.Lines(),
                ElementsAre("Loading pixmap \"" + path + "\"", "Error: Failed to load pixmap \"" + path + "\""));
}

TEST_F(ImageFiles, RawHeightMapsMustBeSquare) {
    const struct {
        const char* name;
        int bytes, sideFromPath, sideFromStream;
    } cases[] = {
        {"a.R16", 2 * 16, 4, 4}, {"b.r16", 2 * 9, 0, 3}, {"c.r16", 1000, 0, 0}, {"d.r16", 1, 0, 0},
        {"e.r16", 0, 0, 0},      {"f.raw", 4 * 9, 0, 3}, {"g.r32", 3, 0, 0},
    };
    const auto side = [](const PixmapPtr& pixmap) { return pixmap ? pixmap->size.x : 0; };
    for (const auto& [name, bytes, sideFromPath, sideFromStream] : cases) {
        const std::string file(bytes, 'x');
        EXPECT_EQ(side(LoadPixmap(folder.Write(name, file))), sideFromPath) << name;
        EXPECT_EQ(side(LoadPixmap(MakeStream(file, name))), sideFromStream) << name;
    }
    EXPECT_EQ(LoadPixmap(MakeStream("\1\2", "one.r16"))->ReadPixel(0, 0), 0x201u);
}

} // namespace
} // namespace BrelkEngine::Testing
