#version 460
#extension GL_GOOGLE_include_directive : require
#extension GL_EXT_multiview : require
#include "TerrainVertex.glsl"

#define VARYING out
#include "TerrainVaryings.glsl"
invariant gl_Position;

void main() {
    GridPoint at = ReadGridPoint();
    vec3 position = GridToWorld(at.terrain, at.point, SampleHeight(at.terrain, ivec2(at.point)));
    gl_Position = ToClipSpace(position, MULTIVIEW ? gl_ViewIndex : 0);
    fragment.position = position;
    fragment.point = at.point;
    fragment.node = at.terrain.node;
    fragment.material = at.terrain.material;
}
