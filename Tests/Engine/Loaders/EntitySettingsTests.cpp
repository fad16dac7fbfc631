#include "Classes/Files/FileSystem.h"
#include "Classes/Loaders/SaveLosses.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/DirectionalLight.h"
#include "Classes/Scene/EntitySettings.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/Prefab.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/World.h"
#include "Tests/Engine/Loaders/WalkSettings.h"
#include "Tests/Support/Folders.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {
namespace {

using namespace Core;

void ExpectEqual(const Entity& loaded, const Entity& original, const String& where) {
    ASSERT_EQ(&loaded.GetSettings(), &original.GetSettings());
    ExpectSameSettings(original.GetSettings().common, loaded, original, where);
    ExpectSameSettings(original.GetSettings().own, loaded, original, where);
}

class EntitySettingsTest : public testing::Test {
protected:
    EntitySettingsTest() {
        entities = {CreatePivot(world), CreateBox(world), CreateCamera(world)};
        for (const LightKind kind : {LIGHT_PROBE, LIGHT_SPOT, LIGHT_BOX, LIGHT_POINT, LIGHT_DIRECTIONAL})
            entities.push_back(CreateLight(world, kind));
        for (const auto& entity : entities) {
            ChangeAll(entity->GetSettings().common, *entity);
            ChangeAll(entity->GetSettings().own, *entity, entity->As<DirectionalLight>() ? "range" : "");
        }
        ChangeAll(Mesh::GetSettings(), GetMesh(entities[1]));
        GetMesh(entities[1]).SetPrimitiveFlags(1, PRIMITIVE_FLAT);
    }

    static Mesh& GetMesh(const std::shared_ptr<Entity>& model) { return *Cast<Model>(model)->lods[0]->meshes.at(0); }

    TempFolder folder;
    std::shared_ptr<World> world = CreateWorld();
    std::vector<std::shared_ptr<Entity>> entities;
};

TEST_F(EntitySettingsTest, SurviveScenesReloadsAndPrefabs) {
    const String path = folder / "level.json";
    Scene scene;
    scene.entities = entities;
    ASSERT_TRUE(scene.Save(path));
    const auto loaded = LoadScene(world, path);
    ASSERT_EQ(loaded->entities.size(), entities.size());
    ExpectSameSettings(Mesh::GetSettings(), GetMesh(loaded->entities[1]), GetMesh(entities[1]), "a scene");
    EXPECT_EQ(GetMesh(loaded->entities[1]).GetPrimitiveFlags(1), PRIMITIVE_FLAT);
    for (size_t i = 0; i < entities.size(); ++i) {
        ExpectEqual(*loaded->entities[i], *entities[i], "a scene");
        ASSERT_TRUE(entities[i]->SaveBinary(folder / "piece.json", SAVE_ASCII));
        const auto piece = LoadPrefab(world, folder / "piece.json", LOAD_UNMANAGED);
        ExpectEqual(*piece, *entities[i], "a prefab");
        if (i == 1) {
            EXPECT_EQ(GetMesh(piece).GetPrimitiveFlags(1), PRIMITIVE_FLAT);
        }
    }

    const auto reset = [&](const Entity& entity) {
        entity.GetSettings().common.Reset(const_cast<Entity&>(entity));
        entity.GetSettings().own.Reset(const_cast<Entity&>(entity));
    };
    for (const auto& entity : loaded->entities) reset(*entity);
    ASSERT_TRUE(loaded->Reload(path));
    for (size_t i = 0; i < entities.size(); ++i) ExpectEqual(*loaded->entities[i], *entities[i], "a reload");

    for (const auto& entity : entities) reset(*entity);
    ASSERT_TRUE(scene.Save(path));
    ASSERT_TRUE(loaded->Reload(path));
    for (size_t i = 0; i < entities.size(); ++i) ExpectEqual(*loaded->entities[i], *entities[i], "a reload");
}

TEST_F(EntitySettingsTest, SurviveModelFilesOrAreNamedAsLosses) {
    const auto model = Cast<Model>(entities[1]);
    EXPECT_THAT(FindSaveLosses(*model, "glb"), testing::ElementsAre("bone weights", "colliders", "creases"));
    GetMesh(model).SetSkinned(false);
    model->SetCollider(nullptr);
    for (const String name : {"box.gltf", "box.glb"}) {
        ASSERT_TRUE(model->Save(folder / name));
        const auto loaded = LoadModel(world, folder / name);
        ExpectEqual(*loaded, *model, name);
        ExpectSameSettings(Mesh::GetSettings(), GetMesh(loaded), GetMesh(model), name);

        // What a game changes back must not return from the model's file.
        loaded->GetSettings().common.Reset(*loaded);
        loaded->GetSettings().own.Reset(*loaded);
        ASSERT_TRUE(loaded->SaveBinary(folder / "level.json"));
        ExpectEqual(*LoadScene(world, folder / "level.json")->entities.at(0), *loaded, "a scene with " + name);
    }
}

} // namespace
} // namespace BrelkEngine::Testing
