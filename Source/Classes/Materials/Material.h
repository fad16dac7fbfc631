#pragma once

#include "Classes/Files/Asset.h"
#include "Classes/Math/Vector.h"

#include <array>
#include <map>
#include <vector>

namespace BrelkEngine {

class MaterialWearer;
class ShaderFamily;
class Texture;

namespace Core {
template <class T>
class SettingTable;
}
namespace Render {
class RenderMaterial;
}

/// The texture slots that the standard shaders read. Slots up to TEXTURE_SLOT_COUNT are free for other families.
enum TextureSlot : int {
    TEXTURE_BASE,
    TEXTURE_NORMAL,
    TEXTURE_METALLIC_ROUGHNESS,
    TEXTURE_DISPLACEMENT,
    TEXTURE_EMISSION,
    TEXTURE_BRDF,
    TEXTURE_OCCLUSION,
};
inline constexpr int TEXTURE_SLOT_COUNT = 16;

inline constexpr const char* DEFAULT_SHADER_FAMILY = "Shaders/PBR.json";

/// How a surface is shaded. Main thread only.
class Material : public Asset {
public:
    /// Use CreateMaterial(), which also gives it a shader family.
    Material();
    ~Material() override;

    /// Everything that users set, but for textures and shader family.
    static const Core::SettingTable<Material>& GetSettings();

    /// Resets all settings, and leaves no textures.
    void Unload() override;

    /// Leaves the material as it is when the file is damaged, as one is that another program is still writing.
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT) override;

    /// Copies textures with their mapping, family, colour, emission, metalness and roughness only.
    std::shared_ptr<Asset> Copy() override;
    bool Save(const WString& path, int flags = SAVE_DEFAULT) override;

    /// Read and write the "material" object of a material file. Paths are relative to the file at `path`.
    bool Load(const Json& material, int flags, const WString& path);
    void Save(Json& material, const WString& path) const;

    /// Only the settings of such an object, and the members that the engine does not know.
    void LoadSettings(const Json& material);
    void SaveSettings(Json& material) const;

    void SetColor(const Vec4& value);
    void SetColor(float r, float g, float b, float a) { SetColor(Vec4(r, g, b, a)); }

    /// Keeps the alpha.
    void SetColor(float r, float g, float b) { SetColor(r, g, b, color.w); }
    Vec4 GetColor() const { return color; }

    void SetSpecularColor(const Vec3& value);
    Vec3 GetSpecularColor() const { return specularColor; }

    /// Negative values count as 0. Until this is called, an emission texture sets the emission to white.
    void SetEmission(const Vec3& value);
    void SetEmission(float r, float g, float b) { SetEmission(Vec3(r, g, b)); }
    Vec3 GetEmission() const { return emission; }

    void SetMetalness(float value);
    float GetMetalness() const { return metalness; }
    void SetRoughness(float value);
    float GetRoughness() const { return roughness; }

    /// The opposite of roughness, clamped to 0..1.
    void SetGlossiness(float value);

    /// Raises an error for an index outside the slots.
    void SetTexture(std::shared_ptr<Texture> texture, int index = TEXTURE_BASE);
    const std::shared_ptr<Texture>& GetTexture(int index = TEXTURE_BASE) const;
    const std::array<std::shared_ptr<Texture>, TEXTURE_SLOT_COUNT>& GetTextures() const { return textures; }

    /// That of the first texture; 1024 by 1024 without any.
    iVec3 GetTextureSize() const;

    /// Notes the path of a file that should be in a slot but did not load, so that saving keeps the reference. The slot
    /// is empty, or holds what stands in for the file. SetTexture() forgets the path.
    void SetMissingTexture(const WString& file, int index);
    WString GetMissingTexture(int index) const;

    /// Scales, then shifts, the texture coordinates of one slot.
    void SetTextureMapping(int index, const Vec2& scale, const Vec2& offset);

    /// The scale, then the offset.
    Vec4 GetTextureMapping(int index) const;

    /// How many times larger the textures are drawn on terrains and brushes. Models keep their texture coordinates. No
    /// component may be 0.
    void SetMappingScale(float x, float y, float z);
    void SetMappingScale(float x, float y) { SetMappingScale(x, y, mappingScale.z); }
    Vec3 GetMappingScale() const { return mappingScale; }

    void SetShaderFamily(std::shared_ptr<ShaderFamily> family);
    const std::shared_ptr<ShaderFamily>& GetShaderFamily() const { return shaderFamily; }

    /// Loads the family. One that cannot be read is noted like a missing texture, and the default one serves in its
    /// place. An empty path stands for a material that is not drawn.
    void UseShaderFamily(const WString& file, int flags = LOAD_DEFAULT);

    /// The file that a save names, whether it was read or not.
    WString GetShaderFamilyPath() const;

    /// A transparent material casts no shadow.
    void SetTransparent(bool value);
    bool GetTransparent() const { return transparent; }

    /// Discards pixels whose alpha is below one half.
    void SetAlphaMask(bool value);
    bool GetAlphaMask() const { return alphaMask; }

    void SetShadow(bool value);
    bool GetShadow() const { return shadow; }
    void SetBackfaceCulling(bool value);
    bool GetBackfaceCulling() const { return backfaceCulling; }
    void SetDepthTest(bool value);
    bool GetDepthTest() const { return depthTest; }
    void SetDepthWrite(bool value);
    void SetTessellation(bool value);
    bool GetTessellation() const { return tessellation; }

    /// In metres along the normal: how far a white displacement texel moves the surface, and where black lies.
    void SetDisplacement(float amount, float offset = 0);
    Vec2 GetDisplacement() const { return displacement; }

    /// Whether tessellated surfaces get their shape from a texture.
    bool IsDisplacing() const { return tessellation && textures[TEXTURE_DISPLACEMENT]; }

    /// Negative values count as 0.
    void SetRefractionStrength(float value);

    /// With false, picks pass through surfaces of this material.
    void SetSpareFlag(bool value) { pickable = value; }
    bool GetSpareFlag() const { return pickable; }

    /// A number for the game's own use.
    void SetSpareMode(int value) { spareMode = value; }
    int GetSpareMode() const { return spareMode; }

    /// Only for handing to commands: the mirror belongs to the rendering thread.
    const std::shared_ptr<Render::RenderMaterial>& GetRenderMaterial() const { return renderMaterial; }

    /// The `extras` of a glTF or material file; null when there are none.
    std::shared_ptr<Json> extras;

    /// What an OBJ file's library calls it. Its path is the same, and leads to no file.
    WString nameInLibrary;

private:
    friend class Mesh;
    friend class Texture;

    /// Stores a value and, when that changes it, tells the mirror.
    template <class Value, class Setter>
    void Change(Value& field, const Value& value, Setter setter);

    void AddWearer(MaterialWearer& wearer);
    void RemoveWearer(MaterialWearer& wearer);

    /// Call after a change that may have begun the displacement.
    void TellWearers() const;

    /// Has the mirror use the texture's present mirror in every slot that holds it. False when none does.
    bool RebindTexture(const Texture& texture);
    bool LoadDocument(const Json& document, int flags, const WString& filePath);
    bool LoadWithPlugins(const std::shared_ptr<Stream>& stream, int flags);

    Vec4 color{1, 1, 1, 1};
    Vec3 specularColor{1, 1, 1};
    Vec3 emission;
    float metalness = 0;
    float roughness = 1;
    float refractionStrength = 0.1f;
    Vec2 displacement{0.1f, 0};
    Vec3 mappingScale{1, 1, 1};
    bool emissionChosen = false;
    bool transparent = false;
    bool alphaMask = false;
    bool shadow = true;
    bool backfaceCulling = true;
    bool depthTest = true;
    bool depthWrite = true;
    bool tessellation = false;
    bool pickable = true;
    int spareMode = 2;
    std::vector<MaterialWearer*> wearers;
    std::array<std::shared_ptr<Texture>, TEXTURE_SLOT_COUNT> textures;
    std::map<int, WString> missingTextures;
    WString missingShaderFamily;
    std::map<int, Vec4> textureMappings;
    std::shared_ptr<ShaderFamily> shaderFamily;
    std::shared_ptr<Render::RenderMaterial> renderMaterial;
    std::shared_ptr<Json> foreignMembers; ///< What a file has that the engine does not know, for the next save.
};

std::shared_ptr<Material> CreateMaterial();

/// Reads JSON materials, legacy materials and what plug-ins read.
std::shared_ptr<Material> LoadMaterial(const WString& path, int flags = LOAD_DEFAULT);
std::shared_ptr<Material> LoadMaterial(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
