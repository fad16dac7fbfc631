// The materials of a scene file, and the pictures that it keeps for them. Docs/SceneFiles.md gives the format.

#include "Classes/Core/Report.h"
#include "Classes/Files/Base64.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/FileSet.h"
#include "Classes/Images/TextureMeta.h"
#include "Classes/Materials/ImageDecoder.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Scene/Scene.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <map>
#include <optional>
#include <set>

namespace BrelkEngine {
namespace {

/// Stands in Material::GetMissingTexture() for a picture of the scene file that could not be read.
constexpr const char* UNREAD_PICTURE = "#";

std::string TextureKey(int slot) {
    return "texture" + std::to_string(slot);
}

void FindWornMaterials(const Json& records, std::set<int>& worn) {
    if (!records.is_array()) return;
    const auto note = [&](const Json& mesh) { worn.insert(ValueOr(Member(mesh, "material"), 0)); };
    for (const Json& record : records) {
        if (record.contains("vertices")) note(record);
        for (const Json& lod : Member(Member(record, "model"), "lods"))
            for (const Json& mesh : Member(lod, "meshes"))
                if (Member(mesh, "isReplaced") == true) note(mesh);
        FindWornMaterials(Member(record, "kids"), worn);
    }
}

/// Finds the materials of a scene file that something will wear. The others only say what a model's file supplied when
/// the scene was saved.
std::set<int> FindWornMaterials(const Json& contents) {
    std::set<int> worn;
    for (const char* list : {"meshes", "entities"}) FindWornMaterials(Member(contents, list), worn);
    return worn;
}

bool HasOwnPicture(const Material& material, int slot) {
    const auto& texture = material.GetTexture(slot);
    return texture && texture->GetEmbeddedFile() && material.GetMissingTexture(slot).empty();
}

/// Reads the image files of a scene's textures. Several textures may have the same one.
class PictureReader {
public:
    explicit PictureReader(std::shared_ptr<Stream> side)
        : side(std::move(side)), left(this->side ? this->side->GetSize() : 0) {}

    /// Null when the side file ends before the picture does.
    std::shared_ptr<Buffer> Read(const Json& record) {
        const Json &place = Member(record, "picture"), &length = Member(record, "pictureSize");
        if (place.is_string()) {
            const std::string bytes = DecodeBase64(place.get_ref<const std::string&>());
            return CreateBuffer(bytes.data(), bytes.size());
        }
        if (!side || !place.is_number_unsigned() || !length.is_number_unsigned()) return nullptr;
        const uint64_t start = place, size = length;
        auto& picture = pictures[{start, size}];
        if (picture || start > side->GetSize() || size > side->GetSize() - start || size > left) return picture;
        left -= size;
        picture = CreateBuffer(size);
        side->Seek(start);
        if (side->Read(picture->Data(), size) != size) picture = nullptr;
        return picture;
    }

private:
    const std::shared_ptr<Stream> side;
    std::map<std::pair<uint64_t, uint64_t>, std::shared_ptr<Buffer>> pictures; ///< by place and size
    uint64_t left; ///< They do not overlap, so all together they are no larger than the file.
};

/// What a texture's record has besides its picture.
Json Describe(const Texture& texture) {
    const std::string sampling = DescribeTextureMeta(texture.GetFlags(), texture.GetFilter());
    Json record = sampling.empty() ? Json::object() : Json::parse(sampling);
    if (!texture.name.empty()) record["name"] = WStringToJson(texture.name);
    return record;
}

/// The texture among `present` that shows the same, or null.
std::shared_ptr<Texture> FindTexture(const std::vector<std::shared_ptr<Texture>>& present, Json record,
                                     const Buffer& picture) {
    for (const char* key : {"picture", "pictureSize"}) record.erase(key);
    const auto found = std::ranges::find_if(present, [&](const auto& texture) {
        return std::ranges::equal(texture->GetEmbeddedFile()->Bytes(), picture.Bytes()) && Describe(*texture) == record;
    });
    return found == present.end() ? nullptr : *found;
}

std::shared_ptr<Texture> MakeTexture(const Json& record, const std::shared_ptr<Buffer>& picture, int flags) {
    auto texture = LoadTexture(CreateBufferStream(picture), flags);
    if (!texture) texture = std::make_shared<Texture>(); // the next save still needs its picture
    texture->name = JsonToWString(Member(record, "name"));
    texture->SetEmbeddedFile(picture, flags);
    TextureDescription sampling;
    ApplyTextureMeta(record, sampling);
    texture->SetFilter(sampling.filter);
    texture->SetClamp(sampling.flags);
    return texture;
}

} // namespace

void Scene::LoadMaterials(const Json& contents, int loadFlags) {
    materials = {};
    const Json& records = Member(contents, "materials");
    if (!records.is_array()) return;
    const auto worn = FindWornMaterials(contents);
    for (const Json& record : records) {
        const int position = static_cast<int>(&record - &records[0]) + 1;
        const int flags = worn.contains(position) ? loadFlags : loadFlags | LOAD_QUIET;
        auto material = CreateMaterial();
        try {
            if (!record.is_object() || !material->Load(record, flags, {})) material = nullptr;
        } catch (const ReportedError&) { // a setter refused a value, and has said so
            material = nullptr;
        }
        materials.Append(material);
    }
}

void Scene::LoadTextures(const Json& records, const std::shared_ptr<Stream>& side, int flags) {
    textures = {};
    if (!records.is_array()) return;
    const bool mayShare = !(flags & (LOAD_UNMANAGED | LOAD_KEEP_PIXMAPS));
    const auto present = mayShare ? Texture::ListShared() : std::vector<std::shared_ptr<Texture>>();
    std::vector<std::shared_ptr<Texture>> found;
    std::vector<Core::ImageDecoder::File> pictures, unknown;
    PictureReader reader(side);
    for (const Json& record : records) {
        const auto& picture = pictures.emplace_back(reader.Read(record), WString()).bytes;
        found.push_back(picture ? FindTexture(present, record, *picture) : nullptr);
        if (!found.back()) unknown.push_back(pictures.back());
    }
    const Core::ImageDecoder decoder(flags & LOAD_KEEP_PIXMAPS ? decltype(unknown)() : unknown);
    for (size_t i = 0; i < records.size(); ++i) {
        const auto& picture = pictures[i].bytes;
        const auto texture = found[i] || !picture ? found[i] : MakeTexture(records[i], picture, flags);
        if (texture && mayShare) texture->isOfLevel = true;
        textures.Append(texture);
    }
}

void Scene::LoadPictures(const Json& contents, const std::shared_ptr<Stream>& side, int flags) {
    LoadTextures(Member(contents, "textures"), side, flags);
    const Json& records = Member(contents, "materials");
    for (int position = 1; position <= std::ssize(records); ++position) {
        const auto material = materials.Get(position);
        for (int slot = 0; material && slot < TEXTURE_SLOT_COUNT; ++slot) {
            const int picture = ValueOr(Member(records[position - 1], TextureKey(slot).c_str()), 0);
            if (const auto texture = textures.Get(picture)) material->SetTexture(texture, slot);
            if (textures.Lacks(picture)) material->SetMissingTexture(UNREAD_PICTURE, slot);
        }
    }
}

int Scene::AddTexture(const std::shared_ptr<Texture>& texture, const std::shared_ptr<Stream>& side) {
    const Buffer& picture = *texture->GetEmbeddedFile();
    Json& records = (*document)["scene"]["textures"];
    Json record = Describe(*texture);

    int same = 1;
    while (textures.Get(same) && !std::ranges::equal(textures.Get(same)->GetEmbeddedFile()->Bytes(), picture.Bytes()))
        ++same;
    if (textures.Get(same)) {
        for (const char* key : {"picture", "pictureSize"})
            if (records[same - 1].contains(key)) record[key] = records[same - 1][key];
    } else if (side) {
        record["picture"] = side->GetPosition();
        record["pictureSize"] = picture.GetSize();
        if (side->Write(picture.Data(), picture.GetSize()) != picture.GetSize()) return 0;
    } else {
        record["picture"] = EncodeBase64(picture.Data(), picture.GetSize());
    }
    if (const auto known = std::ranges::find(records, record); known != records.end())
        return static_cast<int>(known - records.begin()) + 1;
    records.push_back(std::move(record));
    return textures.Append(texture);
}

bool Scene::WritePictures(std::shared_ptr<Stream> side) {
    if (side && side->GetSize() == 0) side = nullptr; // its name may be taken, and pictures can do without it
    Json& contents = (*document)["scene"];
    std::map<std::shared_ptr<Texture>, int> written;
    std::optional<std::set<int>> worn; // found only where it matters, since that takes a while in a large scene
    for (int position = 1; const auto material = materials.Get(position); ++position) {
        for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) {
            const std::string key = TextureKey(slot);
            if (material->GetMissingTexture(slot) == UNREAD_PICTURE) Refuse("A picture of \"" + material->name + "\"");
            if (!HasOwnPicture(*material, slot)) continue;
            Json& record = contents["materials"][position - 1];
            record.erase(key); // which names it inside its model's file
            if (!worn) worn = FindWornMaterials(contents);
            if (!worn->contains(position)) continue;
            int& picture = written[material->GetTexture(slot)];
            if (picture == 0) picture = AddTexture(material->GetTexture(slot), side);
            if (picture == 0) return FailSave("A picture cannot be written");
            record[key] = picture;
        }
    }
    return refusal.empty() || FailSave(refusal.ToUtf8());
}

} // namespace BrelkEngine
