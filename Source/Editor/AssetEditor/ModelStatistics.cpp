#include "Editor/AssetEditor/ModelStatistics.h"

#include "Classes/Core/Json.h"
#include "Classes/Files/Path.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/ModelBase.h"

#include <nlohmann/json.hpp>

#include <set>

namespace BrelkEngine::Editor {
namespace {

/// Longer kinds are words rather than initials.
constexpr size_t LONGEST_ACRONYM = 4;

WString GetFileKind(Texture& texture) {
    if (!texture.GetPath().empty()) return ExtractExt(texture.GetPath()).Lower();
    const WString mimeType = JsonToWString(Member(texture.GetMetaData(), "mimeType"));
    return mimeType.Mid(mimeType.Find("/") + 1).Lower();
}

} // namespace

void ModelStatistics::GatherStatistics(const std::shared_ptr<Entity>& entity) {
    ++limbCount;
    if (const auto model = Cast<Model>(entity)) {
        if (const auto& file = model->GetModelBase())
            for (const auto& material : file->materials) AddOnce(materials, material);
        for (const auto& mesh : model->lods[0]->meshes) {
            ++meshCount;
            vertexCount += mesh->CountVertices();
            polygonCount += mesh->CountPrimitives();
            indexCount += std::ssize(mesh->indices);
            if (!mesh->material) continue;
            AddOnce(materials, mesh->material);
            for (const auto& texture : mesh->material->GetTextures()) AddOnce(textures, texture);
        }
    }
    for (const auto& kid : entity->GetKids()) GatherStatistics(kid);
}

WString ModelStatistics::DescribeTextureFormats() const {
    std::set<WString> kinds;
    for (const auto& texture : textures) kinds.insert(GetFileKind(*texture));
    kinds.erase(WString());

    WString text;
    for (const WString& kind : kinds) {
        if (!text.empty()) text += ", ";
        text += kind.size() > LONGEST_ACRONYM ? kind.Left(1).Upper() + kind.Mid(1) : kind.Upper();
    }
    return text.empty() ? "--" : text;
}

} // namespace BrelkEngine::Editor
