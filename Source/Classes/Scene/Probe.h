#pragma once

#include "Classes/Scene/Light.h"

namespace BrelkEngine {

class Texture;

/// Lights what is inside a box, the entity's unit cube, with the surroundings as seen from its centre. It captures the
/// shadow casters within its range, in a cube whose edge is the shadow map size.
class Probe : public Light {
public:
    /// Use CreateProbe().
    Probe();

    const EntitySettings& GetSettings() const override;

    /// Has the probe use a cube texture instead of capturing the scene; null returns to that. The number means nothing.
    void SetTexture(std::shared_ptr<Texture> cube, int index = 0);
    const std::shared_ptr<Texture>& GetTexture() const { return texture; }

    /// The distance over which the probe fades out towards a side of its box. Faces other than 0 to 5 (two each for x,
    /// y and z) are ignored.
    void SetFaceValue(float value, int face);
    float GetFaceValue(int face) const { return GetDescriptor().faceValues.at(face); }

protected:
    void CopyLightState(Light& target) const override;

private:
    /// What scene files name. It stays while the file is away.
    WString GetTextureFile() const;
    void SetTextureFile(const WString& file);

    std::shared_ptr<Texture> texture;
    WString missingTexture;
};

std::shared_ptr<Probe> CreateProbe(const std::shared_ptr<World>& world);

} // namespace BrelkEngine
