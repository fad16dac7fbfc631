#pragma once

#include "Classes/Images/TextureFormat.h"
#include "Classes/Math/Mat4.h"

#include <array>
#include <cstddef>
#include <cstdint>

// What the rendering thread gives shaders in buffers and push constants; the culling thread's part is in DrawRecords.h.
// Data/Shaders/Include/Records.glsl is the other side of these layouts, and Docs/Shaders.md describes them.

namespace BrelkEngine::Render {

inline constexpr int NODE_SLOT_SIZE = 64;

/// Draw data holds node ids and material indices in 16 bits.
inline constexpr int MAX_NODE_IDS = 65536;
inline constexpr int MAX_MATERIALS = 65536;

/// Bytes of one skeleton, which is one row of the skeleton texture: 256 bones of two RGBA16F texels each.
inline constexpr int SKELETON_ROW_SIZE = 4096;

inline constexpr int ENVIRONMENT_MAP_COUNT = 7;
inline constexpr int MATERIAL_TEXTURE_COUNT = 32;
inline constexpr int MATERIAL_MAPPING_COUNT = 16;
inline constexpr int TERRAIN_MATERIAL_COUNT = 256;
inline constexpr int SHADOW_CASCADE_COUNT = 4;

/// The low bytes of four integers, r lowest.
constexpr uint32_t PackBytes(int r, int g, int b, int a) {
    return uint32_t(r & 255) | uint32_t(g & 255) << 8 | uint32_t(b & 255) << 16 | uint32_t(a & 255) << 24;
}

struct GPUVertex {
    Vec3 position;
    float seam = 0; ///< SeamFlags of the polygon corners that it stands for
    Vec2 texCoords;
    /// Skinned: the vertex colour in bytes, as r + 256 * g and b + 256 * a. Else the direction of the displacement, on
    /// an octahedron that is folded flat.
    Vec2 colorOrAxis;
    std::array<int8_t, 4> frame{};         ///< a Quat that turns +Z to the normal, as signed bytes
    std::array<uint8_t, 4> bonesOrColor{}; ///< skinned: bone indices, heaviest first; else the vertex colour
    std::array<uint8_t, 3> weights{};      ///< the fourth weight is what these leave of 1
    uint8_t displacement = 0;
};
static_assert(sizeof(GPUVertex) == 44 && offsetof(GPUVertex, texCoords) == 16 && offsetof(GPUVertex, frame) == 32);

struct GPUPrimitive {
    int32_t flags = 0;
    std::array<uint8_t, 4> param{};
    std::array<uint32_t, 2> reserved{};
};
static_assert(sizeof(GPUPrimitive) == 16);

struct WorldRecord {
    int32_t time = 0; ///< milliseconds since the world was made
    float interpolation = 1;
    std::array<uint32_t, 2> reserved{};
    Vec3 ambientLight;
    int32_t counter = 0;                                          ///< grows by one with each frame
    std::array<int32_t, ENVIRONMENT_MAP_COUNT> environmentMaps{}; ///< texture slots, -1 for none
    float factor = 1;
};
static_assert(sizeof(WorldRecord) == NODE_SLOT_SIZE && offsetof(WorldRecord, environmentMaps) == 32);

/// The top byte of NodeRecord::flags.
enum NodeFlags : uint32_t {
    NODE_MARKED = 1,
    NODE_STATIC = 2,
    NODE_UNIT_SCALE = 4,
    NODE_LINKED = 8, ///< a terrain, or a node whose `link` is another node's id
    NODE_PARTICLES = 16,
    NODE_PROBE = 128
};

inline constexpr int NODE_FLAGS_SHIFT = 24;

/// The first slot of every node. The Z axis is cross(xAxis, yAxis) * zScale. Where that is wrong, because the node
/// leans or is flat, the low 16 bits of `flags` are the id of another slot, which starts with the axis.
struct NodeRecord {
    Vec3 xAxis;
    uint32_t color = 0; ///< RGBA bytes; multiply r, g and b by their range
    Vec3 yAxis;
    uint32_t colorRange = 0; ///< one byte per channel: range = (byte + 1) / 32
    float zScale = 0;
    int32_t link = -1;           ///< skeleton id or linked node id; with clipping the top left corner, y << 16 | x
    uint32_t textureMapping = 0; ///< bytes: offset u, v (byte / 255), scale u, v ((byte + 1) / 16)
    uint32_t clipEnd = 0;        ///< bottom right corner of the clip region, 0 without clipping
    Vec3 position;
    uint32_t flags = 0; ///< NodeFlags << NODE_FLAGS_SHIFT, and the slot of the Z axis or 0
};
static_assert(sizeof(NodeRecord) == NODE_SLOT_SIZE && offsetof(NodeRecord, zScale) == 32);

/// What cameras and lights have in common. Projections give y downwards and depth from -1 to 1.
struct CameraRecord {
    NodeRecord node;
    int32_t firstCascade = -1;
    int32_t overrideMaterial = -1;
    int32_t reserved0 = -1;
    float voxelSize = 0;
    Vec4 viewport; ///< x, y, width, height as last set by the user
    Vec2 range;
    float zoom = 1;
    float gamma = 1;
    int32_t reserved1 = 0;
    int32_t cascadeCount = 0;
    std::array<int32_t, 13> reserved2{};
    int32_t relatedCamera = -1; ///< the first voxel cascade, or a cascade's parent
    int32_t reserved3 = 1;
    int32_t reserved4 = 0;
    int32_t maxCount = 500;
    int32_t timeBase = 0;
    Mat4 view;        ///< world to camera
    Mat4 cullingView; ///< world to camera at the time the light grid was built

    /// A camera fills the first two alike, a cube light all six. A directional light keeps the node ids of its
    /// cascades as bit patterns in the first row of the first.
    std::array<Mat4, CUBE_FACE_COUNT> projectionView;
};
static_assert(offsetof(CameraRecord, viewport) == 80 && offsetof(CameraRecord, cascadeCount) == 116);
static_assert(offsetof(CameraRecord, relatedCamera) == 172 && offsetof(CameraRecord, view) == 192);
static_assert(offsetof(CameraRecord, projectionView) == 320 && sizeof(CameraRecord) == 704);

enum LightRecordFlags : int32_t {
    LIGHT_FLAG_RENDER_MODE = 8,
    LIGHT_FLAG_DIRECTIONAL = 16,
    LIGHT_FLAG_SPOT = 32,
    LIGHT_FLAG_BOX = 128,
    LIGHT_FLAG_PROBE = 256
};

/// Only a probe owns the slots from `reserved1` on.
struct LightRecord {
    CameraRecord camera; ///< its `view` is the inverse of `capturedMatrix`
    Vec2 range;          ///< a probe has its depth in x
    Vec2 shape;          ///< spot: cosines of the outer and inner angle; box and probe: width and height
    float shadowSlot = -1;
    int32_t kind = 0;
    float coneZoom = 0; ///< spot: 1 / tan(outer angle)
    int32_t renderMode = 0;
    int32_t shadowTexture = -1; ///< slot of the shadow map, or of a probe's specular cube
    int32_t colorTexture = -1;  ///< slot of a probe's unfiltered capture
    Vec2 capturedRange;
    int32_t diffuseTexture = -1; ///< slot of a probe's diffuse cube
    int32_t reserved0 = 0;
    int32_t shadowQuality = 0;
    int32_t flags = 0;
    Mat4 capturedMatrix; ///< world matrix when the shadow was drawn; its inverse for spot and box lights
    std::array<int32_t, 128> reserved1{};
    Vec4 evenFaceValues; ///< a probe's faces 0, 2 and 4
    Vec4 oddFaceValues;  ///< a probe's faces 1, 3 and 5
    std::array<int32_t, 8> reserved2{};
};
static_assert(offsetof(LightRecord, kind) == 724 && offsetof(LightRecord, shadowTexture) == 736);
static_assert(offsetof(LightRecord, flags) == 764 && offsetof(LightRecord, capturedMatrix) == 768);
static_assert(offsetof(LightRecord, evenFaceValues) == 1344 && sizeof(LightRecord) == 22 * NODE_SLOT_SIZE);

struct TerrainRecord {
    NodeRecord node;
    iVec2 resolution{};    ///< in samples
    int32_t patchSize = 0; ///< in cells
    int32_t reserved0 = 0;
    Vec3 normalScale{}; ///< the scale that the normal map was computed for
    std::array<int32_t, 9> reserved1{};
    std::array<int32_t, TERRAIN_MATERIAL_COUNT> materials{}; ///< material indices, -1 for none
};
static_assert(sizeof(TerrainRecord) == 18 * NODE_SLOT_SIZE);

/// One particle; what the floats mean is between the game side and its shader.
using ParticleRecord = std::array<float, 16>;
static_assert(sizeof(ParticleRecord) == NODE_SLOT_SIZE);

enum MaterialFlags : uint32_t {
    MATERIAL_TRANSPARENT = 2,
    MATERIAL_TWO_CHANNEL_NORMALS = 4, ///< the shader rebuilds z of the normal map
    MATERIAL_SECOND_BLEND = 8
};

struct MaterialRecord {
    Vec4 color{1, 1, 1, 1};
    Vec3 emission;
    uint32_t flags = 0;
    Vec4 specularColor{1, 1, 1, 1};
    std::array<float, 8> reserved0{};
    float metalness = 0;
    float roughness = 1;
    float reserved1 = 0;
    float extraScale = 1;
    Vec3 mappingFactor{1, 1, 1};
    uint32_t decodedTextures = 0; ///< bit i: shaders get linear light from texture i, see RenderTexture::IsDecoded()
    float refractionIndex = 1.5f;
    float refractionStrength = 0.1f;
    Vec2 displacement{0.1f, 0.1f};                            ///< amount, offset
    std::array<int32_t, MATERIAL_TEXTURE_COUNT> textures{};   ///< texture slots, -1 for none
    std::array<Vec4, MATERIAL_MAPPING_COUNT> textureMappings; ///< scale u, v, offset u, v
    Vec4 reserved3;
    iVec2 textureSize; ///< of the first texture
    iVec2 reserved4;
};
static_assert(offsetof(MaterialRecord, metalness) == 80 && offsetof(MaterialRecord, refractionIndex) == 112);
static_assert(offsetof(MaterialRecord, textures) == 128 && offsetof(MaterialRecord, textureSize) == 528);
static_assert(sizeof(MaterialRecord) == 544);

enum RenderFlags : int32_t {
    RENDER_DEFER_INDIRECT_LIGHTING = 1,
    RENDER_FINAL = 2, ///< no post effect follows
    RENDER_NORMAL = 4,
    RENDER_METALLIC_ROUGHNESS = 8,
    RENDER_ALBEDO = 16,
    RENDER_VIEW_POSITION = 32
};

/// The push constants of every scene draw.
struct DrawConstants {
    int32_t camera = 0; ///< node id
    int32_t skeletonTexture = 0;
    int32_t lightGridOffset = -1; ///< start of the camera's grid in BUFFER_LIGHT_GRID; -1 for the view of a light
    int32_t previousSkeletonTexture = 0;
    int32_t renderFlags = 0;
    std::array<int32_t, 2> reserved0{};
    int32_t transparent = 0;
    iVec2 targetSize;
    int32_t face = 0;
    int32_t projectionMode = 0;
    Vec4 viewport;
    float gamma = 1;
    int32_t linearMaps = 0; ///< bit i: environment map i holds linear light, not sRGB values
    std::array<int32_t, 2> reserved1{};
    float tessellation = 0;
    int32_t depthTexture = -1;
    iVec2 cameraIndices;
    Vec3 detailEye;               ///< tessellation is judged from here; shadow cascades have their camera's place
    float detailScale = 0;        ///< pixels to a unit, in perspective at a distance of 1
    int32_t detailProjection = 0; ///< the projection mode that these two belong to
    std::array<int32_t, 3> reserved2{};
};
static_assert(offsetof(DrawConstants, targetSize) == 32 && offsetof(DrawConstants, gamma) == 64);
static_assert(offsetof(DrawConstants, tessellation) == 80 && sizeof(DrawConstants) == 128);

} // namespace BrelkEngine::Render
