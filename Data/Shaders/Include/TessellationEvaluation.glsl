// Places the vertices of a split patch of CORNERS corners and lifts them by the material's displacement map.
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

void main() {
    int material = corners[0].material;
    vec3 position = BLEND(position);
    vec3 normal = normalize(BLEND(normal));
    vec2 texCoords = BLEND(texCoords);

    int map = materials[material].textures[TEXTURE_DISPLACEMENT];
    if (map >= 0) {
        float height = textureLod(textures[map], MapTexCoords(material, TEXTURE_DISPLACEMENT, texCoords), 0.0).r;
        vec2 displacement = materials[material].displacement;
        position += normal * (height * displacement.x + displacement.y) * BLEND(displacement);
    }

    gl_Position = ToClipSpace(position, 0);
    fragment.position = position;
    fragment.normal = normal;
    fragment.texCoords = texCoords;
    fragment.color = BLEND(color);
    fragment.material = material;
    fragment.node = corners[0].node;
}
