#include "Classes/Animation/Skeleton.h"
#include "Classes/Files/Base64.h"
#include "Classes/Files/FileSet.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Loaders/GLTFDocument.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Models/ModelBase.h"
#include "Tests/Engine/Loaders/Fixtures.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/PrintCapture.h"

#include <csignal>
#include <future>

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;

const Mesh& MeshOf(const std::shared_ptr<Entity>& entity) {
    return *entity->As<Model>()->lods[0]->meshes.at(0);
}

/// Where the GPU would draw a vertex of the root model, in the world and in glTF's space, at a keyframe.
Vec3 PosedVertex(const Model& model, int mesh, int index, double frame) {
    model.skeleton->root->Animate(frame, 1, 0, true);
    model.skeleton->UpdateBoneData();
    const Mesh& source = *model.lods[0]->meshes.at(mesh);
    const Vertex& vertex = source.vertices.at(index);
    Vec3 position = vertex.position;
    if (source.GetSkinned() && vertex.boneweights.x > 0) {
        const auto bone = model.skeleton->GetBone(vertex.boneindices[0]);
        position = bone->GetMatrix() * bone->GetInverseBindMatrix() * position;
    }
    return model.GetMatrix() * position * Vec3(-1, 1, 1);
}

TEST(GLTF, AttributesAreDecodedAndMirrored) {
    GLTFFile file;
    Json& attributes = file.Primitive()["attributes"];
    const auto interleaved = Pack(std::array<int8_t, 4>{127, 0, -128, 99});
    attributes["NORMAL"] = file.AddAccessor(interleaved + interleaved + interleaved, 3, "VEC3", 5120);
    file.json["bufferViews"].back()["byteStride"] = 4;
    attributes["TEXCOORD_1"] = file.AddAccessor(Pack(0, 0, uint16_t(65535), uint16_t(13107)), 3, "VEC2", 5123);
    attributes["COLOR_0"] = file.AddAccessor(Pack(0, 0, std::array<uint8_t, 4>{51, 102, 153, 255}), 3, "VEC4", 5121);
    attributes["WEIGHTS_0"] = file.AddAccessor(Pack(Vec4(), Vec4(), Vec4(2, 1, 1, 0)), 3, "VEC4");
    file.Primitive()["indices"] = file.AddAccessor(std::string{0, 1, 2, 1}, 4, "SCALAR", 5121);

    const auto model = file.Load();
    const Mesh& mesh = MeshOf(model);
    EXPECT_EQ(mesh.name, "Sail");
    EXPECT_THAT(mesh.indices, ElementsAre(2, 1, 0));
    EXPECT_EQ(mesh.vertices[1].position, Vec3(-1, 0, 0));
    EXPECT_EQ(mesh.vertices[2].normal, Vec3(-1, 0, -1));
    EXPECT_THAT(mesh.vertices[2].texcoords, IsNear(Vec4(0, 0, 1, 0.2f)));
    EXPECT_THAT(mesh.vertices[2].color, IsNear(Vec4(0.2f, 0.4f, 0.6f, 1)));
    EXPECT_EQ(mesh.vertices[2].boneweights, Vec4(128, 64, 64, 0));
}

TEST(GLTF, QuantizedAttributesKeepTheirScale) {
    GLTFFile file;
    file.Patch(R"({"extensionsUsed": ["KHR_mesh_quantization"], "extensionsRequired": ["KHR_mesh_quantization"]})");
    Json& attributes = file.Primitive()["attributes"];
    const auto place = Pack(std::array<int16_t, 4>{300, -20, 32767, 0}), uv = Pack(std::array<uint8_t, 4>{3, 255});
    attributes["POSITION"] = file.AddAccessor(place + place + place, 3, "VEC3", 5122);
    file.json["bufferViews"].back()["byteStride"] = 8;
    attributes["NORMAL"] = file.AddAccessor(place + place + place, 3, "VEC3", 5122);
    file.json["bufferViews"].back()["byteStride"] = 8;
    file.json["accessors"].back()["normalized"] = true;
    attributes["TEXCOORD_0"] = file.AddAccessor(uv + uv + uv, 3, "VEC2", 5121);
    attributes["COLOR_0"] = file.AddAccessor(uv + uv + uv, 3, "VEC4", 5121);
    for (int i = 0; i < 2; ++i) file.json["bufferViews"][file.json["bufferViews"].size() - 1 - i]["byteStride"] = 4;

    const PrintCapture output;
    const Vertex vertex = MeshOf(file.Load()).vertices.at(1);
    EXPECT_EQ(vertex.position, Vec3(-300, -20, 32767));
    EXPECT_EQ(vertex.normal.z, 1);
    EXPECT_EQ(vertex.texcoords.xy(), Vec2(3, 255));
    EXPECT_EQ(vertex.color.y, 1);
    EXPECT_FALSE(output.Contains("Warning"));
}

TEST(GLTF, QuadsComeFromGroupsOfSixIndices) {
    GLTFFile file;
    file.Primitive()["attributes"]["NORMAL"] = file.AddAccessor(Pack(std::array<Vec3, 4>()), 4, "VEC3");
    file.Primitive()["extensions"]["BRELK_primitive_quads"] = Json::object();
    EXPECT_THAT(MeshOf(file.Load()).indices, ElementsAre());
    EXPECT_FALSE(file.Load()->BuildCollider(false)) << "the vertices alone are no polygons";
    file.Primitive()["indices"] = file.AddAccessor(std::string{0, 1, 2, 3, 0, 2, 1, 1}, 8, "SCALAR", 5121);
    EXPECT_THAT(MeshOf(file.Load()).indices, ElementsAre(3, 0, 1, 2));
}

TEST(GLTF, StripsAndFansGiveTheirTrianglesAndLinesNone) {
    const struct {
        int mode;
        std::string indices;
        std::vector<uint32_t> expected;
    } cases[] = {
        {5, {0, 1, 2, 3, 3, 0}, {2, 1, 0, 2, 3, 1}},
        {5, {}, {2, 1, 0, 2, 3, 1}},
        {6, {0, 1, 2, 3}, {2, 1, 0, 3, 2, 0}},
        {1, {0, 1, 2, 3}, {}},
    };
    for (const auto& [mode, indices, expected] : cases) {
        GLTFFile file;
        file.Primitive()["attributes"]["POSITION"] =
            file.AddAccessor(Pack(Vec3(0, 0, 0), Vec3(1, 0, 0), Vec3(0, 1, 0), Vec3(1, 1, 0)), 4, "VEC3");
        file.Primitive()["mode"] = mode;
        if (!indices.empty())
            file.Primitive()["indices"] = file.AddAccessor(indices, int(indices.size()), "SCALAR", 5121);
        const PrintCapture output;
        const auto model = file.Load();
        const auto& meshes = model->lods[0]->meshes;
        EXPECT_EQ(meshes.empty() ? std::vector<uint32_t>() : meshes[0]->indices, expected) << mode;
        EXPECT_EQ(output.Count("points and lines"), expected.empty()) << mode;
    }
}

TEST(GLTF, NodesKeepTheirPlaceAndMirroredOnesShareTheirMesh) {
    const PrintCapture output;
    const auto model = GLTFFile()
                           .Patch(R"({"scenes": [{"nodes": [0, 2, 3]}], "nodes": [
        {"name": "Body", "translation": [1, 2, 3], "rotation": [0, 0.70710678, 0, 0.70710678], "children": [1],
         "extras": {"brelk": {"shadows": false, "gravity": false, "elasticity": 0.75, "mass": "heavy"}}},
        {"name": "Arm", "mesh": 0, "translation": [0, 0, 1]},
        {"name": "Scaled", "mesh": 0, "scale": [-1, 1, 1]},
        {"name": "Matrix", "mesh": 0, "matrix": [0,0,1,0, 0,1,0,0, 1,0,0,0, 7,0,0,1]}]})")
                           .Load(LOAD_DUMP_INFO);
    const auto arm = model->FindChild("Arm"), scaled = model->FindChild("Scaled"), matrix = model->FindChild("Matrix");
    EXPECT_THAT(arm->GetPosition(true), IsNear(Vec3(-2, 2, 3)));
    EXPECT_THAT(matrix->GetMatrix() * Vec3(-1, 2, 3), IsNear(Vec3(-10, 2, 1)));
    EXPECT_EQ(arm->GetAssetRoot(), model);
    EXPECT_FALSE(arm->GetParent()->GetShadows());
    EXPECT_EQ(arm->GetParent()->GetElasticity(), 0.75f);
    EXPECT_FALSE(arm->GetParent()->GetGravityMode());
    EXPECT_TRUE(arm->GetParent()->extras);

    EXPECT_THAT(MeshOf(arm).indices, ElementsAre(0, 2, 1));
    EXPECT_EQ(MeshOf(arm).vertices[0].normal, Vec3(0, 0, 1));
    for (const auto& mirrored : {scaled, matrix}) {
        EXPECT_EQ(&MeshOf(mirrored), &MeshOf(arm));
        EXPECT_LT(mirrored->GetMatrix().GetDeterminant(), 0);
    }
    EXPECT_THAT(output.Lines(), testing::IsSupersetOf({"Node: \"Body\"", "  Node: \"Arm\"", "    1 meshes"}));
}

TEST(GLTF, MaterialsFollowTheirExtensions) {
    const auto model = GLTFFile()
                           .Patch(R"({"textures": [{"source": 5}], "materials": [
        {"pbrMetallicRoughness": {"baseColorFactor": [0.5, 0.5, 0.5, 0.5], "metallicFactor": 0.25}, "doubleSided": true,
         "alphaMode": "BLEND", "extras": {"mine": 1, "brelk": {"shadow": true, "tessellation": true}}},
        {"alphaMode": "MASK", "emissiveTexture": {"index": 0}, "pbrMetallicRoughness": {"baseColorFactor": [1, 0, 0, 1]},
         "extensions": {
         "KHR_materials_pbrSpecularGlossiness": {"diffuseFactor": [0.5, 0.5, 0.5, 1], "glossinessFactor": 0.75}}},
        {"alphaMode": "BLEND", "extensions": {"KHR_materials_unlit": {},
                                              "KHR_materials_transmission": {"transmissionFactor": 1}}}]})")
                           .Load();
    const auto& materials = model->GetModelBase()->materials;
    const Material &plain = *materials.at(0), &glossy = *materials.at(1), &glass = *materials.at(2);
    EXPECT_EQ(plain.GetColor(), Vec4(0.5f));
    EXPECT_EQ(plain.GetMetalness(), 0.25f);
    EXPECT_TRUE(plain.GetTransparent() && plain.GetTessellation() && !plain.GetShadow() && !plain.GetBackfaceCulling());
    EXPECT_EQ(plain.extras->dump(), R"({"mine":1})");

    EXPECT_EQ(glossy.GetColor(), Vec4(0.5f, 0.5f, 0.5f, 1));
    EXPECT_EQ(glossy.GetRoughness(), 0.25f);
    EXPECT_EQ(glossy.GetEmission(), Vec3());
    EXPECT_TRUE(glossy.GetAlphaMask());
    EXPECT_TRUE(glossy.GetShaderFamily()->GetPath().EndsWith("SpecularGloss.json"));

    EXPECT_THAT(glass.GetColor(), IsNear(Vec4(1, 1, 1, 0)));
    EXPECT_FALSE(glass.GetTransparent());
    EXPECT_TRUE(glass.GetShaderFamily()->GetPath().EndsWith("Unlit.json"));
}

TEST(GLTF, AnImageIsReadOnceAndFromItsOwnBuffer) {
    GLTFFile file;
    file.Patch(R"({"images": [{"bufferView": 1}], "textures": [{"source": 0}, {"source": 0}],
                   "materials": [{"emissiveTexture": {"index": 0}, "occlusionTexture": {"index": 1}}]})");
    const std::string bytes = "pad" + MakeLegacyTexture(1, TEXTURE_RGBA8, 8, 1);
    file.json["buffers"].push_back(
        {{"byteLength", bytes.size()},
         {"uri", "data:application/gltf-buffer;base64," + EncodeBase64(bytes.data(), bytes.size())}});
    file.json["bufferViews"].push_back({{"buffer", 1}, {"byteOffset", 3}, {"byteLength", bytes.size() - 3}});

    const auto asset = file.Load()->GetModelBase();
    const Material& material = *asset->materials.at(0);
    ASSERT_TRUE(material.GetTexture(TEXTURE_EMISSION));
    EXPECT_EQ(material.GetTexture(TEXTURE_EMISSION)->GetWidth(), 8);
    EXPECT_EQ(material.GetTexture(TEXTURE_EMISSION), material.GetTexture(TEXTURE_OCCLUSION));
    EXPECT_EQ(material.GetEmission(), Vec3(1));
    EXPECT_EQ(asset->loaderObjects.size(), 1u);

    // Another way of sampling takes a texture of its own, which moves none of the numbers that scenes refer to.
    file.Patch(R"({"images": [{"bufferView": 1}, {"bufferView": 1}], "samplers": [{"wrapS": 33071}],
                   "textures": [{"source": 0, "sampler": 0}, {"source": 0}, {"source": 1}],
                   "materials": [{"emissiveTexture": {"index": 0}, "occlusionTexture": {"index": 1}},
                                 {"emissiveTexture": {"index": 2}}]})");
    const auto sampled = LoadModelBytes(file.ToGLB(), "sampled.glb")->GetModelBase();
    const auto& textures = sampled->GetEmbeddedTextures();
    ASSERT_EQ(textures.size(), 3u);
    EXPECT_EQ(textures[1], sampled->materials.at(1)->GetTexture(TEXTURE_EMISSION));
    EXPECT_EQ(textures[0]->GetFlags() & TEXTURE_CLAMP_UVW, TEXTURE_CLAMP_U);
    EXPECT_EQ(textures[2]->GetFlags(), textures[1]->GetFlags());
}

TEST(GLTF, ASkinFollowsItsJointsAndNotItsNode) {
    const auto model = MakeSkinnedFile().Load();
    EXPECT_TRUE(model->GetKids().empty());
    EXPECT_THAT(PosedVertex(*model, 0, 1, 0), IsNear(Vec3(0, 0, -1)));
    EXPECT_THAT(PosedVertex(*model, 0, 2, 0), IsNear(Vec3(0, 2, 0)));
    EXPECT_THAT(PosedVertex(*model, 0, 2, 1), IsNear(Vec3(0, 1, 1)));
    EXPECT_THAT(PosedVertex(*model, 0, 1, 1), IsNear(Vec3(0, 0, -1)));
}

TEST(GLTF, AnimatedNodesMoveTheirOwnCopyOfASharedMesh) {
    GLTFFile file;
    file.Patch(R"({"scenes": [{"nodes": [0, 1]}],
                   "nodes": [{"mesh": 0, "translation": [0, 0, 5]}, {"mesh": 0, "scale": [3, 1, 1]}]})");
    file.Animate(0, "translation", Pack(Vec3(0, 0, 0), Vec3(2, 0, 0)));
    const auto model = file.Load();
    EXPECT_EQ(model->FindAnimation("Move"), 0);
    EXPECT_TRUE(model->GetKids().empty());
    EXPECT_THAT(PosedVertex(*model, 0, 1, 0.5), IsNear(Vec3(2, 0, 0)));
    EXPECT_THAT(PosedVertex(*model, 1, 1, 0.5), IsNear(Vec3(3, 0, 0)));
    EXPECT_EQ(model->skeleton->GetBone(1)->animations.at(0)->speed, 1) << "whatever the number of keys";
}

// A mirrored part moves and turns as in a mirror.
TEST(GLTF, PartsBelowAMirroredNodeMoveTheRightWay) {
    GLTFFile file;
    file.Patch(R"({"nodes": [{"children": [1]}, {"scale": [-1, 1, 1], "children": [2]}, {"mesh": 0}]})");
    file.Animate(2, "translation", Pack(Vec3(), Vec3(3, 0, 0)));
    file.Animate(2, "rotation", Pack(Vec4(0, 0, 0, 1), Vec4(0, 0, 0.70710678f, 0.70710678f)));
    const auto model = file.Load();
    EXPECT_THAT(PosedVertex(*model, 0, 1, 0), IsNear(Vec3(-1, 0, 0)));
    EXPECT_THAT(PosedVertex(*model, 0, 1, 1), IsNear(Vec3(-3, 1, 0)));
    EXPECT_THAT(MeshOf(model).GetPolygonNormal(0), IsNear(Vec3(0, 0, 1)));
}

TEST(GLTF, ClipsPassThroughTheirKeys) {
    const struct {
        std::vector<float> times;
        size_t mostFrames;
        double tolerance;
    } cases[] = {
        {{0, 1, 2}, 3, 1e-6},           {{0.1f, 0.2f, 0.3f}, 4, 1e-5},
        {{0, 0.5f, 0.6f, 2}, 21, 1e-5}, {{0, 0.37213f, 1.23391f, 2.71828f}, 1000, 0.03},
        {{0, 1e-6f, 1000}, 5000, 3}, // no grid can pass a jump
    };
    for (const auto& [times, mostFrames, tolerance] : cases) {
        GLTFFile file;
        file.Patch(R"({"nodes": [{"children": [1]}, {"mesh": 0}]})");
        file.Animate(1, "translation", "");
        std::string values;
        for (size_t i = 0; i < times.size(); ++i) values += Pack(Vec3(0, i % 2 ? 3 : 0, 0));
        Json& sampler = file.json["animations"][0]["samplers"][0];
        sampler["input"] = file.AddAccessor(std::string(reinterpret_cast<const char*>(times.data()), times.size() * 4),
                                            int(times.size()), "SCALAR");
        sampler["output"] = file.AddAccessor(values, int(times.size()), "VEC3");

        const auto model = file.Load();
        const Sequence& track = *model->skeleton->GetBone(1)->animations.at(0);
        EXPECT_LE(track.keyframes.size(), mostFrames);
        for (size_t i = 0; i + 1 < times.size(); ++i)
            EXPECT_NEAR(track.SampleTime(1000.0 * times[i]).position.y, i % 2 ? 3 : 0, tolerance) << times[i];
    }
}

TEST(GLTF, WhatIsNotLoadedIsNamedOnceForEachFile) {
    const std::string file = GLTFFile()
                                 .Patch(R"({"extensionsUsed": ["KHR_materials_clearcoat"], "cameras": [{}],
                                            "materials": [{"normalTexture": {"index": 0, "texCoord": 1}}]})")
                                 .ToGLB();
    for (int load = 0; load < 2; ++load) {
        const PrintCapture output;
        const auto model = LoadModelBytes(file, "odd.glb");
        EXPECT_EQ(output.Count("Warning: "), 1);
        EXPECT_TRUE(output.Contains("\"odd.glb\": KHR_materials_clearcoat, cameras, textures on a second set"));
        EXPECT_EQ(model->GetModelBase()->missing.size(), 3u);
    }
    const PrintCapture output;
    EXPECT_TRUE(GLTFFile().Load());
    EXPECT_FALSE(output.Contains("Warning"));
}

TEST(GLTF, FilesMayHavePercentEncodedNames) {
    const TempFolder folder;
    GLTFFile file;
    for (const auto& [uri, name] : {std::pair("My%20Part.bin", "My Part.bin"), std::pair("100%25.bin", "100%25.bin")}) {
        file.json["buffers"][0]["uri"] = uri;
        folder.Write(name, file.binary);
        EXPECT_TRUE(LoadModel(nullptr, folder.Write("part.gltf", file.json.dump()), LOAD_UNMANAGED)) << uri;
    }
}

TEST(GLTF, ReadingAModelFinishesTheSaveOfItsOwnBufferOnly) {
    const TempFolder folder;
    folder.Write("Scripts/Main.lua", "");
    GLTFFile file;
    for (const auto& [buffer, isOwn] : {std::pair("car.bin", true),
                                        {"car_2.bin", true},
                                        {"cargo.bin", false},
                                        {"car.lua", false},
                                        {"../Scripts/car.bin", false}}) {
        const String model = folder / "Models/car.gltf", obstacle = folder / "Models/obstacle";
        folder.Write("Models/car.gltf", "");
        const auto saveAndDie = [&] {
            file.json["buffers"][0]["uri"] = buffer;
            FileSet files;
            files.Add(model, file.json.dump());
            files.Add(obstacle, "");
            files.Add(folder / "Models/" + buffer, file.binary);
            CreateDir(obstacle); // stops Commit() at this file
            files.Commit();
            raise(SIGKILL);
        };
        EXPECT_EXIT(saveAndDie(), testing::KilledBySignal(SIGKILL), "");
        DeleteDir(obstacle);
        EXPECT_EQ(LoadModel(nullptr, model, LOAD_UNMANAGED) != nullptr, isOwn) << buffer;
    }
}

TEST(GLTF, AnAnimatedRootIsNotTransformedTwice) {
    GLTFFile file;
    file.Patch(R"({"nodes": [{"mesh": 0, "translation": [1, 0, 0], "rotation": [0.70710678, 0, 0, 0.70710678]}]})");
    file.Animate(0, "translation", Pack(Vec3(1, 0, 0), Vec3(0, 5, 0)));
    file.Animate(0, "rotation", Pack(Vec4(0, 0, 0, 1), Vec4(0, 0, 0.70710678f, 0.70710678f)));
    const auto model = file.Load();
    EXPECT_THAT(PosedVertex(*model, 0, 2, 0), IsNear(Vec3(1, 2, 0)));
    EXPECT_THAT(PosedVertex(*model, 0, 2, 1), IsNear(Vec3(-2, 5, 0)));
}

TEST(GLTF, VerticesOfNodesBeyondTheBoneLimitStayAtRest) {
    GLTFFile file;
    file.Patch(R"({"nodes": [{"children": [44, 300]}]})");
    for (int i = 1; i <= 300; ++i) file.json["nodes"].push_back(Json::object());
    file.json["nodes"][300] = {{"mesh", 0}, {"translation", {0, 0, 4}}};
    file.Animate(44, "translation", Pack(Vec3(), Vec3(9)));
    const PrintCapture output;
    EXPECT_THAT(PosedVertex(*file.Load(), 0, 1, 1), IsNear(Vec3(1, 0, 4)));
    EXPECT_EQ(output.Count("rest pose"), 1);
}

TEST(GLTF, DamageIsNamedAndFailsTheLoad) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"nodes": [{"children": [1]}, {"children": [0]}]})", "cycle"},
        {R"({"nodes": [{"mesh": 3}]})", "missing element"},
        {R"({"nodes": [{"scale": [1]}]})", "\"scale\" must be"},
        {R"({"nodes": [{"translation": [0, 1e39, 0]}]})", "\"translation\" must be"},
        {R"({"meshes": [7]})", "Error: Mesh must be object."},
        {R"({"buffers": [{"byteLength": 1, "uri": "data:text/plain,x"}]})", "data URI"},
        {R"({"accessors": [{"bufferView": 0, "count": 2000000000, "type": "VEC3", "componentType": 5126}]})", "end of"},
    };
    for (const auto& [patch, message] : cases) {
        const PrintCapture output;
        EXPECT_FALSE(GLTFFile().Patch(patch).Load()) << patch;
        EXPECT_TRUE(output.Contains(message)) << patch;
    }
}

TEST(GLTF, AnAnimationWithoutValidTimesIsLeftOut) {
    GLTFFile file;
    file.Animate(0, "translation", Pack(Vec3(), Vec3(1)));
    file.json["animations"][0]["samplers"][0]["input"] = file.AddAccessor(Pack(0.0f, NAN), 2, "SCALAR");
    const PrintCapture output;
    EXPECT_TRUE(file.Load());
    EXPECT_TRUE(output.Contains("Error: A key time is not a number."));
}

TEST(GLTF, ASmallFileCannotAskForUnboundedMemory) {
    GLTFFile doubling;
    for (int i = 0; i < 60; ++i) doubling.json["nodes"][i] = {{"children", {i + 1, i + 1}}};
    doubling.json["nodes"].push_back(Json::object());
    EXPECT_FALSE(doubling.Load());

    GLTFFile longTracks;
    constexpr int KEY_COUNT = 100000;
    std::string times;
    for (int i = 0; i < KEY_COUNT; ++i) times += Pack(float(i));
    longTracks.Animate(0, "translation", "");
    longTracks.json["animations"][0]["samplers"][0] = {
        {"input", longTracks.AddAccessor(times, KEY_COUNT, "SCALAR")},
        {"output", longTracks.AddAccessor(std::string(12 * KEY_COUNT, 0), KEY_COUNT, "VEC3")}};
    longTracks.json["nodes"] = {{{"children", std::vector(1000, 1)}}, Json::object()};
    EXPECT_FALSE(longTracks.Load());
}

TEST(GLTF, DocumentsAreReadOnAnyThread) {
    const std::string bytes = MakeSkinnedFile().ToGLB();
    const auto readCorner = [&] {
        auto document = Core::GLTFDocument::Read(*MakeStream(bytes)).value();
        const Core::GLTFGeometry geometry = document.ReadGeometry(document.meshes[0].primitives[0]);
        return document.PlaceNodes()[1].matrix * geometry.vertices[1].position;
    };
    auto first = std::async(std::launch::async, readCorner), second = std::async(std::launch::async, readCorner);
    EXPECT_THAT(first.get(), IsNear(Vec3(-5, 5, -6)));
    EXPECT_THAT(second.get(), IsNear(Vec3(-5, 5, -6)));
}

// Seen from +Z, the front of a glTF model, its +X is on the right.
TEST(GLTF, IsDrawnNeitherMirroredNorInsideOutAndBendsTheRightWay) {
    RunInOwnProcess([] {
        GLTFFile file = MakeSkinnedFile();
        file.json["nodes"][0].erase("rotation");
        file.Patch(R"({"materials": [{"extensions": {"KHR_materials_unlit": {}}}]})").Primitive()["material"] = 0;
        RenderScene scene;
        const auto model = LoadModel(scene.world, MakeStream(file.ToGLB()));
        scene.camera->SetRotation(0, 180, 0);
        scene.camera->SetPosition(0, 0, 4);
        EXPECT_THAT(CoveredArea(scene.Draw()), IsNear(iVec4(128, 48, 24, 48), 2));

        model->skeleton->root->Animate(1, 1, 0, true);
        model->skeleton->UpdateBoneData();
        EXPECT_THAT(CoveredArea(scene.Draw()), IsNear(iVec4(104, 72, 48, 24), 3));
    });
}

// The triangle starts behind the camera, and its clip takes it in front.
TEST(GLTF, AnimatedPartsShowTheirColoursWhereverTheirClipTakesThem) {
    RunInOwnProcess([] {
        GLTFFile file;
        file.Patch(R"({"materials": [{"pbrMetallicRoughness": {"baseColorFactor": [1, 0.2158, 1, 1]},
                                      "extensions": {"KHR_materials_unlit": {}}}],
                       "nodes": [{"children": [1]}, {"mesh": 0, "translation": [0, 0, 9]}]})");
        constexpr std::array<uint8_t, 4> YELLOW{255, 255, 0, 255};
        file.Primitive()["material"] = 0;
        file.Primitive()["attributes"]["COLOR_0"] = file.AddAccessor(Pack(YELLOW, YELLOW, YELLOW), 3, "VEC4", 5121);
        file.Animate(1, "translation", Pack(Vec3(0, 0, 9), Vec3(0, 0, -4)));
        RenderScene scene;
        const auto model = LoadModel(scene.world, MakeStream(file.ToGLB()));
        scene.camera->SetRotation(0, 180, 0);
        EXPECT_EQ(scene.Draw().At(134, 90), BLACK);

        model->skeleton->root->Animate(1, 1, 0, true);
        model->skeleton->UpdateBoneData();
        EXPECT_THAT(scene.Draw().At(134, 90), IsColor(0xFF8000));
    });
}

} // namespace
} // namespace BrelkEngine::Testing
