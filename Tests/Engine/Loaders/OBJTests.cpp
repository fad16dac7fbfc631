#include "Classes/Materials/Material.h"
#include "Tests/Engine/Loaders/Fixtures.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/IsNear.h"

namespace BrelkEngine::Testing {
namespace {

const std::string POINTS = "v 1 0 0\nV 2 0 0\r\nv\t+3 0 0 # third\rv 4e0 0 0\nv 5 0 0\nvt 0.25 0.75\nvn 1 0 0\n";

/// The numbers of the positions that each mesh's polygons use: "321|1234".
std::string Describe(const std::string& faces) {
    const auto model = LoadModelBytes(POINTS + faces, "a.OBJ");
    std::string text;
    for (const auto& mesh : model->lods[0]->meshes) {
        if (!text.empty()) text += '|';
        for (const uint32_t index : mesh->indices) text += std::to_string(int(-mesh->vertices[index].position.x));
    }
    return text;
}

TEST(OBJ, FacesBecomeTrianglesAndQuads) {
    const std::pair<const char*, const char*> cases[] = {
        {"f 1 2 3", "321"},
        {"f 1/1/1 2//1 3/1 4/", "1234"},
        {"f 1 2 3 4 5", "543532521"},
        {"F -3 -2 -1#comment", "543"},
        {"f 1 2 3\nf 1 2 3 4\ng part\nf 2 3 4\no next\nf 3 4 5", "321432|1234|543"},
        {"f 1 2 6\nf 0 1 2\nf 1/2 2 3\nf -6 1 2\nf 1 1 2\nf 99999999999999999999 1 2\nf 1 2", ""},
    };
    for (const auto& [faces, expected] : cases) EXPECT_EQ(Describe(faces), expected) << faces;
    EXPECT_FALSE(LoadModelBytes(POINTS, "a.txt"));
}

TEST(OBJ, FacesThatCannotBeReadLeaveNoPolygons) {
    for (const char* faces : {"f 1 2 2\nf 3 4 4", "f 1 2 3 9\nf 2 3 4 9"}) {
        const auto model = LoadModelBytes(POINTS + faces, "a.obj");
        EXPECT_EQ(model->lods[0]->meshes.at(0)->CountPrimitives(), 0u) << faces;
        EXPECT_FALSE(model->BuildCollider(false)) << faces;
    }
}

TEST(OBJ, OnlyIdenticalCornersShareAVertex) {
    std::string text = POINTS + "f 1/1/1 2/1 3/1\nf 1 2/1 3/1\n";
    for (int i = 0; i < 40; ++i) text += "vn 0 1 0\nf 1//-1 2/1 3/1\nf 1//-1 3/1 2/1\n";
    const auto mesh = LoadModelBytes(text, "a.obj")->lods[0]->meshes.at(0);
    EXPECT_EQ(mesh->CountVertices(), 44u);
    EXPECT_EQ(mesh->vertices[2].texcoords.xy(), Vec2(0.25f, 0.25f));
    EXPECT_EQ(mesh->vertices[2].normal, Vec3(-1, 0, 0));
    EXPECT_EQ(mesh->vertices[3].texcoords.xy(), Vec2());
}

TEST(OBJ, AMeshWithoutNormalsGetsThemFromItsFaces) {
    const auto model = LoadModelBytes("v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nf 1 2 3\nf 1 2 3 4", "a.obj");
    for (int mesh : {0, 1}) EXPECT_EQ(model->lods[0]->meshes.at(mesh)->vertices[0].normal, Vec3(0, 0, 1));
}

TEST(OBJ, EachFaceKeepsItsOwnMaterial) {
    const TempFolder folder;
    folder.Write("maps/wood#1.tex", MakeLegacyTexture(1, 37, 2, 1));
    folder.Write("a.mtl", "Kd 0 0 0\nnewmtl red\nTr 0.3\nKd 1 0 0\n# d 0\nKD 0 1 0\n"
                          "newmtl wood\nd 0.5\nKe 0 0 1\nmap_Bump maps\\wood#1.tex");
    const auto model = LoadModel(nullptr, folder.Write("a.obj", POINTS + "mtllib a.mtl\nusemtl red\nf 1 2 3\n"
                                                                         "usemtl red\nf 2 3 4\nusemtl wood\nf 1 2 3\n"
                                                                         "usemtl unknown\nf 1 2 3"));
    const auto& meshes = model->lods[0]->meshes;
    ASSERT_EQ(meshes.size(), 3u);
    EXPECT_THAT(meshes[0]->material->GetColor(), IsNear(Vec4(1, 0, 0, 0.7f)));
    EXPECT_EQ(meshes[1]->material->GetColor().a, 0.5f);
    EXPECT_EQ(meshes[1]->material->GetEmission(), Vec3(0, 0, 1));
    EXPECT_TRUE(meshes[1]->material->GetTexture(TEXTURE_NORMAL));
    EXPECT_FALSE(meshes[2]->material);
}

} // namespace
} // namespace BrelkEngine::Testing
