#include "Classes/Loaders/MATMaterialLoader.h"

#include "Classes/Core/Encoding.h"
#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Core {

namespace {

constexpr const char* HEADER = "//Quorvance Material File";
constexpr const char* CLASSIC_SHADER_FAMILY = "Shaders/Classic.json";
constexpr int TEXTURE_KEY_COUNT = 5;

enum BlendMode { BLEND_ALPHA = 1, BLEND_EMISSIVE = 3, BLEND_HALF = 4, BLEND_INVISIBLE = 5, BLEND_INVISIBLE_TOO = 6 };

std::vector<float> ReadNumbers(const String& value) {
    std::vector<float> numbers;
    for (const String& part : value.Split(",")) numbers.push_back(static_cast<float>(part.Trim().ToFloat()));
    return numbers;
}

class PropertyReader {
public:
    PropertyReader(Material& material, const WString& path, int flags) : material(material), path(path), flags(flags) {}

    void Read(const String& key, const String& value) {
        if (!material.extras || !material.extras->is_object()) material.extras = std::make_shared<Json>(Json::object());
        (*material.extras)[ToValidUtf8(key)] = ToValidUtf8(value);

        for (int slot = 0; slot < TEXTURE_KEY_COUNT; ++slot)
            if (key == "texture" + String(slot)) ReadTexture(value, slot);

        const auto n = ReadNumbers(value);
        if (key == "roughness") material.SetRoughness(static_cast<float>(value.ToFloat()));
        if (key == "alphamask" && value.ToInt() == 1) material.SetAlphaMask(true);
        if (key == "blendmode") ReadBlendMode(value.ToInt());
        if (key == "shader") shader = StripAll(value).Lower();
        if (key == "castshadows") material.SetShadow(value.ToInt() != 0);
        if (key == "cullbackfaces") material.SetBackfaceCulling(value.ToInt() != 0);
        if (key == "specular" && n.size() >= 1) material.SetMetalness(n[0]);
        if (key == "specular" && n.size() >= 3) material.SetSpecularColor({n[0], n[1], n[2]});
        if (key == "diffuse" && n.size() == 4) material.SetColor(n[0], n[1], n[2], n[3]);
        if (key == "mappingscale" && n.size() >= 2) material.SetMappingScale(n[0], n[1]);
        if (key == "caulk") material.SetShaderFamily(nullptr);
    }

    /// Applies what depends on the final colour and shader, whichever line gave them.
    void Finish() {
        const Vec3 color = material.GetColor().xyz();
        if (halfTransparent) material.SetColor(Vec4(color, 0.5f));
        if (shader == "discard") material.SetShaderFamily(nullptr);
        if (shader.Contains("alphamask") || shader == "leaves") material.SetAlphaMask(true);
        if (emissive || shader.Contains("emission")) material.SetEmission(color);
    }

private:
    void ReadTexture(const String& value, int slot) {
        const WString file = PathBeside(path, StripDir(value));
        if (!CanReadFile(file)) {
            material.SetMissingTexture(file, slot);
            return Print("Error: Texture \"" + value + "\" not found.");
        }
        if (const auto texture = LoadTexture(file, flags)) material.SetTexture(texture, slot);
    }

    void ReadBlendMode(int mode) {
        emissive |= mode == BLEND_EMISSIVE;
        halfTransparent |= mode == BLEND_HALF;
        if (mode == BLEND_ALPHA || mode == BLEND_HALF) material.SetTransparent(true);
        if (mode != BLEND_INVISIBLE && mode != BLEND_INVISIBLE_TOO) return;
        material.SetShaderFamily(nullptr);
        material.SetShadow(false);
    }

    Material& material;
    const WString path;
    const int flags;
    WString shader;
    bool emissive = false;
    bool halfTransparent = false;
};

} // namespace

bool MATMaterialLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) {
    const auto material = asset->As<Material>();
    Assert(material);
    const uint64_t start = stream->GetPosition();
    if (stream->ReadLine() != HEADER && ExtractExt(stream->GetPath()).Lower() != "mat") return false;
    stream->Seek(start);
    const auto file = stream->ReadRemaining();
    std::string converted;
    const String text(DecodeText(file->Bytes(), converted));

    material->Unload();
    material->UseShaderFamily(CLASSIC_SHADER_FAMILY);
    PropertyReader reader(*material, material->GetPath().empty() ? stream->GetPath() : material->GetPath(), flags);
    for (const String& line : text.Split("\n"))
        if (const auto parts = line.Trim().Split("="); parts.size() >= 2)
            reader.Read(parts[0].Trim().Lower(), parts[1].Trim());
    reader.Finish();
    return true;
}

} // namespace BrelkEngine::Core
