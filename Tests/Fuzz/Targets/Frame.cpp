#include "Tests/Fuzz/Targets/Frame.h"

#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/PickInfo.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/World.h"
#include "Classes/Terrain/TerrainPatch.h"

#include <set>

namespace BrelkEngine::Testing {
namespace {

void Step(World& world) {
    constexpr int WITHOUT_WAITING = 100'000;
    Mesh::UploadPending();
    world.Update(WITHOUT_WAITING);
    world.Render(nullptr);
}

/// A terrain makes its patches anew.
void ListTrees(const std::vector<std::shared_ptr<Entity>>& trees, std::set<std::shared_ptr<Entity>>& list) {
    for (const auto& entity : trees)
        if (!Cast<TerrainPatch>(entity) && list.insert(entity).second) ListTrees(entity->GetKids(), list);
}

/// Some formats refuse polygons that use a vertex twice.
size_t CountProperPolygons(const Mesh& mesh) {
    if (mesh.indices.empty()) return mesh.CountPrimitives();
    size_t count = 0;
    for (auto corner = mesh.indices.begin(); corner != mesh.indices.end(); corner += mesh.polygonPoints)
        count += std::ssize(std::set(corner, corner + mesh.polygonPoints)) == mesh.polygonPoints;
    return count;
}

} // namespace

Frame::Frame() {
    static const auto shared = CreateWorld();
    static const std::array keptForSpeed = {
        LoadShaderFamily("Shaders/PBR.json"), LoadShaderFamily("Shaders/Classic.json"),
        LoadShaderFamily("Shaders/Unlit.json"), LoadShaderFamily("Shaders/SpecularGloss.json")};
    world = shared;
}

Frame::~Frame() {
    // Entities that are connected in a ring keep each other alive.
    for (const auto& entity : world->GetEntities()) entity->Remove();
    Step(*world);
}

void Frame::Simulate() const {
    Step(*world);
    world->Pick(Vec3(0.2f, 0.3f, -9), Vec3(0.2f, 0.3f, 9), 0, true);
    for (const bool falls : {false, true}) {
        for (const auto& entity : world->GetEntities()) {
            entity->BuildCollider(falls, false);
            entity->SetMass(falls);
        }
        Step(*world);
    }
}

Census TakeCensus(const std::vector<std::shared_ptr<Entity>>& trees) {
    std::set<std::shared_ptr<Entity>> entities;
    ListTrees(trees, entities);
    Census census = {{"entities", entities.size()}, {"animations", 0}, {"vertices", 0}, {"polygons", 0}};
    for (const auto& entity : entities) {
        const auto model = Cast<Model>(entity);
        if (!model) continue;
        census["animations"] += model->CountAnimations();
        for (const auto& mesh : model->lods[0]->meshes) {
            census["vertices"] += mesh->CountVertices();
            census["polygons"] += CountProperPolygons(*mesh);
        }
    }
    return census;
}

void CheckKept(const std::vector<const char*>& kinds, const Census& original, const Census& copy) {
    for (const char* kind : kinds)
        if (const size_t before = original.at(kind), after = copy.at(kind); before != after)
            throw std::logic_error("of " + std::to_string(before) + " " + kind + ", " + std::to_string(after) +
                                   " came back");
}

} // namespace BrelkEngine::Testing
