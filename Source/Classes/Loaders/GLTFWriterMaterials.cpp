#include "Classes/Loaders/GLTFWriter.h"

#include "Classes/Core/Encoding.h"
#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Loaders/GLTFSampler.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/ModelBase.h"

namespace BrelkEngine::Core {
namespace {

constexpr const char* DISPLACEMENT_EXTENSION = "BRELK_material_displacement";

/// Where a material refers to the texture of each slot.
constexpr std::pair<TextureSlot, const char*> TEXTURE_REFERENCES[] = {
    {TEXTURE_BASE, "/pbrMetallicRoughness/baseColorTexture"},
    {TEXTURE_NORMAL, "/normalTexture"},
    {TEXTURE_METALLIC_ROUGHNESS, "/pbrMetallicRoughness/metallicRoughnessTexture"},
    {TEXTURE_DISPLACEMENT, "/extensions/BRELK_material_displacement/displacementTexture"},
    {TEXTURE_EMISSION, "/emissiveTexture"},
    {TEXTURE_OCCLUSION, "/occlusionTexture"},
};

constexpr const char* GLOSSINESS_EXTENSION = "KHR_materials_pbrSpecularGlossiness";

/// The glTF extension that offers the file as an alternative to the converted image, or null.
const char* AlternativeFor(const WString& path) {
    const WString extension = ExtractExt(path).Lower();
    return extension == "dds" ? "MSFT_texture_dds" : extension == "basis" ? "KHR_texture_basisu" : nullptr;
}

/// Null for a texture that is smooth and repeats, as glTF's are without a sampler.
Json DescribeSampling(const Texture& texture) {
    Json sampler;
    if (texture.GetFilter() == TEXTUREFILTER_NEAREST) {
        sampler["magFilter"] = GLTF_NEAREST;
        sampler["minFilter"] = texture.CountMipmaps() > 1 ? GLTF_NEAREST_MIPMAP_NEAREST : GLTF_NEAREST;
    }
    for (const auto& [axis, flag] : GLTF_WRAPPED_AXES)
        if (texture.GetFlags() & flag) sampler[axis] = GLTF_CLAMP_TO_EDGE;
    return sampler;
}

template <int N>
Json ToJson(const Vector<float, N>& v) {
    Json list;
    for (int i = 0; i < N; ++i) list.push_back(v[i]);
    return list;
}

} // namespace

void GLTFWriter::WriteMaterials() {
    for (const auto& material : materials) AddMaterial(*material);
}

int GLTFWriter::AddMaterial(const Material& material) {
    Json record;
    if (material.extras && material.extras->is_object()) record["extras"] = *material.extras;
    if (const WString name = material.name.empty() ? StripAll(material.GetPath()) : material.name; !name.empty())
        record["name"] = ToValidUtf8(name);

    // The settings that the record has in glTF's own terms. Its factors go from 0 to 1.
    std::vector<std::string> stated = {"name", "backfaceculling", "transparent"};
    const auto limit = [&]<class T>(const char* key, const T& value) {
        const T factor = Min(Max(value, T(0)), T(1));
        if (factor == value) stated.push_back(key);
        return factor;
    };
    const Vec4 color = limit("color", material.GetColor());
    const Vec3 emission = limit("emission", material.GetEmission());
    Json& pbr = record["pbrMetallicRoughness"];
    pbr = {{"metallicFactor", limit("metallic", material.GetMetalness())},
           {"roughnessFactor", limit("roughness", material.GetRoughness())}};
    if (color != Vec4(1)) pbr["baseColorFactor"] = ToJson(color);
    if (emission != Vec3() || material.GetTexture(TEXTURE_EMISSION)) record["emissiveFactor"] = ToJson(emission);
    if (!material.GetBackfaceCulling()) record["doubleSided"] = true;
    if (material.GetTransparent() || material.GetAlphaMask())
        record["alphaMode"] = material.GetTransparent() ? "BLEND" : "MASK";
    if (!material.GetTransparent()) stated.push_back("alphaMask");

    const WString family = StripAll(material.GetShaderFamilyPath());
    const bool isGlossy = family == "SpecularGloss";
    if (family == "Unlit") {
        record["extensions"]["KHR_materials_unlit"] = Json::object();
        UseExtension("KHR_materials_unlit");
    }
    if (isGlossy) {
        std::erase(stated, "metallic");
        std::erase(stated, "roughness"); // the opposite of glossiness, but for rounding
        record["extensions"][GLOSSINESS_EXTENSION] = {
            {"diffuseFactor", ToJson(color)},
            {"specularFactor", ToJson(limit("specularColor", material.GetSpecularColor()))},
            {"glossinessFactor", 1 - Clamp(material.GetRoughness(), 0.0f, 1.0f)}};
        UseExtension(GLOSSINESS_EXTENSION);
    }

    for (const auto& [slot, place] : TEXTURE_REFERENCES) {
        const auto reference = ReferToTexture(material, slot);
        if (!reference) continue;
        stated.push_back("texture" + std::to_string(slot) + "mapping");
        if (slot == TEXTURE_DISPLACEMENT) stated.push_back("displacement");
        if (isGlossy && (slot == TEXTURE_BASE || slot == TEXTURE_METALLIC_ROUGHNESS)) {
            const char* key = slot == TEXTURE_BASE ? "diffuseTexture" : "specularGlossinessTexture";
            record["extensions"][GLOSSINESS_EXTENSION][key] = *reference;
            if (slot == TEXTURE_METALLIC_ROUGHNESS) continue; // its channels mean something else
        }
        record[Json::json_pointer(place)] = *reference;
    }

    Json& settings = record["extras"]["brelk"] = Json::object();
    material.SaveSettings(settings);
    for (const std::string& key : stated) settings.erase(key);
    settings["shaderFamily"] = ToValidUtf8(family);
    return Add("materials", std::move(record));
}

std::optional<Json> GLTFWriter::ReferToTexture(const Material& material, TextureSlot slot) {
    const auto& texture = material.GetTexture(slot);
    std::optional<int> index;
    if (const WString missing = material.GetMissingTexture(slot); !missing.empty()) {
        index = AddMissingTexture(missing);
    } else if (texture) {
        const auto [entry, isNew] = textures.try_emplace(texture);
        if (isNew) entry->second = AddTexture(*texture, slot);
        index = entry->second;
        if (!index && !texture->GetPath().empty()) index = AddMissingTexture(texture->GetPath()); // it may come back
    }
    if (!index) return std::nullopt;

    Json reference = {{"index", *index}};
    if (const Vec4 mapping = material.GetTextureMapping(slot); mapping != Vec4(1, 1, 0, 0)) {
        reference["extensions"]["KHR_texture_transform"] = {{"scale", {mapping.x, mapping.y}},
                                                            {"offset", {mapping.z, mapping.w}}};
        UseExtension("KHR_texture_transform");
    }
    if (slot == TEXTURE_DISPLACEMENT) {
        reference.update({{"strength", material.GetDisplacement().x}, {"offset", material.GetDisplacement().y}});
        UseExtension(DISPLACEMENT_EXTENSION);
    }
    return reference;
}

void GLTFWriter::NumberTextures() {
    if (source) numbered = source->GetEmbeddedTextures();
    for (auto& texture : numbered) {
        if (texture && !textures.contains(texture) && texture->isNamedElsewhere)
            textures[texture] = AddTexture(*texture, TEXTURE_BASE);
        if (const auto entry = textures.find(texture); entry == textures.end() || !entry->second) texture = nullptr;
    }

    std::map<int, std::shared_ptr<Texture>> others; // in the order of the document
    for (const auto& [texture, index] : textures)
        if (index && std::ranges::count(numbered, texture) == 0) others[*index] = texture;
    for (const auto& [texture, number] : successors)
        if (const auto entry = textures.find(texture); entry != textures.end() && entry->second && !numbered[number])
            if (others.erase(*entry->second) > 0) numbered[number] = texture;
    if (binaryContainer)
        for (const auto& [index, texture] : others) numbered.push_back(texture);

    for (size_t number = 0; number < numbered.size(); ++number)
        if (const auto entry = textures.find(numbered[number]); entry != textures.end() && entry->second)
            document["textures"][*entry->second]["extras"]["brelk"]["numbers"].push_back(number);
    if (!numbered.empty()) document["asset"]["extras"]["brelk"]["textureNumbers"] = numbered.size();
}

int GLTFWriter::AddMissingTexture(const WString& file) {
    const auto [entry, isNew] = missingTextures.try_emplace(file);
    if (isNew) {
        const int image = Add("images", {{"uri", EncodeUri(NameBeside(path, file).ToUtf8())}});
        entry->second = Add("textures", {{"source", image}});
    }
    return entry->second;
}

std::optional<int> GLTFWriter::AddTexture(const Texture& texture, int slot) {
    const auto original = ReadImageFile(texture, path);
    const auto image = original ? ToPlainImage(*original) : std::nullopt;
    if (!image) {
        const WString label = texture.GetPath().empty() ? texture.name : texture.GetPath();
        Print("Warning: The texture \"" + label + "\" in slot " + String(slot) + " could not be saved.");
        return std::nullopt;
    }
    Json record = {{"source", Add("images", binaryContainer ? EmbedImage(*image) : AddImageFile(*image, texture))}};
    if (const char* extension = binaryContainer ? nullptr : AlternativeFor(original->name)) {
        record["extensions"][extension]["source"] = Add("images", AddImageFile(*original, texture));
        UseExtension(extension);
    }
    if (!texture.name.empty()) record["name"] = ToValidUtf8(texture.name);
    if (Json sampler = DescribeSampling(texture); !sampler.is_null())
        record["sampler"] = Add("samplers", std::move(sampler));
    return Add("textures", std::move(record));
}

Json GLTFWriter::EmbedImage(const ImageFile& image) {
    return {{"bufferView", AddView(image.bytes->Data(), image.bytes->GetSize())},
            {"mimeType", ExtractExt(image.name).Lower() == "png" ? "image/png" : "image/jpeg"}};
}

Json GLTFWriter::AddImageFile(const ImageFile& image, const Texture& texture) {
    const WString name = AddPicture(files, companions, image, texture);
    if (name.empty()) picturesComplete = false;
    return {{"uri", EncodeUri(name.ToUtf8())}};
}

} // namespace BrelkEngine::Core
