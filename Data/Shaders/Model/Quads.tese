#version 460
#extension GL_GOOGLE_include_directive : require
#define CORNERS 4
#include "TessellationEvaluation.glsl"
