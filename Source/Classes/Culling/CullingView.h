#pragma once

#include "Classes/Culling/ConvexVolume.h"
#include "Classes/Culling/RenderTypes.h"
#include "Classes/Culling/VisibilityList.h"

#include <optional>
#include <unordered_map>

namespace BrelkEngine::Culling {

class CullingLight;

/// What all views of one culling pass share.
struct CullingPass {
    VisibilityList& list;
    const CullingMaterial* defaultMaterial = nullptr;
};

/// One look at the scene, by a camera or a light. The walk of the octree fills it, and Build() turns what it found
/// into draws. It holds plain pointers, so it must not outlive the pass.
class CullingView {
public:
    struct Settings {
        Mat4 matrix;
        std::optional<Vec3> eye{};            ///< from where levels of detail are judged, if not from the view itself
        ConvexVolume volume;                  ///< in world space
        std::optional<ConvexVolume> exempt{}; ///< what lies inside need not be drawn
        bool perspective = true;
        float far = 0;
        Vec2 pictureSize{};      ///< in pixels; zero for a light
        float pixelsPerUnit = 0; ///< in perspective, at a distance of 1
        uint32_t renderMask = 1;
        float tessellation = 0;
        int backfaceCulling = -1;
        std::optional<LightKind> light{};
    };

    /// A model that shows a surface.
    struct Instance {
        uint16_t nodeId = 0;
        float distance = 0; ///< of its bounds' centre from the view
        float radius = 0;   ///< of its bounds
        Vec3 position{};
        int order = 0;
        uint64_t stamp = 0;
        uint64_t maskStamp = 0;
        uint64_t colorStamp = 0;
        bool isStatic = false;
        bool isMirrored = false;
        bool isClipped = false;
    };

    CullingView(const CullingPass& pass, const Settings& settings);

    const CullingPass& GetPass() const { return pass; }
    const ConvexVolume& GetVolume() const { return settings.volume; }
    Vec3 GetPosition() const { return settings.matrix.GetPosition(); }
    Vec3 GetEye() const { return settings.eye.value_or(GetPosition()); }
    uint32_t GetRenderMask() const { return settings.renderMask; }
    bool IsLight() const { return settings.light.has_value(); }
    bool IsProbe() const { return settings.light == LIGHT_PROBE; }

    /// Looks in six directions at once, along the axes of the world.
    bool IsCube() const { return IsProbe() || settings.light == LIGHT_POINT; }

    /// Whether a box and all in it can be left out, although it may lie inside the volume.
    bool IsExempt(const Aabb& box) const { return settings.exempt && settings.exempt->ContainsAabb(box); }

    /// The lowest view class whose nodes are seen in a cell.
    int GetViewClass(const Aabb& cell) const;

    /// Does nothing for a surface that this view does not draw.
    void AddSurface(const CullingSurface& surface, const Instance& instance);

    /// Has the surface drawn before all others.
    void AddSky(const CullingSurface& surface);

    void AddLight(CullingLight& light) { lights.push_back(&light); }

    /// After Build(), in the order of their kinds.
    const std::vector<CullingLight*>& GetLights() const { return lights; }

    /// Of a light: differs when the casters found so far differ, or look different.
    uint64_t GetCasterDigest() const { return casterDigests[BATCHES_MAIN] + casterDigests[BATCHES_STATIC]; }

    /// Whether some surface found so far is split by tessellation, and thus looks different from every place.
    bool IsTessellated() const { return tessellated; }

    /// Appends the view's list, draw data and commands to the pass's visibility list. Call it once.
    CameraVisibilityList& Build();

private:
    struct Group {
        std::vector<SurfaceBatch> batches;
        std::array<std::unordered_map<const CullingSurface*, size_t>, 2> batchOfSurface; // unmirrored and mirrored
    };

    const CullingMaterial* FindDrawableMaterial(const CullingSurface& surface) const;
    uint64_t Digest(const CullingSurface& surface, const CullingMaterial& material, const Instance& instance) const;
    Render::RenderPipelineSettings GetBatchKey(const SurfaceBatch& batch) const;
    std::vector<ShaderBatch> BuildGroup(Group& group);
    void WriteDraw(SurfaceBatch& batch, bool patches);
    CommandRange WriteDepthDraws(const ShaderBatch& shaderBatch, const std::vector<SurfaceBatch*>& batches);
    uint32_t CountOccluders(const SurfaceBatch& batch, bool masked);
    void CountDraw(const SurfaceBatch& batch);

    const CullingPass& pass;
    const Settings settings;
    const Mat4 inverseView;
    const bool mirrored;
    std::array<Group, BATCH_GROUP_COUNT> groups;
    std::array<uint64_t, BATCH_GROUP_COUNT> casterDigests{};
    std::vector<CullingLight*> lights;
    bool tessellated = false;
    float areaWithoutPrepass = 0; ///< in pixels
};

} // namespace BrelkEngine::Culling
