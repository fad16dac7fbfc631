#include "Editor/Thumbnails/MaterialInfo.h"

#include "Classes/Files/FileSystem.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Editor/Thumbnails/ThumbnailImages.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Editor {
namespace {

constexpr int MAX_TEXTURE_SIZE = 512;

/// Looking at a folder must not start downloads.
std::shared_ptr<Stream> OpenLocalFile(const WString& path) {
    return path.empty() || IsUrl(path) ? nullptr : ReadFile(path, LOAD_QUIET);
}

/// An entry of "textures" is relative to the material only when it starts with a dot; a "texture0" member, whenever
/// there is such a file.
std::shared_ptr<Stream> OpenSlot(const Json& material, size_t slot, const WString& path) {
    const Json& list = Member(material, "textures");
    if (list.is_array() && slot < list.size()) {
        const WString name = CleanPath(JsonToWString(Member(list[slot], "file")));
        if (auto stream = OpenLocalFile(name.starts_with(u'.') ? Core::PathBeside(path, name) : name)) return stream;
    }
    const WString name = JsonToWString(Member(material, "texture" + String(slot)));
    if (name.empty()) return nullptr;
    const auto beside = IsAbsolutePath(name) ? nullptr : OpenLocalFile(Core::PathBeside(path, name));
    return beside ? beside : OpenLocalFile(name);
}

} // namespace

std::shared_ptr<Pixmap> MaterialInfo::ReadTexture(const std::shared_ptr<Stream>& stream) {
    return LoadFittedImage(stream, MAX_TEXTURE_SIZE);
}

std::shared_ptr<Pixmap> MaterialInfo::ReadTexture(const WString& path) {
    return ReadTexture(OpenLocalFile(path));
}

bool MaterialInfo::Load(const Json& document, const WString& path) {
    const Json& material = Member(document, "material");
    if (!material.is_object()) return false;
    if (const Json& list = Member(material, "textures"); list.is_array() && !list.empty())
        diffuseIndex = ValueOr(list[0], -1);
    if (const auto rgba = JsonToFloats(Member(material, "color")); rgba.size() == 4)
        color = {rgba[0], rgba[1], rgba[2]};
    diffuse = ReadTexture(OpenSlot(material, 0, path));
    normalMap = ReadTexture(OpenSlot(material, 1, path));
    emissionMap = ReadTexture(OpenSlot(material, 4, path));
    const auto glow = JsonToFloats(Member(material, "emission"));
    emission = glow.size() == 3 ? Vec3(glow[0], glow[1], glow[2]) : Vec3(emissionMap ? 1 : 0);
    return true;
}

} // namespace BrelkEngine::Editor
