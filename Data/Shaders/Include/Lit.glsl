// The fragment stage of the lit families, each of which defines ChooseReflection().
#include "Fragment.glsl"
#include "Lighting.glsl"

// Sets `diffuse`, `reflectance`, `roughness`, `albedo` and `metalness`.
void ChooseReflection(inout Surface surface, vec3 baseColor);

void main() {
    vec4 base = fragment.color * SampleColor(TEXTURE_BASE);
    Surface surface;
    surface.position = fragment.position;
    surface.geometricNormal = GeometricNormal();
    surface.normal = MappedNormal();
    surface.occlusion = SampleTexture(TEXTURE_OCCLUSION).r;
    surface.emission = materials[fragment.material].emission * SampleColor(TEXTURE_EMISSION).rgb;
    surface.alpha = base.a;
    ChooseReflection(surface, base.rgb);
    ApplyMask(base.a);
    WriteLit(surface, fragment.material);
}
