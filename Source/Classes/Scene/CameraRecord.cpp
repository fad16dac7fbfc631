#include "Classes/Scene/Camera.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

bool Camera::Save(Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    record["camera"] = {{"fov", GetFOV()}, {"range", {range.x, range.y}}, {"clearMode", clearMode}};
    return Entity::Save(record, side, scene, flags);
}

bool Camera::Load(const Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    const Json& settings = Member(record, "camera");
    if (!settings.is_object()) return false;
    if (const auto pair = JsonToFloats(Member(settings, "range")); pair.size() == 2) SetRange(pair[0], pair[1]);
    if (const Json& fov = Member(settings, "fov"); fov.is_number()) SetFOV(fov.get<float>());
    if (const int mode = ValueOr(Member(settings, "clearMode"), -1); mode >= 0) SetClearMode(mode & CLEAR_ALL);
    return Entity::Load(record, side, scene, flags);
}

} // namespace BrelkEngine
