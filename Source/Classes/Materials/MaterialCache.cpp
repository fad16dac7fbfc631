#include "Classes/Materials/MaterialCache.h"

#include "Classes/Materials/ShaderFamily.h"

namespace BrelkEngine {

std::shared_ptr<Material> MaterialCache::Get(const std::shared_ptr<Texture>& texture, bool transparent) {
    const std::pair key(texture.get(), transparent);
    if (auto material = materials[key].lock(); material && material->GetTexture() == texture) return material;

    if (!family) family = LoadShaderFamily(shaderFamily);
    const auto material = std::make_shared<Material>();
    material->SetShaderFamily(family);
    material->SetTexture(texture);
    material->SetTransparent(transparent);
    material->SetShadow(false);
    std::erase_if(materials, [](const auto& entry) { return entry.second.expired(); });
    materials[key] = material;
    return material;
}

std::shared_ptr<Material> MaterialCache::GetForText(const std::shared_ptr<Texture>& atlas) {
    auto material = Get(atlas, true);
    material->SetDepthWrite(false); // the glyphs of a text overlap in one plane
    return material;
}

} // namespace BrelkEngine
