#include "Classes/Materials/Material.h"

#include "Classes/Core/JsonText.h"
#include "Classes/Core/Settings.h"
#include "Classes/Files/AssetJson.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/Companions.h"
#include "Classes/Files/FileSet.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Loader.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Loaders/WriterSupport.h"
#include "Classes/Materials/MaterialWearer.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Rendering/RenderMaterial.h"
#include "Classes/Rendering/RenderingThreadManager.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

using Render::RenderMaterial;

namespace {

bool IsSlot(int index) {
    return index >= 0 && index < TEXTURE_SLOT_COUNT;
}

} // namespace

const Core::SettingTable<Material>& Material::GetSettings() {
    using namespace Core;
    static const auto table = [] {
        std::vector<Setting<Material>> settings = {
            {"color", &Material::color, &Material::SetColor, SETTING_ALWAYS_SAVED | SETTING_COPIED},
            {"emission", &Material::emission, &Material::SetEmission, SETTING_ALWAYS_SAVED | SETTING_COPIED},
            {"metallic", &Material::metalness, &Material::SetMetalness, SETTING_ALWAYS_SAVED | SETTING_COPIED},
            {"roughness", &Material::roughness, &Material::SetRoughness, SETTING_ALWAYS_SAVED | SETTING_COPIED},
            {"shadow", &Material::shadow, &Material::SetShadow, SETTING_ALWAYS_SAVED},
            {"transparent", &Material::transparent, &Material::SetTransparent, SETTING_ALWAYS_SAVED},
            {"tessellation", &Material::tessellation, &Material::SetTessellation, SETTING_ALWAYS_SAVED},
            {"backfaceculling", &Material::backfaceCulling, &Material::SetBackfaceCulling, SETTING_ALWAYS_SAVED,
             "back-face culling"},
            {"displacement", &Material::displacement,
             [](Material& material, const Vec2& value) { material.SetDisplacement(value.x, value.y); },
             SETTING_ALWAYS_SAVED},
            {"mappingScale", &Material::mappingScale,
             [](Material& material, const Vec3& value) { material.SetMappingScale(value.x, value.y, value.z); }},
            {"alphaMask", &Material::alphaMask, &Material::SetAlphaMask},
            {"depthTest", &Material::depthTest, &Material::SetDepthTest},
            {"depthWrite", &Material::depthWrite, &Material::SetDepthWrite},
            {"pickable", &Material::pickable, &Material::SetSpareFlag},
            {"refraction", &Material::refractionStrength, &Material::SetRefractionStrength},
            {"specularColor", &Material::specularColor, &Material::SetSpecularColor},
            {"spareMode", &Material::spareMode, &Material::SetSpareMode},
            {"name", &Material::name, [](Material& material, const WString& value) { material.name = value; }},
        };
        for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) // the scale in x and y, then the offset
            settings.emplace_back(
                "texture" + std::to_string(slot) + "mapping",
                [slot](const Material& material) { return material.GetTextureMapping(slot); },
                [slot](Material& material, const Vec4& value) {
                    material.SetTextureMapping(slot, {value.x, value.y}, {value.z, value.w});
                },
                SETTING_COPIED);
        return SettingTable<Material>(std::move(settings), Material());
    }();
    return table;
}

Material::Material() : renderMaterial(std::make_shared<RenderMaterial>()) {
    Post(&RenderMaterial::Initialize, renderMaterial);
    Post(&RenderMaterial::SetDisplacement, renderMaterial, displacement);
}

Material::~Material() {
    Render::GetRenderingThreadManager()->Post(&RenderMaterial::Release, std::move(renderMaterial));
    if (!path.empty()) Print("Deleting material " + ShownPath(path));
}

template <class Value, class Setter>
void Material::Change(Value& field, const Value& value, Setter setter) {
    if (value == field) return;
    field = value;
    Post(setter, renderMaterial, value);
}

void Material::SetColor(const Vec4& value) {
    Change(color, value, &RenderMaterial::SetColor);
}
void Material::SetMetalness(float value) {
    Change(metalness, value, &RenderMaterial::SetMetalness);
}
void Material::SetRoughness(float value) {
    Change(roughness, value, &RenderMaterial::SetRoughness);
}
void Material::SetGlossiness(float value) {
    SetRoughness(1 - std::clamp(value, 0.0f, 1.0f));
}
void Material::SetBackfaceCulling(bool value) {
    Change(backfaceCulling, value, &RenderMaterial::SetBackfaceCulling);
}
void Material::SetDepthTest(bool value) {
    Change(depthTest, value, &RenderMaterial::SetDepthTest);
}
void Material::SetDepthWrite(bool value) {
    Change(depthWrite, value, &RenderMaterial::SetDepthWrite);
}
void Material::SetTessellation(bool value) {
    Change(tessellation, value, &RenderMaterial::SetTessellation);
    TellWearers();
}

void Material::AddWearer(MaterialWearer& wearer) {
    wearer.place = wearers.size();
    wearers.push_back(&wearer);
}

void Material::RemoveWearer(MaterialWearer& wearer) {
    wearers[wearer.place] = wearers.back();
    wearers[wearer.place]->place = wearer.place;
    wearers.pop_back();
}

void Material::TellWearers() const {
    if (!IsDisplacing()) return;
    for (MaterialWearer* wearer : wearers) wearer->OnDisplacement();
}

void Material::SetDisplacement(float amount, float offset) {
    Change(displacement, Vec2(amount, offset), &RenderMaterial::SetDisplacement);
}

void Material::SetRefractionStrength(float value) {
    Change(refractionStrength, std::max(value, 0.0f), &RenderMaterial::SetRefractionStrength);
}

void Material::SetSpecularColor(const Vec3& value) {
    if (value == specularColor) return;
    specularColor = value;
    Post(&RenderMaterial::SetSpecularColor, renderMaterial, Vec4(value.x, value.y, value.z, 1));
}

void Material::SetEmission(const Vec3& value) {
    if (std::exchange(emissionChosen, true) && value == emission) return;
    emission = {std::max(value.x, 0.0f), std::max(value.y, 0.0f), std::max(value.z, 0.0f)};
    Post(&RenderMaterial::SetEmission, renderMaterial, emission.x, emission.y, emission.z);
}

void Material::SetMappingScale(float x, float y, float z) {
    if (Vec3(x, y, z) == mappingScale) return;
    mappingScale = {x, y, z};
    Post(&RenderMaterial::SetMappingScale, renderMaterial, 1 / x, 1 / y, 1 / z);
}

void Material::SetTransparent(bool value) {
    if (value == transparent) return;
    transparent = value;
    Post(&RenderMaterial::SetTransparent, renderMaterial, value ? 1 : 0);
    Post(&RenderMaterial::SetShadow, renderMaterial, shadow && !value);
}

void Material::SetAlphaMask(bool value) {
    constexpr float MASK_CUTOFF = 0.5f, NO_CUTOFF = 1;
    alphaMask = value;
    Post(&RenderMaterial::SetAlphaMask, renderMaterial, value ? MASK_CUTOFF : NO_CUTOFF);
}

void Material::SetShadow(bool value) {
    shadow = value;
    Post(&RenderMaterial::SetShadow, renderMaterial, value);
}

void Material::SetShaderFamily(std::shared_ptr<ShaderFamily> family) {
    missingShaderFamily.clear();
    if (family == shaderFamily) return;
    shaderFamily = std::move(family);
    Post(&RenderMaterial::SetShaderFamily, renderMaterial, shaderFamily ? shaderFamily->GetRenderFamily() : nullptr);
}

void Material::UseShaderFamily(const WString& file, int flags) {
    auto family = file.empty() ? nullptr : LoadShaderFamily(file, flags);
    const bool isMissing = !file.empty() && !family;
    if (isMissing && file != DEFAULT_SHADER_FAMILY) family = LoadShaderFamily(DEFAULT_SHADER_FAMILY, flags);
    SetShaderFamily(std::move(family));
    if (isMissing) missingShaderFamily = file;
}

WString Material::GetShaderFamilyPath() const {
    return missingShaderFamily.empty() && shaderFamily ? shaderFamily->GetPath() : missingShaderFamily;
}

void Material::SetTexture(std::shared_ptr<Texture> texture, int index) {
    if (!IsSlot(index)) RuntimeError("Texture index out of range");
    missingTextures.erase(index);
    if (texture == textures[index]) return;
    textures[index] = texture;
    if (index == TEXTURE_EMISSION && !emissionChosen) {
        SetEmission(texture ? Vec3(1, 1, 1) : Vec3(0, 0, 0));
        emissionChosen = false;
    }
    Post(&RenderMaterial::SetTexture, renderMaterial, texture ? texture->GetRenderTexture() : nullptr, index);
    if (texture) texture->users.Add(Self<Material>());
    if (index == TEXTURE_DISPLACEMENT) TellWearers();
}

const std::shared_ptr<Texture>& Material::GetTexture(int index) const {
    if (!IsSlot(index)) RuntimeError("Texture index out of range.");
    return textures[index];
}

bool Material::RebindTexture(const Texture& texture) {
    bool used = false;
    for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) {
        if (textures[slot].get() != &texture) continue;
        Post(&RenderMaterial::SetTexture, renderMaterial, texture.GetRenderTexture(), slot);
        used = true;
    }
    return used;
}

iVec3 Material::GetTextureSize() const {
    for (const auto& texture : textures)
        if (texture) return texture->GetSize();
    return {1024, 1024, 1};
}

void Material::SetMissingTexture(const WString& file, int index) {
    if (IsSlot(index)) missingTextures[index] = file;
}

WString Material::GetMissingTexture(int index) const {
    const auto entry = missingTextures.find(index);
    return entry == missingTextures.end() ? WString() : entry->second;
}

Vec4 Material::GetTextureMapping(int index) const {
    const auto entry = textureMappings.find(index);
    return entry == textureMappings.end() ? Vec4(1, 1, 0, 0) : entry->second;
}

void Material::SetTextureMapping(int index, const Vec2& scale, const Vec2& offset) {
    if (!IsSlot(index)) RuntimeError("Texture index out of range");
    const Vec4 value(scale.x, scale.y, offset.x, offset.y);
    if (value == GetTextureMapping(index)) return;
    textureMappings[index] = value;
    Post(&RenderMaterial::SetTextureMapping, renderMaterial, index, value);
}

std::shared_ptr<Asset> Material::Copy() {
    auto copy = std::make_shared<Material>();
    for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) copy->SetTexture(textures[slot], slot);
    copy->missingTextures = missingTextures;
    copy->SetShaderFamily(shaderFamily);
    copy->missingShaderFamily = missingShaderFamily;
    GetSettings().Copy(*this, *copy);
    copy->emissionChosen = true;
    return copy;
}

void Material::Unload() {
    for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) SetTexture(nullptr, slot);
    GetSettings().Reset(*this);
    UseShaderFamily(DEFAULT_SHADER_FAMILY, LOAD_QUIET);
    extras = foreignMembers = nullptr;
}

bool Material::Reload(int flags) {
    // The textures stay loaded across the reset, since the file will mostly name them again.
    const auto previousTextures = textures;
    return Asset::Reload(flags);
}

bool Material::Load(const std::shared_ptr<Stream>& stream, int flags) {
    if (!stream) return false;
    const uint64_t start = stream->GetPosition();
    const Json document = LoadAssetJson(stream, flags);
    stream->Seek(start);
    if (document.is_object()) return LoadDocument(document, flags, stream->GetPath());
    return RunLoaders(Core::LoaderKind::Material, stream, flags) || LoadWithPlugins(stream, flags);
}

bool Material::LoadDocument(const Json& document, int flags, const WString& filePath) {
    const Json& material = Member(document, "material");
    if (!material.is_object()) return false;
    Unload();
    Load(material, flags, filePath);
    for (const auto& [key, value] : document.items())
        if (key != "material") (*foreignMembers)[key] = value;
    return true;
}

bool Material::LoadWithPlugins(const std::shared_ptr<Stream>& stream, int flags) {
    const auto file = stream->ReadRemaining();
    for (const auto& plugin : GetPlugins()) {
        if (const auto converted = plugin->LoadMaterial(*file, stream->GetPath()))
            return LoadDocument(LoadJson(CreateBufferStream(converted)), flags, stream->GetPath());
    }
    return false;
}

bool Material::Save(const WString& filePath, int) {
    Json document = foreignMembers ? *foreignMembers : Json::object();
    Json& record = document["material"] = Json::object();
    Save(record, AbsolutePath(filePath));

    // Another file may lose the pictures inside it, so they go beside the material unless its own file names them
    // there.
    const bool isOwnFile = AbsolutePath(filePath) == AbsolutePath(path);
    FileSet files;
    Companions companions(filePath);
    for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) {
        const auto& texture = textures[slot];
        if (!texture || !texture->GetEmbeddedFile() || !GetMissingTexture(slot).empty()) continue;
        if (isOwnFile && texture->isNamedElsewhere) continue;
        const WString name = Core::AddPicture(files, companions, *Core::ReadImageFile(*texture, filePath), *texture);
        if (name.empty()) return false;
        record["texture" + std::to_string(slot)] = WStringToJson("./" + name);
    }
    return files.Add(filePath, Core::WriteJson(document)) && files.Commit();
}

std::shared_ptr<Material> CreateMaterial() {
    auto material = std::make_shared<Material>();
    material->UseShaderFamily(DEFAULT_SHADER_FAMILY);
    return material;
}

std::shared_ptr<Material> LoadMaterial(const WString& path, int flags) {
    return LoadCachedAsset<Material>(path, flags, [flags](Material& material) {
        const bool quiet = flags & LOAD_QUIET;
        if (!quiet) Print("Loading material " + ShownPath(material.GetPath()));
        if (material.Reload(flags)) return true;
        if (!quiet) Print("Error: Failed to load material " + ShownPath(material.GetPath()) + ".");
        return false;
    });
}

std::shared_ptr<Material> LoadMaterial(const std::shared_ptr<Stream>& stream, int flags) {
    if (!stream) return nullptr;
    auto material = std::make_shared<Material>();
    if (!material->ReloadFrom(stream, flags)) {
        if (!(flags & LOAD_QUIET)) Print("Error: Failed to load material \"" + stream->GetPath() + "\".");
        material->SetPath({});
        return nullptr;
    }
    material->SetPath(stream->GetPath());
    if (!(flags & LOAD_UNMANAGED) && !stream->GetPath().empty()) material->AddToCache();
    return material;
}

} // namespace BrelkEngine
