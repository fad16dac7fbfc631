#include "Editor/AssetEditor/TextureConverter.h"

#include "Classes/Core/Json.h"
#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Path.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Model.h"
#include "Editor/AssetEditor/ModelStatistics.h"
#include "Editor/FileTypes.h"

namespace BrelkEngine::Editor {
namespace {

void GatherMaterials(const std::shared_ptr<Entity>& entity, std::vector<std::shared_ptr<Material>>& materials) {
    if (const auto model = Cast<Model>(entity))
        for (const auto& lod : model->lods)
            for (const auto& mesh : lod->meshes) AddOnce(materials, mesh->material);
    for (const auto& kid : entity->GetKids()) GatherMaterials(kid, materials);
}

/// -1 when the material has no normal map.
int GetNormalMapSlot(const Material& material) {
    const auto& family = material.GetShaderFamily();
    return family ? ValueOr(Member(family->GetDescription(), "normalMapIndex"), -1) : TEXTURE_NORMAL;
}

} // namespace

TextureConverter::TextureConverter(WString extension, WString modelPath, ImageSource images)
    : extension(std::move(extension)), modelPath(std::move(modelPath)), images(std::move(images)) {}

bool TextureConverter::ConvertTextures(const std::shared_ptr<Entity>& model) {
    if (!GetSupportedExtensions(ASSET_TEXTURE, true).contains(extension)) {
        Print("Error: No plugin found for file extension " + extension + ".");
        return false;
    }
    std::vector<std::shared_ptr<Material>> materials;
    GatherMaterials(model, materials);
    for (const auto& material : materials)
        for (const auto& texture : material->GetTextures())
            if (texture) filesInUse.insert(texture->GetPath());
    return std::ranges::all_of(materials, [this](const auto& material) { return ConvertMaterial(*material); });
}

bool TextureConverter::ConvertMaterial(Material& material) {
    for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) {
        const auto texture = material.GetTexture(slot);
        if (!texture) continue;
        auto& replacement = replacements[texture];
        if (!replacement) replacement = ConvertTexture(texture, slot == GetNormalMapSlot(material));
        if (!replacement) return false;
        if (replacement == texture) continue;
        material.SetTexture(replacement, slot);
        ++replaced;
    }
    return true;
}

std::shared_ptr<Texture> TextureConverter::ConvertTexture(const std::shared_ptr<Texture>& texture, bool isNormalMap) {
    TextureInfo info = images(texture);
    if (!info.edited && ExtractExt(texture->GetPath()).Lower() == extension) return texture;

    const WString target = ChooseTarget(*texture, info.edited);
    if (FileType(target, false) == FILE_FILE)
        if (auto existing = LoadTexture(target)) return existing;

    const bool compressed = info.GetTexturePixmap() && IsCompressedFormat(info.GetTexturePixmap()->format);
    const bool isDDS = extension == "dds";
    if (compressed && !isDDS)
        Warn("Warning: Converting from block-compressed to uncompressed can cause loss of image data");
    if (isDDS && !compressed && !info.FitToBlocks()) return nullptr;
    const TextureFormat format = !isDDS ? TEXTURE_RGBA : isNormalMap ? TEXTURE_BC5 : TEXTURE_BC7;
    if (!(isDDS && compressed) && !info.Convert(format)) return nullptr;
    return info.Save(target, isNormalMap && !isDDS ? SAVE_NORMAL_MAP : SAVE_DEFAULT) ? LoadTexture(target) : nullptr;
}

WString TextureConverter::ChooseTarget(const Texture& texture, bool edited) {
    const bool embedded = texture.GetPath().empty();
    const WString name = embedded ? StripAll(modelPath) + WString(replaced) : StripAll(texture.GetPath());
    const auto holdsAnotherImage = [&](const WString& path) {
        return targets.contains(path) || (embedded && filesInUse.contains(path)) ||
               (edited && FileType(path, false) != FILE_NONE);
    };
    const WString stem = ExtractDir(modelPath) + "/" + name;
    WString target = stem + "." + extension;
    for (int number = 2; holdsAnotherImage(target); ++number) target = stem + "_" + WString(number) + "." + extension;
    targets.insert(target);
    return target;
}

} // namespace BrelkEngine::Editor
