// Shared by the stages that place a model's vertices.
#ifndef GEOMETRY_GLSL
#define GEOMETRY_GLSL
#include "Material.glsl"

// Set for each pipeline. With one view, the projection is the same for all vertices and is loaded once for many.
layout(constant_id = 1000) const bool MULTIVIEW = true;
layout(constant_id = 1001) const bool POINTS = true;

// A vertex in world space.
struct Corner {
    vec3 position;
    vec3 normal;
    vec2 texCoords;
    vec4 color;
    vec3 displacement; // for a height of 1
    int material;
    int node;
    uint seam; // bit 0: the corner lies on a seam, bit 1: so does the edge to the next corner
};

// `face` is the view of a cube that is being drawn, else 0.
vec4 ToClipSpace(vec3 position, int face) {
    vec4 clip = CameraProjectionView(draw.camera, face) * vec4(position, 1);
    clip.z = (clip.z + clip.w) * 0.5;
    return clip;
}

// How long a unit looks at a point of the world, by which tessellation splits edges. The shadows of a sun are split as its
// camera sees the surfaces, which would else lie in their own shadow.
float PixelsPerUnit(vec3 point) {
    bool isPerspective = draw.detailProjection == PROJECTION_PERSPECTIVE;
    return isPerspective ? draw.detailScale / max(distance(point, draw.detailEye), 1e-3) : draw.detailScale;
}

// The inverse of FoldDirection() in MeshUpload.cpp.
vec3 UnfoldDirection(vec2 folded) {
    vec3 direction = vec3(folded, 1.0 - abs(folded.x) - abs(folded.y));
    float lower = max(-direction.z, 0.0);
    direction.xy += mix(vec2(lower), vec2(-lower), greaterThanEqual(folded, vec2(0)));
    return normalize(direction);
}

// -1 where `matrix` mirrors.
float Handedness(mat4 matrix) {
    return dot(cross(matrix[0].xyz, matrix[1].xyz), matrix[2].xyz) < 0.0 ? -1.0 : 1.0;
}

// Turns normals along with the surfaces that `matrix` turns. The results need normalizing.
mat3 NormalMatrix(mat4 matrix) {
    vec3 x = matrix[0].xyz, y = matrix[1].xyz, z = matrix[2].xyz;
    return mat3(cross(y, z), cross(z, x), cross(x, y)) * Handedness(matrix);
}

// The engine's quaternions are the conjugates of the textbook ones.
vec3 Rotate(vec4 rotation, vec3 v) {
    return v + 2.0 * cross(rotation.xyz, cross(rotation.xyz, v) - rotation.w * v);
}

#endif
