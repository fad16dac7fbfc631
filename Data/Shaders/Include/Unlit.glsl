// Shows the colour times the texture. Define SRGB_COLORS where the colour is an sRGB value too, as for sprites.
#include "Fragment.glsl"
#include "Output.glsl"

void main() {
#ifdef SRGB_COLORS
    vec4 color = fragment.color * SampleTexture(TEXTURE_BASE);
#else
    vec4 color = fragment.color * SampleColor(TEXTURE_BASE);
    color.rgb = ToSrgb(color.rgb);
#endif
    if (IsOutsideClipRegion()) discard;
    ApplyMask(color.a);
    WriteUnlit(color, fragment.position, GeometricNormal());
}
