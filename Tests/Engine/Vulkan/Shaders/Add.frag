#version 460
#extension GL_GOOGLE_include_directive : require
#include "PostEffect.glsl"

// The size of the first input plus the second level of the second.
void main() { outColor = FinishColor(abs(SampleInput(0, texCoords, 0.0)) + SampleInput(1, texCoords, 1.0)); }
