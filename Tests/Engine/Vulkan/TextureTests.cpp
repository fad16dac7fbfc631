#include "Classes/Core/Report.h"
#include "Classes/Culling/RenderPipelineSettings.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Images/Color.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Rendering/TextureUser.h"
#include "Classes/Rendering/Vulkan/GPUBuffer.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/RenderQuery.h"
#include "Classes/Rendering/Vulkan/TextureAtlas.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/Support/PrintCapture.h"

#include <malloc.h>

namespace BrelkEngine::Testing {
namespace {

using namespace Render;

/// A box whose front fills the 64 pixels each way around the middle of the window.
class TextureUpload : public RenderTest {
protected:
    TextureUpload() { AddBox({0, 0, 2}, {})->SetMaterial(material); }

    /// The middles of the quarters: top left, top right, bottom left, bottom right.
    std::vector<uint32_t> Show(const std::shared_ptr<Texture>& texture) {
        material->SetTexture(texture);
        const Screenshot picture = Draw();
        return {picture.At(112, 80), picture.At(144, 80), picture.At(112, 112), picture.At(144, 112)};
    }

    static std::vector<uint32_t> All(uint32_t color) { return std::vector<uint32_t>(4, color); }

    std::shared_ptr<Material> material = CreateUnlitMaterial({1, 1, 1, 1});
};

TEST_F(TextureUpload, ShowsEachKindOfFormat) {
    const struct {
        TextureFormat format;
        std::vector<uint8_t> block;
        uint32_t shown;
    } cases[] = {
        {TEXTURE_RGBA, {0x20, 0x40, 0x80, 0xFF}, 0x204080},
        {TEXTURE_BGRA, {0x20, 0x40, 0x80, 0xFF}, 0x804020},
        {TEXTURE_RGB, {0x20, 0x40, 0x80}, 0x204080},
        {TEXTURE_RGBA8_SRGB, {0x20, 0x40, 0x80, 0xFF}, 0x204080},
        {TEXTURE_RGBA16_SFLOAT, {0, 0x3C, 0, 0, 0, 0x3C, 0, 0x3C}, 0xFF00FF},
        {TEXTURE_BC1, {0xE0, 0x07, 0, 0, 0, 0, 0, 0}, GREEN},
        {TEXTURE_R8, {0x80}, 0x808080},
        {TEXTURE_R16_UNORM, {0, 0x80}, 0x808080},
        {TEXTURE_BC4, {0x80, 0, 0, 0, 0, 0, 0, 0}, 0x808080},
    };
    for (const auto& [format, block, shown] : cases) {
        const auto texture = std::make_shared<Texture>();
        texture->Initialize({.width = 4, .height = 4, .format = format}); // as file readers do
        std::vector<uint8_t> bytes;
        while (bytes.size() < texture->GetMipmapBytes(0)) bytes.insert(bytes.end(), block.begin(), block.end());
        texture->SetPixels(CreateBuffer(bytes.data(), bytes.size()));
        EXPECT_EQ(Show(texture), All(shown)) << format;
    }
}

TEST_F(TextureUpload, StartsBlankAndThenShowsEachChangeInOrder) {
    const auto texture = CreateTexture(TEXTURE_2D, 2, 2);
    EXPECT_EQ(Show(texture), All(BLACK));
    EXPECT_TRUE(texture->GetImageHandle() != 0 && texture->GetCoreHandle() != 0);

    const auto fill = [](int width, int height, uint32_t color) {
        const auto pixmap = CreatePixmap(width, height);
        pixmap->Fill(color);
        return pixmap;
    };
    texture->SetSubPixels(fill(1, 1, Rgba(255, 255, 255)), 0, 0, 1, 1, 0, 0);
    texture->SetPixels(fill(2, 2, Rgba(255, 0, 0)));
    texture->SetSubPixels(fill(2, 1, Rgba(0, 255, 0)), 0, 0, 2, 1, 0, 1);
    texture->SetSubPixels(fill(1, 2, Rgba(0, 0, 255)), 0, 0, 1, 2, 1, 0);
    EXPECT_EQ(Show(texture), (std::vector{RED, BLUE, GREEN, BLUE}));
}

TEST_F(TextureUpload, TakesRectanglesOfCompressedImagesInWholeBlocks) {
    // Mode 6 with all end points at their maximum.
    const std::vector<uint8_t> whiteBC7{0xC0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 1, 0, 0, 0, 0, 0, 0, 0};
    const std::vector<uint8_t> whiteBC1{0xFF, 0xFF, 0, 0, 0, 0, 0, 0};
    for (const auto& [format, block] : {std::pair(TEXTURE_BC7, whiteBC7), {TEXTURE_BC1, whiteBC1}}) {
        const auto pixmap = CreatePixmap(8, 4, format);
        pixmap->pixels->Clear();
        pixmap->pixels->PokeMemory(block.size(), block.data(), block.size());

        const auto texture = CreateTexture(TEXTURE_2D, 6, 6, format); // its last blocks are partial
        texture->SetSubPixels(pixmap, 5, 0, 6, 3, 1, 0);
        texture->SetSubPixels(pixmap, 0, 0, 8, 4, 0, 4);
        EXPECT_EQ(Show(texture), (std::vector{WHITE, BLACK, BLACK, WHITE})) << format;
    }
}

TEST_F(TextureUpload, AnUpdateRunsOnceBeforeTheFrameThatShowsIt) {
    struct Video : Texture {
        void Update() override {
            ++updates;
            SetPixels(CreateBuffer("\0\xFF\0\xFF", 4));
        }
        int updates = 0;
    };
    const auto video = std::make_shared<Video>();
    video->Initialize({.width = 1, .height = 1, .format = TEXTURE_RGBA});
    video->RequestUpdate();
    video->RequestUpdate();
    EXPECT_EQ(Show(video), All(GREEN));
    EXPECT_EQ(video->updates, 1);
}

TEST_F(TextureUpload, GeneratesMipmapsAndChangesItsFilter) {
    for (const int edge : {512, 300}) {
        const auto checkers = CreatePixmap(edge, edge);
        for (int i = 0; i < edge * edge; ++i)
            checkers->WritePixel(i % edge, i / edge, (i % edge + i / edge) % 2 ? Rgba(255, 255, 255) : Rgba(0, 0, 0));
        const auto mipmapped = CreateTexture(TEXTURE_2D, edge, edge, TEXTURE_RGBA, {checkers}, 1,
                                             TEXTURE_MIPMAPS | TEXTURE_GENMIPMAPS, TEXTUREFILTER_NEAREST);
        EXPECT_THAT(Show(mipmapped), testing::Each(IsColor(0x808080))) << edge;
    }

    material->SetTexture(CreateTestTexture(2, {BLACK, WHITE}));
    EXPECT_EQ(Draw().At(127, 96), BLACK);
    material->GetTexture()->SetFilter(TEXTUREFILTER_LINEAR);
    EXPECT_THAT(Draw().At(127, 96), IsColor(0xB9B9B9, 4)) << "half the light of white";
}

TEST_F(TextureUpload, APaletteKeepsItsColourWhereTheTextureCoordinatesStandStill) {
    const auto palette = CreatePixmap(512, 512);
    palette->Fill(Rgba(255, 255, 255));
    material->SetTexture(CreateTexture(TEXTURE_2D, 512, 512, TEXTURE_RGBA, {palette}, 1,
                                       TEXTURE_MIPMAPS | TEXTURE_GENMIPMAPS, TEXTUREFILTER_LINEAR));
    for (const auto& mesh : Cast<Model>(entities[0])->lods[0]->meshes) {
        for (uint32_t i = 0; i < mesh->CountVertices(); ++i)
            mesh->SetVertexTexCoords(i, 0.3f + 1e-7f * float(i % 3), 0.7f + 1e-7f * float(i % 2));
        mesh->Finalize();
    }
    const Screenshot picture = Draw();
    for (int y = 66; y < 126; ++y)
        for (int x = 98; x < 158; ++x) ASSERT_EQ(picture.At(x, y), WHITE) << x << ", " << y;
}

TEST_F(TextureUpload, AnImageThatTheGpuCannotHoldIsAnErrorLine) {
    const PrintCapture output;
    EXPECT_EQ(Show(CreateTexture(TEXTURE_2D, 1 << 20, 1)), All(0xFF00FF));
    EXPECT_EQ(output.Count("Error: The GPU does not support"), 1);
}

TEST_F(TextureUpload, GeometrySurvivesTheGrowthOfTheSharedBuffers) {
    ASSERT_EQ(Show(nullptr), All(WHITE));
    const auto sphere = CreateSphere(world, 0.5f, 256); // more indices than the buffer starts with
    sphere->SetPosition(3, 0, 3);
    sphere->SetMaterial(CreateUnlitMaterial({0, 1, 0, 1}));
    EXPECT_EQ(Show(nullptr), All(WHITE));
    EXPECT_EQ(Draw().At(224, 96), GREEN);
}

std::shared_ptr<RenderTexture> MakeTexture(TextureType type, int format, int flags = 0, bool mipmaps = false) {
    auto texture = std::make_shared<RenderTexture>(RenderTexture::Owner::Program);
    texture->Initialize(type, format, 4, 4, 1, 1, mipmaps, type == TEXTURE_CUBE ? 6 : 1, flags, 0, 0);
    return texture;
}

TEST(TextureSlots, RunOutAndComeBack) {
    std::vector<std::shared_ptr<RenderTexture>> textures;
    const PrintCapture output;
    do textures.push_back(MakeTexture(TEXTURE_2D, TEXTURE_R32_UINT));
    while (textures.back()->GetSlot() >= 0);
    EXPECT_EQ(textures[textures.size() - 2]->GetSlot(), 31);
    EXPECT_EQ(output.Count("Too many unsigned integer textures."), 1);
    const int freed = std::exchange(textures[7], nullptr)->GetSlot();
    EXPECT_EQ(MakeTexture(TEXTURE_2D, TEXTURE_R32_UINT)->GetSlot(), freed);
    GPUDevice::Get().GetTextureSlots().ServeWaiting();
    EXPECT_EQ(textures.back()->GetSlot(), freed);

    EXPECT_THAT([] { MakeTexture(TEXTURE_CUBE, TEXTURE_R32_UINT); },
                testing::ThrowsMessage<ReportedError>("Cubemaps with integer image formats are not allowed."));

    const auto storage = MakeTexture(TEXTURE_3D, TEXTURE_RGBA, TEXTURE_STORAGE, true);
    EXPECT_EQ(MakeTexture(TEXTURE_3D, TEXTURE_RGBA)->GetSlot(), storage->GetSlot() + 3) << "one slot for each level";
}

TEST(RenderTexture, KeepsNoMemoryOfWhatNoLongerShowsIt) {
    struct User : TextureUser {
        bool OnNewPixels(const RenderTexture&) override { return true; }
        std::array<char, 1000> contents;
    };
    const auto texture = MakeTexture(TEXTURE_2D, TEXTURE_RGBA);
    const size_t before = mallinfo2().uordblks;
    for (int i = 0; i < 10000; ++i) texture->AddUser(std::make_shared<User>());
    EXPECT_LT(mallinfo2().uordblks, before + 100 * sizeof(User));
}

TEST(GPUBuffer, MergesItsChangedRangesAndKeepsItsContentsWhenItGrows) {
    GPUBuffer buffer(16, 0);
    buffer.SetData("cdef", 10, 4);
    buffer.SetData("ab", 0, 2);
    buffer.SetData("XYZ", 8, 3);
    buffer.SetData("e", 12, 1);
    EXPECT_THROW(buffer.SetData("gh", 15, 2), ReportedError);
    buffer.Write("gh", 15, 2);
    EXPECT_GE(buffer.GetSize(), 17u);
    EXPECT_THAT(buffer.TakeDirtyRanges(),
                testing::ElementsAre(testing::FieldsAre(0, 2), testing::FieldsAre(8, 6), testing::FieldsAre(15, 2)));
    EXPECT_EQ(std::memcmp(&buffer.GetData()[8], "XYZdef\0gh", 9), 0);
    EXPECT_TRUE(buffer.TakeDirtyRanges().empty());
}

TEST(PipelineSettings, DistanceOrdersBatchesButOnlyStateTellsPipelinesApart) {
    RenderPipelineSettings near, far;
    near.sortDistance = 5;
    far.sortDistance = 10;
    EXPECT_TRUE(near < far);
    const RenderPipelineSettings opaque = far;
    near.depthSorted = far.depthSorted = true;
    EXPECT_TRUE(far < near && opaque < far);

    const auto samePipeline = [](const auto& a, const auto& b) {
        return !PipelineStateLess()(a, b) && !PipelineStateLess()(b, a);
    };
    EXPECT_TRUE(samePipeline(near, far));
    far.depthCompareOp = DEPTH_COMPARE_EQUAL;
    near.depthTest = false;
    EXPECT_FALSE(samePipeline(opaque, far) || samePipeline(opaque, near));
}

TEST(TextureAtlas, FillsShelvesAndReusesWholeRectangles) {
    const PrintCapture output;
    const auto atlas = CreateTextureAtlas(256, 100);
    const auto add = [&](int width, int height) { return atlas->AddPixmap(CreatePixmap(width, height)); };
    const auto first = add(200, 10), second = add(100, 20);
    auto third = add(64, 64);
    EXPECT_EQ(first->GetRectangle(), iVec4(0, 0, 200, 10));
    EXPECT_EQ(second->GetRectangle(), iVec4(0, 10, 100, 20));
    EXPECT_EQ(third->GetRectangle(), iVec4(100, 10, 64, 64));

    EXPECT_EQ(add(100, 30), nullptr);
    EXPECT_EQ(add(300, 1), nullptr);
    EXPECT_EQ(output.Count("Texture atlas ran out of space."), 2);
    EXPECT_THROW(atlas->AddPixmap(CreatePixmap(1, 1, TEXTURE_BGRA)), ReportedError);

    third.reset();
    EXPECT_EQ(add(32, 32)->GetRectangle(), iVec4(100, 10, 64, 64));
}

TEST(RenderQuery, GoesFromIdleThroughBegunToPending) {
    RenderQuery query(nullptr);
    query.Begin();
    EXPECT_EQ(query.GetState(), RenderQuery::State::Begun);
    query.End();
    EXPECT_EQ(query.GetState(), RenderQuery::State::Pending);
    query.Reset();
    EXPECT_EQ(query.GetState(), RenderQuery::State::Idle);
}

} // namespace
} // namespace BrelkEngine::Testing
