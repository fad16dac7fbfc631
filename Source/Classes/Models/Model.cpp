#include "Classes/Models/Model.h"

#include "Classes/Animation/AnimSkeleton.h"
#include "Classes/Animation/AnimationScheduler.h"
#include "Classes/Animation/Skeleton.h"
#include "Classes/Core/ObjectPool.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Materials/Material.h"
#include "Classes/Models/ClipReach.h"
#include "Classes/Models/ModelBase.h"
#include "Classes/Models/PickMeshes.h"
#include "Classes/Rendering/RenderModel.h"
#include "Classes/Scene/EntitySettings.h"
#include "Classes/Scene/World.h"

#include <algorithm>

namespace BrelkEngine {

std::shared_ptr<Model> CreateModel(std::shared_ptr<World> world) {
    auto model = Core::MakePooled<Model>();
    model->JoinWorld(world);
    return model;
}

Model::Model() : Model(Core::MakePooled<Render::RenderModel>()) {}

Model::Model(std::shared_ptr<Render::RenderModel> mirror) {
    renderNode = std::move(mirror);
    shadows = true;
    pickMode = PICK_MESH;
    navigationMode = true;
    rendersItself = true;
    renderableCount = 1;
    AddLod();
}

Model::~Model() {
    DetachFromBones();
}

std::shared_ptr<Render::RenderModel> Model::GetRenderModel() const {
    return std::static_pointer_cast<Render::RenderModel>(renderNode);
}

void Model::ForEachMesh(const std::function<void(Mesh&)>& visit) const {
    for (const auto& level : lods)
        for (const auto& mesh : level->meshes) visit(*mesh);
}

void Model::ForEachChildModel(const std::function<void(Model&)>& visit) const {
    for (const auto& kid : kids)
        if (const auto model = kid->As<Model>()) visit(*model);
}

void Model::ClearCollider(int kind) {
    enum { NO_COLLIDER, MESH_COLLIDER, CONVEX_COLLIDER };
    if (kind == NO_COLLIDER) return SetCollider(nullptr);
    if (!modelBase || (kind != MESH_COLLIDER && kind != CONVEX_COLLIDER)) return;
    if (auto shared = modelBase->GetCollider(kind == CONVEX_COLLIDER)) SetCollider(std::move(shared));
}

int Model::AddLod() {
    levels.push_back(Core::MakePooled<Lod>());
    return static_cast<int>(levels.size()) - 1;
}

void Model::SetLodDistance(float distance) {
    if (distance == lodDistance) return;
    SetOwnLodDistance(distance);
    ForEachChildModel([&](Model& kid) { kid.SetLodDistance(distance); });
}

void Model::SetOwnLodDistance(float distance) {
    lodDistance = distance;
    Post(&Render::RenderModel::SetLodDistance, GetRenderModel(), 0, distance);
}

void Model::AddMesh(std::shared_ptr<Mesh> mesh, int lod) {
    if (lod < 0) return;
    Assert(mesh);
    ShareMesh(mesh, lod);
    if (lod == 0 && !GetBounds(BOUNDS_LOCAL).Contains(mesh->bounds)) FitMeshes();
}

/// The bounds are up to the caller.
void Model::ShareMesh(std::shared_ptr<Mesh> mesh, int lod) {
    while (std::ssize(levels) <= lod) AddLod();
    mesh->AddModel(Self<Model>());
    Post(&Render::RenderModel::AddMesh, GetRenderModel(), mesh->renderMesh, lod);
    levels[lod]->meshList.push_back(std::move(mesh));
}

std::shared_ptr<Mesh> Model::AddMesh(MeshPrimitives polygonPoints, int lod) {
    auto mesh = lod < 0 ? nullptr : CreateMesh(polygonPoints);
    if (mesh) AddMesh(mesh, lod);
    return mesh;
}

std::shared_ptr<Mesh> Model::FindMesh(const std::shared_ptr<Material>& material, int lod, MeshPrimitives polygonPoints,
                                      bool skinned) const {
    if (lod < 0 || lod >= std::ssize(lods)) return nullptr;
    for (const auto& mesh : lods[lod]->meshes)
        if (mesh->material == material && mesh->polygonPoints == polygonPoints && mesh->GetSkinned() == skinned)
            return mesh;
    return nullptr;
}

std::vector<std::shared_ptr<Lod>> Model::TakeLevels() {
    auto old = std::exchange(levels, {});
    Post(&Render::RenderModel::ClearMeshes, GetRenderModel());
    AddLod();
    return old;
}

void Model::Clear() {
    TakeLevels();
    lacksMeshes = false;
}

void Model::ExchangeMeshes(
    const std::function<std::shared_ptr<Mesh>(const std::shared_ptr<Mesh>&, size_t, size_t)>& find) {
    std::vector<std::vector<std::shared_ptr<Mesh>>> found(levels.size());
    bool isSame = true;
    for (size_t lod = 0; lod < levels.size(); ++lod) {
        const auto& meshes = levels[lod]->meshes;
        for (size_t i = 0; i < meshes.size(); ++i) found[lod].push_back(find(meshes[i], lod, i));
        isSame = isSame && found[lod] == meshes;
    }
    if (isSame) return;

    TakeLevels();
    while (levels.size() < found.size()) AddLod();
    for (size_t lod = 0; lod < found.size(); ++lod)
        for (auto& mesh : found[lod]) ShareMesh(std::move(mesh), static_cast<int>(lod));
}

Aabb Model::ComputeLocalBounds() {
    const auto& meshes = lods[0]->meshes;
    if (meshes.empty()) return Entity::ComputeLocalBounds();
    Aabb box = meshes[0]->bounds;
    for (const auto& mesh : meshes) box.Expand(mesh->bounds);
    return box;
}

void Model::FitMeshes() {
    if (ComputeLocalBounds() == GetBounds(BOUNDS_LOCAL)) return;
    UpdateBounds();
    UpdateOctree();
}

void Model::SetMaterial(std::shared_ptr<Material> material, bool recursive) {
    ForEachMesh([&](Mesh& mesh) { mesh.SetMaterial(material); });
    Entity::SetMaterial(std::move(material), recursive);
}

void Model::EditMeshes(bool recursive, const std::function<void(Mesh&)>& edit) {
    ForEachMesh([&](Mesh& mesh) {
        edit(mesh);
        mesh.Finalize();
    });
    if (recursive) ForEachChildModel([&](Model& kid) { kid.EditMeshes(true, edit); });
}

void Model::UpdateNormals(bool recursive) {
    EditMeshes(recursive, &Mesh::UpdateNormals);
}

void Model::UpdateTangents(bool recursive) {
    EditMeshes(recursive, &Mesh::UpdateTangents);
}

void Model::UpdateCreases(bool recursive) {
    EditMeshes(recursive, [](Mesh& mesh) { mesh.UpdateCreases(); });
}

void Model::FlipNormals() {
    EditMeshes(false, &Mesh::FlipNormals);
}

void Model::ConvertPolygons(MeshPrimitives polygonPoints, bool recursive) {
    // Converted before anything is cleared, so that an error leaves the model whole.
    std::vector<std::pair<std::shared_ptr<Mesh>, int>> replacements;
    for (int lod = 0; lod < std::ssize(lods); ++lod)
        for (const auto& mesh : lods[lod]->meshes) {
            const auto converted = mesh->ConvertPolygons(polygonPoints);
            if (converted) {
                converted->name = mesh->name;
                converted->SetMaterial(mesh->material);
                converted->SetSkinned(mesh->GetSkinned());
            }
            replacements.emplace_back(converted ? converted : mesh, lod);
        }

    TakeLevels();
    for (const auto& [mesh, lod] : replacements) AddMesh(mesh, lod);
    if (recursive) ForEachChildModel([&](Model& kid) { kid.ConvertPolygons(polygonPoints, true); });
}

void Model::ReshapeMeshes(const std::function<void(Mesh&)>& edit) {
    ForEachMesh(edit);
    ForEachMesh(&Mesh::FitModels);
}

void Model::TranslateMeshes(float x, float y, float z) {
    ReshapeMeshes([&](Mesh& mesh) { mesh.Translate(x, y, z); });
}

void Model::RotateMeshes(float pitch, float yaw, float roll) {
    ReshapeMeshes([&](Mesh& mesh) { mesh.Rotate(pitch, yaw, roll); });
}

void Model::ScaleMeshes(float x, float y, float z) {
    ReshapeMeshes([&](Mesh& mesh) { mesh.Scale(x, y, z); });
}

bool Model::TransformGeometry(const Mat4& change) {
    if (skeleton) return false; // its animations would have to change too
    const auto oldLevels = TakeLevels();
    for (int lod = 0; lod < std::ssize(oldLevels); ++lod) {
        for (auto& shown : oldLevels[lod]->meshList) {
            // What else shows the mesh, such as another instance, keeps it as it is.
            const auto mesh = shown.use_count() == 1 ? shown : shown->Copy();
            const auto transformed = CreateMesh(mesh->polygonPoints);
            mesh->AddTo(transformed, change);
            mesh->name = shown->name;
            mesh->SetGeometry(transformed->vertices, transformed->indices, mesh->primitives);
            AddMesh(mesh, lod);
        }
    }
    return Entity::TransformGeometry(change);
}

std::shared_ptr<Mesh> Model::GetMergeTarget(const Mesh& source, int lod) {
    if (auto mesh = FindMesh(source.material, lod, source.polygonPoints, source.GetSkinned())) return mesh;
    auto mesh = AddMesh(source.polygonPoints, lod);
    mesh->SetMaterial(source.material);
    mesh->SetSkinned(source.GetSkinned());
    return mesh;
}

void Model::Collapse() {
    const auto oldLevels = TakeLevels();
    for (int lod = 0; lod < std::ssize(oldLevels); ++lod)
        for (const auto& mesh : oldLevels[lod]->meshes) mesh->AddTo(GetMergeTarget(*mesh, lod));

    Entity::CollapseInto(Self<Model>());
    for (const auto& kid : std::vector(kids)) kid->SetParent(nullptr);
    UpdateBounds();
    UpdateOctree();
}

void Model::CollapseInto(std::shared_ptr<Model> target) {
    Assert(target && target.get() != this);
    for (int lod = 0; lod < std::ssize(lods); ++lod)
        for (const auto& mesh : lods[lod]->meshes)
            mesh->AddTo(target->GetMergeTarget(*mesh, lod), matrix, target->matrix);
    Entity::CollapseInto(std::move(target));
}

void Model::GatherMeshes(std::vector<std::shared_ptr<Mesh>>& meshes, const std::shared_ptr<Entity>& space,
                         bool separate, bool recursive) {
    for (const auto& mesh : lods[0]->meshes) GatherMesh(mesh, meshes, space, separate);
    Entity::GatherMeshes(meshes, space, separate, recursive);
}

std::vector<std::shared_ptr<Entity>> Model::FindAttachments() const {
    std::vector<std::shared_ptr<Entity>> attached;
    if (!skeleton) return attached;
    const auto self = weak_from_this();
    const auto isOwn = [&](const std::weak_ptr<Model>& model) { // also during destruction
        return !self.owner_before(model) && !model.owner_before(self);
    };
    for (const auto& bone : skeleton->bones) {
        if (!bone) continue;
        for (const BoneAttachment& link : bone->attachments)
            if (const auto entity = link.entity.lock(); entity && isOwn(link.model)) attached.push_back(entity);
    }
    return attached;
}

void Model::DetachFromBones() {
    for (const auto& entity : FindAttachments()) entity->Detach();
}

void Model::CarryAttachments() {
    skeleton->CarryAttachments();
}

void Model::SetSkeleton(std::shared_ptr<Skeleton> value) {
    if (value == skeleton) return;
    if (skeleton) {
        DetachFromBones();
        skeleton->RemoveUser(Self<Entity>());
    }
    ownSkeleton = std::move(value);
    carriesAttachments = skeleton != nullptr;
    if (skeleton) skeleton->AddUser(Self<Entity>());
    Post(&Render::RenderNode::SetSkeleton, renderNode, skeleton ? skeleton->renderSkeleton : nullptr);
}

void Model::FitClips() {
    drawnReach = FindClipReach(*this);
}

int Model::CountAnimations() const {
    return skeleton && skeleton->root ? static_cast<int>(skeleton->root->animations.size()) : 0;
}

int Model::FindAnimation(const WString& animationName) const {
    const WString wanted = animationName.Lower();
    for (int i = 0; i < CountAnimations(); ++i)
        if (const auto& track = skeleton->root->animations[i]; track && track->name.Lower() == wanted) return i;
    return -1;
}

void Model::Animate(int sequence, float speed, int blendTime, AnimationMode mode) {
    const auto home = GetWorld();
    if (!home || sequence < 0 || sequence >= CountAnimations()) return;
    if (const auto& track = skeleton->root->animations[sequence]) speed *= track->speed;
    const auto worldTime = home->GetAnimationTime();
    Animation::AnimationScheduler::Defer([=, mirror = skeleton->animSkeleton, start = worldTime->clock] {
        mirror->home = worldTime;
        mirror->Animate(start, sequence, speed, blendTime, mode);
    });
}

bool Model::Animate(const WString& animationName, float speed, int blendTime, AnimationMode mode) {
    const int sequence = FindAnimation(animationName);
    Animate(sequence, speed, blendTime, mode);
    return sequence >= 0;
}

bool Model::Pick(const Vec3& start, const Vec3& end, PickInfo& info, float radius, bool closest, bool recursive,
                 const PickFilter& filter, const std::shared_ptr<Object>& extra) {
    if (pickMode != PICK_MESH) return Entity::Pick(start, end, info, radius, closest, recursive, filter, extra);
    if (filter && !filter(Self<Entity>(), extra)) return false;

    const bool hit = PickMeshes(*this, lods[0]->meshes, start, end, info, radius, closest);
    if (!recursive || (hit && !closest)) return hit;
    return PickChildren(start, hit ? info.position : end, info, radius, closest, filter, extra) || hit;
}

const EntitySettings& Model::GetSettings() const {
    static const EntitySettings settings(
        *CreateModel(), "model",
        std::vector<Core::Setting<Model>>{
            {"lodDistance", &Model::GetLodDistance, &Model::SetOwnLodDistance, Core::SETTING_COPIED}});
    return settings;
}

void Model::CopyModelState(Model& target, CopyMode mode) const {
    target.partNumber = partNumber;
    target.copiedFrom = copiedFrom;
    target.lacksMeshes = lacksMeshes;
    if (mode == CopyMode::Instance) target.modelBase = modelBase;
    for (int lod = 0; lod < std::ssize(lods); ++lod)
        for (const auto& mesh : lods[lod]->meshes) target.ShareMesh(mode == CopyMode::Copy ? mesh->Copy() : mesh, lod);
    target.drawnReach = drawnReach;
    if (skeleton) target.SetSkeleton(skeleton->Copy());
}

std::shared_ptr<Entity> Model::CopyInto(std::shared_ptr<World> world, bool recursive, bool start) {
    const auto copy = CreateModel(std::move(world));
    CopyModelState(*copy, CopyMode::Copy);
    if (const auto root = copiedFrom ? nullptr : Cast<Model>(GetAssetRoot())) copy->copiedFrom = root->modelBase;
    FinishCopy(copy, CopyMode::Copy, recursive, start);
    return copy;
}

std::shared_ptr<Entity> Model::InstantiateInto(std::shared_ptr<World> world, bool recursive, bool start) {
    const auto instance = CreateModel(std::move(world));
    CopyModelState(*instance, CopyMode::Instance);
    FinishCopy(instance, CopyMode::Instance, recursive, start);
    return instance;
}

} // namespace BrelkEngine
