// The metallic-roughness model of glTF: roughness in the green channel of the map and metalness in the blue.
#include "Lit.glsl"

void ChooseReflection(inout Surface surface, vec3 baseColor) {
    vec4 map = SampleTexture(TEXTURE_METALLIC_ROUGHNESS);
    surface.roughness = materials[fragment.material].roughness * map.g;
    SetMetallicColor(surface, baseColor, materials[fragment.material].metalness * map.b);
}
