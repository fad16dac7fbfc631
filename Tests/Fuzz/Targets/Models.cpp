#include "Tests/Engine/Loaders/Fixtures.h"
#include "Tests/Fuzz/FuzzTarget.h"
#include "Tests/Fuzz/Targets/Frame.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"

namespace BrelkEngine::Testing {
namespace {

bool ReadModel(const std::string& bytes, const char* name) {
    const Frame frame;
    const auto model = LoadModel(frame.world, MakeStream(bytes, FuzzFolder() / name), LOAD_SKIP_SCRIPTS);
    if (!model) return false;
    model->Animate();
    frame.Simulate();
    return true;
}

FuzzTarget ModelTarget(const char* name, std::function<Seeds()> makeSeeds) {
    return {[name](const std::string& bytes) { return ReadModel(bytes, name); }, std::move(makeSeeds)};
}

Seeds MakeGLTFFiles() {
    // Those of the foreign files that need a buffer file find it beside them.
    for (const char* name : {"BoxTextured-glTF/BoxTextured0.bin", "cameras/simpleSquare.bin"})
        FuzzFolder().Write(strchr(name, '/') + 1, ReadBytes(FOREIGN_MODELS + "glTF2/" + name));
    Seeds seeds = FindSeeds(FOREIGN_MODELS + "glTF2", ".gltf");

    GLTFFile skinned = MakeSkinnedFile();
    FuzzFolder().Write("skinned.bin", skinned.binary);
    skinned.json["buffers"][0] = {{"uri", "skinned.bin"}, {"byteLength", skinned.binary.size()}};
    seeds.push_back(skinned.json.dump());
    return seeds;
}

Seeds MakeGLBFiles() {
    Seeds seeds = FindSeeds(FOREIGN_MODELS + "glTF2", ".glb");
    seeds.push_back(MakeSkinnedFile().ToGLB());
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

const FuzzRegistration registration = {
    {"gltf", ModelTarget("input.gltf", MakeGLTFFiles)},
    {"glb", ModelTarget("input.glb", MakeGLBFiles)},
    {"obj", {ReadOBJ, MakeOBJFiles}},
    {"gmf", ModelTarget("input.gmf", [] { return Seeds{ToBytes(MakeContainer())}; })},
    {"mdl", ModelTarget("input.mdl", [] { return Seeds{MakeLegacyModel()}; })},
};

} // namespace
} // namespace BrelkEngine::Testing
