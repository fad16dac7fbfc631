#version 460
#extension GL_GOOGLE_include_directive : require
// Splits the quads of a terrain into pieces about as many pixels long as the camera's tessellation. Levels are powers
// of two, so that new vertices land on samples.
#include "Terrain.glsl"

layout(vertices = 4) out;
layout(location = 0) in GridPoint inCorners[];
layout(location = 0) out GridPoint outCorners[];

// The coarsest quads are 16 cells long, and a GPU need split an edge into no more than 64.
const float MAX_PIECES_PER_CELL = 4.0;

// Judged by the point of the edge that is nearest to the camera.
float PiecesPerCell(vec2 from, vec2 to) {
    Terrain terrain = inCorners[0].terrain;
    vec3 a = GridToWorld(terrain, from, SampleHeight(terrain, ivec2(from)));
    vec3 edge = GridToWorld(terrain, to, SampleHeight(terrain, ivec2(to))) - a;
    vec3 nearest = a + edge * clamp(dot(draw.detailEye - a, edge) / dot(edge, edge), 0.0, 1.0);
    float pixels = length(edge) / distance(from, to) * PixelsPerUnit(nearest);
    return min(exp2(round(log2(pixels / max(draw.tessellation, 1e-3)))), MAX_PIECES_PER_CELL);
}

float EdgeLevel(int first, int second) {
    vec2 from = min(inCorners[first].point, inCorners[second].point);
    vec2 to = max(inCorners[first].point, inCorners[second].point);
    vec2 along = sign(to - from);
    float cells = dot(to - from, along);
    float size = float(TerrainPatchSize(inCorners[0].terrain.node));
    vec2 patchStart = floor(from / size) * size;
    if (dot(from - patchStart, along.yx) != 0.0) return max(round(cells * PiecesPerCell(from, to)), 1.0);

    // The patch across the border may have another level of detail. Both keep every sample, and judge the whole side.
    return round(cells * max(PiecesPerCell(patchStart, patchStart + along * size), 1.0));
}

void main() {
    outCorners[gl_InvocationID] = inCorners[gl_InvocationID];
    if (gl_InvocationID != 0) return;
    vec4 levels = vec4(EdgeLevel(0, 3), EdgeLevel(0, 1), EdgeLevel(1, 2), EdgeLevel(3, 2));
    gl_TessLevelInner[0] = max(levels.y, levels.w);
    gl_TessLevelInner[1] = max(levels.x, levels.z);
    for (int i = 0; i < 4; ++i) gl_TessLevelOuter[i] = levels[i];
}
