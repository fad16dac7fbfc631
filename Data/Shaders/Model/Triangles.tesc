#version 460
#extension GL_GOOGLE_include_directive : require
#define CORNERS 3
#include "TessellationControl.glsl"
