#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Materials/PostEffect.h"
#include "Classes/Materials/ShaderModule.h"
#include "Classes/Materials/TextureBuffer.h"
#include "Classes/Rendering/RenderCamera.h"
#include "Classes/Rendering/RenderPostEffect.h"
#include "Classes/Scene/Scene.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

namespace BrelkEngine::Testing {
namespace {

/// A subpass that runs one of the shaders beside this file.
std::string Subpass(const std::string& shader, const std::string& members) {
    return R"({"shader": {"float32": {"fragment": ")" + BuildFolder() + "/TestShaders/" + shader + R"(.frag.spv"}}, )" +
           members + "}";
}

std::string EffectFile(const std::string& subpasses, const std::string& textures = "") {
    return R"({"postEffect": {"textures": [)" + textures + R"(], "subpasses": [)" + subpasses + "]}}";
}

std::shared_ptr<PostEffect> LoadFromText(const std::string& text) {
    const TempFolder folder;
    return LoadPostEffect(folder.Write("Effect.json", text));
}

std::shared_ptr<PostEffect> MakeEffect(const std::string& shader, const std::string& sampler = "PREVPASS") {
    return LoadFromText(EffectFile(Subpass(shader, R"("samplers": [")" + sampler + "\"]")));
}

class PostEffects : public RenderTest {
protected:
    uint32_t Middle() { return Draw().At(128, 96); }

    /// Dark, clear glass that fills the middle of the view at that distance, turned by 30 degrees. Returns its
    /// material.
    std::shared_ptr<Material> AddPane(float distance) {
        const auto material = CreateMaterial();
        material->SetColor(0, 0, 0, 0.25f);
        material->SetRoughness(0);
        material->SetTransparent(true);
        material->SetRefractionStrength(0.5f);
        world->SetAmbientLight(Vec3(0, 0, 0));
        const auto pane = CreateBox(world, 1.2f * distance, 0.7f * distance, 0.01f);
        pane->SetMaterial(material);
        pane->SetPosition(0, 0, distance);
        pane->SetRotation(0, 30, 0);
        entities.push_back(pane);
        return material;
    }

    std::shared_ptr<Model> box = AddBox({0, 0, 3.5f}, {1, 0, 0, 1}); // covers (112, 80) to (144, 112)
};

TEST_F(PostEffects, RunInTheOrderOfTheChain) {
    const auto invert = MakeEffect("Invert"), halve = MakeEffect("Halve");
    const auto empty = LoadFromText(EffectFile(R"({"shader": {}})"));
    const struct {
        std::vector<std::shared_ptr<PostEffect>> chain;
        uint32_t shown;
    } cases[] = {
        {{invert, halve}, 0x008080},
        {{halve, invert}, 0x80FFFF},
        {{halve, halve, invert, halve}, 0x608080},
        {{empty, invert, empty}, 0x00FFFF},
        {{empty}, RED},
        {{}, RED},
    };
    for (const auto& [chain, shown] : cases) {
        camera->ClearPostEffects();
        for (const auto& effect : chain) camera->AddPostEffect(effect);
        EXPECT_THAT(Middle(), IsColor(shown));
    }
    EXPECT_THROW(camera->AddPostEffect(nullptr), ReportedError);
}

TEST_F(PostEffects, ComeBackWithTheCamerasOfASavedScene) {
    const TempFolder folder;
    const auto write = [&](const char* shader) {
        return folder.Write(String(shader) + ".json", EffectFile(Subpass(shader, R"("samplers": ["PREVPASS"])")));
    };
    camera->AddPostEffect(LoadPostEffect(write("Invert")));
    camera->AddPostEffect(LoadPostEffect(write("Halve")));
    const auto monitor = CreateCamera(world);
    monitor->SetOrder(1);
    monitor->SetRenderTarget(CreateTextureBuffer(32, 16, 2, false));
    ASSERT_TRUE(world->Save(folder / "scene.json"));
    camera->ClearPostEffects();

    const auto load = [&] {
        camera = nullptr;
        entities.clear();
        return LoadScene(world, folder / "scene.json");
    };
    monitor->Remove();
    DeleteFile(folder / "Halve.json");
    auto scene = load();
    EXPECT_THAT(Middle(), IsColor(0x00FFFF)) << "without the missing effect";
    ASSERT_TRUE(scene->Save(folder / "scene.json"));
    write("Halve");
    scene = load();
    EXPECT_THAT(Middle(), IsColor(0x008080));
}

TEST_F(PostEffects, SubpassesHandOnTheirResultsAndGammaIsAppliedOnce) {
    camera->AddPostEffect(
        LoadFromText(EffectFile(Subpass("Halve", R"("samplers": ["PREVPASS"], "colorAttachments": [0])") + "," +
                                    Subpass("Halve", R"("samplers": [0], "colorAttachments": [1], "mipLevel": 1)") +
                                    "," + Subpass("Add", R"("samplers": ["TRANSPARENCY", 1])"),
                                R"({"size": [1e-9, 1e-9]}, {"size": [0.5, 0.5], "miplevels": 99})")));
    EXPECT_THAT(Middle(), IsColor(0x400000));
    camera->SetGamma(2);
    EXPECT_THAT(Middle(), IsColor(0x800000));
}

TEST_F(PostEffects, ReadTheSurfacesOfTheScene) {
    const auto material = CreateMaterial();
    material->SetTexture(CreateTestTexture(1, {0x204080}));
    material->SetRoughness(0.25f);
    material->SetMetalness(1);
    box->SetMaterial(material);
    box->SetPosition(0, 0, 1);

    const std::pair<std::string, uint32_t> images[] = {
        {"NORMAL", BLUE}, {"ALBEDO", 0x204080}, {"METALLICROUGHNESS", 0x0040FF}, {"ZPOSITION", 0x000080}};
    for (bool withAllImages : {false, true}) {
        for (const auto& [sampler, shown] : images) {
            camera->ClearPostEffects();
            for (const auto& other : images)
                if (withAllImages) camera->AddPostEffect(MakeEffect("Add", other.first));
            camera->AddPostEffect(MakeEffect("Add", sampler));
            EXPECT_THAT(Middle(), IsColor(shown)) << sampler;
        }
    }
}

TEST_F(PostEffects, TheOutlineSurroundsOnlyItsModel) {
    AddBox({2, 0, 3.5f}, {0, 1, 0, 1});
    box->SetRenderMask(2);
    camera->SetRenderMask(2);
    camera->AddPostEffect(LoadPostEffect("Shaders/PostEffects/Outline.json"));
    const Screenshot picture = Draw();
    EXPECT_EQ(CoveredArea(picture), iVec4(110, 78, 36, 36));
    EXPECT_EQ(picture.At(111, 96), WHITE);
    EXPECT_EQ(picture.At(112, 96), BLACK);
}

TEST_F(PostEffects, StayInsideTheirCamerasViewport) {
    const auto inset = CreateCamera(world);
    inset->SetViewport(0, 0, 40, 30);
    inset->AddPostEffect(MakeEffect("Invert"));
    const Screenshot picture = Draw();
    EXPECT_EQ(picture.At(39, 29), WHITE);
    EXPECT_EQ(picture.At(20, 15), 0x00FFFFu);
    EXPECT_EQ(picture.At(40, 30), BLACK);
    EXPECT_EQ(picture.At(128, 96), RED);
}

TEST_F(PostEffects, SeeNothingBesideTheirCamerasViewport) {
    const auto other = CreateCamera(world);
    const auto glass = AddPane(2);
    glass->SetRoughness(0.75f);
    entities.back()->SetScale(4);
    box->SetHidden(true);
    const struct {
        std::shared_ptr<Camera> camera;
        iVec4 viewport;
    } halves[] = {{camera, {0, 0, 128, 192}}, {other, {128, 40, 160, 192}}};
    for (const auto& [half, viewport] : halves) {
        half->SetViewport(viewport);
        half->SetClearColor(1, 1, 1);
        half->SetRefraction(true);
    }
    const Screenshot picture = Draw();
    for (int x = 0; x < picture.size.x; ++x) EXPECT_THAT(picture.At(x, 96), IsColor(0xBFBFBF)) << x;
    EXPECT_EQ(picture.At(200, 39), BLACK);
    EXPECT_THAT(picture.At(200, 40), IsColor(0xBFBFBF));
}

TEST_F(PostEffects, GlassShiftsWhatIsBehindItOnlyWithRefraction) {
    const auto material = AddPane(2);

    const Screenshot straight = Draw();
    EXPECT_EQ(CoveredArea(straight), iVec4(112, 80, 32, 32));
    EXPECT_THAT(straight.At(128, 96), IsColor(0xBF0000));

    // The shift is 0.5 * (1 - 1 / 1.5) * sin(30 degrees) of the window's height.
    camera->SetRefraction(true);
    const Screenshot bent = Draw();
    EXPECT_NEAR(CoveredArea(bent).x, 112 - 16, 1);
    EXPECT_THAT(bent.At(112, 96), IsColor(0xBF0000));

    material->SetRoughness(0.75f);
    EXPECT_THAT(Draw().At(112, 78) >> 16, testing::AllOf(testing::Gt(0x20u), testing::Lt(0x80u))) << "frosted";
}

TEST_F(PostEffects, AnObjectInFrontOfTheGlassIsNotSeenThroughIt) {
    AddPane(6);
    camera->SetRefraction(true);
    EXPECT_EQ(CoveredArea(Draw()), iVec4(112, 80, 32, 32));
    box->SetPosition(0, 0, 12);
    box->SetScale(4);
    EXPECT_LT(CoveredArea(Draw()).x, 108) << "what lies behind it is";
}

TEST_F(PostEffects, GlassStillBendsTheViewBesideAnObjectInFrontOfIt) {
    AddPane(6);
    AddBox({-5, 0, 20}, {0, 0, 1, 1}, {10, 16, 1}); // its right edge lies at 128
    AddBox({0, 0, 30}, {0, 1, 0, 1}, {100, 60, 1});
    box->SetPosition(0.6f, 0, 3.5f); // its left edge lies at 131
    camera->SetRefraction(true);
    // The glass shifts the view by 16 pixels, but not into the box.
    const Screenshot picture = Draw();
    EXPECT_THAT(picture.At(106, 96), IsColor(0x0000BF));
    for (int x = 114; x < 128; ++x) EXPECT_THAT(picture.At(x, 96), IsColor(0x00BF00)) << x;
}

TEST_F(PostEffects, GammaLeavesTheClearColourAlone) {
    camera->SetClearColor(0.25f, 0.5f, 0.75f);
    camera->SetGamma(2);
    const auto background = [&] { return Draw().At(4, 4); };
    EXPECT_THAT(background(), IsColor(0x4080BF));
    AddPane(2);
    camera->SetRefraction(true);
    EXPECT_THAT(background(), IsColor(0x4080BF)) << "with glass in view";
    camera->AddPostEffect(MakeEffect("Add"));
    EXPECT_THAT(background(), IsColor(0x4080BF)) << "with an effect";
}

TEST_F(PostEffects, ACameraThatKeepsThePictureAddsToIt) {
    const auto overlay = CreateCamera(world);
    overlay->SetClearMode(CLEAR_DEPTH);
    overlay->SetRenderMask(2);
    const auto added = AddBox({2, 0, 3.5f}, {0, 1, 0, 1});
    added->SetRenderMask(2);
    const auto glass = AddBox({0, 0, 2}, {0, 0, 0, 0.5f}, {0.2f, 0.2f, 0.2f});
    glass->SetRenderMask(2);
    const auto expectBoth = [&](const char* what) {
        added->SetPosition(-2, 0, 3.5f);
        Draw();
        added->SetPosition(2, 0, 3.5f);
        const Screenshot picture = Draw();
        EXPECT_THAT(picture.At(114, 96), IsColor(RED)) << what;
        EXPECT_THAT(picture.At(128 + 64, 96), IsColor(GREEN)) << what;
        EXPECT_THAT(picture.At(128 - 64, 96), IsColor(BLACK)) << what << " leaves a trail";
    };
    expectBoth("plain");
    overlay->SetRefraction(true);
    overlay->SetGamma(2);
    camera->SetGamma(2);
    expectBoth("refraction");
    Post(&Render::RenderCamera::SetMultisample, overlay->GetRenderCamera(), 4);
    expectBoth("multisampling and refraction");
    overlay->SetRefraction(false);
    expectBoth("multisampling");
    overlay->AddPostEffect(MakeEffect("Halve"));
    overlay->AddPostEffect(LoadFromText(EffectFile(R"({"shader": {}})")));
    EXPECT_THAT(Draw().At(114, 96), IsColor(0xB50000, 4))
        << "the effect takes the whole picture, with gamma applied once";
}

TEST_F(PostEffects, DepthOutlivesACameraThatClearsOnlyACorner) {
    Post(&Render::RenderCamera::SetMultisample, camera->GetRenderCamera(), 4);
    const auto map = CreateCamera(world);
    map->SetViewport(0, 0, 40, 40);
    const auto addition = CreateCamera(world);
    addition->SetClearMode(CLEAR_NONE);
    addition->SetRenderMask(2);
    AddBox({0, 0, 6}, {0, 1, 0, 1}, {5, 1, 1})->SetRenderMask(2);
    const Screenshot picture = Draw();
    EXPECT_THAT(picture.At(128, 96), IsColor(RED)) << "which is nearer";
    EXPECT_THAT(picture.At(128 + 32, 96), IsColor(GREEN));
}

TEST_F(PostEffects, NoDepthIsLeftBesideTheFirstCamera) {
    camera->SetViewport(0, 96, 256, 96);
    const auto addition = CreateCamera(world);
    addition->SetClearMode(CLEAR_NONE);
    addition->SetRenderMask(2);
    const auto thing = AddBox({0, 1, 2}, {0, 1, 0, 1});
    thing->SetRenderMask(2);
    Draw();
    thing->SetPosition(0, 2, 4);
    EXPECT_THAT(Draw().At(128, 48), IsColor(GREEN)) << "behind where it was before";
}

TEST_F(PostEffects, TheRefractionShaderBearsMissingSamplers) {
    camera->AddPostEffect(LoadFromText(
        EffectFile(R"({"shader": {"float32": {"fragment": "Shaders/PostEffects/Refraction.frag.spv"}}})")));
    EXPECT_EQ(Middle(), BLACK);
}

TEST_F(PostEffects, MultisamplingSmoothsEdgesInWindowsAndTextures) {
    box->SetPosition(0.5f / 32, 0, 3.5f); // the left edge halves a column of pixels
    Post(&Render::RenderCamera::SetMultisample, camera->GetRenderCamera(), 4);
    EXPECT_THAT(Draw().At(112, 96), IsColor(0x800000));
    camera->AddPostEffect(MakeEffect("Invert"));
    EXPECT_THAT(Draw().At(112, 96), IsColor(0x80FFFF));

    camera->ClearPostEffects();
    const auto buffer = CreateTextureBuffer(SIZE.x, SIZE.y);
    camera->SetRenderTarget(buffer);
    const auto viewer = CreateCamera(world, PROJECTION_ORTHOGRAPHIC);
    viewer->SetPosition(0, 0, -1000);
    const auto screen = AddBox({0, 0, -1000}, {}, Vec3(SIZE.x, SIZE.y, 1));
    const auto material = CreateUnlitMaterial({1, 1, 1, 1});
    material->SetTexture(buffer->GetColorAttachment());
    screen->SetMaterial(material);
    EXPECT_THAT(Draw().At(112, 96), IsColor(0x800000));
}

TEST_F(PostEffects, AShaderThatNobodyDrawsWithHasAHandleAfterAFrame) {
    const auto module = LoadShaderModule(BuildFolder() + "/TestShaders/Invert.frag.spv", LOAD_UNMANAGED);
    EXPECT_EQ(module->GetHandle(), 0u);
    Draw();
    EXPECT_NE(module->GetHandle(), 0u);
}

TEST_F(PostEffects, ADamagedShaderIsReportedAndLeftOut) {
    const PrintCapture output;
    const TempFolder folder;
    const std::string code = ReadBytes(BuildFolder() + "/TestShaders/Invert.frag.spv");
    const std::string path = folder.Write("Cut.frag.spv", code.substr(0, code.size() / 2));
    camera->AddPostEffect(LoadFromText(EffectFile(R"({"shader": {"float32": {"fragment": ")" + path + "\"}}}")));
    EXPECT_EQ(Middle(), RED);
    EXPECT_EQ(output.Count("is not valid SPIR-V"), 1);
}

TEST(PostEffectFile, ReadsWhatItKnowsAndIgnoresTheRest) {
    const TempFolder folder;
    const auto path = folder.Write(
        "Effect.json",
        EffectFile(R"({"shader": {}, "samplers": ["PREVPASS", 1, "DEPTH"], "colorAttachments": [0, 1, 0, 1, 7]})",
                   R"(5, {"size": [0.5, true], "format": 37}, {"size": [0.25], "miplevels": 2.0})"));
    const auto effect = LoadPostEffect(path);
    ASSERT_TRUE(effect);
    EXPECT_EQ(LoadPostEffect(path), effect);
    const auto read = effect->GetRenderEffect();
    EXPECT_THAT(read->textures,
                testing::ElementsAre(testing::FieldsAre(Vec2(0.5f, 1), 1, 37), testing::FieldsAre(Vec2(1, 1), 1, 97)));
    EXPECT_THAT(read->subpasses.at(0).samplers, testing::ElementsAre(-2, 1, -4, -1, -1, -1, -1, -1));
    EXPECT_THAT(read->subpasses.at(0).colorAttachments, testing::ElementsAre(0, 1, 0, 1));

    ASSERT_TRUE(effect->Reload());
    EXPECT_NE(effect->GetRenderEffect(), read);
    EXPECT_EQ(effect->GetRenderEffect()->subpasses.size(), 1u);
    EXPECT_EQ(read->subpasses.size(), 1u) << "cameras may be drawing it";
}

TEST(PostEffectFile, DamagedFilesGiveAnErrorAndNull) {
    const auto with = [](const std::string& members) { return EffectFile(R"({"shader": {}, )" + members + "}", "{}"); };
    const std::pair<std::string, std::string> cases[] = {
        {"{\"postEffect\": ", ""},
        {"[]", ""},
        {R"({"postEffect": {"subpasses": 1}})", ""},
        {EffectFile("7"), ""},
        {EffectFile(Subpass("Missing", R"("mipLevel": 0)")), "Failed to load shader module"},
        {EffectFile("", R"({"size": ["wide", 1]})"), "Error: Texture size is not a number"},
        {with(R"("colorAttachments": [1])"), "Error: Color attachment index out of range (1)"},
        {with(R"("colorAttachments": [null])"), "Error: Color attachment index out of range (null)"},
        {with(R"("colorAttachments": [0], "mipLevel": 1)"), "Error: Mip level out of range (1)"},
        {with(R"("samplers": [4294967296])"), "Error: Sampler index out of range (4294967296)"},
        {with(R"("samplers": ["Depth"])"), "Error: Unknown sampler \"Depth\""},
    };
    for (const auto& [text, message] : cases) {
        const PrintCapture output;
        EXPECT_EQ(LoadFromText(text), nullptr) << text;
        EXPECT_TRUE(output.Contains(message) && output.Contains("Error: Failed to load posteffect")) << text;
    }
}

} // namespace
} // namespace BrelkEngine::Testing
