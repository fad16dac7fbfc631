#include "Classes/Images/Font.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <gmock/gmock.h>
#include <random>

namespace BrelkEngine::Testing {
namespace {

constexpr auto FONT = "/usr/share/fonts/truetype/liberation/LiberationSans-Regular.ttf";

TEST(Font, MeasuresWithTheFacesMetrics) {
    // The face has 2048 units to the em: ascender 1854, descender -434, "H" 1479 wide and "i" 455.
    const auto font = LoadFont(FONT);
    EXPECT_EQ(font->GetFamilyName(), "Liberation Sans");
    EXPECT_FLOAT_EQ(font->GetHeight(32), (29 + 7) * 2 / 3.0f);
    EXPECT_EQ(font->GetTextWidth("Hi", 32), 23 + 7);
    EXPECT_EQ(font->GetTextWidth("i\nHH\nH", 32), 46);
    EXPECT_EQ(font->GetTextWidth(u"H\u4E00", 32), 23);
    EXPECT_EQ(font->GetTextWidth("", 32), 0);
}

TEST(Font, EveryGlyphHasItsOwnPlaceInTheAtlas) {
    const auto font = LoadFont(FONT);
    const auto atlas = font->GetAtlas(20);
    const Font::GlyphMap& glyphs = font->GetGlyphs(20);
    ASSERT_GT(glyphs.size(), 200u);
    EXPECT_EQ(font->GetAtlas(20), atlas);

    const Font::Glyph& bar = glyphs.at('I');
    EXPECT_EQ(bar.bearingy, bar.height);
    EXPECT_GT(Alpha(atlas->ReadPixel(bar.atlasx + bar.width / 2, bar.atlasy + bar.height / 2)), 128);
    EXPECT_FLOAT_EQ(bar.texcoords[2] * atlas->size.x, bar.atlasx + bar.width);

    // Erasing each glyph with a marker shows overlaps, and leaves nothing but the clear background.
    constexpr uint32_t MARKER = 1, CLEAR = Rgba(255, 255, 255, 0);
    for (const auto& [code, glyph] : glyphs) {
        for (int y = glyph.atlasy; y < glyph.atlasy + glyph.height; ++y) {
            for (int x = glyph.atlasx; x < glyph.atlasx + glyph.width; ++x) {
                ASSERT_NE(atlas->ReadPixel(x, y), MARKER) << code;
                atlas->WritePixel(x, y, MARKER);
            }
        }
    }
    for (int y = 0; y < atlas->size.y; ++y)
        for (int x = 0; x < atlas->size.x; ++x)
            ASSERT_TRUE(atlas->ReadPixel(x, y) == MARKER || atlas->ReadPixel(x, y) == CLEAR);
}

TEST(Font, ImpossibleSizesAreRefused) {
    const auto font = LoadFont(FONT);
    const PrintCapture log;
    EXPECT_EQ(font->GetHeight(-5), 0);
    EXPECT_FALSE(font->GetAtlas(8000));
    EXPECT_THAT(log.Lines(),
                testing::ElementsAre("Error: Error setting font size.", testing::EndsWith("is too big to create.")));
}

TEST(Font, FilesAreCachedAndACopyOutlivesItsSource) {
    auto font = LoadFont(FONT);
    EXPECT_EQ(LoadFont(FONT), font);
    EXPECT_NE(LoadFont(FONT, LOAD_UNMANAGED), font);
    const auto copy = Cast<Font>(font->Copy());
    font.reset();
    EXPECT_GT(copy->GetTextWidth("x", 10), 0);
}

TEST(Font, DamagedFilesDoNoHarm) {
    const TempFolder folder;
    const PrintCapture log;
    EXPECT_FALSE(LoadFont(folder.Write("bad.ttf", "not a font")));
    EXPECT_TRUE(log.Contains("Error: Failed to load font \""));

    const std::string file = ReadBytes(FONT);
    std::mt19937 random;
    for (int round = 0; round < 12; ++round) {
        std::string damaged = file.substr(0, round % 3 ? file.size() : random() % file.size());
        for (int i = 0; i < 20; ++i) damaged[random() % damaged.size()] ^= 1 << random() % 8;
        if (const auto font = LoadFont(MakeStream(damaged))) {
            EXPECT_GE(font->GetTextWidth("text", 8), 0);
        }
    }
}

} // namespace
} // namespace BrelkEngine::Testing
