#version 460
#extension GL_GOOGLE_include_directive : require
#include "PostEffect.glsl"

// Halves the level above, blurring it from left to right.
void main() { outColor = BlurInput(0, vec2(1, 0), effect.mipLevel - 1); }
