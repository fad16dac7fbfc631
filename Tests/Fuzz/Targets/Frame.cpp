#include "Tests/Fuzz/Targets/Frame.h"

#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/PickInfo.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/World.h"

namespace BrelkEngine::Testing {
namespace {

void Step(World& world) {
    constexpr int WITHOUT_WAITING = 100'000;
    Mesh::UploadPending();
    world.Update(WITHOUT_WAITING);
    world.Render(nullptr);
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

} // namespace BrelkEngine::Testing
