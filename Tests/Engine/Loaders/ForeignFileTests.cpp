#include "Classes/Core/Report.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Scene/World.h"
#include "Tests/Engine/Loaders/Fixtures.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/PrintCapture.h"

#include <filesystem>
#include <random>

namespace BrelkEngine::Testing {
namespace {

struct Summary {
    int triangles = 0;
    Vec3 min{INFINITY}, max{-INFINITY};
};

Summary Summarize(Model& model) {
    std::vector<std::shared_ptr<Mesh>> meshes;
    model.GatherMeshes(meshes, nullptr, false, true);
    const Mesh& mesh = *meshes.at(0);
    return {int(mesh.CountPrimitives()), mesh.bounds.min, mesh.bounds.max};
}

/// What assimp makes of a file, with every instance of a mesh counted, mirrored into the engine's space.
Summary SummarizeWithAssimp(const String& path) {
    const TempFolder folder;
    const String flat = folder / "flat.stl";
    const String command = "assimp export " + path + " " + flat + " -tri -ptv && assimp info " + flat + " -r";
    EXPECT_EQ(std::system(("(" + command + ") > " + folder / "report").c_str()), 0);
    const std::string report = ReadBytes(folder / "report");
    Summary summary;
    Vec3 low, high;
    sscanf(report.substr(report.find("Faces:")).c_str(), "Faces: %d", &summary.triangles);
    sscanf(report.substr(report.find("Minimum point")).c_str(), "Minimum point (%f %f %f) Maximum point (%f %f %f)",
           &low.x, &low.y, &low.z, &high.x, &high.y, &high.z);
    return {summary.triangles, {-high.x, low.y, low.z}, {-low.x, high.y, high.z}};
}

TEST(ForeignFiles, AssimpReadsWhatWeWrite) {
    const auto plugin = LoadImagePlugin();
    const auto model = LoadModel(nullptr, FOREIGN_MODELS + "glTF2/BoxTextured-glTF/BoxTextured.gltf");
    const auto arm = CreateBox(nullptr, 1, 2, 3, 1, 1, 1, MESH_QUADS), tip = CreateBox(nullptr, 2);
    model->SetMatrix(Mat4()); // an OBJ file is in the model's own space
    arm->SetParent(model);
    arm->SetPosition(4, 1, 0);
    arm->SetRotation(10, 20, 30);
    tip->SetParent(arm);
    tip->SetMatrix(Mat4(Vec3(0, 3, 1), Quat(Vec3(40, 0, 0)), Vec3(1, 2, 1)), false);
    const Aabb expected = model->GetBounds(BOUNDS_RECURSIVE);

    const TempFolder folder;
    for (const String name : {"out.gltf", "out.glb", "out.obj"}) {
        ASSERT_TRUE(model->Save(folder / name));
        const Summary summary = SummarizeWithAssimp(folder / name);
        EXPECT_EQ(summary.triangles, 36) << name;
        EXPECT_THAT(summary.min, IsNear(expected.min)) << name;
        EXPECT_THAT(summary.max, IsNear(expected.max)) << name;
    }
}

TEST(ForeignFiles, EachLoadsOrReportsAnError) {
    const auto plugin = LoadImagePlugin();
    const auto world = CreateWorld();
    int loaded = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(FOREIGN_MODELS.c_str())) {
        const auto extension = entry.path().extension();
        if (extension != ".gltf" && extension != ".glb" && extension != ".obj") continue;
        const PrintCapture output;
        const auto model = LoadModel(world, entry.path().string());
        EXPECT_TRUE(model || output.Contains("Error: ")) << entry.path();
        if (model) model->UpdateOctree(true);
        loaded += model != nullptr;
    }
    EXPECT_GT(loaded, 50);
}

TEST(ForeignFiles, HaveTheTrianglesAndBoundsThatAssimpFinds) {
    for (const char* name :
         {"glTF2/2CylinderEngine-glTF-Binary/2CylinderEngine.glb", "glTF2/BoxTextured-glTF/BoxTextured.gltf",
          "glTF2/BoxTextured-glTF-Embedded/BoxTextured.gltf", "glTF2/BoxTexcoords-glTF/boxTexcoords.gltf",
          "glTF2/ClearCoat-glTF/ClearCoatTest.gltf", "glTF2/cameras/Cameras.gltf",
          "glTF2/textureTransform/TextureTransformTest.gltf", "OBJ/WusonOBJ.obj", "OBJ/spider.obj", "OBJ/regr01.obj",
          "OBJ/box_without_lineending.obj", "OBJ/cube_usemtl.obj", "OBJ/multiple_spaces.obj"}) {
        SCOPED_TRACE(name);
        const auto model = LoadModel(nullptr, FOREIGN_MODELS + name, LOAD_QUIET);
        ASSERT_TRUE(model);
        const Summary ours = Summarize(*model), theirs = SummarizeWithAssimp(FOREIGN_MODELS + name);
        const double tolerance = 1e-4 * (theirs.max - theirs.min).Length();
        EXPECT_EQ(ours.triangles, theirs.triangles);
        EXPECT_THAT(ours.min, IsNear(theirs.min, tolerance));
        EXPECT_THAT(ours.max, IsNear(theirs.max, tolerance));
    }
}

/// Offers every third truncation of a file, and copies with a few bits flipped. None may throw, crash or hang.
void Maltreat(const std::string& file, const std::function<bool(const std::string&)>& load) {
    ASSERT_TRUE(load(file));
    SetPrintEnabled(false);
    for (size_t size = 0; size < file.size(); size += 3) load(file.substr(0, size));
    std::mt19937 random(1);
    for (int round = 0; round < 1500; ++round) {
        std::string damaged = file;
        for (int flip = 0; flip <= round % 3; ++flip) damaged[random() % file.size()] ^= char(1 << random() % 8);
        load(damaged);
    }
    SetPrintEnabled(true);
}

void MaltreatModel(const std::string& file, const WString& path = {}) {
    const auto keepsShadersLoaded = CreateMaterial();
    const auto world = CreateWorld();
    Maltreat(file, [&](const std::string& bytes) {
        const auto model = LoadModel(world, MakeStream(bytes, path));
        if (model) model->UpdateOctree(true);
        Mesh::UploadPending();
        return model != nullptr;
    });
}

TEST(DamagedFiles, GLB) {
    MaltreatModel(MakeSkinnedFile().ToGLB());
}

TEST(DamagedFiles, OBJ) {
    MaltreatModel("o a\nv 1 0 0\nv 0 1e8 0\nv 0 0 1\nv 1 1 1\nvt 0 1\nvn 0 1 0\nf 1/1/1 2//1 -1/1\no b\nf 1 2 3 4",
                  "a.obj");
}

TEST(DamagedFiles, GMF) {
    MaltreatModel(ToBytes(MakeContainer()));
}

TEST(DamagedFiles, LegacyModel) {
    MaltreatModel(MakeLegacyModel());
}

TEST(DamagedFiles, LegacyTextureAndMaterial) {
    const auto keepsShadersLoaded = LoadMaterial(MakeStream("", "empty.mat"));
    const auto loadTexture = [](const std::string& bytes) { return LoadTexture(MakeStream(bytes)) != nullptr; };
    Maltreat(MakeLegacyTexture(20, TEXTURE_BC3, 8, 4), loadTexture);
    Maltreat(MakeLegacyTexture(7, TEXTURE_RGB8, 2, 2, 4), loadTexture);
    Maltreat("diffuse=1,0,0,1\nspecular=1,1,1\nmappingscale=1,2\nshader=a/b.c\ntexture0=x\nblendmode=4",
             [](const std::string& bytes) { return LoadMaterial(MakeStream(bytes, "a.mat")) != nullptr; });
}

} // namespace
} // namespace BrelkEngine::Testing
