#include "Classes/Animation/Skeleton.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"
#include "Tests/Engine/Loaders/Fixtures.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/PrintCapture.h"

namespace BrelkEngine::Testing {
namespace {

TEST(LegacyModel, ChunksBecomeNodesSurfacesBonesAndTracks) {
    const TempFolder folder;
    folder.Write("Skins/wall.mat", "roughness=0.5");
    const PrintCapture output;
    const auto model = LoadModel(nullptr, folder.Write("man.mdl", MakeLegacyModel()));
    EXPECT_EQ(output.Count("Unknown chunk in model file."), 1);
    EXPECT_EQ(model->name, "Body");
    EXPECT_EQ(model->GetColor(), Vec4(0.75f, 1, 1, 1));
    EXPECT_TRUE(model->GetOcclusionCulling());
    EXPECT_EQ(model->GetKids().at(0)->name, "Second");
    EXPECT_EQ(model->GetKids().at(1)->GetPosition(true), Vec3(4, 1, 0));

    const Mesh& mesh = *model->lods[0]->meshes.at(0);
    EXPECT_TRUE(mesh.GetSkinned());
    EXPECT_EQ(mesh.material->GetRoughness(), 0.5f);
    EXPECT_EQ(mesh.vertices[1].texcoords.xy(), Vec2(0, 1));
    EXPECT_EQ(mesh.vertices[1].boneweights, Vec4(1, 0, 0, 0));

    const auto knee = model->skeleton->GetBone(mesh.vertices[1].boneindices[0]);
    EXPECT_EQ(knee->name, "Knee");
    EXPECT_THAT(knee->GetInverseBindMatrix().GetPosition(), IsNear(Vec3(0, -2, 0)));
    const Sequence& walk = *knee->animations.at(model->FindAnimation("Walk"));
    EXPECT_FLOAT_EQ(walk.duration, 2.0f / 60);
    EXPECT_EQ(walk.keyframes[1].position, Vec3(0, 3, 0));
    EXPECT_EQ(walk.keyframes[1].scale, 1);
}

TEST(LegacyModel, InfinitePositionsBecomeZero) {
    std::string file = MakeLegacyModel();
    const std::string position = Pack(Vec3(0, 2, 0));
    file.replace(file.find(position), position.size(), Pack(Vec3(0, INFINITY, 0)));
    EXPECT_EQ(LoadModelBytes(file)->lods[0]->meshes.at(0)->vertices[1].position, Vec3());
}

TEST(LegacyModel, ImpossibleValuesFailTheLoad) {
    const auto inNode = [](const std::string& chunk) {
        return MakeChunk(1, Pack(2), {MakeChunk(2, Pack(Mat4()), {chunk})});
    };
    std::string deep;
    for (int i = 0; i < 100000; ++i) deep += Pack(99, 1, 0);
    const std::string files[] = {
        MakeLegacyModel(3),
        MakeLegacyModel(2, 256),
        MakeLegacyModel(2, -1),
        MakeChunk(1, Pack(3), {MakeChunk(2, Pack(Mat4()))}),
        inNode(MakeChunk(10, "", {MakeChunk(5, Pack(INT32_MAX, 4, 2, 0))})),
        inNode(MakeChunk(5, Pack(0, 1, 8, 3))),
        inNode(Pack(2, 1, -12)),
        inNode(deep),
    };
    for (const std::string& file : files) EXPECT_FALSE(LoadModelBytes(file)) << &file - files;
}

TEST(LegacyMaterial, KeysSetTheMaterialAndStayInItsExtras) {
    const TempFolder folder;
    folder.Write("n.tex", MakeLegacyTexture(1, TEXTURE_RGBA8, 2, 1));
    const PrintCapture output;
    const auto material = LoadMaterial(folder.Write(
        "wall.mat", "blendmode=4\r\ndiffuse=1, 0.5,0,1\ndiffuse=0,0,0\n TEXTURE1 = old\\n.tex\ntexture0=art/gone.dds\n"
                    "specular=0.5,0.4,0.3\nshader=Model/Diffuse+Emission.shader\ncullbackfaces=0\nalphamask=2\na=b=c\n"
                    "author=Andr\xE9"));
    EXPECT_TRUE(material->GetShaderFamily()->GetPath().EndsWith("Classic.json"));
    EXPECT_EQ(material->GetColor(), Vec4(1, 0.5f, 0, 0.5f));
    EXPECT_EQ(material->GetEmission(), Vec3(1, 0.5f, 0));
    EXPECT_EQ(material->GetSpecularColor(), Vec3(0.5f, 0.4f, 0.3f));
    EXPECT_TRUE(material->GetTransparent() && !material->GetBackfaceCulling() && !material->GetAlphaMask());
    EXPECT_TRUE(material->GetTexture(TEXTURE_NORMAL));
    EXPECT_TRUE(output.Contains("Error: Texture \"art/gone.dds\" not found."));
    EXPECT_EQ(material->extras->at("a"), "b");

    ASSERT_TRUE(material->Save(folder / "wall.json"));
    const Json saved = LoadJson(folder / "wall.json")["material"];
    EXPECT_EQ(saved["extras"]["author"], "Andr\u00E9");
    EXPECT_EQ(saved["texture0"], "./gone.dds");
}

TEST(LegacyMaterial, NeedsItsHeaderOrItsExtensionAndCanBeInvisible) {
    EXPECT_FALSE(LoadMaterial(MakeStream("caulk=0", "a.txt")));
    for (const std::string line : {"caulk=0", "blendmode=5", "shader=Discard.shader"})
        EXPECT_FALSE(LoadMaterial(MakeStream("//Quorvance Material File\n" + line))->GetShaderFamily()) << line;
}

TEST(LegacyTexture, FormatsAndLevelsSuitTheGPU) {
    const struct {
        int code;
        TextureFormat stored, format;
        int levels;
    } cases[] = {{1, TEXTURE_RGBA8, TEXTURE_RGBA8, 5},
                 {6, TEXTURE_BC3, TEXTURE_BC3, 3},
                 {7, TEXTURE_RGB8, TEXTURE_RGBA8, 5},
                 {20, TEXTURE_BC3, TEXTURE_BC5, 3}};
    for (const auto& [code, stored, format, levels] : cases) {
        const auto texture = LoadTexture(MakeStream(MakeLegacyTexture(code, stored, 16, 5)), LOAD_KEEP_PIXMAPS);
        ASSERT_TRUE(texture) << code;
        EXPECT_EQ(texture->GetFormat(), format);
        EXPECT_EQ(texture->CountMipmaps(), levels);
        EXPECT_EQ(texture->GetPixmaps().at(levels - 1)->format, format);
        EXPECT_EQ(texture->GetFlags(), TEXTURE_CLAMP_U | TEXTURE_CLAMP_W);
    }
    const auto withPartialBlocks = LoadTexture(MakeStream(MakeLegacyTexture(20, TEXTURE_BC3, 100, 7)));
    ASSERT_TRUE(withPartialBlocks);
    EXPECT_EQ(withPartialBlocks->CountMipmaps(), 5);

    const PrintCapture output;
    EXPECT_FALSE(LoadTexture(MakeStream(MakeLegacyTexture(2, TEXTURE_RGBA8, 2, 1))));
    EXPECT_TRUE(output.Contains("Error: Unknown texture format"));
}

TEST(LegacyTexture, APixmapTakesOneImage) {
    const TempFolder folder;
    const String cube = folder.Write("sky.tex", MakeLegacyTexture(1, TEXTURE_RGBA8, 4, 3, 4));
    EXPECT_EQ(LoadPixmap(cube, 1, 2)->ReadPixel(1, 1), 0x12121212u);
    EXPECT_FALSE(LoadPixmap(cube, 3, 0));

    // One block: alpha 200, black.
    std::string normals = MakeLegacyTexture(20, TEXTURE_BC3, 4, 1);
    normals[normals.size() - 16] = char(200);
    EXPECT_EQ(LoadPixmap(folder.Write("n.tex", normals))->Convert(TEXTURE_RGBA8)->Data()[0], 200);
}

} // namespace
} // namespace BrelkEngine::Testing
