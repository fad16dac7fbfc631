#ifndef MATERIAL_GLSL
#define MATERIAL_GLSL
#include "Bindings.glsl"
#include "Records.glsl"

const int TEXTURE_BASE = 0;
const int TEXTURE_NORMAL = 1;
const int TEXTURE_METALLIC_ROUGHNESS = 2;
const int TEXTURE_DISPLACEMENT = 3;
const int TEXTURE_EMISSION = 4;
const int TEXTURE_OCCLUSION = 6;

const float ALPHA_CUTOFF = 0.5;

bool HasTexture(int material, int slot) { return materials[material].textures[slot] >= 0; }

vec2 MapTexCoords(int material, int slot, vec2 texCoords) {
    vec4 mapping = materials[material].textureMappings[slot];
    return texCoords * mapping.xy + mapping.zw;
}

#endif
