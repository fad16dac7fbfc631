// Reads a terrain's data textures. A point of the grid is measured in cells from the first sample.
#ifndef TERRAIN_GLSL
#define TERRAIN_GLSL
#include "Geometry.glsl"

// The slots of the terrain's own material.
const int TERRAIN_NORMALS = 1;
const int TERRAIN_HOLES = 2;
const int TERRAIN_HEIGHTS = 3;
const int TERRAIN_MATERIAL_NUMBERS = 6;
const int TERRAIN_MATERIAL_WEIGHTS = 7;

const int TERRAIN_LAYERS = 4;

struct Terrain {
    int node;
    int material;
};

// What a vertex of a flat patch mesh stands for.
struct GridPoint {
    vec2 point;
    Terrain terrain;
};

int TerrainTexture(Terrain terrain, int slot) { return materials[terrain.material].textures[slot]; }
ivec2 ClampToGrid(Terrain terrain, ivec2 cell) { return clamp(cell, ivec2(0), TerrainResolution(terrain.node) - 1); }

float SampleHeight(Terrain terrain, ivec2 at) {
    int map = TerrainTexture(terrain, TERRAIN_HEIGHTS);
    return map < 0 ? 0.0 : texelFetch(textures[map], ClampToGrid(terrain, at), 0).r;
}

// On the triangles that picks and bodies meet.
float HeightAt(Terrain terrain, vec2 point) {
    ivec2 cell = ivec2(point);
    vec2 f = point - vec2(cell);
    float side = SampleHeight(terrain, cell + (f.x >= f.y ? ivec2(1, 0) : ivec2(0, 1)));
    return SampleHeight(terrain, cell) * (1.0 - max(f.x, f.y)) + side * abs(f.x - f.y) +
           SampleHeight(terrain, cell + 1) * min(f.x, f.y);
}

// With the terrain's matrix, not the patch's, so that neighbours agree on their shared vertices to the last bit.
vec3 GridToWorld(Terrain terrain, vec2 point, float height) {
    vec2 local = point - vec2(TerrainResolution(terrain.node) / 2);
    return (NodeMatrix(terrain.node) * vec4(local.x, height, local.y, 1)).xyz;
}

// In the world.
vec3 NormalAt(Terrain terrain, vec2 point) {
    vec3 normal = vec3(0, 1, 0);
    int map = TerrainTexture(terrain, TERRAIN_NORMALS);
    if (map >= 0) {
        vec2 tilt = textureLod(textures[map], (point + 0.5) / vec2(TerrainResolution(terrain.node)), 0.0).rg * 2.0 - 1.0;
        normal = vec3(tilt.x, sqrt(max(1.0 - dot(tilt, tilt), 1e-4)), tilt.y) * TerrainNormalScale(terrain.node);
    }
    return normalize(NormalMatrix(NodeMatrix(terrain.node)) * normal);
}

bool IsHole(Terrain terrain, vec2 point) {
    int map = TerrainTexture(terrain, TERRAIN_HOLES);
    return map >= 0 && texelFetch(textures[map], ClampToGrid(terrain, ivec2(point)), 0).r > 0.5;
}

// The materials painted at a point. Their weights add up to 1 at most; an unused entry has weight 0.
void LayersAt(Terrain terrain, vec2 point, out ivec4 layers, out vec4 weights) {
    layers = ivec4(-1);
    weights = vec4(0);
    int numberMap = TerrainTexture(terrain, TERRAIN_MATERIAL_NUMBERS);
    int weightMap = TerrainTexture(terrain, TERRAIN_MATERIAL_WEIGHTS);
    if (numberMap < 0 || weightMap < 0) return;

    // Each cell has four texels of its own, for its corners, and the filter blends between just those.
    vec2 size = vec2(TerrainResolution(terrain.node));
    point = clamp(point, vec2(0), size - 1.0);
    ivec4 numbers = ivec4(texelFetch(unsignedTextures[numberMap], ivec2(point), 0));
    weights = textureLod(textures[weightMap], (floor(point) + point + 0.5) / (2.0 * size), 0.0);
    for (int i = 0; i < TERRAIN_LAYERS; ++i) {
        if (numbers[i] > 0) layers[i] = TerrainMaterial(terrain.node, numbers[i] - 1);
        if (layers[i] < 0) weights[i] = 0.0;
    }
    weights /= max(dot(weights, vec4(1)), 1.0);
}

// A layer's textures repeat once per unit of the world, times its mapping scale. Seen from above with +Z up, they stand
// upright. The mapping is linear, so it serves for derivatives too.
vec2 LayerTexCoords(Terrain terrain, int layer, vec2 point) {
    mat4 matrix = NodeMatrix(terrain.node);
    return point * vec2(length(matrix[0].xyz), -length(matrix[2].xyz)) * materials[layer].mappingFactor.xy;
}

#endif
