#include "Classes/Rendering/RenderMaterial.h"

#include "Classes/Core/IDSystem.h"
#include "Classes/Core/Report.h"
#include "Classes/Culling/CullingMaterial.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"

#include <algorithm>
#include <utility>

namespace BrelkEngine::Render {

using Culling::CullingMaterial;

namespace {

constexpr int BASE_SLOT = 0, NORMAL_SLOT = 1, EMISSION_SLOT = 4;
constexpr int BLEND_TRANSPARENT = 1, BLEND_SECOND = 2;

bool HasTwoChannels(int format) {
    return format == TEXTURE_RG8 || format == TEXTURE_RG8_SNORM || format == TEXTURE_RG8_UINT ||
           format == TEXTURE_RG8_SINT || format == TEXTURE_BC5;
}

} // namespace

RenderMaterial::RenderMaterial()
    : index(GetRenderingThreadManager()->materialIds->Allocate()),
      cullingMaterial(std::make_shared<CullingMaterial>(index)) {
    values.textureMappings.fill({1, 1, 0, 0});
}

void RenderMaterial::Initialize() {
    if (!index) Warn("Error: Too many materials to draw. Surfaces with those created from now on stay invisible.");
    firstSerial = GetRenderingThreadManager()->GetNextCullingSerial();
    QueueUpload();
}

// Once the material has been through culling, a list may still name its record, and the record the textures.
void RenderMaterial::Release() {
    RenderingThreadManager& manager = *GetRenderingThreadManager();
    if (manager.GetNextCullingSerial() > firstSerial) manager.Retire(Self());
}

int RenderMaterial::GetIndex() const {
    return index ? index->GetID() : -1;
}

template <class Value>
void RenderMaterial::SetValue(Value& field, const Value& value) {
    field = value;
    QueueUpload();
}

template <class Value>
void RenderMaterial::SetState(Value& field, const Value& value) {
    field = value;
    SendPipelineSettings();
}

void RenderMaterial::SetColor(const Vec4& color) {
    const bool alphaChanged = color.a != values.color.a;
    SetValue(values.color, color);
    if (alphaChanged) ReshapeMask();
}
void RenderMaterial::SetSpecularColor(const Vec4& color) {
    SetValue(values.specularColor, color);
}
void RenderMaterial::SetEmission(float r, float g, float b) {
    SetValue(emission, std::optional(Vec3(r, g, b)));
}
void RenderMaterial::SetMetalness(float value) {
    SetValue(values.metalness, Clamp(value, 0, 1));
}
void RenderMaterial::SetRoughness(float value) {
    SetValue(values.roughness, Clamp(value, 0, 1));
}
void RenderMaterial::SetMappingScale(float x, float y, float z) {
    SetValue(values.mappingFactor, Vec3(x, y, z));
}
void RenderMaterial::SetDisplacement(const Vec2& value) {
    SetValue(values.displacement, value);
}

void RenderMaterial::SetRefractionIndex(float value) {
    SetValue(values.refractionIndex, value);
    SendPipelineSettings();
}

void RenderMaterial::SetRefractionStrength(float value) {
    SetValue(values.refractionStrength, value);
    SendPipelineSettings();
}

void RenderMaterial::SetTexture(const std::shared_ptr<RenderTexture>& texture, int slot) {
    if (slot < 0 || slot >= MATERIAL_TEXTURE_COUNT || textures[slot] == texture) return;
    if (texture) texture->AddUser(Self<RenderMaterial>());
    SetValue(textures[slot], texture);
    if (slot == BASE_SLOT) ReshapeMask();
}

bool RenderMaterial::OnNewPixels(const RenderTexture& texture) {
    if (std::ranges::find(textures, &texture, &std::shared_ptr<RenderTexture>::get) == textures.end()) return false;
    QueueUpload(); // it may have found a slot
    if (textures[BASE_SLOT].get() == &texture) ReshapeMask();
    return true;
}

void RenderMaterial::SetTextureMapping(int slot, const Vec4& transform) {
    if (slot < 0 || slot >= MATERIAL_MAPPING_COUNT) return;
    SetValue(values.textureMappings[slot], transform);
    if (slot == BASE_SLOT) ReshapeMask();
}

void RenderMaterial::SetShaderFamily(const std::shared_ptr<RenderShaderFamily>& family) {
    SetState(shaderFamily, family);
}

void RenderMaterial::SetTransparent(int mode) {
    SetState(blendMode, mode);
    QueueUpload();
}

void RenderMaterial::SetAlphaMask(float cutoff) {
    SetState(alphaCutoff, cutoff);
}
void RenderMaterial::SetBackfaceCulling(bool value) {
    SetState(backfaceCulling, value);
}
void RenderMaterial::SetDepthTest(bool value) {
    SetState(depthTest, value);
}
void RenderMaterial::SetDepthWrite(bool value) {
    SetState(depthWrite, value);
}
void RenderMaterial::SetTessellation(bool value) {
    SetState(tessellation, value);
}
void RenderMaterial::SetShadow(bool value) {
    Post(&CullingMaterial::SetCastShadows, cullingMaterial, value);
}

bool RenderMaterial::HasRefraction() const {
    return blendMode != 0 && values.refractionIndex != 1 && values.refractionStrength != 0;
}

void RenderMaterial::SendPipelineSettings() {
    RenderPipelineSettings settings;
    settings.shaderFamily = shaderFamily;
    settings.transparent = blendMode != 0;
    settings.alphaCutoff = alphaCutoff;
    settings.cullBackFaces = backfaceCulling;
    settings.depthTest = depthTest;
    settings.depthWrite = depthTest && depthWrite;
    settings.tessellation = tessellation;
    Post(&CullingMaterial::SetPipelineSettings, cullingMaterial, settings);
    Post(&CullingMaterial::SetRefraction, cullingMaterial, HasRefraction());
}

void RenderMaterial::ReshapeMask() {
    if (alphaCutoff < 1) SendPipelineSettings();
}

MaterialRecord RenderMaterial::GetRecord() const {
    MaterialRecord record = values;
    record.emission = emission.value_or(Vec3(textures[EMISSION_SLOT] ? 1 : 0));
    if (blendMode == BLEND_TRANSPARENT) record.flags |= MATERIAL_TRANSPARENT;
    if (blendMode == BLEND_SECOND) record.flags |= MATERIAL_SECOND_BLEND;
    if (textures[NORMAL_SLOT] && HasTwoChannels(textures[NORMAL_SLOT]->GetFormat()))
        record.flags |= MATERIAL_TWO_CHANNEL_NORMALS;

    for (int slot = 0; slot < MATERIAL_TEXTURE_COUNT; ++slot) {
        record.textures[slot] = textures[slot] ? textures[slot]->GetSlot() : -1;
        if (textures[slot] && textures[slot]->IsDecoded()) record.decodedTextures |= 1u << slot;
        if (textures[slot] && record.textureSize == iVec2()) record.textureSize = textures[slot]->GetSize();
    }
    return record;
}

void RenderMaterial::QueueUpload() {
    if (!index || std::exchange(uploadQueued, true)) return;
    GetRenderingThreadManager()->QueueUpload(Self<RenderMaterial>());
    Post(&CullingMaterial::InvalidateColors, cullingMaterial);
}

void RenderMaterial::Upload() {
    if (!std::exchange(uploadQueued, false)) return;
    const MaterialRecord record = GetRecord();
    GPUDevice::Get().GetBuffer(BUFFER_MATERIALS).Write(&record, GetIndex() * sizeof record, sizeof record);
    uploadedTextures = textures;
}

} // namespace BrelkEngine::Render
