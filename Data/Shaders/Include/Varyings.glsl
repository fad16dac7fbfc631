// What the last stage before rasterization hands to the fragment shader. Define VARYING as `in` or `out` first.
layout(location = 0) VARYING Varyings {
    vec3 position; // in the world
    vec3 normal;
    vec2 texCoords;
    vec4 color; // of the vertex, the entity and the material
    layout(location = 4, component = 0) flat int material;
    layout(location = 4, component = 1) flat int node;
} fragment;
