#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"

namespace BrelkEngine::Testing {
namespace {

TEST(ImageScripts, AJpegSurvivesTheWayThroughACompressedTexture) {
    const auto plugin = LoadImagePlugin();
    const TempFolder folder;
    RunImageMagick({PHOTOGRAPH, "-crop", "256x128+200+200", folder / "in.jpg"});
    ASSERT_TRUE(RunLua("local folder = '" + folder.Path() + "/'" + R"(
        local blocks = LoadPixmap(folder .. "in.jpg"):Convert(TEXTURE_RGBA):Convert(TEXTURE_BC3, nil)
        assert(not SaveTexture(folder .. "out.dds", TEXTURE_2D, {"no pixmap"}))
        assert(SaveTexture(folder .. "out.dds", TEXTURE_2D, {5, blocks}, 1, SAVE_BUILD_MIPMAPS))

        local loaded = LoadPixmap(folder .. "out.dds", 1)
        assert(loaded.format == TEXTURE_BC3 and loaded.blocksize == 4 and loaded.size.x == 256)
        assert(LoadPixmap(folder .. "out.dds", 3, 1).size.x == 64)
        assert(LoadPixmap(folder .. "out.dds", 1, 2, LOAD_QUIET) == nil)
        assert(loaded:Convert(TEXTURE_RGBA):Save(folder .. "out.png"))
    )"));
    EXPECT_GT(ColorPsnr(DecodeWithImageMagick(folder / "out.png"), DecodeWithImageMagick(folder / "in.jpg")), 30);
}

TEST(ImageScripts, PixelsPropertiesAndErrorsReachScripts) {
    EXPECT_TRUE(RunLua(R"(
        local pixmap = CreatePixmap(iVec2(2, 2))
        pixmap:WritePixel(0, 0, Rgba(200, 2, 3, 255))
        pixmap:WritePixel(1, 0, Vec4(0, 1, 0, 1))
        assert(pixmap:ReadPixel(0, 0) == 200 + 2 * 2^8 + 3 * 2^16 + 255 * 2^24)
        assert(Green(pixmap:ReadPixel(1, 0)) == 255 and Alpha(pixmap:ReadPixel(1, 0)) == 255)
        assert(pixmap.pixels:PeekByte(0) == 200 and pixmap.debug.blocks.x == 2)

        local half = CreatePixmap(1, 1, TEXTURE_RGBA)
        assert(pixmap:Downsample(half) and Red(half:ReadPixel(0, 0)) == 50)
        assert(not pixmap:CopyRect(0, 0, 1, 1, nil, 0, 0))
        assert(not pcall(function() pixmap.format = TEXTURE_BGRA end))
        fails(function() pixmap:ReadPixel(2, 0) end, "Read pixel out of bounds.")

        near(LoadFont("/usr/share/fonts/truetype/liberation/LiberationSans-Regular.ttf"):GetHeight(32), 24)
    )"));
}

} // namespace
} // namespace BrelkEngine::Testing
