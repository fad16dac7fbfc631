// Places the vertices of a split patch of CORNERS corners and lifts them by the material's displacement map.
#extension GL_EXT_multiview : require
#include "Geometry.glsl"

#if CORNERS == 3
layout(triangles, fractional_odd_spacing, cw) in;
#define BLEND(member) \
    (corners[0].member * gl_TessCoord.x + corners[1].member * gl_TessCoord.y + corners[2].member * gl_TessCoord.z)
#else
layout(quads, fractional_odd_spacing, ccw) in;
#define BLEND(member) \
    mix(mix(corners[0].member, corners[1].member, gl_TessCoord.x), \
        mix(corners[3].member, corners[2].member, gl_TessCoord.x), gl_TessCoord.y)
#endif

layout(location = 0) in Corner corners[];
#define VARYING out
#include "Varyings.glsl"
invariant gl_Position;

// How steeply the displacement grows from a seam, in polygons.
const float SEAM_SLOPE = 8.0;

float Grow(float distance) { return clamp(distance * SEAM_SLOPE, 0.0, 1.0); }

// 0 on seams, so that polygons which are displaced differently stay joined there. Along an edge it depends on that edge
// alone, which its two polygons therefore agree about.
float LeaveSeams() {
    float share = 1.0;
    for (int i = 0; i < CORNERS; ++i) {
#if CORNERS == 3
        float fromCorner = 1.0 - gl_TessCoord[i], fromEdge = gl_TessCoord[(i + 2) % 3];
#else
        vec2 away = abs(gl_TessCoord.xy - vec2(i == 1 || i == 2, i >= 2));
        float fromCorner = max(away.x, away.y), fromEdge = i % 2 == 0 ? away.y : away.x;
#endif
        if ((corners[i].seam & 1u) != 0u) share = min(share, Grow(fromCorner));
        if ((corners[i].seam & 2u) != 0u) share = min(share, Grow(fromEdge));
    }
    return share;
}

void main() {
    int material = corners[0].material;
    vec3 position = BLEND(position);
    vec3 normal = normalize(BLEND(normal));
    vec2 texCoords = BLEND(texCoords);

    int map = materials[material].textures[TEXTURE_DISPLACEMENT];
    if (map >= 0) {
        float height = textureLod(textures[map], MapTexCoords(material, TEXTURE_DISPLACEMENT, texCoords), 0.0).r;
        vec2 displacement = materials[material].displacement;
        position += BLEND(displacement) * (height * displacement.x + displacement.y) * LeaveSeams();
    }

    gl_Position = ToClipSpace(position, MULTIVIEW ? gl_ViewIndex : 0);
    fragment.position = position;
    fragment.normal = normal;
    fragment.texCoords = texCoords;
    fragment.color = BLEND(color);
    fragment.material = material;
    fragment.node = corners[0].node;
}
