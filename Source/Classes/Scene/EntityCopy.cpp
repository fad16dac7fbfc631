#include "Classes/Scene/Entity.h"

#include "Classes/Materials/Material.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Scene/Actors/ActorBase.h"
#include "Classes/Scene/EntityPhysics.h"
#include "Classes/Scene/EntityScripts.h"
#include "Classes/Scene/EntitySettings.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

void Entity::FinishCopy(const std::shared_ptr<Entity>& target, CopyMode mode, bool recursive, bool start) {
    CopyState(target, mode);
    if (recursive) CopyChildren(target, mode, start);
    if (start) target->StartCopy();
}

void Entity::StartCopy() {
    CallScriptMethod("Start");
    if (const auto driver = GetActor()) driver->Start();
}

void Entity::CopyState(const std::shared_ptr<Entity>& target, CopyMode mode) {
    Entity& copy = *target;
    if (mode == CopyMode::Instance) copy.scripts.uuid = scripts.uuid;
    copy.name = name;
    copy.rendersItself = rendersItself;
    copy.isAssetRoot = isAssetRoot;
    copy.isPartOfAsset = isPartOfAsset;
    copy.hasLegacyFaces = hasLegacyFaces;
    copy.fromPrefab = fromPrefab;

    copy.ownPosition = ownPosition;
    copy.ownRotation = ownRotation;
    copy.ownQuaternion = ownQuaternion;
    copy.ownScale = ownScale;
    copy.UpdateMatrix(false);
    if (const auto leaning = FindLeaningMatrix()) copy.SetLocalMatrix(*leaning);
    copy.ChangePhysics([&] {
        if (physics.collider) copy.SetCollider(physics.collider);
        copy.physics.lacksCollider = physics.lacksCollider;
        GetSettings().Copy(*this, copy, false);
    });
    if (body) copy.BuildPhysicsBody();

    copy.UpdateBounds(BOUNDS_ALL);
    copy.UpdateOctree();
    copy.Sync();
}

void Entity::TakeSettings(const Entity& source) {
    ChangePhysics([&] { source.GetSettings().Copy(source, *this, true); });
    if (source.physics.velocity != physics.velocity) SetVelocity(source.physics.velocity);
    if (source.physics.omega != physics.omega) SetOmega(source.physics.omega);
    if (source.extras) extras = std::make_shared<Json>(*source.extras);

    size_t next = 0; // what could not be copied is missing here
    for (const auto& kid : source.ownKids)
        if (next < ownKids.size() && ownKids[next]->name == kid->name) ownKids[next++]->TakeSettings(*kid);
}

void Entity::CopyChildren(const std::shared_ptr<Entity>& target, CopyMode mode, bool start) {
    const auto home = target->GetWorld();
    for (const auto& kid : std::vector(ownKids)) { // a script's Start may change the list
        const auto copy =
            mode == CopyMode::Copy ? kid->CopyInto(home, false, false) : kid->InstantiateInto(home, false, false);
        if (!copy) continue;
        // First, since descendants with mass do not follow a later move.
        copy->SetParent(target, false);
        if (const auto leaning = kid->FindLeaningMatrix()) copy->SetLocalMatrix(*leaning);
        kid->CopyChildren(copy, mode, start);
        if (start) copy->StartCopy();
    }
    target->UpdateBounds(BOUNDS_RECURSIVE);
}

void Entity::CollapseInto(std::shared_ptr<Model> target) {
    for (const auto& kid : ownKids) kid->CollapseInto(target);
}

void Entity::GatherMeshes(std::vector<std::shared_ptr<Mesh>>& meshes, const std::shared_ptr<Entity>& space,
                          bool separate, bool recursive) {
    if (recursive)
        for (const auto& kid : ownKids) kid->GatherMeshes(meshes, space, separate, true);
}

void Entity::GatherMesh(const std::shared_ptr<Mesh>& mesh, std::vector<std::shared_ptr<Mesh>>& meshes,
                        const std::shared_ptr<Entity>& space, bool separate) const {
    if (mesh->material && !mesh->material->GetSpareFlag()) return;
    const auto triangles = mesh->polygonPoints == MESH_TRIANGLES ? mesh : mesh->ConvertPolygons(MESH_TRIANGLES);
    if (!triangles) return; // points and lines

    if (separate || meshes.empty()) meshes.push_back(CreateMesh(MESH_TRIANGLES));
    triangles->AddTo(separate ? meshes.back() : meshes.front(), ownMatrix, space ? space->ownMatrix : Mat4());
}

} // namespace BrelkEngine
