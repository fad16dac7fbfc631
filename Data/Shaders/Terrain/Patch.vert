#version 460
#extension GL_GOOGLE_include_directive : require
#include "TerrainVertex.glsl"

layout(location = 0) out GridPoint corner;

void main() { corner = ReadGridPoint(); }
