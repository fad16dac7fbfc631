#version 460
#extension GL_GOOGLE_include_directive : require
#include "Records.glsl"

// The sky's mesh is a quad whose texture coordinates span the view.
layout(location = 1) in vec4 inTexCoords;
layout(location = 0) out vec3 direction;
layout(location = 1) flat out int background;

void main() {
    vec2 screen = inTexCoords.xy * 2.0 - 1.0;
    float zoom = draw.projectionMode == PROJECTION_PERSPECTIVE ? CameraZoom(draw.camera) : 1.0;
    vec3 seen = vec3(screen.x * draw.viewport.z / draw.viewport.w, -screen.y, zoom);
    direction = mat3(NodeMatrix(draw.camera)) * seen;
    background = materials[DrawMaterial(gl_BaseInstance)].textures[0];

    // A visibility list can still hold the sky for a frame after the background was removed.
    gl_Position = vec4(background < 0 ? vec2(0) : screen, 1, 1);
}
