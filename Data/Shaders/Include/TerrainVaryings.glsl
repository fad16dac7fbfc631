// What a terrain's last stage before rasterization hands to the fragment shader. Define VARYING as `in` or `out` first.
layout(location = 0) VARYING TerrainVaryings {
    vec3 position; // in the world
    vec2 point;    // of the grid
    flat int node; // of the terrain
    flat int material;
} fragment;
