#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/Animation/Bone.h"
#include "Classes/Animation/Sequence.h"
#include "Classes/Animation/Skeleton.h"
#include "Classes/Files/Asset.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Path.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/PropertyGroup.h"
#include "Classes/Materials/Material.h"
#include "Classes/Models/Model.h"

namespace BrelkEngine::Editor {
namespace {

/// Over all animations, each counting with its longest track.
int64_t CountKeyFrames(const Model& model) {
    int64_t total = 0;
    for (size_t animation = 0; animation < size_t(model.CountAnimations()); ++animation) {
        size_t longest = 0;
        for (const auto& bone : model.skeleton->bones)
            if (bone && animation < bone->animations.size() && bone->animations[animation])
                longest = std::max(longest, bone->animations[animation]->keyframes.size());
        total += int64_t(longest);
    }
    return total;
}

} // namespace

void ModelEditor::AddInformationProperties() {
    const auto file = propertiesGrid->AddGroup("File Information");
    for (const char* row : {"File", "Folder"}) file->AddProperty(row, PROPERTY_LINK);
    for (const char* row : {"File size", "Modified"}) file->AddProperty(row, PROPERTY_LABEL);

    const auto summary = propertiesGrid->AddGroup("Model Summary");
    for (const char* row : {"Vertices", "Indices", "Polygons", "Texture format", "Limbs", "Meshes", "Materials",
                            "Textures", "Bones", "Animations", "Key frames"})
        summary->AddProperty(row, PROPERTY_LABEL);
}

void ModelEditor::UpdateFileInformation() {
    const WString& path = document.path;
    const WString folder = RelativePath(ExtractDir(path));
    const std::pair<const char*, WString> rows[] = {
        {"File", StripDir(path)},
        {"Folder", folder.empty() ? ExtractDir(path) : folder},
        {"File size", FormatBytes(uint64_t(std::max<int64_t>(FileSize(path), 0)))},
        {"Modified", FormatDate(FileTime(path), true)},
    };
    for (const auto& [row, shown] : rows) propertiesGrid->SetPropertyText("File Information", row, shown);
}

void ModelEditor::UpdateModelSummary() {
    if (!modelInstance) return;
    statistics = {};
    statistics.GatherStatistics(modelInstance);
    for (const auto& material : statistics.materials)
        for (const auto& texture : material->GetTextures()) AddOnce(modelTextures, texture);

    const std::pair<const char*, int64_t> counts[] = {
        {"Vertices", statistics.vertexCount},
        {"Indices", statistics.indexCount},
        {"Polygons", statistics.polygonCount},
        {"Limbs", statistics.limbCount},
        {"Meshes", statistics.meshCount},
        {"Materials", std::ssize(statistics.materials)},
        {"Textures", std::ssize(statistics.textures)},
        {"Bones", modelInstance->skeleton ? modelInstance->skeleton->CountBones() : 0},
        {"Animations", modelInstance->CountAnimations()},
        {"Key frames", CountKeyFrames(*modelInstance)},
    };
    for (const auto& [row, count] : counts) propertiesGrid->SetPropertyText("Model Summary", row, FormatNumber(count));
    propertiesGrid->SetPropertyText("Model Summary", "Texture format", statistics.DescribeTextureFormats());
}

} // namespace BrelkEngine::Editor
