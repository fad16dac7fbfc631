// Shows the colour times the texture as they are.
#include "Fragment.glsl"
#include "Output.glsl"

void main() {
    vec4 color = fragment.color * SampleTexture(TEXTURE_BASE);
    if (IsOutsideClipRegion()) discard;
    ApplyMask(color.a);
    WriteUnlit(color, fragment.position, GeometricNormal());
}
