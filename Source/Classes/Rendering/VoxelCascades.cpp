#include "Classes/Rendering/VoxelCascades.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Culling/CullingCamera.h"
#include "Classes/Rendering/RenderCamera.h"
#include "Classes/Rendering/RenderMaterial.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"

#include <map>

namespace BrelkEngine::Render {

using Culling::CullingCamera;

namespace {

constexpr int CELL_VOXELS = 8;
constexpr int OCCUPANCY_SLOT = 6;
constexpr int VOLUME_MIP_COUNT = 6;

struct SharedImagesByResolution : std::map<int, std::weak_ptr<const VoxelCascades::SharedImages>> {};

std::shared_ptr<RenderTexture> MakeVolume(int format, int edge, int mipCount, int usage = TEXTURE_STORAGE) {
    mipCount = Min(mipCount, int(std::bit_width(unsigned(edge))));
    auto texture = std::make_shared<RenderTexture>();
    texture->Initialize(TEXTURE_3D, format, edge, edge, edge, 1, mipCount > 1, 1, int(TEXTURE_CLAMP_UVW) | usage,
                        TEXTUREFILTER_LINEAR, mipCount);
    texture->StartBlank();
    return texture;
}

std::shared_ptr<const VoxelCascades::SharedImages> ShareImages(int resolution) {
    auto& known = Core::Global<SharedImagesByResolution>()[resolution];
    if (auto images = known.lock()) return images;

    auto images = std::make_shared<VoxelCascades::SharedImages>();
    images->volume = MakeVolume(TEXTURE_RGBA8, resolution, VOLUME_MIP_COUNT, TEXTURE_DEFAULT);
    images->slice = std::make_shared<RenderTexture>();
    images->slice->Initialize(TEXTURE_2D, TEXTURE_R8, resolution, resolution, 1, 1, true, 1, TEXTURE_DEFAULT,
                              TEXTUREFILTER_LINEAR, 0);
    images->slice->StartBlank();
    known = images;
    return images;
}

} // namespace

VoxelCascades::VoxelCascades(RenderCamera& parent, int resolution, float voxelSize, int levelCount, int value)
    : resolution(Max(resolution, 1)), voxelSize(voxelSize), value(value), sharedImages(ShareImages(this->resolution)) {
    levelCount = Min(levelCount, MAX_LEVELS);
    for (int i = 0; i < levelCount; ++i) levels.push_back(MakeLevel(parent, i, levelCount));
}

VoxelCascades::~VoxelCascades() {
    for (const Level& level : levels) level.camera->Release();
}

VoxelCascades::Level VoxelCascades::MakeLevel(RenderCamera& parent, int index, int levelCount) const {
    Level level{
        std::make_shared<RenderCamera>(), std::make_shared<RenderMaterial>(), voxelSize * float(1 << index), {}};
    level.material->Initialize();
    for (int slot = 0; slot < OCCUPANCY_SLOT; ++slot)
        level.material->SetTexture(MakeVolume(TEXTURE_RGBA8, resolution, 1), slot);
    level.material->SetTexture(MakeVolume(TEXTURE_R8, resolution, VOLUME_MIP_COUNT), OCCUPANCY_SLOT);

    RenderCamera& camera = *level.camera;
    camera.cascadeRole = {parent.GetID(), level.material->GetIndex(), levelCount, level.voxelSize};
    camera.Initialize(parent.GetWorld());
    camera.SetProjectionMode(PROJECTION_ORTHOGRAPHIC);
    camera.SetRange(-float(resolution / 2), float(resolution / 2));
    camera.SetViewport(0, 0, resolution, resolution);
    camera.projection = camera.GetProjection(iVec2(resolution));
    Post(&CullingCamera::SetFixedOrthoSize, camera.GetCullingCamera(), float(resolution) * level.voxelSize);
    Post(&CullingCamera::SetReferenceCamera, camera.GetCullingCamera(), parent.GetCullingCamera());
    return level;
}

void VoxelCascades::Follow(const Vec3& position) {
    for (Level& level : levels) UpdateCascadePosition(level, position);
}

void VoxelCascades::UpdateCascadePosition(Level& level, const Vec3& position) {
    const Vec3 voxels = position / level.voxelSize;
    if (level.cell) {
        const Vec3 offset = Abs(Vec3(*level.cell) + 0.5f - voxels);
        if (offset.x <= 1 && offset.y <= 1 && offset.z <= 1) return;
    }
    const Vec3 cells = voxels / float(CELL_VOXELS);
    const iVec3 cell = iVec3(Floor(cells.x), Floor(cells.y), Floor(cells.z)) * CELL_VOXELS;
    if (cell == level.cell) return;

    level.cell = cell;
    level.needsRender = true;
    const Vec3 center = Vec3(cell) * level.voxelSize;
    level.camera->SetTransform(Mat4(center, Quat()), center, Quat(), Vec3(1), Vec4(1));
    level.camera->SnapTransform();
}

void VoxelCascades::InvalidateCascades() {
    for (Level& level : levels) level.needsRender = true;
}

int VoxelCascades::GetFirstID() const {
    return levels.empty() ? -1 : levels.front().camera->GetID();
}

} // namespace BrelkEngine::Render
