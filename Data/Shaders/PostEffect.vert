#version 460

// One triangle, twice the size of the target, made from the vertex index alone.
layout(location = 0) out vec2 texCoords;

void main() {
    texCoords = vec2(gl_VertexIndex & 1, gl_VertexIndex >> 1) * 2.0;
    gl_Position = vec4(texCoords * 2.0 - 1.0, 0, 1);
}
