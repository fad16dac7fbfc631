#include "Classes/Scene/Probe.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Rendering/RenderLight.h"
#include "Classes/Scene/EntitySettings.h"
#include "Classes/Scene/Scene.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

Probe::Probe() : Light({.kind = LIGHT_PROBE, .range = {0.1f, 5.01f}}, 256) {}

void Probe::SetTexture(std::shared_ptr<Texture> cube, int) {
    if (cube && cube->GetType() != TEXTURE_CUBE) RuntimeError("Texture must be a cubemap");
    missingTexture = {};
    if (cube == texture) return;
    texture = std::move(cube);
    Post(&Render::RenderLight::SetTexture, GetRenderLight(), texture ? texture->GetRenderTexture() : nullptr);
}

void Probe::SetFaceValue(float value, int face) {
    if (face < 0 || face >= CUBE_FACE_COUNT) return;
    auto changed = GetDescriptor();
    changed.faceValues[face] = value;
    SetDescriptor(changed);
}

void Probe::CopyLightState(Light& target) const {
    static_cast<Probe&>(target).SetTexture(texture);
}

WString Probe::GetTextureFile() const {
    const WString& file = texture ? texture->GetPath() : missingTexture;
    return file.empty() ? file : JsonToWString(Core::ScenePathToJson(file));
}

void Probe::SetTextureFile(const WString& file) {
    const WString path = Core::JsonToScenePath(WStringToJson(file));
    const auto cube = path.empty() ? nullptr : LoadTexture(path);
    SetTexture(cube && cube->GetType() == TEXTURE_CUBE ? cube : nullptr);
    if (!texture) missingTexture = path;
}

const EntitySettings& Probe::GetSettings() const {
    using namespace Core;
    static const EntitySettings settings(
        *CreateProbe(nullptr), "pointLight", ListSettings(),
        std::vector<Setting<Probe>>{{"probe", [](const Probe& probe) { return probe.GetDescriptor().faceValues; },
                                     [](Probe& probe, const std::array<float, 6>& values) {
                                         for (int face = 0; face < CUBE_FACE_COUNT; ++face)
                                             probe.SetFaceValue(values[face], face);
                                     },
                                     SETTING_ALWAYS_SAVED | SETTING_COPIED},
                                    {"texture", &Probe::GetTextureFile, &Probe::SetTextureFile}});
    return settings;
}

std::shared_ptr<Probe> CreateProbe(const std::shared_ptr<World>& world) {
    auto light = std::make_shared<Probe>();
    light->JoinWorld(world);
    return light;
}

} // namespace BrelkEngine
