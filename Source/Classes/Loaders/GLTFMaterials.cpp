#include "Classes/Loaders/GLTFMaterials.h"

#include "Classes/Loaders/GLTFDocument.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Core {

namespace {

const char* ChooseShaderFamily(const GLTFMaterial& record) {
    if (record.unlit) return "Shaders/Unlit.json";
    return record.specularGlossiness ? "Shaders/SpecularGloss.json" : DEFAULT_SHADER_FAMILY;
}

} // namespace

GLTFMaterials::GLTFMaterials(GLTFDocument& document, int loadFlags) : document(document), flags(loadFlags) {
    for (const GLTFMaterial& record : document.materials) materials.push_back(BuildMaterial(record));
}

std::shared_ptr<Material> GLTFMaterials::BuildMaterial(const GLTFMaterial& record) {
    auto material = std::make_shared<Material>();
    material->name = record.name;
    material->extras = record.extras;
    material->SetDisplacement(record.displacement.x, record.displacement.y);
    material->SetTessellation(record.tessellation);
    material->SetColor(record.color);
    if (record.specularGlossiness) {
        material->SetSpecularColor(record.specular);
        material->SetGlossiness(record.glossiness);
    } else {
        material->SetRoughness(record.roughness);
        material->SetMetalness(record.metalness);
    }
    material->SetBackfaceCulling(!record.doubleSided);
    material->SetTransparent(record.alphaMode == "BLEND");
    material->SetShadow(record.shadow && !material->GetTransparent());
    if (record.alphaMode == "MASK") material->SetAlphaMask(true);
    SetTextures(*material, record);
    material->SetShaderFamily(LoadShaderFamily(ChooseShaderFamily(record)));

    // Without its texture the whole surface would glow.
    const bool lostEmission = record.emissiveTexture.index >= 0 && !material->GetTexture(TEXTURE_EMISSION);
    material->SetEmission(lostEmission ? Vec3() : record.emission);
    return material;
}

void GLTFMaterials::SetTextures(Material& material, const GLTFMaterial& record) {
    const std::pair<TextureSlot, const GLTFTextureInfo&> slots[] = {
        {TEXTURE_BASE, record.baseColorTexture},
        {TEXTURE_NORMAL, record.normalTexture},
        {TEXTURE_METALLIC_ROUGHNESS, record.metallicRoughnessTexture},
        {TEXTURE_DISPLACEMENT, record.displacementTexture},
        {TEXTURE_EMISSION, record.emissiveTexture},
        {TEXTURE_OCCLUSION, record.occlusionTexture},
    };
    for (const auto& [slot, info] : slots) {
        if (info.index < 0) continue;
        material.SetTexture(GetTexture(info.index), slot);
        if (info.scale != Vec2(1) || info.offset != Vec2()) material.SetTextureMapping(slot, info.scale, info.offset);
    }
}

std::shared_ptr<Texture> GLTFMaterials::GetTexture(int index) {
    if (index >= std::ssize(document.textures)) return nullptr;
    const GLTFTexture& record = document.textures[index];
    if (static_cast<size_t>(record.source) >= document.images.size()) return nullptr;
    if (!images.contains(record.source)) images[record.source] = LoadImage(record.source);
    const auto texture = images[record.source];
    if (!texture) return nullptr;

    Json& meta = texture->GetMetaData();
    if (record.extras && record.extras->is_object()) meta = *record.extras;
    if (const std::string& mimeType = document.images[record.source].mimeType; !mimeType.empty()) {
        if (!meta.is_object()) meta = Json::object();
        meta["mimeType"] = mimeType;
    }
    if (texture->GetPath().empty()) texture->name = record.name;
    return texture;
}

std::shared_ptr<Texture> GLTFMaterials::LoadImage(int index) {
    const GLTFImage& image = document.images[index];
    if (const WString path = document.GetImagePath(image); !path.empty()) return LoadTexture(path, flags);
    auto texture = LoadTexture(document.OpenEmbeddedImage(image), flags | LOAD_QUIET);
    if (texture && image.uri.empty()) embeddedTextures.push_back(texture);
    return texture;
}

} // namespace BrelkEngine::Core
