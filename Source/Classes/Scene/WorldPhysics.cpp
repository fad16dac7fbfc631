#include "Classes/Scene/World.h"

#include "Classes/Core/LateError.h"
#include "Classes/Models/Model.h"
#include "Classes/Physics/Joint.h"
#include "Classes/Physics/PhysicsThreadManager.h"

namespace BrelkEngine {
namespace {

/// The contacts of a model from a legacy map count its meshes from 1.
std::shared_ptr<Mesh> FindTouchedMesh(const std::shared_ptr<Entity>& entity, int subIndex) {
    const auto model = subIndex >= 1 && entity->hasLegacyFaces ? Cast<Model>(entity) : nullptr;
    if (!model) return nullptr;
    const auto& meshes = model->lods.front()->meshes;
    return subIndex <= std::ssize(meshes) ? meshes[subIndex - 1] : nullptr;
}

void DeliverContact(const Physics::PhysicsContact& contact, Core::LateError& error) {
    const auto a = contact.entityA.lock(), b = contact.entityB.lock();
    if (!a || !b) return;

    auto mesh = FindTouchedMesh(a, contact.subIndex);
    if (!mesh) mesh = FindTouchedMesh(b, contact.subIndex);
    const auto material = mesh ? mesh->GetMaterial() : nullptr;
    error.Catch([&] { a->Collide(b, contact.position, contact.normal, contact.speed, material); });
    error.Catch([&] { b->Collide(a, contact.position, contact.normal, contact.speed, material); });
}

} // namespace

void World::UpdatePhysics(const Physics::StepSettings& step) {
    for (const auto& entity : movedBodies.Take()) entity->SendPhysicsMatrix(*this);
    const auto result = physicsThread->Exchange(step);
    if (!result) return;

    physicsstats = result->stats;
    Core::LateError error; // a body that comes to rest reports its place only once
    for (const auto& contact : result->contacts) DeliverContact(contact, error);
    for (const auto& state : result->bodies)
        if (const auto entity = state.entity.lock()) entity->ApplyBodyState(state, result->step);
    for (const auto& state : result->joints)
        if (const auto joint = state.joint.lock()) joint->pose = state.pose;
    error.Rethrow();
}

} // namespace BrelkEngine
