#include "Classes/Materials/Material.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/ModelBase.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

namespace {

/// Files may name this many slots, although a material has fewer.
constexpr int FILE_SLOT_COUNT = 32;

constexpr const char* SLOT_NAMES[] = {"BASE",     "NORMAL", "METALLIC_ROUGHNESS", "DISPLACEMENT",
                                      "EMISSION", "BRDF",   "OCCLUSION"};
constexpr const char* NAMED_TEXTURE_KEYS[] = {"baseTexture",         "normalTexture",   "metallicRoughnessTexture",
                                              "displacementTexture", "emissionTexture", "brdfTexture"};

String SlotKey(int slot) {
    return "texture" + String(slot);
}

/// Applies the "material" object of a file through the material's setters. The plain settings come last, since textures
/// change some of them.
class MaterialReader {
public:
    MaterialReader(Material& material, const Json& source, int flags, const WString& path)
        : material(material), source(source), flags(flags), folder(ExtractDir(path)) {}

    void Read() {
        ReadMappingScale();
        ReadSlotKeys();
        ReadTextureArray();
        ReadNamedTextures();
        ReadShaderFamily();
        if (const Json& value = Member(source, "displacement"); value.is_number())
            material.SetDisplacement(value.get<float>(), 0);
        WarnOfSize("color", "Color", 4);
        WarnOfSize("emission", "Emission", 3);
        Material::GetSettings().Read(material, source);
        if (const Json& extras = Member(source, "extras"); extras.is_object())
            material.extras = std::make_shared<Json>(extras);
    }

private:
    void WarnOfSize(const char* key, const char* label, size_t size) const {
        if (const Json& value = Member(source, key); value.is_array() && value.size() != size)
            Print(String("Warning: ") + label + " attribute must be size " + String(size) + ".");
    }

    /// The forms that are no list of three.
    void ReadMappingScale() {
        const Json& value = Member(source, "mappingScale");
        const auto scale = value.is_number() ? std::vector(3, value.get<float>()) : JsonToFloats(value);
        if (scale.size() == 2) material.SetMappingScale(scale[0], scale[1]);
        if (scale.size() > 2) material.SetMappingScale(scale[0], scale[1], scale[2]);
    }

    void ReadShaderFamily() {
        if (const WString path = JsonToWString(Member(source, "shaderFamily")); !path.empty())
            material.SetShaderFamily(LoadShaderFamily(ResolveDot(path)));
        if (!material.GetShaderFamily()) material.SetShaderFamily(LoadShaderFamily(DEFAULT_SHADER_FAMILY));
    }

    void ReadSlotKeys() {
        for (int slot = 0; slot < FILE_SLOT_COUNT; ++slot) {
            const WString written = CleanPath(JsonToWString(Member(source, SlotKey(slot))));
            if (written.empty()) continue;
            const WString path = Find(written);
            const auto texture = path.empty() ? LoadEmbedded(written) : LoadTexture(path, flags);
            if (texture) NeutralizeFactor(slot);
            if (texture || !path.empty())
                SetTexture(texture, path, slot);
            else
                SkipTexture(Beside(written), slot);
        }
    }

    /// The file is not there, and the next save still names it.
    void SkipTexture(const WString& path, int slot) {
        if (!(flags & LOAD_QUIET)) Print("Error: Failed to load texture " + ShownPath(path));
        material.SetMissingTexture(path, slot);
    }

    WString Beside(const WString& written) const {
        const WString path = written.StartsWith("./") ? written.Mid(2) : written;
        return folder.empty() || IsAbsolutePath(path) ? path : folder + "/" + path;
    }

    WString Find(const WString& written) const {
        return FileType(Beside(written)) == FILE_FILE ? Beside(written) : Locate(written);
    }

    /// A name such as "car.glb#2" stands for a texture inside a model's file.
    std::shared_ptr<Texture> LoadEmbedded(const WString& written) const {
        const size_t mark = written.rfind(u'#');
        const WString model = mark == written.npos ? WString() : Find(written.Left(static_cast<int>(mark)));
        return model.empty() ? nullptr
                             : LoadEmbeddedTexture(model, written.Mid(static_cast<int>(mark) + 1).ToInt(), flags);
    }

    void ReadTextureArray() {
        const Json& list = Member(source, "textures");
        if (!list.is_array()) return;
        for (int position = 0; position < std::ssize(list); ++position) {
            const Json& entry = list[position];
            const WString written = ResolveDot(CleanPath(FileOf(entry))), path = Locate(written);
            const int slot = entry.contains("slot") ? SlotOf(entry["slot"]) : position;
            if (path.empty()) {
                if (!written.empty()) SkipTexture(written, slot);
                continue;
            }
            const auto texture = LoadTexture(path, flags);
            ReadDisplacementScale(entry, slot);
            if (texture) NeutralizeFactor(slot);
            SetTexture(texture, path, slot);
        }
    }

    void ReadNamedTextures() {
        for (int slot = 0; slot < std::ssize(NAMED_TEXTURE_KEYS); ++slot) {
            const Json& entry = Member(source, NAMED_TEXTURE_KEYS[slot]);
            if (!entry.is_object()) continue;
            const WString written = ResolveDot(FileOf(entry));
            SetTexture(LoadTexture(Locate(written), flags), written, slot);
            NeutralizeFactor(slot);
            ReadDisplacementScale(entry, slot);
        }
    }

    void SetTexture(const std::shared_ptr<Texture>& texture, const WString& path, int slot) {
        material.SetTexture(texture, slot);
        if (!texture) material.SetMissingTexture(path, slot);
    }

    void ReadDisplacementScale(const Json& entry, int slot) {
        const Json& scale = Member(entry, "scale");
        if (slot == TEXTURE_DISPLACEMENT && scale.is_number()) material.SetDisplacement(scale.get<float>(), 0);
    }

    /// Sets the value that multiplies a slot's texture to 1, so that the texture shows as it is.
    void NeutralizeFactor(int slot) {
        if (slot == TEXTURE_BASE) material.SetColor(1, 1, 1, 1);
        if (slot == TEXTURE_EMISSION) material.SetEmission(1, 1, 1);
        if (slot != TEXTURE_METALLIC_ROUGHNESS) return;
        material.SetMetalness(1);
        material.SetRoughness(1);
    }

    static WString FileOf(const Json& entry) {
        const WString file = JsonToWString(Member(entry, "file"));
        return file.empty() ? JsonToWString(Member(entry, "path")) : file;
    }

    static int SlotOf(const Json& value) {
        for (int slot = 0; slot < std::ssize(SLOT_NAMES); ++slot)
            if (value == SLOT_NAMES[slot]) return slot;
        return ValueOr(value, 0);
    }

    WString ResolveDot(const WString& path) const {
        if (!path.StartsWith("./")) return path;
        return folder.empty() ? path.Mid(2) : folder + path.Mid(1);
    }

    /// The path itself, else a file of the same name anywhere in the project, else empty.
    static WString Locate(const WString& path) {
        return path.empty() || FileType(path) == FILE_FILE ? path : FindFile(StripDir(path));
    }

    Material& material;
    const Json& source;
    const int flags;
    const WString folder;
};

WString PathOf(const Texture& texture) {
    return texture.GetEmbeddedFile() && !texture.embeddedPath.empty() ? texture.embeddedPath : texture.GetPath();
}

Json ShortenPath(const WString& path, const WString& materialPath) {
    return WStringToJson(ExtractDir(path) == ExtractDir(materialPath) ? "./" + StripDir(path) : RelativePath(path));
}

} // namespace

bool Material::Load(const Json& material, int flags, const WString& filePath) {
    MaterialReader(*this, material, flags, filePath).Read();
    return true;
}

void Material::Save(Json& material, const WString& filePath) const {
    GetSettings().Write(*this, material);
    if (extras && extras->is_object() && !extras->empty()) material["extras"] = *extras;
    if (shaderFamily && !shaderFamily->GetPath().empty())
        material["shaderFamily"] = ShortenPath(shaderFamily->GetPath(), filePath);
    for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) {
        const WString path = textures[slot] ? PathOf(*textures[slot]) : GetMissingTexture(slot);
        if (!path.empty()) material[SlotKey(slot).c_str()] = ShortenPath(path, filePath);
    }
}

} // namespace BrelkEngine
