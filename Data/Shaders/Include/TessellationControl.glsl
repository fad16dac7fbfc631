// Splits each edge of a patch of CORNERS corners into pieces about as many pixels long as the camera's tessellation.
#include "Geometry.glsl"

layout(vertices = CORNERS) out;
layout(location = 0) in Corner inCorners[];
layout(location = 0) out Corner outCorners[];

const float MAX_LEVEL = 64.0;

// Depends on the two ends alone, so that neighbouring patches agree and no cracks open.
float EdgeLevel(int from, int to) {
    if (draw.tessellation <= 0.0 || !HasTexture(inCorners[0].material, TEXTURE_DISPLACEMENT)) return 1.0;
    vec3 a = inCorners[from].position, b = inCorners[to].position;
    return clamp(distance(a, b) * PixelsPerUnit((a + b) * 0.5) / draw.tessellation, 1.0, MAX_LEVEL);
}

void main() {
    outCorners[gl_InvocationID] = inCorners[gl_InvocationID];
    if (gl_InvocationID != 0) return;
#if CORNERS == 3
    vec3 levels = vec3(EdgeLevel(1, 2), EdgeLevel(2, 0), EdgeLevel(0, 1));
    gl_TessLevelInner[0] = max(levels.x, max(levels.y, levels.z));
#else
    vec4 levels = vec4(EdgeLevel(0, 3), EdgeLevel(0, 1), EdgeLevel(1, 2), EdgeLevel(3, 2));
    gl_TessLevelInner[0] = max(levels.y, levels.w);
    gl_TessLevelInner[1] = max(levels.x, levels.z);
#endif
    for (int i = 0; i < CORNERS; ++i) gl_TessLevelOuter[i] = levels[i];
}
