#version 460
#extension GL_GOOGLE_include_directive : require
#define MASKED
#include "Fragment.glsl"

void main() { ApplyMask(fragment.color.a * SampleTexture(TEXTURE_BASE).a); }
