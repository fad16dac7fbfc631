// Each page's C++ samples run in the test that has its name.

#include "Tests/Engine/Documents/SampleTest.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/WaitUntil.h"

#include "Classes/Core/Settings.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Files/BinaryReader.h"
#include "Classes/Rendering/RenderCamera.h"

namespace BrelkEngine::Testing {
namespace {

using CodeSamples = SampleTest;

TEST_F(CodeSamples, EveryPageWithCodeHasATest) {
    std::set<std::string> tests;
    const testing::TestSuite& suite = *testing::UnitTest::GetInstance()->current_test_suite();
    for (int i = 0; i < suite.total_test_count(); ++i) tests.insert(suite.GetTestInfo(i)->name());
    for (const String file : LoadDir(RepositoryFolder() + "/Docs")) {
        if (ExtractExt(file) != "md" || ReadSamples("Docs/" + file, "cpp").empty()) continue;
        EXPECT_TRUE(tests.contains(String(StripExt(file)))) << file;
    }
}

TEST_F(CodeSamples, Architecture) {
    struct Material {
        bool depthTest = true;
        void SetDepthTest(bool value) { depthTest = value; }
    } material;
    const Core::SettingTable<Material> settings(
        {
#include "Samples/Architecture.inc"
        },
        Material());
    settings.Read(material, {{"depthTest", false}});
    EXPECT_FALSE(material.depthTest);
}

TEST_F(CodeSamples, Audio) {
    const auto door = CreatePivot(world);
#include "Samples/Audio.inc"
    const auto filter = LoadAudioFilter(folder.Write("hall.json", ReadSamples("Docs/Audio.md", "json").at(0)));
    EXPECT_TRUE(filter);
}

#include "Samples/Bindings.inc"

TEST_F(CodeSamples, Bindings) {
    BindInventory();
    EXPECT_TRUE(RunLua(R"lua(
        local bag, chest = Inventory(), Inventory()
        chest:Add("key", 2)
        bag:Add(chest, "key")
        bag:Add("key")
        bag.owner = Greet("Ann")
        assert(bag:Count("key") == 3 and bag.hasKey and bag.limit == 10 and MAX_ITEMS == 99)
        assert(bag.owner == "Hello Ann" and bag.debug.limit == 10)
    )lua"));
    Lua::Shutdown();
}

TEST_F(CodeSamples, Brushes) {
    const auto stone = CreateMaterial();
#include "Samples/Brushes.inc"
    EXPECT_THAT(left->GetBounds(BOUNDS_GLOBAL).size, IsNear(Vec3(4, 3, 0.5f)));
    EXPECT_THAT(right->GetBounds(BOUNDS_GLOBAL).size, IsNear(Vec3(4, 3, 0.5f)));
}

TEST_F(CodeSamples, Files) {
    const auto read = [&](const std::string& bytes) {
        const auto stream = ReadFile(folder.Write("points.bin", bytes));
#include "Samples/Files.inc"
        return true;
    };
    EXPECT_TRUE(read(std::string("\1\0\0\0", 4) + std::string(12, '\0')));
    EXPECT_FALSE(read(std::string("\2\0\0\0", 4) + std::string(12, '\0')));
    expectedErrors = 1;
}

TEST_F(CodeSamples, GUI) {
    EmitEvent(EVENT_WINDOWCLOSE, this->window);
#include "Samples/GUI.inc"
    EXPECT_EQ(button->GetText(), "Quit");
    EXPECT_TRUE(WaitUntil([&] { return PeekEvent(), filesRead == 5000; }));
}

TEST_F(CodeSamples, HUD) {
#include "Samples/HUD.inc"
    // The middle of the button, as the player sees it.
    window->SendEvent(EVENT_MOUSEMOVE, 0, 480, 240);
    window->SendEvent(EVENT_MOUSEDOWN, MOUSE_LEFT, 480, 240);
    window->SendEvent(EVENT_MOUSEUP, MOUSE_LEFT, 480, 240);
    while (PeekEvent()) WaitEvent();
    EXPECT_TRUE(play->GetHidden());
}

TEST_F(CodeSamples, Materials) {
#include "Samples/Materials.inc"
    const auto loaded =
        LoadMaterial(folder.Write("Materials/second.json", ReadSamples("Docs/Materials.md", "json")[0]));
    for (const auto& made : {material, loaded}) {
        EXPECT_TRUE(made->GetTexture());
        EXPECT_EQ(made->GetRoughness(), 0.8f);
    }
}

TEST_F(CodeSamples, Models) {
#include "Samples/Models.inc"
    EXPECT_EQ(model->GetBounds(BOUNDS_GLOBAL).size, Vec3(1, 1, 0));
    EXPECT_EQ(mesh->vertices.at(0).normal, Vec3(0, 0, -1)); // it faces the camera
}

TEST_F(CodeSamples, Networking) {
#include "Samples/Networking.inc"
    EXPECT_TRUE(server && client);
    NetworkMessage received;
    received.data = CreateBufferStream(place->GetBuffer());
    EXPECT_EQ(readPlace(received), std::pair(7, Vec3(1.5f, 0, -4)));
}

TEST_F(CodeSamples, Recipes) {
    const auto box = CreateBox(world);
    box->SetPosition(0, 0, 5);
    Vec2 lastMouse;
    int mouseResets = -1;
#include "Samples/Recipes.inc"
    EXPECT_EQ(hit.entity, box);
    box->SetMaterial(unseen);
    EXPECT_EQ(camera->Pick(framebuffer, 480, 270, 0, true).entity, box);
}

TEST_F(CodeSamples, Rendering) {
#include "Samples/Rendering.inc"
    EXPECT_FALSE(lamp->GetShadows());
}

TEST_F(CodeSamples, Scene) {
    const auto lamp = CreatePivot(world);
#include "Samples/Scene.inc"
    world->Update();
    EXPECT_TRUE(lamp->GetHidden());
    for (int step = 2; step <= 30; ++step) world->Update(1000);
    EXPECT_FALSE(lamp->GetHidden());
}

TEST_F(CodeSamples, SceneFiles) {
    const auto model = CreateBox(world);
#include "Samples/SceneFiles.inc"
    EXPECT_EQ(scene->entities.size(), 2u);
    EXPECT_TRUE(shed);
    EXPECT_TRUE(LoadModel(world, "Export/car.glb"));
}

TEST_F(CodeSamples, Terrain) {
    const auto grass = CreateMaterial(), rock = CreateMaterial();
    const auto tree = CreatePivot(world);
#include "Samples/Terrain.inc"
    EXPECT_NEAR(terrain->GetHeight(10, 10), 0x6868 / 65535.0, 1e-4);
    EXPECT_NEAR(tree->GetPosition().y, 200 * 0x6868 / 65535.0, 0.1f);
}

} // namespace
} // namespace BrelkEngine::Testing
