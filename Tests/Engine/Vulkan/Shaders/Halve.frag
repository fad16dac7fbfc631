#version 460
#extension GL_GOOGLE_include_directive : require
#include "PostEffect.glsl"

void main() { outColor = FinishColor(vec4(0.5 * SampleInput(0, texCoords, 0.0).rgb, 1)); }
