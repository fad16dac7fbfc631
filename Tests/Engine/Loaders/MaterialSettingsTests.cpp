#include "Classes/Files/FileSystem.h"
#include "Classes/Loaders/SaveLosses.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Scene/Scene.h"
#include "Tests/Engine/Loaders/WalkSettings.h"
#include "Tests/Support/Folders.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {
namespace {

using namespace Core;

class MaterialSettingsTest : public testing::Test {
protected:
    void ExpectEqual(const Material& loaded, const Material& original, const String& where) {
        ExpectSameSettings(Material::GetSettings(), loaded, original, where);
    }

    const Material& LoadFrom(const String& name) {
        model = LoadModel(nullptr, folder / name, LOAD_UNMANAGED);
        return *model->lods[0]->meshes.at(0)->material;
    }

    TempFolder folder;
    std::shared_ptr<Model> model = CreateBox(nullptr);
    std::shared_ptr<Material> material = CreateMaterial();
};

TEST_F(MaterialSettingsTest, SurviveEveryFileOrAreNamedAsLosses) {
    for (const char* family : {"PBR", "SpecularGloss"}) {
        material->SetShaderFamily(LoadShaderFamily(String("Shaders/") + family + ".json"));
        model = CreateBox(nullptr);
        model->SetCollider(nullptr);
        model->SetMaterial(material);
        for (const bool all : {true, false}) {
            if (all) ChangeAll(Material::GetSettings(), *material);
            ASSERT_TRUE(material->Save(folder / "m.json"));
            ExpectEqual(*LoadMaterial(folder / "m.json", LOAD_UNMANAGED), *material, "its own file");

            Scene scene;
            scene.entities = {model};
            ASSERT_TRUE(scene.Save(folder / "level.json"));
            const auto loaded = LoadScene(nullptr, folder / "level.json");
            ExpectEqual(*Cast<Model>(loaded->entities.at(0))->lods[0]->meshes.at(0)->material, *material, "a scene");

            const auto original = model;
            for (const String name : {"box.gltf", "box.glb"}) {
                ASSERT_TRUE(original->Save(folder / name));
                EXPECT_THAT(FindSaveLosses(*original, ExtractExt(name)), testing::IsEmpty());
                ExpectEqual(LoadFrom(name), *material, name);
            }

            if (!all) continue; // an OBJ file needs a name for each material
            ASSERT_TRUE(original->Save(folder / "box.obj"));
            const auto losses = FindSaveLosses(*original, "obj");
            const Material& twin = LoadFrom("box.obj");
            for (const auto& setting : Material::GetSettings())
                EXPECT_NE(setting.get(twin) == setting.get(*material),
                          testing::Value(losses, testing::Contains(setting.label)))
                    << setting.key;
            model = original;
            material->Unload();
        }
    }
}

TEST_F(MaterialSettingsTest, AReloadedMaterialIsAsTheFileSays) {
    const String path = folder.Write("m.json", R"({"material": {"roughness": 0.5}})");
    const auto fresh = LoadMaterial(path, LOAD_UNMANAGED), known = LoadMaterial(path);
    ChangeAll(Material::GetSettings(), *known);
    known->extras = std::make_shared<Json>(Json{{"mine", 1}});
    ASSERT_TRUE(known->Reload());
    ExpectEqual(*known, *fresh, "a reload");
    EXPECT_FALSE(known->extras);

    folder.Write("m.json", R"({"material": {"roughness": )");
    EXPECT_FALSE(known->Reload());
    ExpectEqual(*known, *fresh, "a damaged file");
}

TEST_F(MaterialSettingsTest, WhatTheEngineDoesNotKnowIsKept) {
    Json document = {{"author", "Ann"},
                     {"material", {{"textureScroll", 0.5}, {"textureScrollAngle", 90}, {"wetness", {{"x", 1}}}}}};
    const auto loaded = LoadMaterial(folder.Write("m.json", document.dump()));
    loaded->SetRoughness(0.25f);
    loaded->SetShaderFamily(nullptr); // not drawn
    ASSERT_TRUE(loaded->Save(folder / "saved.json"));
    Json saved = LoadJson(folder / "saved.json");
    EXPECT_EQ(saved["material"]["roughness"], 0.25);
    document["material"].update(saved["material"]);
    EXPECT_EQ(saved, document);
    EXPECT_FALSE(LoadMaterial(folder / "saved.json")->GetShaderFamily());

    model->SetMaterial(loaded);
    ASSERT_TRUE(model->Save(folder / "box.glb"));
    ASSERT_TRUE(LoadFrom("box.glb").GetShaderFamily() == nullptr);
    ASSERT_TRUE(model->lods[0]->meshes.at(0)->material->Save(folder / "again.json"));
    EXPECT_EQ(LoadJson(folder / "again.json")["material"]["wetness"]["x"], 1);
}

TEST_F(MaterialSettingsTest, AShaderFamilyThatCannotBeReadIsKept) {
    const WString previous = CurrentDir();
    for (const char* family : {"PBR", "Unlit"}) folder.Write(String("Shaders/") + family + ".json", "damaged");
    ChangeDir(folder.Path());
    for (const auto& unread : {CreateMaterial(), LoadMaterial(folder.Write("plain.json", R"({"material": {}})")),
                               LoadMaterial(folder.Write("unlit.json", R"({"material": {"shaderFamily":
                                                         "Shaders/Unlit.json"}})"))}) {
        const bool isUnlit = unread->GetPath().Contains("unlit");
        ASSERT_FALSE(unread->GetShaderFamily());
        ASSERT_TRUE(unread->Save(folder / "saved.json"));
        EXPECT_EQ(LoadJson(folder / "saved.json")["material"]["shaderFamily"],
                  isUnlit ? "Shaders/Unlit.json" : "Shaders/PBR.json");
        model->SetMaterial(unread);
        ASSERT_TRUE(model->Save(folder / "box.gltf"));
        EXPECT_EQ(LoadJson(folder / "box.gltf")["materials"][0]["extras"]["brelk"]["shaderFamily"],
                  isUnlit ? "Unlit" : "PBR");
    }
    ChangeDir(previous);
}

TEST_F(MaterialSettingsTest, AFactorThatAnotherProgramHasChangedHolds) {
    material->SetColor(3, 1, 1, 1);
    model->SetMaterial(material);
    ASSERT_TRUE(model->Save(folder / "box.gltf"));
    EXPECT_EQ(LoadFrom("box.gltf").GetColor(), Vec4(3, 1, 1, 1));
    Json document = LoadJson(folder / "box.gltf");
    document["materials"][0]["pbrMetallicRoughness"]["baseColorFactor"] = {0, 0.5, 0, 1};
    ASSERT_TRUE(SaveJson(document, folder / "box.gltf"));
    EXPECT_EQ(LoadFrom("box.gltf").GetColor(), Vec4(0, 0.5f, 0, 1));
}

} // namespace
} // namespace BrelkEngine::Testing
