// Blends the materials painted on a terrain, as PBR.json would show them. Define MASKED to cut out the holes.
#include "Lighting.glsl"
#include "Terrain.glsl"

#define VARYING in
#include "TerrainVaryings.glsl"

// Less than one step of the weight map.
const float MIN_WEIGHT = 0.003;

// The weighted sum of the layers so far.
struct Blend {
    vec3 color;
    vec3 tilt;
    vec3 emission;
    float metalness;
    float roughness;
    float occlusion;
};

// Neighbouring pixels may have other layers, so the derivatives are taken beforehand.
struct Footprint {
    vec2 texCoords, dx, dy;
};

vec4 SampleLayer(int layer, int slot, Footprint at, vec4 fallback) {
    int map = materials[layer].textures[slot];
    if (map < 0) return fallback;
    vec2 scale = materials[layer].textureMappings[slot].xy;
    return textureGrad(textures[nonuniformEXT(map)], MapTexCoords(layer, slot, at.texCoords), at.dx * scale,
                       at.dy * scale);
}

void AddLayer(inout Blend blend, int layer, float weight, Footprint at) {
    vec3 tilt = SampleLayer(layer, TEXTURE_NORMAL, at, vec4(0.5, 0.5, 1, 1)).xyz * 2.0 - 1.0;
    if ((materials[layer].flags & MATERIAL_TWO_CHANNEL_NORMALS) != 0u)
        tilt.z = sqrt(max(1.0 - dot(tilt.xy, tilt.xy), 0.0));
    vec4 reflection = SampleLayer(layer, TEXTURE_METALLIC_ROUGHNESS, at, vec4(1));

    blend.color += weight * materials[layer].color.rgb * ToLinear(SampleLayer(layer, TEXTURE_BASE, at, vec4(1)).rgb);
    blend.tilt += weight * tilt;
    blend.emission += weight * materials[layer].emission * ToLinear(SampleLayer(layer, TEXTURE_EMISSION, at, vec4(1)).rgb);
    blend.metalness += weight * materials[layer].metalness * reflection.b;
    blend.roughness += weight * materials[layer].roughness * reflection.g;
    blend.occlusion += weight * SampleLayer(layer, TEXTURE_OCCLUSION, at, vec4(1)).r;
}

Blend BlendLayers(Terrain terrain) {
    vec2 dx = dFdx(fragment.point), dy = dFdy(fragment.point);
    ivec4 layers;
    vec4 weights;
    LayersAt(terrain, fragment.point, layers, weights);

    // What is not painted has the plain values of the terrain's own material.
    float bare = max(1.0 - dot(weights, vec4(1)), 0.0);
    int own = terrain.material;
    Blend blend = Blend(bare * materials[own].color.rgb, vec3(0, 0, bare), bare * materials[own].emission,
                        bare * materials[own].metalness, bare * materials[own].roughness, bare);

    for (; any(greaterThan(weights, vec4(MIN_WEIGHT))); weights = vec4(weights.yzw, 0), layers = layers.yzwx) {
        if (weights.x <= MIN_WEIGHT) continue;
        Footprint at = Footprint(LayerTexCoords(terrain, layers.x, fragment.point),
                                 LayerTexCoords(terrain, layers.x, dx), LayerTexCoords(terrain, layers.x, dy));
        AddLayer(blend, layers.x, weights.x, at);
    }
    return blend;
}

void main() {
    Terrain terrain = Terrain(fragment.node, fragment.material);
    Blend blend = BlendLayers(terrain);
#ifdef MASKED
    if (IsHole(terrain, fragment.point)) discard;
#endif

    vec3 normal = NormalAt(terrain, fragment.point);
    mat4 matrix = NodeMatrix(terrain.node);
    vec3 forward = normalize(matrix[2].xyz - normal * dot(normal, matrix[2].xyz));
    vec3 right = cross(normal, forward) * Handedness(matrix);
    Surface surface;
    surface.position = fragment.position;
    surface.geometricNormal = normal;
    surface.normal = normalize(mat3(right, forward, normal) * vec3(blend.tilt.xy, max(blend.tilt.z, 1e-3)));
    surface.roughness = blend.roughness;
    surface.occlusion = blend.occlusion;
    surface.emission = blend.emission;
    surface.alpha = 1.0;
    SetMetallicColor(surface, blend.color, blend.metalness);
    WriteLit(surface, terrain.material);
}
