// Materials of older games: a diffuse colour, and a specular map that tells where the surface shines.
#include "Lit.glsl"

const float MAX_REFLECTANCE = 0.16;
const float SHINY_ROUGHNESS = 0.4;

void ChooseReflection(inout Surface surface, vec3 baseColor) {
    SetMetallicColor(surface, baseColor, 0.0);
    surface.roughness = materials[fragment.material].roughness;
    if (HasTexture(fragment.material, TEXTURE_METALLIC_ROUGHNESS)) {
        surface.reflectance = MAX_REFLECTANCE * SampleTexture(TEXTURE_METALLIC_ROUGHNESS).rgb;
        surface.roughness = min(surface.roughness, SHINY_ROUGHNESS);
    }
    surface.reflectance *= materials[fragment.material].specularColor.rgb;
}
