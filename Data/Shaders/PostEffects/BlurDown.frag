#version 460
#extension GL_GOOGLE_include_directive : require
#include "PostEffect.glsl"

void main() { outColor = BlurInput(0, vec2(0, 1), effect.mipLevel); }
