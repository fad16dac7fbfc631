#include "Classes/Terrain/TerrainSurface.h"

#include "Classes/Core/Report.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Physics/PhysicsShape.h"
#include "Classes/Physics/PhysicsThreadManager.h"

#include <cstring>

namespace BrelkEngine {
namespace {

constexpr int NORMAL_BYTES = 4;
constexpr float NORMAL_HALF_RANGE = 127.5f;
constexpr uint32_t LEVEL_NORMAL = 0x80808080;

uint8_t EncodeNormal(float value) {
    return uint8_t(Clamp(Round(value * NORMAL_HALF_RANGE + NORMAL_HALF_RANGE), 0, UINT8_MAX));
}

float DecodeNormal(uint8_t value) {
    return value / NORMAL_HALF_RANGE - 1;
}

TextureFilter FilterOf(TerrainTexture slot) {
    if (slot == TERRAIN_HOLES || slot == TERRAIN_MATERIAL_NUMBERS) return TEXTUREFILTER_NEAREST;
    return slot == TERRAIN_MATERIAL_WEIGHTS ? TEXTUREFILTER_CUBIC : TEXTUREFILTER_LINEAR;
}

/// The pixels of a region, row by row.
template <class T>
std::shared_ptr<std::vector<T>> Extract(const Pixmap& map, const SampleRegion& region) {
    const auto values = std::make_shared<std::vector<T>>(region.Width() * region.Height());
    for (int row = 0; row < region.Height(); ++row) {
        const uint8_t* first = map.Data() + (region.min.x + (region.min.y + row) * map.size.x) * sizeof(T);
        std::memcpy(values->data() + row * region.Width(), first, region.Width() * sizeof(T));
    }
    return values;
}

} // namespace

TerrainSurface::TerrainSurface(const iVec2& size) : field(size), layers(size) {
    if (size.x == 0) return;
    material = CreateMaterial();
    material->SetTessellation(true);
    material->SetShaderFamily(LoadShaderFamily("Shaders/Terrain.json"));
    collider = CreateHeightfieldCollider(field.heights, Vec3(size.x, 1, size.y));
}

void TerrainSurface::UpdateTextures() {
    for (const SampleRegion& region : staleHeights.Take()) {
        staleNormals.Add(region.Widen(1, 1, field.size));
        Upload(TERRAIN_HEIGHTS, field.heights, region);
    }
    for (const SampleRegion& region : staleNormals.Take()) UpdateNormals(region);
    for (const SampleRegion& region : staleLayers.Take()) UpdateLayers(region);
    for (const SampleRegion& region : staleHoles.Take()) {
        Upload(TERRAIN_HOLES, field.holes, region);
        material->SetAlphaMask(true); // only the masked shaders pay for discarding pixels
    }
}

void TerrainSurface::UpdateNormals(SampleRegion region) {
    if (!field.heights) return;
    const auto createMap = [&] {
        normalMap = CreatePixmap(field.size, TEXTURE_RGBA8);
        normalMap->Fill(LEVEL_NORMAL);
    };
    if (!normalMap && material->GetTexture(TERRAIN_NORMALS)) {
        createMap();
        region = SampleRegion::Whole(field.size);
    }

    for (int y = region.min.y; y <= region.max.y; ++y) {
        for (int x = region.min.x; x <= region.max.x; ++x) {
            const Vec3 normal = field.GetNormal(x, y, normalScale);
            if (!normalMap && normal.y == 1) continue;
            if (!normalMap) createMap();
            uint8_t* texel = normalMap->Data() + (x + y * field.size.x) * NORMAL_BYTES;
            texel[0] = EncodeNormal(normal.x);
            texel[1] = EncodeNormal(normal.z);
        }
    }
    if (!normalMap) return;
    Upload(TERRAIN_NORMALS, normalMap, region);

    // The second texture starts as the first. Edits put the normal map's blue and alpha, which never vary, in front.
    const auto& second = material->GetTexture(TERRAIN_SECOND_NORMALS);
    if (!second) return Upload(TERRAIN_SECOND_NORMALS, normalMap, region);
    const auto edited = CreatePixmap(region.Width(), region.Height(), TEXTURE_RGBA8);
    edited->Fill(LEVEL_NORMAL >> 16);
    second->SetSubPixels(edited, 0, 0, region.Width(), region.Height(), region.min.x, region.min.y);
}

void TerrainSurface::UpdateLayers(SampleRegion region) {
    if (!layers.packedWeightMap) region = SampleRegion::Whole(field.size);
    layers.PackMaterialLayers(region);
    Upload(TERRAIN_MATERIAL_NUMBERS, layers.packedIndexMap, region);
    Upload(TERRAIN_MATERIAL_WEIGHTS, layers.packedWeightMap, {region.min * 2, region.max * 2 + iVec2(1, 1)});
}

void TerrainSurface::Upload(TerrainTexture slot, const std::shared_ptr<Pixmap>& map, const SampleRegion& region) {
    if (const auto& texture = material->GetTexture(slot); texture && texture->GetFormat() == map->format) {
        const auto [x, y] = std::pair(region.min.x, region.min.y);
        return texture->SetSubPixels(map, x, y, region.Width(), region.Height(), x, y);
    }
    material->SetTexture(
        CreateTexture(TEXTURE_2D, map->size.x, map->size.y, map->format, {map}, 1, TEXTURE_CLAMP_UV, FilterOf(slot)),
        slot);
}

void TerrainSurface::UpdateCollider(Physics::PhysicsThreadManager& thread) {
    const auto send = [&](auto setter, const SampleRegion& region, auto values) {
        thread.Post(setter, collider->GetShape(), region.min.x, region.min.y, region.Width(), region.Height(), values);
    };
    for (const SampleRegion& region : staleCollisionHeights.Take())
        send(&Physics::PhysicsShape::SetElevations, region, Extract<uint16_t>(*field.heights, region));
    for (const SampleRegion& region : staleCollisionHoles.Take())
        send(&Physics::PhysicsShape::SetAttributes, region, Extract<uint8_t>(*field.holes, region));
}

void TerrainSurface::Compact() {
    normalMap = nullptr;
    const auto weights = std::exchange(layers.packedWeightMap, nullptr);
    if (!weights) return;
    if (const auto compressed = weights->Convert(TEXTURE_BC7))
        Upload(TERRAIN_MATERIAL_WEIGHTS, compressed, SampleRegion::Whole(compressed->size));
    else
        Print("Warning: Failed to convert to BC7 format. Load the ISPC texture compression plugin for more compressed "
              "terrain data");
}

Vec3 TerrainSurface::GetNormal(int x, int y, const Vec3& scale) const {
    if (!normalMap || scale != normalScale) return field.GetNormal(x, y, scale);
    const uint8_t* texel = normalMap->Data() + (x + y * field.size.x) * NORMAL_BYTES;
    const Vec2 tilt(DecodeNormal(texel[0]), DecodeNormal(texel[1]));
    return {tilt.x, std::sqrt(Max(1 - tilt.LengthSquared(), 0.0f)), tilt.y};
}

} // namespace BrelkEngine
