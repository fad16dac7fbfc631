#include "Classes/Scene/Camera.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

bool Camera::Save(Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    record["camera"] = {{"projectionMode", projectionMode},
                        {"fov", GetFOV()},
                        {"range", {range.x, range.y}},
                        {"clearMode", clearMode},
                        {"clearColor", {clearColor.x, clearColor.y, clearColor.z, clearColor.w}},
                        {"gamma", gamma},
                        {"order", order},
                        {"refraction", refraction},
                        {"tessellation", tessellation},
                        {"wireframe", wireframe}};
    return Entity::Save(record, side, scene, flags);
}

bool Camera::Load(const Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    const Json& settings = Member(record, "camera");
    if (!settings.is_object()) return false;
    if (const int mode = ValueOr(Member(settings, "projectionMode"), 0);
        mode == PROJECTION_ORTHOGRAPHIC || mode == PROJECTION_PERSPECTIVE)
        SetProjectionMode(CameraProjectionMode(mode));
    if (const auto pair = JsonToFloats(Member(settings, "range")); pair.size() == 2) SetRange(pair[0], pair[1]);
    if (const Json& fov = Member(settings, "fov"); fov.is_number()) SetFOV(fov.get<float>());
    if (const int mode = ValueOr(Member(settings, "clearMode"), -1); mode >= 0) SetClearMode(mode & CLEAR_ALL);
    if (const auto c = JsonToFloats(Member(settings, "clearColor")); c.size() == 4)
        SetClearColor(c[0], c[1], c[2], c[3]);
    SetGamma(ValueOr(Member(settings, "gamma"), gamma));
    SetOrder(ValueOr(Member(settings, "order"), order));
    SetRefraction(ValueOr(Member(settings, "refraction"), refraction));
    SetTessellation(ValueOr(Member(settings, "tessellation"), tessellation));
    SetWireframe(ValueOr(Member(settings, "wireframe"), wireframe));
    return Entity::Load(record, side, scene, flags);
}

} // namespace BrelkEngine
