// The inputs of a model's fragment shader, and its material's textures. Define MASKED for the alpha test.
#ifndef FRAGMENT_GLSL
#define FRAGMENT_GLSL
#include "Color.glsl"
#include "Material.glsl"

#define VARYING in
#include "Varyings.glsl"

// White when the slot is empty.
vec4 SampleTexture(int slot) {
    int map = materials[fragment.material].textures[slot];
    if (map < 0) return vec4(1);
    return texture(textures[map], MapTexCoords(fragment.material, slot, fragment.texCoords));
}

// The same for a texture that holds a colour, which is returned as linear light.
vec4 SampleColor(int slot) {
    int map = materials[fragment.material].textures[slot];
    if (map < 0) return vec4(1);
    vec4 texel = texture(colorTextures[map], MapTexCoords(fragment.material, slot, fragment.texCoords));
    bool isDecoded = (materials[fragment.material].decodedTextures & 1u << slot) != 0u;
    return isDecoded ? texel : vec4(ToLinear(texel.rgb), texel.a);
}

// A region is measured in pixels of the target or, with CLIPPED_IN_WORLD, on the X and Y axes of the world.
bool IsOutsideClipRegion() {
#ifdef CLIPPED_IN_WORLD
    vec2 point = fragment.position.xy;
#else
    vec2 point = gl_FragCoord.xy - draw.viewport.xy + CameraCorner(draw.camera);
#endif
    if (!NodeIsClipped(fragment.node)) return false;
    vec4 region = vec4(NodeClipRegion(fragment.node));
    return any(lessThan(point, region.xy)) || any(greaterThan(point, region.zw));
}

// Call it after the last texture has been sampled.
void ApplyMask(float alpha) {
#ifdef MASKED
    if (alpha < ALPHA_CUTOFF) discard;
#endif
}

// Of the side that is seen.
vec3 GeometricNormal() { return normalize(gl_FrontFacing ? fragment.normal : -fragment.normal); }

// Vertices carry no tangents, so the frame comes from how the texture coordinates run across the surface. In the
// map, red points right and green up.
vec3 PerturbNormal(vec3 normal, vec3 tilt, vec3 position, vec2 texCoords) {
    vec3 dx = dFdx(position), dy = dFdy(position);
    vec2 duvx = dFdx(texCoords), duvy = dFdy(texCoords);
    float orientation = sign(duvx.x * duvy.y - duvx.y * duvy.x);
    vec3 right = (dx * duvy.y - dy * duvx.y) * orientation;
    vec3 down = (dy * duvx.x - dx * duvy.x) * orientation;
    right -= normal * dot(normal, right);
    down -= normal * dot(normal, down);
    right *= inversesqrt(max(dot(right, right), 1e-36));
    down *= inversesqrt(max(dot(down, down), 1e-36));
    return normalize(right * tilt.x - down * tilt.y + normal * max(tilt.z, 1e-3));
}

vec3 MappedNormal() {
    if (!HasTexture(fragment.material, TEXTURE_NORMAL)) return GeometricNormal();
    vec3 tilt = SampleTexture(TEXTURE_NORMAL).xyz * 2.0 - 1.0;
    if ((materials[fragment.material].flags & MATERIAL_TWO_CHANNEL_NORMALS) != 0u)
        tilt.z = sqrt(max(1.0 - dot(tilt.xy, tilt.xy), 0.0));
    if (!gl_FrontFacing) tilt.xy = -tilt.xy;
    vec2 texCoords = MapTexCoords(fragment.material, TEXTURE_NORMAL, fragment.texCoords);
    return PerturbNormal(GeometricNormal(), tilt, fragment.position, texCoords);
}

#endif
