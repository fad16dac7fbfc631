// What the fragment shader of a post effect's subpass is given. The C++ side is EffectConstants.
#ifndef POST_EFFECT_GLSL
#define POST_EFFECT_GLSL
#define NO_DRAW_CONSTANTS
#include "Bindings.glsl"
#include "Color.glsl"
#include "Records.glsl"

layout(push_constant) uniform EffectConstants {
    int camera;
    layout(offset = 8) int lightGridOffset;
    layout(offset = 16) int renderFlags;
    layout(offset = 32) ivec2 outputSize;
    layout(offset = 44) int projectionMode;
    ivec4 sceneTextures;               // the images that the scene was drawn into; multisampled for "fragmentMS"
    layout(offset = 80) int inputs[8]; // the subpass's "samplers" as texture slots, -1 for none
    int mipLevel;
} effect;

layout(location = 0) in vec2 texCoords; // 0 at the top left
layout(location = 0) out vec4 outColor;

vec4 SampleInput(int index, vec2 position, float level) {
    return effect.inputs[index] < 0 ? vec4(0) : textureLod(textures[effect.inputs[index]], position, level);
}

// Every effect's result goes through this: at the end of the chain it applies the camera's gamma.
vec4 FinishColor(vec4 color) {
    if ((effect.renderFlags & RENDER_FINAL) == 0) return color;
    return vec4(ApplyGamma(color.rgb, CameraGamma(effect.camera)), color.a);
}

// A Gaussian blur of five output pixels along `axis`, in three bilinear taps.
vec4 BlurInput(int index, vec2 axis, float level) {
    vec2 reach = 1.2 * axis / vec2(effect.outputSize);
    return 0.375 * SampleInput(index, texCoords, level) +
           0.3125 * (SampleInput(index, texCoords - reach, level) + SampleInput(index, texCoords + reach, level));
}

#endif
