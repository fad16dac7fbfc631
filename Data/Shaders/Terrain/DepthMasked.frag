#version 460
#extension GL_GOOGLE_include_directive : require
#include "Terrain.glsl"

#define VARYING in
#include "TerrainVaryings.glsl"

void main() {
    if (IsHole(Terrain(fragment.node, fragment.material), fragment.point)) discard;
}
