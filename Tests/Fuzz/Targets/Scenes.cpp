#include "Classes/Audio/AudioFilter.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/PostEffect.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/PickInfo.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/BoxLight.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/DirectionalLight.h"
#include "Classes/Scene/PointLight.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/SpotLight.h"
#include "Classes/Scene/World.h"
#include "Classes/Terrain/Terrain.h"
#include "Tests/Engine/Loaders/MapWriter.h"
#include "Tests/Fuzz/FuzzTarget.h"
#include "Tests/Fuzz/Targets/Frame.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"

namespace BrelkEngine::Testing {
namespace {

bool PlayAndSave(const Frame& frame, Scene* scene) {
    if (!scene) return false;
    frame.Simulate();
    for (const int flags : {SAVE_DEFAULT, SAVE_ASCII}) {
        if (!scene->Save(FuzzFolder() / "saved.json", flags)) continue;
        const auto copy = LoadScene(frame.world, FuzzFolder() / "saved.json", LOAD_SKIP_SCRIPTS);
        if (!copy) throw std::logic_error("a saved scene does not load");
        CheckKept({"entities", "vertices", "polygons", "animations"}, TakeCensus(scene->entities),
                  TakeCensus(copy->entities));
    }
    return true;
}

/// The input is the document, then a zero byte and the side file.
bool ReadScene(const std::string& bytes) {
    const Frame frame;
    const size_t end = bytes.find('\0');
    const auto side = end == bytes.npos ? nullptr : MakeStream(bytes.substr(end + 1));
    const auto scene = LoadScene(frame.world, MakeStream(bytes.substr(0, end)), side, LOAD_SKIP_SCRIPTS);
    return PlayAndSave(frame, scene.get());
}

std::vector<std::shared_ptr<Collider>> MakeEveryCollider() {
    const auto box = CreateBox(nullptr);
    return {CreateBoxCollider(1, 2, 3, 4, 5, 6, 7),
            CreateCylinderCollider(1, 2),
            CreateConeCollider(1, 2),
            CreateSphereCollider(1),
            CreateConvexHullCollider(box),
            CreateMeshCollider(box)};
}

Seeds MakeScenes() {
    const auto world = CreateWorld();
    const auto body = CreatePlane(world, 1, 1);
    body->SetMaterial(CreateMaterial());
    body->SetCollider(CreateBoxCollider(1, 1, 1));
    body->SetMass(2);
    CreateSpotLight(world)->SetParent(body);
    const auto ground = CreateModel(world);
    ground->SetCollider(CreateMeshCollider(body));
    const std::vector<std::shared_ptr<Entity>> casts[] = {
        {body, ground},
        {CreateCamera(world), CreatePointLight(world)},
        {CreateDirectionalLight(world), CreateBoxLight(world)},
        {LoadModel(world, FuzzFolder().Write("man.mdl", MakeLegacyModel()))}};

    FuzzFolder().Write("door.lua", "function entity:Load() self.loaded = true end");
    Seeds seeds = {R"({"scene": {"entities": [{"uuid": "12345678-1234-1234-1234-123456789abc", "scripts": ["door.lua"],
        "luaState": {"open": true, "speed": 2, "axis": "<Vec3>::0,1,0", "key": "12345678-1234-1234-1234-123456789abc"}}]}})"};
    for (const auto& entities : casts) {
        for (const int flags : {SAVE_DEFAULT, SAVE_ASCII}) {
            Scene scene;
            scene.entities = entities;
            const auto text = SavedBytes("seed.json", [&](const String& path) { return scene.Save(path, flags); });
            const std::string compact = String(Json::parse(text).dump()).Replace(FuzzFolder() / "", "");
            seeds.push_back(compact + '\0' + ReadBytes(FuzzFolder() / "seed.bin"));
        }
    }
    return seeds;
}

bool ReadLegacyMap(const std::string& bytes) {
    const Frame frame;
    const auto scene = LoadScene(frame.world, FuzzFolder().Write("input.map", bytes));
    return PlayAndSave(frame, scene.get());
}

Seeds MakeLegacyMaps() {
    FuzzFolder().Write("man.mdl", MakeLegacyModel());
    FuzzFolder().Write("wall.mat", "roughness=1");
    FuzzFolder().Write("shed.pfb", MapWriter(30).Write({{.name = "Shed", .kids = {{.name = "Sign"}}}}));
    const std::vector<MapObject> levels[] = {
        {{.kind = BRUSH, .file = "wall.mat"}},
        {{.group = true, .kids = {{.kind = SPOT}, {.kind = CAMERA, .script = "Door.lua"}, {.kind = PROBE}}}},
        {{.kind = MODEL, .file = "man.mdl", .kids = {{.kind = MODEL}}},
         {.prefab = "shed.pfb", .kids = {{.prefab = ""}}}}};
    Seeds seeds;
    for (const int version : {17, 43}) seeds.push_back(MapWriter(version).Write({}, Terrain::MIN_RESOLUTION));
    for (const int version : {3, 25, 43})
        for (const auto& level : levels) seeds.push_back(MapWriter(version).Write(level));
    return seeds;
}

/// The name lets the legacy loader take what is no JSON.
bool ReadMaterial(const std::string& bytes) {
    const Frame frame;
    return LoadMaterial(MakeStream(bytes, FuzzFolder() / "input.mat")) != nullptr;
}

Seeds MakeMaterials() {
    const auto material = CreateMaterial();
    material->SetTexture(LoadTexture(FuzzFolder().Write("n.tex", MakeLegacyTexture(1, TEXTURE_RGBA8, 2, 1))));
    material->SetColor(0.5f, 0.25f, 1, 1);
    material->SetTransparent(true);
    return {SavedBytes("seed.json", [&](const String& path) { return material->Save(path); }),
            "blendmode=4\r\ndiffuse=1,0.5,0,1\ntexture1=n.tex\nspecular=0.5,0.4,0.3\nmappingscale=1,2\nroughness=1\n"
            "shader=Model/Diffuse+Emission.shader\ncullbackfaces=0\nalphamask=1\n"};
}

/// Each of the three readers looks for its own member of the document.
bool ReadEffect(const std::string& bytes) {
    const Frame frame;
    const auto read = [&](const std::shared_ptr<Asset>& asset) { return asset->Load(MakeStream(bytes)); };
    return read(std::make_shared<ShaderFamily>()) || read(std::make_shared<PostEffect>()) ||
           read(std::make_shared<AudioFilter>());
}

Seeds MakeEffects() {
    return {ReadBytes(RepositoryFolder() + "/Data/Shaders/Sky.json"),
            R"({"shaderFamily": {"root": "Shaders/Sky.json", "dynamic": {"float": {"MASK": {"quads": {"base": {
                "animation": "Shaders/Sky.vert.spv", "transparency": "Shaders/Sky.frag.spv"}}}}}}})",
            R"({"postEffect": {"textures": [{"size": [0.5, 0.5], "miplevels": 2, "format": 37}], "subpasses": [
                {"samplers": ["PREVPASS", 0], "colorAttachments": [0], "mipLevel": 1,
                 "shader": {"float32": {"fragment": "Shaders/PostEffects/Refraction.frag.spv"}}}]}})",
            R"({"audioFilter": {"type": 32768, "DecayTime": 1.5, "DecayHFLimit": 1, "ReflectionsPan": 0}})"};
}

bool ReadCollider(const std::string& bytes) {
    const auto collider = LoadCollider(FuzzFolder().Write("input.phy", bytes), LOAD_UNMANAGED);
    if (!collider) return false;
    PickInfo pick;
    collider->Pick(Vec3(0.1f, 9, 0.2f), Vec3(0, -9, 0), 0, pick);
    collider->GetBounds();
    collider->GetMeshes();
    collider->ClosestPoint(3, 4, 5);
    return true;
}

Seeds MakeColliders() {
    const std::string header = Pack("PHY", 2);
    const Vec3 x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
    Seeds seeds = {header + Pack(2, ShapeKind::Box, x, y, x + y + z, ShapeKind::Cone, x, y, x + y + z),
                   header + Pack(1, ShapeKind::ConvexHull, 4, x, y, z, Vec3()),
                   header + Pack(1, ShapeKind::Mesh, 4, 2, x, y, z, Vec3(), 0, 1, 2, 1, 2, 3)};
    for (const auto& collider : MakeEveryCollider())
        seeds.push_back(SavedBytes("seed.phy", [&](const String& path) { return collider->Save(path); }));
    return seeds;
}

const FuzzRegistration registration = {
    {"scene", {ReadScene, MakeScenes}},          {"map", {ReadLegacyMap, MakeLegacyMaps}},
    {"material", {ReadMaterial, MakeMaterials}}, {"effect", {ReadEffect, MakeEffects}},
    {"collider", {ReadCollider, MakeColliders}},
};

} // namespace
} // namespace BrelkEngine::Testing
