#include "Classes/Scene/World.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Rendering/RenderWorld.h"

namespace BrelkEngine {
namespace {

void CheckIndex(EnvironmentMap index) {
    Assert(index >= 0 && index < ENVIRONMENTMAP_COUNT, "Index out of range");
}

/// A unit quad, which the sky's shader stretches over the view.
std::shared_ptr<Mesh> CreateSkyMesh() {
    auto mesh = CreateMesh(MESH_TRIANGLES);
    for (const Vec2 corner : {Vec2(0, 0), Vec2(0, 1), Vec2(1, 1), Vec2(1, 0)})
        mesh->AddVertex(Vec3(corner.x, -corner.y, 0), Vec3(), corner);
    mesh->AddPrimitive(0, 1, 2, 0);
    mesh->AddPrimitive(3, 2, 0, 0);
    mesh->Finalize();

    const auto material = CreateMaterial();
    material->SetDepthTest(false);
    material->SetDepthWrite(false);
    material->SetBackfaceCulling(false);
    material->SetShaderFamily(LoadShaderFamily("Shaders/Sky.json", LOAD_QUIET));
    mesh->SetMaterial(material);
    return mesh;
}

} // namespace

void World::InitEnvironment() {
    if (skyMesh) return;
    skyMesh = CreateSkyMesh();
    Post(&Render::RenderWorld::SetSkyMesh, renderWorld, skyMesh->renderMesh);
}

void World::SetEnvironmentMap(std::shared_ptr<Texture> texture, EnvironmentMap index) {
    CheckIndex(index);
    if (texture == environmentMaps[index]) return;
    if (texture && index < ENVIRONMENTMAP_BRDF_LUT)
        Assert(texture->GetType() == TEXTURE_CUBE, "Texture must be a cubemap");

    InitEnvironment();
    Post(&Render::RenderWorld::SetEnvironmentMap, renderWorld, texture ? texture->GetRenderTexture() : nullptr, index);
    environmentMaps[index] = std::move(texture);
}

std::shared_ptr<Texture> World::GetEnvironmentMap(EnvironmentMap index) const {
    CheckIndex(index);
    return environmentMaps[index];
}

} // namespace BrelkEngine
