#include "Classes/Images/Icon.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {
namespace {

const std::string SVG = R"(<svg width="24.9" height="16"><rect x="4" y="4" width="8" height="8" fill="#ff8000"/>)"
                        R"(<path d="M16 0h4v4a2 2 0 0 1-4 0z" fill="blue" opacity="0.5"/></svg>)";

TEST(Icon, EdgesStaySharpAtEveryScale) {
    const auto icon = LoadIcon(MakeStream(SVG));
    EXPECT_EQ(icon->size, iVec2(24, 16));
    for (const float scale : {1.0f, 1.5f, 2.0f}) {
        const auto pixmap = icon->Rasterize(scale);
        const int edge = int(4 * scale);
        EXPECT_EQ(pixmap->size, iVec2(24 * scale, 16 * scale));
        EXPECT_EQ(pixmap->ReadPixel(edge, edge), Rgba(255, 128, 0));
        EXPECT_EQ(Alpha(pixmap->ReadPixel(edge - 1, edge)), 0);
        EXPECT_EQ(pixmap->ReadPixel(18 * scale, 1), Rgba(0, 0, 255, 127)) << "straight alpha";
    }
    for (const float scale : {0.0f, -1.0f, 0.01f, 1e9f, NAN}) EXPECT_FALSE(icon->Rasterize(scale)) << scale;
}

TEST(Icon, EveryNamedColorIsKnown) {
    for (const auto& [name, color] : {std::pair("navy", Rgba(0, 0, 128)), {"orange", Rgba(255, 165, 0)}}) {
        const auto svg =
            std::string(R"(<svg width="8" height="8"><path d="M0 0h8v8h-8z" fill=")") + name + "\"/></svg>";
        EXPECT_EQ(LoadIcon(MakeStream(svg))->Rasterize()->ReadPixel(4, 4), color) << name;
    }
}

/// Both would take minutes if every line of pixels compared each stroke with all others.
TEST(Icon, ThousandsOfStrokesAreDrawnInReasonableTime) {
    std::string crossing = R"(<svg width="64" height="64"><path stroke="red" fill="none" d="M0 0)",
                dashed = R"(<svg width="64" height="64">)";
    for (int i = 0; i < 12000; ++i) crossing += "L" + std::to_string(i * 37 % 64) + " " + std::to_string(i * i % 61);
    for (int i = 0; i < 2500; ++i) dashed += R"(<path stroke="red" stroke-dasharray=".02" d="M0 9h64"/>)";
    for (const std::string& svg : {crossing + R"("/></svg>)", dashed + "</svg>"}) {
        const auto pixmap = LoadIcon(MakeStream(svg))->Rasterize(2);
        ASSERT_TRUE(pixmap);
        EXPECT_EQ(pixmap->ReadPixel(64, 18), Rgba(255, 0, 0));
    }
}

TEST(Icon, RenderingsAreSharedUntilTheDrawingChanges) {
    const auto icon = LoadIcon(MakeStream(SVG));
    const auto pixmap = icon->Rasterize(2);
    EXPECT_EQ(icon->Rasterize(2), pixmap);
    EXPECT_NE(icon->Rasterize(2, false), pixmap);
    EXPECT_EQ(BytesOf(Cast<Icon>(icon->Copy())->Rasterize(2)), BytesOf(pixmap));

    icon->Unload();
    EXPECT_FALSE(icon->Rasterize(2));
    ASSERT_TRUE(icon->Load(MakeStream(R"(<?xml version="1.0"?><svg width="3" height="3"/>)")));
    EXPECT_EQ(icon->Rasterize(2)->size, iVec2(6));
}

TEST(Icon, TheTextMustStartAtTheStreamsPosition) {
    const auto stream = MakeStream(" " + SVG);
    EXPECT_FALSE(LoadIcon(stream));
    stream->Seek(1);
    EXPECT_TRUE(LoadIcon(stream));
    EXPECT_EQ(stream->GetPosition(), 1u);
    EXPECT_FALSE(LoadIcon(MakeStream("<svg")));
}

TEST(Icon, FilesAreCachedAndSavedUnchanged) {
    const TempFolder folder;
    const auto icon = LoadIcon(folder.Write("a.svg", SVG));
    EXPECT_EQ(LoadIcon(folder / "a.svg"), icon);
    EXPECT_FALSE(icon->Save(folder / "b.png"));
    EXPECT_TRUE(icon->Save(folder / "b.SVG"));
    EXPECT_EQ(ReadBytes(folder / "b.SVG"), SVG);

    const PrintCapture log;
    EXPECT_FALSE(LoadIcon(folder.Write("c.svg", "not an icon")));
    EXPECT_TRUE(log.Contains("Failed to load icon"));
}

TEST(Icon, DamagedTextDoesNoHarm) {
    for (size_t bit = 0; bit < 8 * SVG.size(); ++bit) {
        std::string damaged = SVG;
        damaged[bit / 8] ^= 1 << bit % 8;
        if (bit % 8 == 7) damaged.resize(bit / 8);
        const auto icon = LoadIcon(MakeStream(damaged));
        if (const auto pixmap = icon ? icon->Rasterize() : nullptr) {
            EXPECT_EQ(pixmap->size, icon->size);
        }
    }
}

} // namespace
} // namespace BrelkEngine::Testing
