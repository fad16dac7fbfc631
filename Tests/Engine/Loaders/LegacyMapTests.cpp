#include "Classes/Brushes/Brush.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/Prefab.h"
#include "Classes/Scene/Probe.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/SpotLight.h"
#include "Classes/Terrain/Terrain.h"
#include "Tests/Engine/Loaders/MapWriter.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/PrintCapture.h"

#include <random>

namespace BrelkEngine::Testing {
namespace {

std::shared_ptr<Entity> Named(const Scene& scene, const WString& name) {
    const auto found = std::ranges::find(scene.entities, name, &Entity::name);
    return found == scene.entities.end() ? nullptr : *found;
}

class LegacyMap : public testing::Test {
protected:
    std::vector<MapObject> Level() const {
        const std::string caulk = folder.Write("Caulk.MAT", "roughness=1"), wall = folder / "wall.mat";
        folder.Write("wall.json", R"({"material": {"roughness": 0.25}})");
        return {{.name = "Hall",
                 .position = {10, 0, 0},
                 .kids = {{.kind = BRUSH, .name = "Wall", .position = {0, 5, 0}, .file = wall},
                          {.kind = SPOT, .name = "Lamp", .color = {1, 0.5f, 0.25f, 1}}}},
                {.kind = BRUSH, .position = {-10, 0, 0}},
                {.kind = BRUSH, .position = {-20, 0, 0}, .file = caulk},
                {.kind = BRUSH, .position = {-30, 0, 0}, .color = {1, 1, 1, 0.999f}},
                {.kind = BRUSH, .name = "Door", .script = "Scripts\\objects\\Door.lua"},
                {.kind = MODEL,
                 .name = "Man",
                 .file = folder.Write("man.mdl", MakeLegacyModel()),
                 .kids = {{.kind = MODEL, .name = "Arm"}, {.kind = MODEL, .name = "Leg"}}},
                {.kind = CAMERA, .name = "Eye"},
                {.kind = PROBE, .name = "Probe"}};
    }

    std::shared_ptr<Scene> Load(const std::string& bytes, int flags = LOAD_DEFAULT) {
        return LoadScene(world, folder.Write("level.MAP", bytes), flags);
    }

    TempFolder folder;
    std::shared_ptr<World> world = CreateWorld();
};

TEST_F(LegacyMap, EveryVersionGivesTheSameLevel) {
    for (int version = 3; version <= 43; ++version) {
        SCOPED_TRACE(version);
        const auto scene = Load(MapWriter(version).Write(Level()));
        ASSERT_TRUE(scene);
        EXPECT_EQ(world->GetAmbientLight() == Vec3(0.1f, 0.2f, 0.3f), version >= 16);
        EXPECT_EQ(world->fog.range == Vec2(3, 4), version >= 43);
        EXPECT_EQ(scene->root->name, "Hall");
        EXPECT_EQ(scene->root->GetRotation().y, version >= 35 ? 360 : 0);
        EXPECT_NEAR(Cast<Camera>(Named(*scene, "Eye"))->GetFOV(), 50, 1e-3);
        EXPECT_THAT(Named(*scene, "Probe")->GetScale(), IsNear(Vec3(1.32f, 1.32f, 1.32f)));
        EXPECT_EQ(Cast<Probe>(Named(*scene, "Probe"))->GetTexture()->CountMipmaps(), 2);
        EXPECT_THAT(Named(*scene, "Man")->GetKids(), testing::ElementsAre(Named(*scene, "Arm"), Named(*scene, "Leg")));

        const auto lamp = Cast<SpotLight>(scene->root->GetKids().at(1));
        EXPECT_EQ(lamp->GetColor(), Vec4(2, 1, 0.5f, 2) * (version >= 12 ? 2.0f : 1.0f));
        EXPECT_EQ(lamp->GetConeAngles() == Vec2(40, 40) && lamp->GetShadowMapSize() == 2048, version >= 11);

        const auto door = Cast<Brush>(Named(*scene, "Door")), wall = Cast<Brush>(Named(*scene, "Wall"));
        EXPECT_EQ(door->extras->at("script"), "Scripts\\Components\\Door.lua");
        EXPECT_EQ(door->GetConnections().size() == 1 && door->GetConnections()[0].target == scene->root, version >= 4);
        EXPECT_EQ(door->GetPickMode(), PICK_MESH);
        EXPECT_TRUE(wall->GetCollider() && wall->GetPickMode() == PICK_NONE);

        // One model for the white brushes, with a mesh for each material but the caulk, and one for the tinted brush.
        ASSERT_EQ(std::ranges::count(scene->entities, true, &Entity::hasLegacyFaces), 2);
        const auto merged = Cast<Model>(scene->entities.rbegin()[1]);
        ASSERT_EQ(merged->lods[0]->meshes.size(), 2u);
        const Mesh& mesh = *merged->lods[0]->meshes[0];
        EXPECT_EQ(mesh.material->GetRoughness(), 0.25f);
        EXPECT_EQ(mesh.CountPrimitives(), 10u);
        const Vertex& top = mesh.vertices[0];
        EXPECT_THAT(top.normal, IsNear(Vec3(0, 1, 0)));
        EXPECT_THAT(top.texcoords.xy(), IsNear(Vec2(top.position.x / 2 + 0.5f, -top.position.z / 2)));
        const PickInfo pick = world->Pick(Vec3(10.2f, 9, 0.1f), Vec3(10.2f, 5, 0.1f), 0, true);
        EXPECT_EQ(pick.entity, merged);
        EXPECT_NEAR(pick.position.y, 6, 1e-3);
    }
}

TEST_F(LegacyMap, GroupsDissolveAndWhatCannotBeBuiltIsSkipped) {
    const std::vector<MapObject> objects = {
        {.kind = UNKNOWN, .kids = {{.name = "Lost"}}},
        {.kind = MODEL, .file = "car.glb"},
        {.name = "Group", .position = {1, 0, 0}, .group = true, .kids = {{.name = "Member", .position = {0, 2, 0}}}}};
    const auto scene = Load(MapWriter(43).Write(objects));
    ASSERT_EQ(scene->entities.size(), 1u);
    EXPECT_FALSE(Named(*scene, "Member")->GetParent());
    EXPECT_EQ(Named(*scene, "Member")->GetPosition(), Vec3(1, 2, 0));
    EXPECT_FALSE(Load(MapWriter(9).Write(objects))) << "records have no size yet";

    const auto bare = Load(MapWriter(43).Write(Level()), LOAD_SKIP_SCRIPTS);
    EXPECT_FALSE(Named(*bare, "Door")->extras);
    ASSERT_TRUE(bare->Save(folder / "level.json"));
    EXPECT_EQ(bare->GetDocument()["scene"]["entities"].size(), Level().size() + 2) << "children are written once";
}

TEST_F(LegacyMap, ATerrainGetsItsSizeAndScale) {
    for (const auto& [version, scale] : {std::pair(17, Vec3(1, 300, 1)), std::pair(43, Vec3(2, 50, 3))}) {
        const auto scene = Load(MapWriter(version).Write({}, 64));
        ASSERT_TRUE(scene->entities.at(0)->As<Terrain>());
        EXPECT_EQ(scene->entities[0]->GetScale(), scale);
        EXPECT_EQ(scene->entities[0]->GetBounds().size, Vec3(64, 0, 64) * scale);
        EXPECT_TRUE(scene->Save(folder / "level.json"));
    }
    EXPECT_TRUE(Load(MapWriter(43).Write({}, 3))->entities.empty());
}

TEST_F(LegacyMap, PrefabsAreInstancedAndTheirChildrenOverridden) {
    const std::string path = folder / "shed.pfb";
    const MapObject shed = {
        .name = "Shed",
        .group = true,
        .kids = {{.kind = BRUSH, .name = "Roof", .options = 3}, {.name = "Sign"}, {.prefab = path}}};
    folder.Write("shed.pfb", MapWriter(30).Write({shed}));
    const auto instance = LoadPrefab(world, path);
    ASSERT_EQ(instance->GetKids().size(), 2u) << "the prefab cannot hold itself";
    EXPECT_EQ(Cast<Brush>(instance->FindChild("Roof"))->GetMeshes().size(), 1u);
    EXPECT_TRUE(instance->FindChild("Roof")->GetCollider());

    for (const int version : {10, 43}) {
        const auto scene = Load(MapWriter(version).Write(
            {{.position = {5, 0, 0},
              .prefab = path,
              .kids = {{.prefab = ""}, {.position = {0, 3, 0}, .prefab = ""}, {.prefab = ""}}}}));
        ASSERT_EQ(scene->entities.size(), 3u);
        EXPECT_EQ(scene->entities[0]->prefab, instance->prefab);
        EXPECT_EQ(Named(*scene, "Sign")->GetPosition(true), Vec3(5, 3, 0));
    }
}

TEST_F(LegacyMap, DamageGivesAnErrorAndLeavesTheWorldAlone) {
    const PrintCapture output;
    for (const int version : {2, 44}) EXPECT_FALSE(Load(MapWriter(version).Write({})));
    EXPECT_TRUE(output.Contains("Error: Scene file version 44 not supported."));
    EXPECT_FALSE(Load("SC"));
    EXPECT_TRUE(output.Contains("Error: Scene file identifier not found."));

    MapObject deep;
    for (int level = 0; level < 300; ++level) {
        MapObject outer;
        outer.kids.push_back(std::move(deep));
        deep = std::move(outer);
    }
    EXPECT_FALSE(Load(MapWriter(43).Write({deep})));
    const MapObject distant{.position = {3e38f, 0, 0}, .kids = {{.kind = BRUSH, .position = {3e38f, 0, 0}}}};
    EXPECT_FALSE(Load(MapWriter(43).Write({distant})));
    EXPECT_EQ(world->GetAmbientLight(), CreateWorld()->GetAmbientLight());

    std::mt19937 random(1);
    for (const int version : {3, 25, 43}) {
        const std::string file = MapWriter(version).Write(Level());
        EXPECT_FALSE(Load(file.substr(0, file.size() - 1)));
        for (int round = 0; round < 100; ++round) {
            std::string bytes = file;
            for (int flip = 0; flip < 6; ++flip) bytes[random() % bytes.size()] ^= static_cast<char>(1 << random() % 8);
            const size_t before = world->GetEntities().size();
            const auto scene = Load(bytes);
            world->Update(100'000);
            EXPECT_TRUE(scene || world->GetEntities().size() == before);
        }
    }
}

TEST(LegacyMapDrawing, AMergedBrushIsDrawnOnceAndAKeptOneByItself) {
    RunInOwnProcess([] {
        RenderScene view;
        const TempFolder folder;
        const std::string red = folder / "red.json";
        ASSERT_TRUE(CreateUnlitMaterial({1, 0, 0, 1})->Save(red));
        const auto scene = LoadScene(
            view.world,
            folder.Write("a.map",
                         MapWriter(42).Write({{.kind = BRUSH, .position = {-3, 0, 5}, .file = red},
                                              {.kind = BRUSH, .position = {3, 0, 5}, .file = red, .options = 3}})));
        EXPECT_THAT(view.Draw().At(56, 96), IsColor(RED));
        scene->entities.back()->SetHidden(true);
        const Screenshot screenshot = view.Draw();
        EXPECT_THAT(screenshot.At(56, 96), IsColor(BLACK));
        EXPECT_THAT(screenshot.At(200, 96), IsColor(RED));
        EXPECT_NEAR(CoveredArea(screenshot).w, 48, 1) << "the near face is the one that shows";
    });
}

} // namespace
} // namespace BrelkEngine::Testing
