#include "Classes/Navigation/NavAgent.h"
#include "Classes/Navigation/NavMesh.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {

void BindNavigation() {
    Class<NavMesh>("NavMeshClass")
        .Constructor<>()
        .Method("PlotPath", &NavMesh::PlotPath)
        .Method("Build", [](NavMesh& mesh) { mesh.Build(); })
        .Method("RandomPoint", &NavMesh::RandomPoint)
        .Method("IntersectsPoint", &NavMesh::IntersectsPoint, 0, 0.35f);

    Class<NavAgent>("NavAgentClass")
        .Property("position", &NavAgent::GetPosition, Overload<const Vec3&>(&NavAgent::SetPosition))
        .Property("rotation", &NavAgent::GetRotation, &NavAgent::SetRotation)
        .Property("velocity", &NavAgent::GetVelocity)
        .Method("Navigate", Overload<float, float, float>(&NavAgent::Navigate))
        .Method("Navigate", Overload<const Vec3&>(&NavAgent::Navigate))
        .Method("SetPosition", Overload<float, float, float>(&NavAgent::SetPosition))
        .Method("SetPosition", Overload<const Vec3&>(&NavAgent::SetPosition))
        .Method("SetRotation", &NavAgent::SetRotation);

    Function(
        "CreateNavMesh",
        [](const std::shared_ptr<World>& world, float width, float height, float depth, float tilesX, float tilesZ,
           float cellSize, float agentRadius, float agentHeight, float maxClimb, float unused) {
            return CreateNavMesh(world, width, height, depth, Round(tilesX), Round(tilesZ), cellSize, agentRadius,
                                 agentHeight, maxClimb, unused);
        },
        0);
    Function("CreateNavAgent", &CreateNavAgent, 0, 0);
}

} // namespace BrelkEngine::Lua
