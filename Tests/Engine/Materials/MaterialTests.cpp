#include "Classes/Files/FileSystem.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <gmock/gmock.h>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;

namespace {

struct MaterialFiles : testing::Test {
    MaterialFiles() { ChangeDir(project.Path()); }
    ~MaterialFiles() override { ChangeDir(BinFolder()); }

    std::shared_ptr<Texture> MakeTexture(const String& name) {
        CreateDir(ExtractDir(project / name), true);
        CreatePixmap(4, 4)->Save(project / name);
        return LoadTexture(project / name);
    }

    TempFolder project;
};

} // namespace

TEST_F(MaterialFiles, SavedPathsLeadBackToTheSameFiles) {
    project.Write("Größe/family.json", R"({"shaderFamily": {}})");
    for (const char* decoy : {"A/wall.dds", "Materials/B/wall.dds"}) MakeTexture(decoy);
    const auto material = CreateMaterial();
    material->SetTexture(MakeTexture("Materials/beside.dds"), TEXTURE_BASE);
    material->SetTexture(MakeTexture("B/wall.dds"), TEXTURE_NORMAL);
    material->SetTexture(MakeTexture("beside.dds"), TEXTURE_EMISSION);
    material->SetTexture(MakeTexture("C/wall.dds"), TEXTURE_OCCLUSION);
    material->SetShaderFamily(LoadShaderFamily("Größe/family.json"));
    material->SetColor(0.5f, 0.25f, 1, 0.75f);
    material->SetMappingScale(2, 3);
    material->SetDisplacement(0.5f, -0.25f);
    ASSERT_TRUE(material->Save("Materials/m.json"));
    const Json saved = LoadJson("Materials/m.json")["material"];
    EXPECT_EQ(saved["texture0"], "./beside.dds");
    EXPECT_EQ(saved["texture6"], "C/wall.dds");

    const auto loaded = LoadMaterial("Materials/m.json");
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->GetTextures(), material->GetTextures());
    EXPECT_EQ(loaded->GetShaderFamily(), material->GetShaderFamily());
    EXPECT_EQ(loaded->GetColor(), material->GetColor());
    EXPECT_EQ(loaded->GetMappingScale(), Vec3(2, 3, 1));
    EXPECT_EQ(loaded->GetDisplacement(), Vec2(0.5f, -0.25f));
    EXPECT_FALSE(material->Save("Missing/m.json"));
}

TEST_F(MaterialFiles, TextureObjectsAreReadAndWrongTypesIgnored) {
    const auto glow = MakeTexture("Elsewhere/glow.dds");
    PrintCapture printed;
    const auto material = LoadMaterial(project.Write("m.json", R"({"material": {
        "textures": [7, {"file": "C:\\Art\\glow.dds", "slot": "EMISSION"}, {"file": "gone.dds"}],
        "texture1": "./away.dds",
        "metallicRoughnessTexture": {"file": "./missing.dds"}, "displacementTexture": {"scale": 0.05},
        "color": [1, 0, 0], "transparent": 1, "mappingScale": [5], "roughness": "smooth"}})"));
    ASSERT_TRUE(material);
    EXPECT_EQ(material->GetTexture(TEXTURE_EMISSION), glow);
    EXPECT_EQ(material->GetEmission(), Vec3(1, 1, 1));
    EXPECT_EQ(material->GetMetalness(), 1);
    EXPECT_EQ(material->GetDisplacement(), Vec2(0.05f, 0));
    EXPECT_EQ(material->GetColor(), Vec4(1, 1, 1, 1));
    EXPECT_FALSE(material->GetTransparent());
    EXPECT_TRUE(printed.Contains("Warning: Color attribute must be size 4."));
    for (const char* file : {"gone.dds", "away.dds"})
        EXPECT_TRUE(printed.Contains(String("Error: Failed to load texture \"") + file));
    ASSERT_TRUE(material->Save("m.json"));
    EXPECT_EQ(LoadJson("m.json")["material"]["texture1"], "./away.dds");
    EXPECT_FALSE(LoadMaterial(project.Write("other.json", R"({"scene": {}})")));
}

TEST_F(MaterialFiles, AStandInForAMissingFileIsNeverSaved) {
    const auto standIn = MakeTexture("wood/wall.dds");
    project.Write("Materials/m.json",
                  R"({"material": {"shaderFamily": "./lost.json",
                      "texture0": "stone/wall.dds", "textures": [0, {"file": "./wall.dds"}]}})");
    const auto material = LoadMaterial("Materials/m.json");
    ASSERT_EQ(material->GetTexture(TEXTURE_BASE), standIn);
    ASSERT_EQ(material->GetTexture(TEXTURE_NORMAL), standIn);
    ASSERT_TRUE(material->Save("Materials/m.json") && material->Copy()->Save("Materials/copy.json"));
    for (const char* file : {"Materials/m.json", "Materials/copy.json"}) {
        const Json saved = LoadJson(file)["material"];
        EXPECT_EQ(saved["texture0"], "stone/wall.dds");
        EXPECT_EQ(saved["texture1"], "./wall.dds");
        EXPECT_EQ(saved["shaderFamily"], "./lost.json");
    }

    const auto original = MakeTexture("stone/wall.dds");
    EXPECT_EQ(LoadMaterial("Materials/copy.json")->GetTexture(), original);
    material->SetTexture(standIn); // by choice
    ASSERT_TRUE(material->Save("Materials/m.json"));
    EXPECT_EQ(LoadJson("Materials/m.json")["material"]["texture0"], "wood/wall.dds");
}

TEST_F(MaterialFiles, APictureThatArrivesBeforeASaveIsFoundAfterIt) {
    const auto material = LoadMaterial(project.Write("Materials/m.json", R"({"material": {"texture0": "late.dds"}})"));
    const auto arrived = MakeTexture("Materials/late.dds");
    ASSERT_TRUE(material->Save("Materials/copy.json"));
    EXPECT_EQ(LoadMaterial("Materials/copy.json")->GetTexture(), arrived);
}

TEST_F(MaterialFiles, SavingDoesNotDependOnTheProjectThatIsOpen) {
    const auto texture = MakeTexture("Textures/wall.dds");
    const String path = project.Write("Materials/m.json", R"({"material": {"texture0": "Textures/wall.dds"}})");
    const auto material = LoadMaterial(path);
    const TempFolder other;
    ChangeDir(other.Path());
    ASSERT_TRUE(material->Save(path));
    EXPECT_FALSE(String(ReadBytes(path)).Contains(project.Path()));
    EXPECT_EQ(LoadJson(path)["material"]["shaderFamily"], DEFAULT_SHADER_FAMILY);
    for (const String& current : {other.Path(), project.Path()}) {
        ChangeDir(current);
        EXPECT_EQ(LoadMaterial(path, LOAD_UNMANAGED)->GetTexture()->GetPath(), texture->GetPath());
    }
}

TEST_F(MaterialFiles, TexturesBesideTheProgramAreFoundAndNamedFromAnyFolder) {
    const String name = StripDir(project.Path()) + "/wall.dds", file = BinFolder() + "/" + name;
    ASSERT_TRUE(CreateDir(ExtractDir(file)) && CreatePixmap(4, 4)->Save(file));
    const auto material = CreateMaterial();
    material->Load(Json{{"texture0", std::string(name)}}, LOAD_DEFAULT, {});
    EXPECT_TRUE(material->GetTexture());
    Json saved;
    material->Save(saved, WString());
    EXPECT_EQ(saved["texture0"], std::string(name));
    DeleteDir(ExtractDir(file), true);
}

TEST_F(MaterialFiles, FamiliesMergeOverTheirRootAndRefuseBadFiles) {
    project.Write("base.json", R"({"shaderFamily": {"static": {"a": 1}, "dynamic": {"a": 1}}})");
    const auto family = LoadShaderFamily(
        project.Write("top.json", R"({"shaderFamily": {"root": "./base.json", "dynamic": {"b": 2}}})"));
    ASSERT_TRUE(family);
    EXPECT_EQ(family->GetDescription()["static"].dump() + family->GetDescription()["dynamic"].dump(),
              R"({"a":1}{"b":2})");

    project.Write("b.json", R"({"shaderFamily": {"root": "./a.json"}})");
    EXPECT_FALSE(LoadShaderFamily(project.Write("a.json", R"({"shaderFamily": {"root": "./b.json"}})")));
    EXPECT_FALSE(LoadShaderFamily(project.Write("cut.json", R"({"shaderFamily": )")));

    const std::string nested = std::string(100000, '[') + std::string(100000, ']');
    EXPECT_FALSE(LoadShaderFamily(project.Write("deep.json", R"({"shaderFamily": {"static": )" + nested + "}}")));
}

TEST(Material, AnEmissionTextureGlowsUnlessTheEmissionWasChosen) {
    const auto material = CreateMaterial();
    const auto texture = CreateTexture(TEXTURE_2D, 4, 4);
    material->SetTexture(texture, TEXTURE_EMISSION);
    EXPECT_EQ(material->GetEmission(), Vec3(1, 1, 1));
    material->SetTexture(nullptr, TEXTURE_EMISSION);
    EXPECT_EQ(material->GetEmission(), Vec3(0, 0, 0));
    material->SetEmission(-1, 0.5f, 2);
    material->SetTexture(texture, TEXTURE_EMISSION);
    EXPECT_EQ(material->GetEmission(), Vec3(0, 0.5f, 2));
}

TEST(Material, ScriptsCountSlotsFromOne) {
    EXPECT_TRUE(RunLua(R"(
        local material, texture = CreateMaterial(), CreateTextureBuffer(8, 4):GetColorAttachment()
        material:SetTexture(texture, TEXTURE_NORMAL)
        assert(material:GetTexture(2) == texture and material.texture[2] == texture and texture.size.x == 8)
        fails(function() material:GetTexture(0) end, "out of range")
        fails(function() material:SetTexture(texture, 17) end, "out of range"))"));
}
