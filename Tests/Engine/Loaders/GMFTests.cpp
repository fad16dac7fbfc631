#include "Classes/Files/Plugin.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/ModelBase.h"
#include "Tests/Engine/Loaders/Fixtures.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/IsNear.h"

namespace BrelkEngine::Testing {
namespace {

TEST(GMF, RecordsBecomeATreeWithMaterials) {
    const auto model = LoadModelBytes(ToBytes(MakeContainer()));
    EXPECT_EQ(model->name, "Body");
    const auto wheel = model->FindChild("Wheel")->As<Model>();
    EXPECT_THAT(wheel->GetPosition(true), IsNear(Vec3(3, 0, 0)));
    EXPECT_TRUE(wheel->lods[0]->meshes.empty());
    const Mesh& mesh = *wheel->lods.at(1)->meshes.at(0);
    EXPECT_EQ(mesh.vertices[2].texcoords.xy(), Vec2(1, 0));
    EXPECT_EQ(mesh.material->GetTexture(1)->GetPath(), "paint.tex");
    for (int slot : {0, 2, 3}) EXPECT_FALSE(mesh.material->GetTexture(slot));
}

TEST(GMF, SeveralRootsGetAParentAndTexturesAreFoundBesideTheFile) {
    const TempFolder folder;
    folder.Write("paint.tex", MakeLegacyTexture(1, TEXTURE_RGBA8, 4, 1));
    GMFFile file = MakeContainer();
    file.nodes[0].parent = 0;
    file.textures = {{u".\\paint.tex", {}}};
    const auto model = LoadModel(nullptr, folder.Write("car.gmf", ToBytes(file)));
    ASSERT_EQ(model->GetKids().size(), 2u);
    EXPECT_EQ(model->GetKids()[0]->As<Model>()->lods[1]->meshes[0]->material->GetTexture(1)->GetWidth(), 4);
}

TEST(GMF, WhatIsNoNumberIsLeftOut) {
    GMFFile file = MakeContainer();
    file.nodes[0].matrix[0] = NAN;
    file.meshes[0].vertices[1].position[1] = INFINITY;
    const auto model = LoadModelBytes(ToBytes(file)), wheel = model->FindChild("Wheel")->As<Model>();
    EXPECT_EQ(wheel->GetMatrix(false), Mat4(Vec3(9), Quat()));
    EXPECT_EQ(wheel->lods[1]->meshes[0]->bounds.max, Vec3(1, 0, 0));
    EXPECT_TRUE(model->GetModelBase()->missing.contains("infinite positions"));
}

TEST(GMF, AnEndlessChainOfNodesIsRefused) {
    GMFFile file;
    for (int i = 0; i < 20000; ++i) file.nodes.emplace_back().parent = i;
    EXPECT_FALSE(LoadModelBytes(ToBytes(file)));
}

TEST(GMF, PluginsSupplyOtherFormats) {
    EXPECT_FALSE(LoadModelBytes("TRI"));
    const auto plugin = LoadPlugin(BuildFolder() + "/TestPlugins/SamplePlugin");
    const auto model = LoadModelBytes("TRI");
    ASSERT_TRUE(model);
    EXPECT_EQ(model->GetBounds().max, Vec3(1, 1, 0));
}

} // namespace
} // namespace BrelkEngine::Testing
