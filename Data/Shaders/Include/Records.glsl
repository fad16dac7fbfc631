// The shaders' side of Source/Classes/Rendering/GPURecords.h: the shared buffers, the push constants of scene draws,
// and functions that unpack their records. Define NO_DRAW_CONSTANTS first in a shader that has push constants of its own.
#ifndef RECORDS_GLSL
#define RECORDS_GLSL

const uint NODE_MARKED = 1u;
const uint NODE_STATIC = 2u;
const uint NODE_UNIT_SCALE = 4u;
const uint NODE_LINKED = 8u;
const uint NODE_PARTICLES = 16u;
const uint NODE_PROBE = 128u;

const uint MATERIAL_TRANSPARENT = 2u;
const uint MATERIAL_TWO_CHANNEL_NORMALS = 4u;
const uint MATERIAL_SECOND_BLEND = 8u;

const int RENDER_DEFER_INDIRECT_LIGHTING = 1;
const int RENDER_FINAL = 2;
const int RENDER_NORMAL = 4;
const int RENDER_METALLIC_ROUGHNESS = 8;
const int RENDER_ALBEDO = 16;
const int RENDER_VIEW_POSITION = 32;

const int PROJECTION_ORTHOGRAPHIC = 1;
const int PROJECTION_PERSPECTIVE = 2;

const int LIGHT_PROBE = 0;
const int LIGHT_SPOT = 1;
const int LIGHT_BOX = 3;
const int LIGHT_POINT = 4;
const int LIGHT_DIRECTIONAL = 5;

const ivec3 LIGHT_GRID_SIZE = ivec3(16, 8, 24);
const float LIGHT_GRID_DEPTH_POWER = 0.55;
const int DRAW_BLOCK_WORDS = 16;

struct Material {
    vec4 color;
    vec3 emission;
    uint flags;
    vec4 specularColor;
    vec4 reserved0[2];
    float metalness;
    float roughness;
    float reserved1;
    float extraScale;
    vec3 mappingFactor;
    uint decodedTextures; // bit i: colorTextures gives linear light for texture i
    float refractionIndex;
    float refractionStrength;
    vec2 displacement;        // amount, offset
    int textures[32];         // -1 for none
    vec4 textureMappings[16]; // scale in xy, offset in zw
    vec4 reserved3;
    ivec2 textureSize;
    ivec2 reserved4;
};

layout(std430, set = 0, binding = 0) readonly buffer DrawDataBuffer { uint drawData[]; };
layout(std430, set = 0, binding = 1) readonly buffer NodeBuffer { uvec4 nodeRows[]; }; // four rows to a node id
layout(std430, set = 0, binding = 2) readonly buffer MaterialBuffer { Material materials[]; };
layout(std430, set = 0, binding = 3) readonly buffer LightGridBuffer { int lightGrid[]; };
layout(std430, set = 0, binding = 4) readonly buffer PrimitiveBuffer { uvec4 primitives[]; }; // flags, parameter bytes

#ifndef NO_DRAW_CONSTANTS
layout(push_constant) uniform DrawConstants {
    int camera;
    int skeletonTexture;
    int lightGridOffset; // -1 for the view of a light
    int previousSkeletonTexture; // the same one while no bone moves
    int renderFlags;
    int reserved0[2];
    int transparent;
    ivec2 targetSize;
    int face;
    int projectionMode;
    vec4 viewport;
    float gamma;
    int linearMaps; // bit i: environment map i holds linear light, not sRGB values
    int reserved1[2];
    float tessellation;
    int depthTexture;
    ivec2 cameraIndices;
    vec3 detailEye; // see PixelsPerUnit()
    float detailScale;
    int detailProjection;
} draw;
#endif

// The 16 bytes at a byte offset of a node's record.
uvec4 RecordWords(int node, int offset) { return nodeRows[node * 4 + offset / 16]; }
ivec4 RecordInts(int node, int offset) { return ivec4(RecordWords(node, offset)); }
vec4 RecordFloats(int node, int offset) { return uintBitsToFloat(RecordWords(node, offset)); }

mat4 RecordMatrix(int node, int offset) {
    return mat4(RecordFloats(node, offset), RecordFloats(node, offset + 16), RecordFloats(node, offset + 32),
                RecordFloats(node, offset + 48));
}

// Draw data. `block` is gl_BaseInstance and `instance` is gl_InstanceIndex.

int DrawWord(int position) { return int((drawData[position >> 1] >> ((position & 1) * 16)) & 0xFFFFu); }
int DrawMaterial(int block) { return DrawWord(block); }
int DrawSurface(int block) { return DrawWord(block + 1); }
int DrawNode(int instance) { return DrawWord(instance + DRAW_BLOCK_WORDS); }

// 0 for a mesh without primitive records.
uint DrawFirstPrimitive(int block) { return drawData[block / 2 + 4]; }

void DrawBounds(int block, out vec3 lower, out vec3 upper) {
    vec2 middle = unpackHalf2x16(drawData[block / 2 + 2]);
    lower = vec3(unpackHalf2x16(drawData[block / 2 + 1]), middle.x);
    upper = vec3(middle.y, unpackHalf2x16(drawData[block / 2 + 3]));
}

// The world, which has node id 0.

int WorldTime() { return RecordInts(0, 0).x; } // milliseconds
float WorldInterpolation() { return RecordFloats(0, 0).y; } // the share of the way from the last update to the latest
vec3 WorldAmbientLight() { return RecordFloats(0, 16).rgb; }
float WorldFactor() { return RecordFloats(0, 48).w; }

const int ENVIRONMENT_BACKGROUND = 0;
const int ENVIRONMENT_DIFFUSE = 1;
const int ENVIRONMENT_SPECULAR = 2;
const int ENVIRONMENT_BRDF_TABLE = 3;

// A cube texture, but for the BRDF table; -1 when not set.
int WorldEnvironmentMap(int index) { return RecordInts(0, 32 + index / 4 * 16)[index % 4]; }

// Nodes.

vec3 NodePosition(int node) { return RecordFloats(node, 48).xyz; }
uint NodeFlags(int node) { return RecordWords(node, 48).w >> 24; }

mat4 NodeMatrix(int node) {
    vec3 x = RecordFloats(node, 0).xyz;
    vec3 y = RecordFloats(node, 16).xyz;
    vec3 z = cross(x, y) * RecordFloats(node, 32).x;
    uint ownAxis = RecordWords(node, 48).w & 0xFFFFu; // the slot of a Z axis that leans, or 0
    if (ownAxis != 0u) z = RecordFloats(int(ownAxis), 0).xyz;
    return mat4(vec4(x, 0), vec4(y, 0), vec4(z, 0), vec4(NodePosition(node), 1));
}

// r, g and b reach up to 8.
vec4 NodeColor(int node) {
    vec3 range = (unpackUnorm4x8(RecordWords(node, 16).w).rgb * 255.0 + 1.0) / 32.0;
    return unpackUnorm4x8(RecordWords(node, 0).w) * vec4(range, 1);
}

// Scale in xy, offset in zw.
vec4 NodeTextureMapping(int node) {
    vec4 bytes = unpackUnorm4x8(RecordWords(node, 32).z);
    return vec4((bytes.zw * 255.0 + 1.0) / 16.0, bytes.xy);
}

// With NODE_LINKED another node's id and two integers: for a terrain patch its terrain, column and row.
int NodeLink(int node) { return RecordInts(node, 32).y; }
ivec2 NodeLinkData(int node) { return ivec2(RecordInts(node, 0).w, RecordInts(node, 16).w); }

bool NodeIsClipped(int node) { return RecordWords(node, 32).w != 0u; }

// Left, top, right and bottom in pixels of the target.
ivec4 NodeClipRegion(int node) {
    uvec2 corners = RecordWords(node, 32).yw;
    return ivec4(corners.x & 0xFFFFu, corners.x >> 16, corners.y & 0xFFFFu, corners.y >> 16);
}

// The row of the skeleton texture, or -1.
int NodeSkeleton(int node) {
    bool taken = NodeIsClipped(node) || (NodeFlags(node) & (NODE_LINKED | NODE_PARTICLES)) != 0u;
    return taken ? -1 : NodeLink(node);
}

// Terrains.

ivec2 TerrainResolution(int terrain) { return RecordInts(terrain, 64).xy; }
int TerrainPatchSize(int terrain) { return RecordInts(terrain, 64).z; }

// The scale that the normal map was computed for.
vec3 TerrainNormalScale(int terrain) { return RecordFloats(terrain, 80).xyz; }

// A material index, or -1.
int TerrainMaterial(int terrain, int layer) { return RecordInts(terrain, 128 + layer / 4 * 16)[layer % 4]; }

// Cameras and lights. Projections give y downwards and depth from -1 to 1.

vec2 CameraCorner(int camera) { return RecordFloats(camera, 80).xy; } // of the viewport, in pixels of the target
vec2 CameraRange(int camera) { return RecordFloats(camera, 96).xy; }
float CameraZoom(int camera) { return RecordFloats(camera, 96).z; }
float CameraGamma(int camera) { return RecordFloats(camera, 96).w; }
mat4 CameraView(int camera) { return RecordMatrix(camera, 192); }
mat4 CameraCullingView(int camera) { return RecordMatrix(camera, 256); }

// `face` is 0, or for point lights and probes 0 to 5: +X, -X, +Y, -Y, +Z, -Z.
mat4 CameraProjectionView(int camera, int face) { return RecordMatrix(camera, 320 + face * 64); }

// Lights. Position, axes and colour are those of the node.

int LightKind(int light) { return RecordInts(light, 720).y; }
vec2 LightRange(int light) { return RecordFloats(light, 704).xy; }

// Spot: the cosines of the outer and inner angle. Box and probe: width and height.
vec2 LightShape(int light) { return RecordFloats(light, 704).zw; }
int LightRenderMode(int light) { return RecordInts(light, 720).w; }
int LightShadowQuality(int light) { return RecordInts(light, 752).z; }

// -1 without shadows. The map was drawn with CameraProjectionView() of the light, over LightCapturedRange().
int LightShadowTexture(int light) { return RecordInts(light, 736).x; }
vec2 LightCapturedRange(int light) { return RecordFloats(light, 736).zw; }

// The world matrix when the shadow map was drawn; its inverse for spot and box lights.
mat4 LightCapturedMatrix(int light) { return RecordMatrix(light, 768); }

// The node ids of the box lights that hold a directional light's shadows, nearest first; -1 for none.
ivec4 LightCascades(int light) { return RecordInts(light, 320); }

// Cube textures; -1 until the probe has been captured. A probe fills the unit cube of its node matrix.
int ProbeSpecularTexture(int probe) { return RecordInts(probe, 736).x; }
int ProbeDiffuseTexture(int probe) { return RecordInts(probe, 752).x; }
vec3 ProbeEvenFaceValues(int probe) { return RecordFloats(probe, 1344).xyz; }
vec3 ProbeOddFaceValues(int probe) { return RecordFloats(probe, 1360).xyz; }

#ifndef NO_DRAW_CONSTANTS

// The lights lightGrid[x] up to but not including lightGrid[y], as node ids.
ivec2 LightGridEntry(int entry) {
    if (draw.lightGridOffset < 0) return ivec2(0);
    int position = lightGrid[draw.lightGridOffset + entry];
    if (position < 0) return ivec2(0);
    position += draw.lightGridOffset;
    return ivec2(position + 1, position + 1 + lightGrid[position]);
}

ivec2 DirectionalLights() { return LightGridEntry(0); }

// The probes, spot, box and point lights, in this order, that may reach a point of the world.
ivec2 LightsNear(vec3 position) {
    vec3 seen = (CameraCullingView(draw.camera) * vec4(position, 1)).xyz;
    vec2 range = CameraRange(draw.camera);
    vec2 screen = seen.xy * CameraZoom(draw.camera) / draw.viewport.zw;
    float depth = (seen.z - range.x) / (range.y - range.x);
    if (draw.projectionMode == PROJECTION_PERSPECTIVE) {
        screen *= 0.5 * draw.viewport.w / max(seen.z, 1e-6);
        depth = seen.z / range.y;
    }
    vec3 fraction = vec3(screen + 0.5, pow(max(depth, 1e-9), LIGHT_GRID_DEPTH_POWER));
    ivec3 cell = ivec3(clamp(fraction * vec3(LIGHT_GRID_SIZE), vec3(0), vec3(LIGHT_GRID_SIZE - 1)));
    return LightGridEntry(1 + cell.x + LIGHT_GRID_SIZE.x * (cell.y + LIGHT_GRID_SIZE.y * cell.z));
}

#endif
#endif
