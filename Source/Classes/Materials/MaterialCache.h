#pragma once

#include "Classes/Materials/Material.h"

#include <map>

namespace BrelkEngine {

/// Shares one shadowless material among everything that shows the same texture, for as long as any of them lives.
class MaterialCache {
public:
    explicit MaterialCache(WString shaderFamily) : shaderFamily(std::move(shaderFamily)) {}

    /// The texture may be null.
    std::shared_ptr<Material> Get(const std::shared_ptr<Texture>& texture, bool transparent);

    /// For glyphs from a font's atlas.
    std::shared_ptr<Material> GetForText(const std::shared_ptr<Texture>& atlas);

private:
    WString shaderFamily;
    std::shared_ptr<ShaderFamily> family;
    std::map<std::pair<const Texture*, bool>, std::weak_ptr<Material>> materials;
};

} // namespace BrelkEngine
