// The specular-glossiness model of glTF: the map holds the specular colour, and the glossiness in its alpha.
#include "Lit.glsl"

void ChooseReflection(inout Surface surface, vec3 baseColor) {
    vec4 map = SampleColor(TEXTURE_METALLIC_ROUGHNESS);
    SetMetallicColor(surface, baseColor, 0.0);
    surface.reflectance = min(materials[fragment.material].specularColor.rgb * map.rgb, 1.0);
    surface.roughness = 1.0 - (1.0 - materials[fragment.material].roughness) * map.a;
}
