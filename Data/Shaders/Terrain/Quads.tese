#version 460
#extension GL_GOOGLE_include_directive : require
// Places the vertices of a terrain's split quads, and lifts them by the displacement maps of the painted materials.
#include "Terrain.glsl"

layout(quads, equal_spacing, ccw) in;
layout(location = 0) in GridPoint corners[];
#define VARYING out
#include "TerrainVaryings.glsl"
invariant gl_Position;

// Points are rounded to this fraction of a cell, so that quads of different sizes compute the very same ones.
const float POINT_STEPS = 4.0;

float Displacement(Terrain terrain, vec2 point) {
    ivec4 layers;
    vec4 weights;
    LayersAt(terrain, point, layers, weights);
    float sum = 0.0;
    for (int i = 0; i < TERRAIN_LAYERS; ++i) {
        int layer = layers[i];
        if (weights[i] == 0.0 || !HasTexture(layer, TEXTURE_DISPLACEMENT)) continue;
        int map = materials[layer].textures[TEXTURE_DISPLACEMENT];
        vec2 texCoords = MapTexCoords(layer, TEXTURE_DISPLACEMENT, LayerTexCoords(terrain, layer, point));
        float height = textureLod(textures[nonuniformEXT(map)], texCoords, 0.0).r;
        sum += weights[i] * (height * materials[layer].displacement.x + materials[layer].displacement.y);
    }
    return sum;
}

void main() {
    Terrain terrain = corners[0].terrain;
    vec2 point = mix(mix(corners[0].point, corners[1].point, gl_TessCoord.x),
                     mix(corners[3].point, corners[2].point, gl_TessCoord.x), gl_TessCoord.y);
    point = round(point * POINT_STEPS) / POINT_STEPS;
    vec3 position = GridToWorld(terrain, point, HeightAt(terrain, point));
    position += NormalAt(terrain, point) * Displacement(terrain, point);

    gl_Position = ToClipSpace(position, 0);
    fragment.position = position;
    fragment.point = point;
    fragment.node = terrain.node;
    fragment.material = terrain.material;
}
