#pragma once

#include "Classes/Rendering/GPURecords.h"
#include "Classes/Rendering/Mirror.h"
#include "Classes/Rendering/TextureUser.h"

#include <memory>
#include <optional>

namespace BrelkEngine::Core {
class IDHandle;
}

namespace BrelkEngine::Culling {
struct CullingMaterial;
}

namespace BrelkEngine::Render {

class RenderShaderFamily;
class RenderTexture;

/// The rendering thread's mirror of a material. Surface values go into its MaterialRecord, once per visibility list
/// however often they change; pipeline state goes to the culling thread, which batches by it.
///
/// Made on the main thread, which afterwards only posts to it: Initialize() first and Release() last.
class RenderMaterial : public Mirror, public TextureUser {
public:
    RenderMaterial();

    void Initialize();
    void Release();

    void SetColor(const Vec4& color);
    void SetSpecularColor(const Vec4& color);

    /// Until this is called, a material glows exactly when it has an emission texture.
    void SetEmission(float r, float g, float b);
    void SetMetalness(float value);
    void SetRoughness(float value);
    void SetMappingScale(float x, float y, float z);

    /// Amount, then offset.
    void SetDisplacement(const Vec2& value);
    void SetRefractionIndex(float value);
    void SetRefractionStrength(float value);

    /// Slots outside 0 to 31 are ignored.
    void SetTexture(const std::shared_ptr<RenderTexture>& texture, int slot);

    /// `transform` is scale u, v and offset u, v. Slots outside 0 to 15 are ignored.
    void SetTextureMapping(int slot, const Vec4& transform);

    void SetShaderFamily(const std::shared_ptr<RenderShaderFamily>& family);

    /// 0 is opaque, 1 transparent, 2 a second blend mode that shaders may tell apart.
    void SetTransparent(int mode);

    /// A cutoff below 1 selects the masked shaders.
    void SetAlphaMask(float cutoff);
    void SetBackfaceCulling(bool value);
    void SetDepthTest(bool value);

    /// Depth is written only while it is also tested.
    void SetDepthWrite(bool value);
    void SetTessellation(bool value);
    void SetShadow(bool value);

    bool HasRefraction() const;

    /// The position of the record in the material buffer, or -1 when all were taken.
    int GetIndex() const;
    MaterialRecord GetRecord() const;
    const std::shared_ptr<Culling::CullingMaterial>& GetCullingMaterial() const { return cullingMaterial; }

    bool OnNewPixels(const RenderTexture& texture) override;

    /// Writes the record into the device's buffer. Called by the frame.
    void Upload();

private:
    using Textures = std::array<std::shared_ptr<RenderTexture>, MATERIAL_TEXTURE_COUNT>;

    /// Stores something that goes into the record.
    template <class Value>
    void SetValue(Value& field, const Value& value);

    /// Stores something that goes into the pipeline settings.
    template <class Value>
    void SetState(Value& field, const Value& value);

    void QueueUpload();
    void SendPipelineSettings();

    /// Has the shadows of a masked material drawn again after a change of its alpha.
    void ReshapeMask();

    const std::shared_ptr<Core::IDHandle> index;
    const std::shared_ptr<Culling::CullingMaterial> cullingMaterial;

    MaterialRecord values;
    std::optional<Vec3> emission;
    Textures textures;
    Textures uploadedTextures; // those that the record on the device still names

    std::shared_ptr<RenderShaderFamily> shaderFamily;
    int blendMode = 0;
    float alphaCutoff = 1;
    bool backfaceCulling = true;
    bool depthTest = true;
    bool depthWrite = true;
    bool tessellation = false;
    bool uploadQueued = false;
    uint64_t firstSerial = 0; // of the first culling request that knows the material
};

} // namespace BrelkEngine::Render
