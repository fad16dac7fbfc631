#include "Classes/Rendering/RenderModel.h"

#include "Classes/Core/ObjectPool.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Culling/CullingModel.h"
#include "Classes/Rendering/RenderMesh.h"

namespace BrelkEngine::Render {

using Culling::CullingModel;

namespace {

std::shared_ptr<CullingModel> GetTwin(const RenderModel& model) {
    return std::static_pointer_cast<CullingModel>(model.GetCullingNode());
}

} // namespace

RenderModel::RenderModel(int idCount) : RenderNode(Core::MakePooled<CullingModel>()), idCount(idCount) {}

void RenderModel::Initialize(const std::shared_ptr<RenderWorld>& newWorld) {
    if (newWorld) AllocateId(idCount);
    RenderNode::Initialize(newWorld);
}

void RenderModel::Release() {
    firstMesh.reset();
    RenderNode::Release();
}

void RenderModel::AddMesh(const std::shared_ptr<RenderMesh>& mesh, int lod) {
    if (!mesh || lod < 0) return;
    if (lod == 0 && !firstMesh) firstMesh = mesh;
    Post(&CullingModel::AddSurface, GetTwin(*this), mesh->GetCullingSurface(), lod);
}

void RenderModel::ClearMeshes() {
    firstMesh.reset();
    Post(&CullingModel::ClearSurfaces, GetTwin(*this));
}

void RenderModel::SetLodDistance(int lod, float distance) {
    if (lod == 0) Post(&CullingModel::SetLodDistance, GetTwin(*this), distance);
}

} // namespace BrelkEngine::Render
