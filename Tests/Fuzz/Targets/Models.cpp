#include "Classes/Images/Pixmap.h"
#include "Editor/Browser/FilePath.h"
#include "Editor/Thumbnails/MaterialThumbnailGenerator.h"
#include "Editor/Thumbnails/ModelThumbnailGenerator.h"
#include "Tests/Engine/Loaders/Fixtures.h"
#include "Tests/Fuzz/FuzzTarget.h"
#include "Tests/Fuzz/Targets/Frame.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"

namespace BrelkEngine::Testing {
namespace {

/// The writers leave out animations, and OBJ files have neither a hierarchy nor unused vertices.
void SaveAndLoad(const std::shared_ptr<Model>& model) {
    const std::pair<const char*, std::vector<const char*>> formats[] = {
        {"saved.glb", {"entities", "vertices", "polygons"}}, {"saved.obj", {"polygons"}}};
    const TempFolder folder; // since materials and pictures never replace those of an earlier input
    for (const auto& [name, kept] : formats) {
        if (!model->Save(folder / name)) continue;
        const auto copy = LoadModel(nullptr, folder / name, LOAD_UNMANAGED);
        if (!copy) throw std::logic_error("a saved model does not load");
        CheckKept(kept, TakeCensus({model}), TakeCensus({copy}));
    }
}

bool ReadModel(const std::string& bytes, const char* name) {
    const Frame frame;
    const auto model = LoadModel(frame.world, MakeStream(bytes, FuzzFolder() / name), LOAD_SKIP_SCRIPTS);
    if (!model) return false;
    model->Animate();
    frame.Simulate();
    SaveAndLoad(model);
    return true;
}

FuzzTarget ModelTarget(const char* name, std::function<Seeds()> makeSeeds) {
    return {[name](const std::string& bytes) { return ReadModel(bytes, name); }, std::move(makeSeeds)};
}

/// Has the members and extensions that the foreign files lack.
GLTFFile MakeDecoratedFile() {
    GLTFFile file;
    file.Patch(R"({"nodes": [{"mesh": 0, "children": [1], "extras": {"brelk": {"physicsMode": 1, "mass": 1.5,
            "collisionType": 1, "elasticity": 0.5, "pickMode": 1, "navigationObstacle": true, "gravity": true}}},
            {"mesh": 0, "name": "Mirror", "matrix": [-1,0,0,0, 0,1,0,0, 0,0,1,0, 1,2,3,1]}],
        "textures": [{"source": 0}, {"extensions": {"MSFT_texture_dds": {"source": 1}}}],
        "materials": [{"doubleSided": true, "alphaMode": "MASK", "extras": {"brelk": {"tessellation": true}},
            "normalTexture": {"index": 1, "extensions": {"KHR_texture_transform": {"scale": [2, 2]}}},
            "pbrMetallicRoughness": {"baseColorTexture": {"index": 0}, "baseColorFactor": [1, 1, 1, 0.5]},
            "extensions": {"KHR_materials_transmission": {"transmissionFactor": 0.5},
                "BRELK_material_displacement": {"displacementTexture": {"index": 0, "strength": 0.5}}}}]})");
    const std::string texture = MakeLegacyTexture(1, TEXTURE_RGBA8, 2, 1);
    FuzzFolder().Write("paint.tex", texture);
    file.json["images"] = {{{"bufferView", file.AddView(texture)}}, {{"uri", "paint.tex"}}};

    Json& primitive = file.Primitive();
    primitive["material"] = 0;
    primitive["attributes"].update({{"NORMAL", 0}, {"COLOR_0", 0}});
    primitive["attributes"]["TEXCOORD_0"] = file.AddAccessor(Pack(Vec2(0, 0), Vec2(1, 0), Vec2(0, 1)), 3, "VEC2");
    primitive["extensions"] = {
        {"BRELK_primitive_quads", {{"indices", file.AddAccessor(Pack(0, 1, 2, 2), 4, "SCALAR", 5125)}}},
        {"BRELK_mesh_displacement", {{"DISPLACEMENT", file.AddAccessor(Pack(Vec3(1)), 3, "SCALAR")}}}};
    file.Animate(1, "translation", Pack(Vec3(0), Vec3(1)));
    file.Animate(0, "scale", Pack(Vec3(1), Vec3(2)));
    return file;
}

std::string ToGLTF(GLTFFile file, const char* bufferName) {
    FuzzFolder().Write(bufferName, file.binary);
    file.json["buffers"][0] = {{"uri", bufferName}, {"byteLength", file.binary.size()}};
    return file.json.dump();
}

Seeds MakeGLTFFiles() {
    // Those of the foreign files that need a buffer file find it beside them.
    for (const char* name : {"BoxTextured-glTF/BoxTextured0.bin", "cameras/simpleSquare.bin"})
        FuzzFolder().Write(strchr(name, '/') + 1, ReadBytes(FOREIGN_MODELS + "glTF2/" + name));
    Seeds seeds = FindSeeds(FOREIGN_MODELS + "glTF2", ".gltf");
    seeds.push_back(ToGLTF(MakeSkinnedFile(), "skinned.bin"));
    seeds.push_back(ToGLTF(MakeDecoratedFile(), "decorated.bin"));
    return seeds;
}

Seeds MakeGLBFiles() {
    Seeds seeds = FindSeeds(FOREIGN_MODELS + "glTF2", ".glb");
    seeds.push_back(MakeSkinnedFile().ToGLB());
    seeds.push_back(MakeDecoratedFile().ToGLB());
    const auto model = LoadModelBytes(MakeLegacyModel());
    seeds.push_back(SavedBytes("seed.glb", [&](const String& path) { return model->Save(path); }));
    return seeds;
}

/// The input is the material library as well, since each reader skips the other's lines.
bool ReadOBJ(const std::string& bytes) {
    FuzzFolder().Write("self.mtl", bytes);
    return ReadModel(bytes, "input.obj");
}

Seeds MakeOBJFiles() {
    Seeds seeds = FindSeeds(FOREIGN_MODELS + "OBJ", ".obj");
    for (const std::string& library : FindSeeds(FOREIGN_MODELS + "OBJ", ".mtl"))
        seeds.push_back("mtllib self.mtl\nusemtl a\nv 1 0 0\nv 0 1 0\nv 0 0 1\nf 1 2 3\nnewmtl a\nKd 1 0 0\n" +
                        library);
    return seeds;
}

/// The editor's previews have readers of their own, which go by the extension.
bool DrawThumbnail(const std::string& bytes) {
    constexpr int SIZE = 16;
    const auto draw = [&](Editor::ThumbnailGenerator&& generator, const char* name) {
        return generator.Render(Editor::FilePath(FuzzFolder().Write(name, bytes)), SIZE) != nullptr;
    };
    return draw(Editor::ModelThumbnailGenerator(), "input.gmf") ||
           draw(Editor::ModelThumbnailGenerator(), "input.glb") ||
           (bytes.starts_with('{') && draw(Editor::MaterialThumbnailGenerator(), "input.json"));
}

Seeds MakeThumbnailSources() {
    return {
        ToBytes(MakeContainer()), MakeSkinnedFile().ToGLB(), MakeDecoratedFile().ToGLB(),
        R"({"material": {"color": [1, 0.5, 0, 1], "textures": [{"file": "./paint.tex"}], "texture1": "paint.tex"}})"};
}

const FuzzRegistration registration = {
    {"gltf", ModelTarget("input.gltf", MakeGLTFFiles)},
    {"glb", ModelTarget("input.glb", MakeGLBFiles)},
    {"obj", {ReadOBJ, MakeOBJFiles}},
    {"gmf", ModelTarget("input.gmf", [] { return Seeds{ToBytes(MakeContainer())}; })},
    {"mdl", ModelTarget("input.mdl", [] { return Seeds{MakeLegacyModel()}; })},
    {"thumbnail", {DrawThumbnail, MakeThumbnailSources}},
};

} // namespace
} // namespace BrelkEngine::Testing
