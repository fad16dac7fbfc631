#include "Classes/Materials/PostEffect.h"
#include "Classes/Materials/TextureBuffer.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {

void BindCamera() {
    Class<Camera, Entity>("CameraClass")
        .Constructor<>()
        .Method("SetRange", &Camera::SetRange)
        .Method("SetRenderTarget", &Camera::SetRenderTarget)
        .Method("SetWireframe", &Camera::SetWireframe)
        .Method("SetFOV", &Camera::SetFOV)
        .Method("SetTessellation", &Camera::SetTessellation)
        .Method("SetRefraction", &Camera::SetRefraction)
        .Method("SetRealtime", &Camera::SetRealtime)
        .Method("ClearPostEffects", &Camera::ClearPostEffects)
        .Method("AddPostEffect", &Camera::AddPostEffect)
        .Method("Render", &Camera::Render)
        .Method("SetZoom", &Camera::SetZoom)
        .Method("GetGamma", &Camera::GetGamma)
        .Method("SetGamma", &Camera::SetGamma)
        .Method("SetClearColor", Overload<float, float, float, float>(&Camera::SetClearColor), 1)
        .Method("SetClearColor", Overload<const Vec4&>(&Camera::SetClearColor))
        .Method("SetClearColor", [](Camera& camera, float all) { camera.SetClearColor(all, all, all, all); })
        .Method("SetViewport", Overload<int, int, int, int>(&Camera::SetViewport))
        .Method("SetDepthPrepass", &Camera::SetDepthPrepass)
        .Method("SetClearMode", &Camera::SetClearMode)
        .Method("SetProjectionMode", &Camera::SetProjectionMode)
        .Property("zoom", &Camera::GetZoom, &Camera::SetZoom)
        .Property("fov", &Camera::GetFOV, &Camera::SetFOV)
        .Property("gamma", &Camera::GetGamma, &Camera::SetGamma)
        .Debug([](Camera& camera, const Table& table) {
            const FogSettings fog; // cameras have no fog of their own
            table.Set("zoom", camera.GetZoom());
            table.Set("range", camera.GetRange());
            table.Set("gamma", camera.GetGamma());
            table.Set("viewport", camera.GetViewport());
            table.Set("fogrange", fog.range);
            table.Set("fogangle", fog.angles);
            table.Set("fogcolor", fog.color);
            table.Set("fogmode", fog.enabled);
        });

    Function("CreateCamera", &CreateCamera, PROJECTION_PERSPECTIVE);
    Function("Camera", [](const Reference& entity) { return ToObject<Camera>(entity); });
    Constants({BRELK_CONSTANT(CLEAR_COLOR), BRELK_CONSTANT(CLEAR_DEPTH), BRELK_CONSTANT(PROJECTION_PERSPECTIVE),
               BRELK_CONSTANT(PROJECTION_ORTHOGRAPHIC)});
}

} // namespace BrelkEngine::Lua
