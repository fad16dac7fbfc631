#ifndef SHADOWS_GLSL
#define SHADOWS_GLSL
#include "Bindings.glsl"
#include "Records.glsl"

// The outer share of a cascade, across which it fades into the next.
const float CASCADE_BORDER = 0.1;

int CubeFace(vec3 direction) {
    vec3 size = abs(direction);
    if (size.x >= size.y && size.x >= size.z) return direction.x > 0.0 ? 0 : 1;
    if (size.y >= size.z) return direction.y > 0.0 ? 2 : 3;
    return direction.z > 0.0 ? 4 : 5;
}

// Where a shadow map of `size` texels shows the point, and its depth there.
vec3 FindInShadowMap(mat4 projection, vec3 position, vec3 normal, float size) {
    // Stepping off the surface by one texel's width keeps it from shadowing itself at grazing angles.
    vec4 clip = projection * vec4(position, 1);
    float texelWidth = 2.0 * clip.w / (size * length(vec3(projection[0].x, projection[1].x, projection[2].x)));
    clip += projection * vec4(normal * texelWidth, 0);
    vec3 point = clip.xyz / clip.w * 0.5 + 0.5;
    return vec3(point.xy, min(point.z, 1.0));
}

// The share of taps * taps bilinear comparisons, one texel apart, that find the point lit. Together they weigh the
// texels by how far a box of that many texels covers them, so one lookup can take two texels in each direction.
#define FILTER_SHADOW(taps, size, point, COMPARE)                                                           \
    vec2 corner = point.xy * size - 0.5 * taps, firstTexel = floor(corner), start = corner - firstTexel;    \
    float lit = 0.0;                                                                                        \
    for (int y = 0; y <= taps; y += 2) {                                                                    \
        for (int x = 0; x <= taps; x += 2) {                                                                \
            vec2 pair = vec2(x, y), end = min(start + taps, pair + 2.0);                                    \
            vec2 weight = max(end - max(start, pair), 1e-6), second = max(end - pair - 1.0, 0.0);           \
            vec3 tap = vec3((firstTexel + pair + 0.5 + second / weight) / size, point.z);                   \
            lit += weight.x * weight.y * COMPARE;                                                           \
        }                                                                                                   \
    }                                                                                                       \
    return lit / (taps * taps);

// For a map that is the same for every pixel of the draw, which spares the GPU a pass for each map in use.
float FilterSunShadow(int map, mat4 projection, vec3 position, vec3 normal, int taps) {
    float size = textureSize(shadowMaps[map], 0).x;
    vec3 point = FindInShadowMap(projection, position, normal, size);
    FILTER_SHADOW(taps, size, point, textureLod(shadowMaps[map], tap, 0.0))
}

float FilterFlatShadow(int map, mat4 projection, vec3 position, vec3 normal, int taps) {
    float size = textureSize(shadowMaps[nonuniformEXT(map)], 0).x;
    vec3 point = FindInShadowMap(projection, position, normal, size);
    FILTER_SHADOW(taps, size, point, textureLod(shadowMaps[nonuniformEXT(map)], tap, 0.0))
}

float FilterCubeShadow(int map, int face, mat4 projection, vec3 position, vec3 normal, int taps) {
    float size = textureSize(cubeShadowMaps[nonuniformEXT(map)], 0).x;
    vec3 point = FindInShadowMap(projection, position, normal, size);
    FILTER_SHADOW(taps, size, point,
                  textureGrad(cubeShadowMaps[nonuniformEXT(map)], vec4(tap.xy, face, tap.z), vec2(0), vec2(0)))
}

int ShadowTaps(int light) { return clamp(LightShadowQuality(light), 1, 4); }

// 1 where the light of a spot, box or point light arrives, 0 in its shadow.
float LightVisibility(int light, int kind, vec3 position, vec3 normal) {
    int map = LightShadowTexture(light);
    if (map < 0) return 1.0;
    if (kind != LIGHT_POINT)
        return FilterFlatShadow(map, CameraProjectionView(light, 0), position, normal, ShadowTaps(light));
    int face = CubeFace(position - LightCapturedMatrix(light)[3].xyz);
    return FilterCubeShadow(map, face, CameraProjectionView(light, face), position, normal, ShadowTaps(light));
}

// The same for a directional light, which asks its cascades, nearest first.
float SunVisibility(int light, vec3 position, vec3 normal) {
    ivec4 cascades = LightCascades(light);
    float lit = 0.0, undecided = 1.0;
    for (int i = 0; i < 4 && cascades[i] >= 0 && undecided > 0.0; ++i) {
        int map = LightShadowTexture(cascades[i]);
        if (map < 0) continue;
        mat4 projection = CameraProjectionView(cascades[i], 0);
        vec2 fromCentre = abs((projection * vec4(position, 1)).xy);
        float share = undecided * clamp((0.99 - max(fromCentre.x, fromCentre.y)) / CASCADE_BORDER, 0.0, 1.0);
        if (share == 0.0) continue;
        lit += share * FilterSunShadow(map, projection, position, normal, ShadowTaps(cascades[i]));
        undecided -= share;
    }
    return lit + undecided;
}

#endif
