// Render targets and colour textures hold sRGB values, which may exceed 1. Light is added up in linear values.
#ifndef COLOR_GLSL
#define COLOR_GLSL

vec3 ToLinear(vec3 color) {
    return mix(pow((max(color, 0.0) + 0.055) / 1.055, vec3(2.4)), color / 12.92, lessThan(color, vec3(0.04045)));
}

vec3 ToSrgb(vec3 color) {
    return mix(1.055 * pow(max(color, 1e-6), vec3(1.0 / 2.4)) - 0.055, color * 12.92, lessThan(color, vec3(0.0031308)));
}

// A gamma above 1 brightens.
vec3 ApplyGamma(vec3 color, float gamma) {
    return gamma == 1.0 ? color : pow(max(color, 1e-6), vec3(1.0 / gamma));
}

#endif
