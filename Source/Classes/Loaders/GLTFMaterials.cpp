#include "Classes/Loaders/GLTFMaterials.h"

#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Loaders/GLTFDocument.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"

#include <array>
#include <nlohmann/json.hpp>
#include <set>

namespace BrelkEngine::Core {

namespace {

/// An extension says more than the engine's own note, which another program may have left as it was.
WString ChooseShaderFamily(const GLTFMaterial& record) {
    if (record.unlit) return "Shaders/Unlit.json";
    if (record.specularGlossiness) return "Shaders/SpecularGloss.json";
    if (record.settings && Member(*record.settings, "shaderFamily") == "") return {}; // it is not drawn
    return IsStandardFamily(record.shaderFamily) ? WString("Shaders/" + record.shaderFamily + ".json")
                                                 : WString(DEFAULT_SHADER_FAMILY);
}

std::array<std::pair<TextureSlot, const GLTFTextureInfo&>, 6> ListTextures(const GLTFMaterial& record) {
    return {{{TEXTURE_BASE, record.baseColorTexture},
             {TEXTURE_NORMAL, record.normalTexture},
             {TEXTURE_METALLIC_ROUGHNESS, record.metallicRoughnessTexture},
             {TEXTURE_DISPLACEMENT, record.displacementTexture},
             {TEXTURE_EMISSION, record.emissiveTexture},
             {TEXTURE_OCCLUSION, record.occlusionTexture}}};
}

/// What levels have of the pictures inside model files. Those that another model has are numbered there.
std::vector<std::shared_ptr<Texture>> ListPresent(const WString& model, int flags) {
    if (flags & (LOAD_UNMANAGED | LOAD_KEEP_PIXMAPS)) return {};
    auto present = Texture::ListShared();
    std::erase_if(present, [&](const auto& texture) {
        return !texture->isOfLevel || (!texture->embeddedPath.empty() && texture->GetEmbeddingFile() != model);
    });
    return present;
}

bool IsMadeFrom(const Texture& texture, std::span<const uint8_t> picture) {
    return std::ranges::equal(texture.GetEmbeddedFile()->Bytes(), picture);
}

} // namespace

bool IsStandardFamily(std::string_view name) {
    constexpr std::string_view NAMES[] = {"Classic", "PBR", "SpecularGloss", "Unlit"};
    return std::ranges::find(NAMES, name) != std::end(NAMES);
}

GLTFMaterials::GLTFMaterials(GLTFDocument& document, int loadFlags)
    : document(document), flags(loadFlags), present(ListPresent(document.GetPath(), flags)) {
    const ImageDecoder decoder(flags & LOAD_KEEP_PIXMAPS ? std::vector<ImageDecoder::File>() : ListImageFiles());
    for (const GLTFMaterial& record : document.materials) materials.push_back(BuildMaterial(record));
    for (int i = 0; i < std::ssize(document.textures); ++i)
        for (const int number : document.textures[i].numbers) numberedTextures.try_emplace(number, GetTexture(i));
    if (document.textureNumbers > 0) numberedTextures.try_emplace(document.textureNumbers - 1);
    if (std::ranges::any_of(document.textures, [this](const GLTFTexture& texture) {
            return texture.source >= 0 && !textures.contains(texture.source);
        }))
        document.quietOmissions.insert("unused textures");
}

std::vector<ImageDecoder::File> GLTFMaterials::ListImageFiles() const {
    std::set<int> used;
    for (const GLTFMaterial& record : document.materials)
        for (const auto& [slot, info] : ListTextures(record))
            if (info.index >= 0 && info.index < std::ssize(document.textures))
                used.insert(document.textures[info.index].source);

    std::vector<ImageDecoder::File> files;
    for (const int index : used) {
        if (index < 0 || index >= std::ssize(document.images)) continue;
        const GLTFImage& image = document.images[index];
        if (const WString path = document.GetImagePath(image); !path.empty()) {
            if (IsUrl(path) || FindCachedAsset(path)) continue;
            const WString file = FindProgramData(path);
            files.push_back({LoadBuffer(file, flags), file});
        } else if (image.uri.empty() && image.bufferView >= 0) {
            const auto view = document.GetViewBytes(image.bufferView);
            if (std::ranges::any_of(present, [&](const auto& texture) { return IsMadeFrom(*texture, view); })) continue;
            files.push_back({CreateStaticBuffer(view.data(), view.size()), {}});
        }
    }
    return files;
}

std::shared_ptr<Material> GLTFMaterials::BuildMaterial(const GLTFMaterial& record) {
    auto material = std::make_shared<Material>();
    material->name = record.name;
    material->extras = record.extras;
    material->SetDisplacement(record.displacement.x, record.displacement.y);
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
    material->SetAlphaMask(record.alphaMode == "MASK");
    SetTextures(*material, record);
    material->UseShaderFamily(ChooseShaderFamily(record));
    material->SetEmission(record.emission);
    if (record.settings) material->LoadSettings(*record.settings);

    // Without its texture the whole surface would glow.
    if (record.emissiveTexture.index >= 0 && !material->GetTexture(TEXTURE_EMISSION)) material->SetEmission(Vec3());
    if (material->GetTransparent()) material->SetShadow(false);
    return material;
}

void GLTFMaterials::SetTextures(Material& material, const GLTFMaterial& record) {
    for (const auto& [slot, info] : ListTextures(record)) {
        if (info.index < 0) continue;
        material.SetTexture(GetTexture(info.index), slot);
        if (!material.GetTexture(slot)) material.SetMissingTexture(FindImagePath(info.index), slot);
        if (info.scale != Vec2(1) || info.offset != Vec2()) material.SetTextureMapping(slot, info.scale, info.offset);
    }
}

WString GLTFMaterials::FindImagePath(int texture) const {
    if (texture >= std::ssize(document.textures)) return {};
    const auto image = static_cast<size_t>(document.textures[texture].source);
    return image < document.images.size() ? document.GetImagePath(document.images[image]) : WString();
}

std::shared_ptr<Texture> GLTFMaterials::GetTexture(int index) {
    if (index >= std::ssize(document.textures)) return nullptr;
    const GLTFTexture& record = document.textures[index];
    if (static_cast<size_t>(record.source) >= document.images.size()) return nullptr;
    const bool isFile = !FindImagePath(index).empty();
    const auto sampling = isFile ? std::pair(0, false) : std::pair(int(record.clamp), record.isUnfiltered);
    const auto [entry, isNew] = textures[record.source].try_emplace(sampling);
    if (isNew) entry->second = LoadImage(record);
    const auto texture = entry->second;
    if (!texture) return nullptr;

    Json& meta = texture->GetMetaData();
    if (record.extras && record.extras->is_object()) meta = *record.extras;
    if (const std::string& mimeType = document.images[record.source].mimeType; !mimeType.empty()) {
        if (!meta.is_object()) meta = Json::object();
        meta["mimeType"] = mimeType;
    }
    if (texture->GetPath().empty()) {
        texture->name = record.name;
        if (record.isUnfiltered) texture->SetFilter(TEXTUREFILTER_NEAREST);
        if (record.clamp) texture->SetClamp(record.clamp);
    } else if (record.isUnfiltered && texture->GetFilter() != TEXTUREFILTER_NEAREST) {
        document.Omit("unfiltered textures"); // a picture that others may use is sampled as its own ".meta" file says
    }
    return texture;
}

std::shared_ptr<Texture> GLTFMaterials::TakePresent(const GLTFTexture& record, const Buffer& picture) {
    const auto filter = record.isUnfiltered ? TEXTUREFILTER_NEAREST : TEXTUREFILTER_LINEAR;
    const auto found = std::ranges::find_if(present, [&](const auto& texture) {
        return (texture->GetFlags() & TEXTURE_CLAMP_UVW) == record.clamp && texture->GetFilter() == filter &&
               texture->name == record.name && IsMadeFrom(*texture, picture.Bytes());
    });
    if (found == present.end()) return nullptr;
    const auto texture = *found;
    present.erase(found); // a file may have the same picture twice, and each has its own number
    return texture;
}

std::shared_ptr<Texture> GLTFMaterials::LoadImage(const GLTFTexture& record) {
    const GLTFImage& image = document.images[record.source];
    if (const WString path = document.GetImagePath(image); !path.empty()) return LoadTexture(path, flags);
    const auto stream = document.OpenEmbeddedImage(image);
    const auto picture = stream ? stream->ReadRemaining() : nullptr;
    auto texture = picture ? TakePresent(record, *picture) : nullptr;
    if (!texture && picture) texture = LoadTexture(CreateBufferStream(picture), flags);
    if (!texture) {
        document.Omit("embedded images of an unknown kind");
        return nullptr;
    }
    auto& file = embeddedFiles[record.source];
    if (!file) file = CreateBuffer(picture->Data(), picture->GetSize());
    texture->SetEmbeddedFile(file, flags);
    if (image.uri.empty()) embeddedTextures.push_back(texture);
    return texture;
}

} // namespace BrelkEngine::Core
