#include "Classes/Files/FileSystem.h"
#include "Classes/Materials/Material.h"
#include "Classes/Scripting/Lua.h"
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

/// As UTF-16, with the low byte first or last.
std::string Widen(const std::string& text, bool lowFirst) {
    std::string wide;
    for (const char c : text) wide += lowFirst ? std::string{c, 0} : std::string{0, c};
    return wide;
}

TEST(OBJ, TextMayBeUtf16AndNamesLatin1) {
    const TempFolder folder;
    folder.Write("T\xC3\xBCr.tex", MakeLegacyTexture(1, 37, 2, 1)); // UTF-8, as unpacking an archive writes it
    const std::string model = "mtllib a.mtl\nusemtl T\xFCr\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n",
                      library = "newmtl T\xFCr\nmap_Kd T\xFCr.tex\n", material = "diffuse=1,0,0,1";
    for (const std::string mark : {"", "\xFF\xFE", "\xFE\xFF"}) {
        const auto encode = [&](const std::string& text) {
            return mark.empty() ? text : mark + Widen(text, mark[0] == '\xFF');
        };
        folder.Write("a.mtl", encode(library));
        const auto loaded = LoadModel(nullptr, folder.Write("a.obj", encode(model)), LOAD_UNMANAGED);
        const auto& found = loaded->lods[0]->meshes.at(0)->material;
        ASSERT_TRUE(found) << mark;
        EXPECT_TRUE(found->GetTexture()) << mark;
        EXPECT_EQ(LoadMaterial(folder.Write("a.mat", encode(material)), LOAD_UNMANAGED)->GetColor(), Vec4(1, 0, 0, 1));
        EXPECT_EQ(LoadJson(folder.Write("a.json", encode("{\"a\": 5}")))["a"], 5);
        EXPECT_EQ(LoadJson(folder.Write("a.json", encode("{\"a\": 5}").substr(mark.size())))["a"], 5);
        EXPECT_TRUE(RunScript(folder.Write("a.lua", encode("assert(true)"))));
    }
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

TEST(OBJ, NamesMayHoldNumberSignsBesideComments) {
    const TempFolder folder;
    folder.Write("wood #2.tex", MakeLegacyTexture(1, 37, 2, 1));
    folder.Write("room #2.mtl",
                 "newmtl Material #1\nd 0.1\nmap_Kd wood #2.tex # oak\n"
                 "newmtl Material # 2\nd 0.2\nnewmtl Material # 3\nd 0.3\nnewmtl red # a comment\nd 0.4\n");
    const std::pair<std::string, float> cases[] = {{"Material #1", 0.1f},       {"Material #1 # door", 0.1f},
                                                   {"Material #1 #door", 0.1f}, {"Material # 2", 0.2f},
                                                   {"Material # 3#x", 0.3f},    {"red", 0.4f},
                                                   {"red # as # blood", 0.4f},  {"red#blood", 0.4f}};
    std::string text = POINTS + "mtllib room #2.mtl # the colours\no Door #2 # left\ng # no group\n";
    for (const auto& [name, alpha] : cases) text += "usemtl " + name + "\nf 1 2 3\nusemtl none #1\n";
    const auto model = LoadModel(nullptr, folder.Write("room.obj", text));
    const auto& meshes = model->lods[0]->meshes;
    ASSERT_EQ(meshes.size(), std::size(cases));
    for (size_t i = 0; i < meshes.size(); ++i) {
        EXPECT_EQ(meshes[i]->name, "Door #2");
        ASSERT_TRUE(meshes[i]->material) << cases[i].first;
        EXPECT_EQ(meshes[i]->material->GetColor().a, cases[i].second) << cases[i].first;
    }
    EXPECT_TRUE(meshes[0]->material->GetTexture());

    ASSERT_TRUE(model->Save(folder / "hall #3.obj"));
    const auto saved = LoadModel(nullptr, folder / "hall #3.obj")->lods[0]->meshes.at(0);
    EXPECT_EQ(saved->name, "Door #2");
    EXPECT_TRUE(saved->material && saved->material->GetTexture());
}

} // namespace
} // namespace BrelkEngine::Testing
