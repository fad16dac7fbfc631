#include "Classes/Loaders/GLTFWriter.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"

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

WString ExtensionOf(const WString& path) {
    return ExtractExt(path).Lower();
}

/// Whether every glTF reader takes the file as it is.
bool IsCoreImage(const WString& path) {
    const WString extension = ExtensionOf(path);
    return extension == "png" || extension == "jpg" || extension == "jpeg";
}

/// The glTF extension that offers the file as an alternative to the converted image, or null.
const char* AlternativeFor(const WString& path) {
    const WString extension = ExtensionOf(path);
    return extension == "dds" ? "MSFT_texture_dds" : extension == "basis" ? "KHR_texture_basisu" : nullptr;
}

/// Null without pixels, or without a plug-in that writes the format.
std::shared_ptr<Buffer> EncodeAsPng(const Texture& texture) {
    auto pixmap = texture.GetPixmaps().empty() ? nullptr : texture.GetPixmaps().front();
    if (!pixmap && !texture.GetPath().empty()) pixmap = LoadPixmap(texture.GetPath(), LOAD_UNMANAGED);
    if (!pixmap) return nullptr;

    const TextureFormat format = pixmap->format;
    if (format != TEXTURE_RGBA && format != TEXTURE_RGB) pixmap = pixmap->Convert(TEXTURE_RGBA);
    if (!pixmap) return nullptr;
    if (format == TEXTURE_BC5 || format == TEXTURE_BC5_SNORM) pixmap->ReconstructNormalZ();
    const auto stream = CreateBufferStream(nullptr, "temp.png");
    return pixmap->Save(stream) ? stream->GetBuffer() : nullptr;
}

/// The members of the material's own file that glTF has no place for.
Json DescribeSettings(const Material& material) {
    Json settings;
    material.Save(settings, {});
    if (settings.contains("shaderFamily"))
        settings["shaderFamily"] = std::string(StripAll(material.GetShaderFamily()->GetPath()).ToUtf8());
    for (const char* key :
         {"backfaceculling", "metallic", "roughness", "color", "emission", "displacement", "transparent"})
        settings.erase(key);
    for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) settings.erase("texture" + std::to_string(slot));
    return settings;
}

} // namespace

void GLTFWriter::WriteMaterials() {
    for (const auto& material : materials) AddMaterial(*material);
}

int GLTFWriter::AddMaterial(const Material& material) {
    Json record;
    record["extras"]["brelk"] = DescribeSettings(material);
    if (const WString name = material.name.empty() ? StripAll(material.GetPath()) : material.name; !name.empty())
        record["name"] = std::string(name.ToUtf8());

    Json& pbr = record["pbrMetallicRoughness"];
    pbr = {{"metallicFactor", material.GetMetalness()}, {"roughnessFactor", material.GetRoughness()}};
    if (const Vec4 c = LinearToGamma(material.GetColor()); material.GetColor() != Vec4(1, 1, 1, 1))
        pbr["baseColorFactor"] = {c.x, c.y, c.z, c.w};
    if (const Vec3 e = material.GetEmission(); e != Vec3()) record["emissiveFactor"] = {e.x, e.y, e.z};
    if (!material.GetBackfaceCulling()) record["doubleSided"] = true;
    if (material.GetTransparent() || material.GetAlphaMask())
        record["alphaMode"] = material.GetTransparent() ? "BLEND" : "MASK";

    for (const auto& [slot, place] : TEXTURE_REFERENCES) {
        const auto& texture = material.GetTexture(slot);
        if (!texture) continue;
        const auto [entry, isNew] = textures.try_emplace(texture.get());
        if (isNew) entry->second = AddTexture(*texture, slot);
        if (!entry->second) continue;

        Json& reference = record[Json::json_pointer(place)] = {{"index", *entry->second}};
        if (slot != TEXTURE_DISPLACEMENT) continue;
        reference.update({{"strength", material.GetDisplacement().x}, {"offset", material.GetDisplacement().y}});
        UseExtension(DISPLACEMENT_EXTENSION);
    }
    return Add("materials", std::move(record));
}

std::optional<int> GLTFWriter::AddTexture(const Texture& texture, int slot) {
    const auto image = binaryContainer ? EmbedImage(texture) : WriteImageFile(texture, slot);
    if (!image) {
        const WString label = texture.GetPath().empty() ? texture.name : texture.GetPath();
        Print("Warning: The texture \"" + label + "\" in slot " + String(slot) + " could not be saved.");
        return std::nullopt;
    }
    const char* extension = binaryContainer ? nullptr : AlternativeFor(texture.GetPath());
    const auto alternative = extension ? CopyImageFile(texture.GetPath()) : std::nullopt;
    if (extension && !alternative) return std::nullopt;

    Json record = {{"source", Add("images", *image)}};
    if (alternative) {
        record["extensions"][extension]["source"] = Add("images", *alternative);
        UseExtension(extension);
    }
    if (!texture.name.empty()) record["name"] = std::string(texture.name.ToUtf8());
    return Add("textures", std::move(record));
}

std::optional<Json> GLTFWriter::EmbedImage(const Texture& texture) {
    const WString& source = texture.GetPath();
    const auto bytes = IsCoreImage(source) ? LoadBuffer(source) : EncodeAsPng(texture);
    if (!bytes) return std::nullopt;
    return Json{{"bufferView", AddView(bytes->Data(), bytes->GetSize())},
                {"mimeType", IsCoreImage(source) && ExtensionOf(source) != "png" ? "image/jpeg" : "image/png"}};
}

std::optional<Json> GLTFWriter::AddImageFile(const WString& name, const std::shared_ptr<Buffer>& bytes) {
    const WString chosen = companions.AddPicture(files, name, bytes);
    if (chosen.empty()) picturesComplete = false;
    return Json{{"uri", std::string(chosen.ToUtf8())}};
}

std::optional<Json> GLTFWriter::CopyImageFile(const WString& source) {
    if (const auto bytes = LoadBuffer(source)) return AddImageFile(StripDir(source), bytes);
    Print("Error: Failed to copy file \"" + source + "\" to \"" + ExtractDir(path) + "\"");
    return std::nullopt;
}

std::optional<Json> GLTFWriter::WriteImageFile(const Texture& texture, int slot) {
    const WString& source = texture.GetPath();
    if (IsCoreImage(source)) return CopyImageFile(source);

    // Named after the model, so that the pictures of several models in a folder can be told apart.
    const WString stem = source.empty() ? StripAll(path) + "_texture" + WString(slot) : StripAll(source);
    const auto bytes = EncodeAsPng(texture);
    return bytes ? AddImageFile(stem + ".png", bytes) : std::nullopt;
}

} // namespace BrelkEngine::Core
