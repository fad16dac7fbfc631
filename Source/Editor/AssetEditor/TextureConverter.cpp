#include "Editor/AssetEditor/TextureConverter.h"

#include "Classes/Core/Json.h"
#include "Classes/Core/Report.h"
#include "Classes/Files/FileSet.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Path.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Loaders/WriterSupport.h"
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
    : extension(std::move(extension)), modelPath(std::move(modelPath)), images(std::move(images)),
      companions(this->modelPath) {}

bool TextureConverter::ConvertTextures(const std::shared_ptr<Entity>& model) {
    if (!GetSupportedExtensions(ASSET_TEXTURE, true).contains(extension)) {
        Print("Error: No plugin found for file extension " + extension + ".");
        return false;
    }
    std::vector<std::shared_ptr<Material>> materials;
    GatherMaterials(model, materials);
    return std::ranges::all_of(materials, [this](const auto& material) { return ConvertMaterial(*material); });
}

bool TextureConverter::ConvertMaterial(Material& material) {
    for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) {
        const auto texture = material.GetTexture(slot);
        if (!texture || !material.GetMissingTexture(slot).empty()) continue; // or it stands in for a missing file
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
    const WString& source = texture->GetPath();
    if (!info.edited && ExtractExt(source).Lower() == extension) return texture;
    if (const auto earlier = info.edited ? nullptr : FindConversion(source)) return earlier;

    const bool compressed = info.GetTexturePixmap() && IsCompressedFormat(info.GetTexturePixmap()->format);
    const bool isDDS = extension == "dds";
    if (compressed && !isDDS)
        Warn("Warning: Converting from block-compressed to uncompressed can cause loss of image data");
    if (isDDS && !compressed && !info.FitToBlocks()) return nullptr;
    const TextureFormat format = !isDDS ? TEXTURE_RGBA : isNormalMap ? TEXTURE_BC5 : TEXTURE_BC7;
    if (!(isDDS && compressed) && !info.Convert(format)) return nullptr;

    const WString name =
        (source.empty() ? StripAll(modelPath) + WString(replaced) : StripAll(source)) + "." + extension;
    const auto file = info.Encode(name, isNormalMap && !isDDS ? SAVE_NORMAL_MAP : SAVE_DEFAULT);
    return file ? SaveBesideModel({name, file}, *texture) : nullptr;
}

std::shared_ptr<Texture> TextureConverter::FindConversion(const WString& source) const {
    const WString file = StripExt(source) + "." + extension;
    const bool isBesideModel = !source.empty() && ExtractDir(source) == ExtractDir(modelPath);
    return isBesideModel && FileType(file, false) == FILE_FILE ? LoadTexture(file) : nullptr;
}

std::shared_ptr<Texture> TextureConverter::SaveBesideModel(const Core::ImageFile& image, const Texture& source) {
    FileSet files;
    const WString chosen = Core::AddPicture(files, companions, image, source);
    if (!chosen.empty() && files.Commit()) return LoadTexture(companions.GetPath(chosen));
    Print("Error: Failed to save texture \"" + image.name + "\": " + TakeSaveError());
    return nullptr;
}

} // namespace BrelkEngine::Editor
