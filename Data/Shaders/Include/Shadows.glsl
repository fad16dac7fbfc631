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

// The share of taps * taps bilinear comparisons, one texel apart, that find the point lit. `face` is -1 for a flat map.
float FilterShadow(int map, int face, mat4 projection, vec3 position, vec3 normal, int taps) {
    float size = face < 0 ? textureSize(shadowMaps[nonuniformEXT(map)], 0).x
                          : textureSize(cubeShadowMaps[nonuniformEXT(map)], 0).x;

    // Stepping off the surface by one texel's width keeps it from shadowing itself at grazing angles.
    vec4 clip = projection * vec4(position, 1);
    float texelWidth = 2.0 * clip.w / (size * length(vec3(projection[0].x, projection[1].x, projection[2].x)));
    clip += projection * vec4(normal * texelWidth, 0);
    vec3 point = clip.xyz / clip.w * 0.5 + 0.5;
    point.z = min(point.z, 1.0);

    float lit = 0.0;
    for (int i = 0; i < taps * taps; ++i) {
        vec2 tap = point.xy + (vec2(i % taps, i / taps) - 0.5 * (taps - 1)) / size;
        if (face < 0)
            lit += textureLod(shadowMaps[nonuniformEXT(map)], vec3(tap, point.z), 0.0);
        else
            lit += textureGrad(cubeShadowMaps[nonuniformEXT(map)], vec4(tap, face, point.z), vec2(0), vec2(0));
    }
    return lit / (taps * taps);
}

// 1 where the light arrives, 0 in its shadow. A directional light asks its cascades, nearest first; any other itself.
float LightVisibility(int light, int kind, vec3 position, vec3 normal) {
    ivec4 views = kind == LIGHT_DIRECTIONAL ? LightCascades(light) : ivec4(light, -1, -1, -1);
    float lit = 0.0, undecided = 1.0;
    for (; views.x >= 0 && undecided > 0.0; views = ivec4(views.yzw, -1)) {
        int map = LightShadowTexture(views.x);
        if (map < 0) continue;
        int face = kind == LIGHT_POINT ? CubeFace(position - LightCapturedMatrix(light)[3].xyz) : -1;
        mat4 projection = CameraProjectionView(views.x, max(face, 0));

        float share = undecided;
        if (kind == LIGHT_DIRECTIONAL) {
            vec2 fromCentre = abs((projection * vec4(position, 1)).xy);
            share *= clamp((0.99 - max(fromCentre.x, fromCentre.y)) / CASCADE_BORDER, 0.0, 1.0);
            if (share == 0.0) continue;
        }
        lit += share * FilterShadow(map, face, projection, position, normal, clamp(LightShadowQuality(views.x), 1, 4));
        undecided -= share;
    }
    return lit + undecided;
}

#endif
