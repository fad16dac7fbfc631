#include "Classes/Materials/Material.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/Settings.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/ModelBase.h"

#include <nlohmann/json.hpp>

#include <set>

namespace BrelkEngine {

namespace {

/// Files may name this many slots, although a material has fewer.
constexpr int FILE_SLOT_COUNT = 32;

constexpr const char* SLOT_NAMES[] = {"BASE",     "NORMAL", "METALLIC_ROUGHNESS", "DISPLACEMENT",
                                      "EMISSION", "BRDF",   "OCCLUSION"};
constexpr const char* NAMED_TEXTURE_KEYS[] = {"baseTexture",         "normalTexture",   "metallicRoughnessTexture",
                                              "displacementTexture", "emissionTexture", "brdfTexture"};

/// What stands in place of a family's path for a material that is not drawn.
constexpr const char* NO_SHADER_FAMILY = "";

String SlotKey(int slot) {
    return "texture" + String(slot);
}

bool IsKnown(const std::string& key) {
    static const auto known = [] {
        std::set<std::string> keys = {"textures", "shaderFamily", "extras"};
        keys.insert(std::begin(NAMED_TEXTURE_KEYS), std::end(NAMED_TEXTURE_KEYS));
        for (int slot = 0; slot < FILE_SLOT_COUNT; ++slot) keys.insert(SlotKey(slot));
        for (const auto& setting : Material::GetSettings()) keys.insert(setting.key);
        return keys;
    }();
    return known.contains(key);
}

/// Where a material in `folder` has its textures looked for first.
WString PathInFolder(const WString& folder, const WString& written) {
    const WString path = written.StartsWith("./") ? written.Mid(2) : written;
    return folder.empty() || IsAbsolutePath(path) ? path : folder + "/" + path;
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
        material.LoadSettings(source);
        if (const Json& extras = Member(source, "extras"); extras.is_object())
            material.extras = std::make_shared<Json>(extras);
    }

private:
    struct Located {
        WString path;           ///< Empty when there is no file.
        bool isStandIn = false; ///< It only has the right name.
    };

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
        const Json& family = Member(source, "shaderFamily");
        if (family == NO_SHADER_FAMILY) return material.SetShaderFamily(nullptr);
        const WString path = ResolveDot(JsonToWString(family));
        material.UseShaderFamily(path.empty() ? WString(DEFAULT_SHADER_FAMILY) : path);
    }

    void ReadSlotKeys() {
        for (int slot = 0; slot < FILE_SLOT_COUNT; ++slot) {
            const WString written = CleanPath(JsonToWString(Member(source, SlotKey(slot))));
            if (written.empty()) continue;

            // A name such as "car.glb#2" stands for a texture inside a model's file. Where the model is in its place,
            // no file of the whole name is searched for, as that goes through every folder.
            size_t mark = written.rfind(u'#');
            const WString model = mark == WString::npos ? WString() : written.Left(static_cast<int>(mark));
            Located file;
            if (model.empty() || !IsInPlace(model) || IsInPlace(written)) file = Find(written);
            if (!file.path.empty()) mark = WString::npos;
            if (mark != WString::npos) file = Find(model);
            const auto texture =
                mark == WString::npos ? LoadTexture(file.path, flags) : LoadEmbedded(file, written, mark);

            // Without a dot in front, the file may have meant a place beside it or one in the project.
            const WString named = written.StartsWith("./") || written.StartsWith("../") ? Beside(written) : written;
            if (!texture && (mark != WString::npos || file.path.empty())) {
                SkipTexture(named, slot);
                continue;
            }
            if (texture) NeutralizeFactor(slot);
            SetTexture(texture, file, named, slot);
        }
    }

    /// The file is not there, and the next save still names it.
    void SkipTexture(const WString& path, int slot) {
        if (!(flags & LOAD_QUIET)) Print("Error: Failed to load texture " + ShownPath(path));
        if (slot >= 0 && slot < TEXTURE_SLOT_COUNT && !material.GetTexture(slot))
            material.SetMissingTexture(path, slot);
    }

    WString Beside(const WString& written) const { return PathInFolder(folder, written); }

    std::shared_ptr<Texture> LoadEmbedded(const Located& model, const WString& written, size_t mark) const {
        const int number = written.Mid(static_cast<int>(mark) + 1).ToInt();
        return model.path.empty() ? nullptr : LoadEmbeddedTexture(model.path, number, flags);
    }

    bool IsInPlace(const WString& written) const { return CanReadFile(Beside(written)) || CanReadFile(written); }

    Located Find(const WString& written) const {
        return CanReadFile(Beside(written)) ? Located{Beside(written)} : Locate(written);
    }

    void ReadTextureArray() {
        const Json& list = Member(source, "textures");
        if (!list.is_array()) return;
        for (int position = 0; position < std::ssize(list); ++position) {
            const Json& entry = list[position];
            const WString written = ResolveDot(CleanPath(FileOf(entry)));
            const Located file = Locate(written);
            const int slot = entry.contains("slot") ? SlotOf(entry["slot"]) : position;
            if (file.path.empty()) {
                if (!written.empty()) SkipTexture(written, slot);
                continue;
            }
            const auto texture = LoadTexture(file.path, flags);
            ReadDisplacementScale(entry, slot);
            if (texture) NeutralizeFactor(slot);
            SetTexture(texture, file, written, slot);
        }
    }

    void ReadNamedTextures() {
        for (int slot = 0; slot < std::ssize(NAMED_TEXTURE_KEYS); ++slot) {
            const Json& entry = Member(source, NAMED_TEXTURE_KEYS[slot]);
            if (!entry.is_object()) continue;
            const WString written = ResolveDot(FileOf(entry));
            const Located file = Locate(written);
            SetTexture(LoadTexture(file.path, flags), file, written, slot);
            NeutralizeFactor(slot);
            ReadDisplacementScale(entry, slot);
        }
    }

    /// What only stands in for the named file is shown, but the next save still names that file.
    void SetTexture(const std::shared_ptr<Texture>& texture, const Located& file, const WString& named, int slot) {
        material.SetTexture(texture, slot);
        if (!texture || file.isStandIn) material.SetMissingTexture(named, slot);
        if (texture && file.isStandIn && !(flags & LOAD_QUIET))
            Print("Warning: " + ShownPath(file.path) + " stands in for the missing texture " + ShownPath(named) + ".");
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

    /// The path itself, else a file of the same name anywhere in the project.
    static Located Locate(const WString& path) {
        if (path.empty() || CanReadFile(path)) return {path};
        return {FindFile(StripDir(path)), true};
    }

    Material& material;
    const Json& source;
    const int flags;
    const WString folder;
};

/// How a material's file names another one.
WString ShortenPath(const WString& path, const WString& materialPath) {
    if (path.empty()) return path;
    if (ExtractDir(path) == ExtractDir(materialPath)) return "./" + StripDir(path);

    // A material outside the current folder belongs to another project, whose files it names from its own place.
    const auto real = [](const WString& file) { return JoinPath(RealPath(ExtractDir(file)), StripDir(file)); };
    const WString home = materialPath.empty() ? WString() : real(materialPath);
    const bool isForeign = !home.empty() && !IsInsideDir(home, CurrentDir());
    const bool isProgramData = !IsAbsolutePath(path) || IsUrl(path) || IsInsideDir(path, AppDir());
    if (!isForeign || isProgramData || SplitPath(real(path)).front() != SplitPath(home).front())
        return PortablePath(path);
    return "./" + Core::NameBeside(home, real(path));
}

/// The same for a texture. Another file of its name may lie where the material has it looked for first.
WString ShortenTexturePath(const WString& path, const WString& materialPath) {
    const WString folder = ExtractDir(materialPath), shortest = ShortenPath(path, materialPath);
    const auto leadsElsewhere = [&](const WString& written) {
        const WString first = PathInFolder(folder, written);
        return !IsAbsolutePath(written) && CanReadFile(first) &&
               RealPath(FindProgramData(first)) != RealPath(FindProgramData(path));
    };
    if (folder.empty() || !leadsElsewhere(shortest)) return shortest;
    const WString fromFolder = "./" + Core::NameBeside(materialPath, shortest);
    return leadsElsewhere(fromFolder) ? path : fromFolder;
}

WString ReferTo(const Texture& texture, const WString& materialPath) {
    const size_t mark = texture.GetEmbeddedFile() ? texture.embeddedPath.rfind(u'#') : WString::npos;
    if (mark == WString::npos) return ShortenTexturePath(texture.GetPath(), materialPath);
    const int length = static_cast<int>(mark);
    return ShortenTexturePath(texture.embeddedPath.Left(length), materialPath) + texture.embeddedPath.Mid(length);
}

} // namespace

bool Material::Load(const Json& material, int flags, const WString& filePath) {
    MaterialReader(*this, material, flags, filePath).Read();
    return true;
}

void Material::LoadSettings(const Json& material) {
    GetSettings().Read(*this, material);
    foreignMembers = std::make_shared<Json>(Json{{"material", Json::object()}});
    for (const auto& [key, value] : material.items())
        if (!IsKnown(key)) (*foreignMembers)["material"][key] = value;
}

void Material::SaveSettings(Json& material) const {
    if (foreignMembers) material.update((*foreignMembers)["material"]);
    GetSettings().Write(*this, material);
}

void Material::Save(Json& material, const WString& filePath) const {
    SaveSettings(material);
    if (extras && extras->is_object() && !extras->empty()) material["extras"] = *extras;
    if (const WString family = GetShaderFamilyPath(); !family.empty())
        material["shaderFamily"] = WStringToJson(ShortenPath(family, filePath));
    else if (!shaderFamily)
        material["shaderFamily"] = NO_SHADER_FAMILY;
    for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) {
        // A missing file without a folder of its own is looked for beside the material, too, and may have arrived
        // there.
        const WString missing = GetMissingTexture(slot);
        const WString path = missing.empty() && textures[slot] ? ReferTo(*textures[slot], filePath)
                             : IsAbsolutePath(missing)         ? ShortenTexturePath(missing, filePath)
                                                               : ShortenPath(missing, filePath);
        if (!path.empty()) material[SlotKey(slot).c_str()] = WStringToJson(path);
    }
}

} // namespace BrelkEngine
