#pragma once

#include "Classes/Culling/CullingNode.h"

#include <optional>

namespace BrelkEngine::Render {
class RenderCamera;
}

namespace BrelkEngine::Culling {

class CullingBuffer;
class CullingLight;
struct CameraVisibilityList;
struct CullingPass;
struct Lens;

/// The culling thread's mirror of a camera. Once per pass it turns what it sees into batches and a light grid.
class CullingCamera : public CullingNode {
public:
    using CullingNode::CullingNode;

    /// Also enters the camera in the world's list.
    void SetWorld(const std::shared_ptr<CullingWorld>& value) override;

    /// Only handed back in the visibility list, never locked here.
    void SetRenderCamera(std::weak_ptr<Render::RenderCamera> camera) { renderCamera = std::move(camera); }

    void SetProjectionMode(CameraProjectionMode mode) { projectionMode = mode; }
    void SetRange(const Vec2& value) { range = value; }
    void SetZoom(float value) { zoom = value; }
    void SetClearMode(int mode) { clearMode = mode; }
    void SetTessellation(float factor) { tessellation = factor; }
    void SetBackfaceCulling(int mode) { backfaceCulling = mode; }
    void SetRenderTarget(std::shared_ptr<CullingBuffer> target) { renderTarget = std::move(target); }
    void SetViewportSize(std::optional<iVec2> size) { viewportSize = size; }

    /// Tells from where the picture shows the camera glide to its matrix. It holds for the next pass only.
    void SetShownMatrix(const Mat4& value) { shownMatrix = value; }

    /// Makes an orthographic view this many units wide and high, whatever its target and zoom.
    void SetFixedOrthoSize(float size) { fixedOrthoSize = size; }

    /// Has the camera use the directional lights that serve another one.
    void SetReferenceCamera(const std::shared_ptr<CullingCamera>& camera) { referenceCamera = camera; }
    void AddDirectionalLight(std::weak_ptr<CullingLight> light) { directionalLights.push_back(std::move(light)); }

    /// Adds the camera's list to the pass, and those of the lights in view whose shadows are out of date. A camera
    /// that is hidden, switched off or without pixels adds nothing.
    void Cull(const CullingWorld& culledWorld, const CullingPass& pass);

protected:
    std::weak_ptr<Render::RenderCamera> renderCamera;

private:
    /// From where the camera is shown to look, and how wide.
    struct Sight {
        Mat4 matrix;
        Vec2 halfSize;
        bool operator==(const Sight&) const = default;
    };

    Lens GetLens(const iVec2& size) const;

    /// The camera's matrix, stretched to what it will be shown to see until the list after this one has come: with a
    /// rendering thread, the camera moves on while a list is drawn. Call it once in each pass.
    Mat4 GetReach(const Lens& lens);

    std::vector<CullingLight*> FindDirectionalLights(uint32_t mask);
    /// Writes the light grid of a built view, and has its lights cull their shadows.
    void CollectLights(const CullingWorld& culledWorld, const CullingView& view, const Lens& lens,
                       CameraVisibilityList& list);

    CameraProjectionMode projectionMode = PROJECTION_PERSPECTIVE;
    Vec2 range{0.1f, 1000};
    float zoom = 1;
    int clearMode = CLEAR_ALL;
    float tessellation = 0;
    int backfaceCulling = -1;
    std::shared_ptr<CullingBuffer> renderTarget;
    std::optional<iVec2> viewportSize;
    std::optional<float> fixedOrthoSize;
    std::optional<Mat4> shownMatrix;
    std::array<Sight, 2> earlier; // in the last pass and the one before
    std::weak_ptr<CullingCamera> referenceCamera;
    std::vector<std::weak_ptr<CullingLight>> directionalLights;
};

} // namespace BrelkEngine::Culling
