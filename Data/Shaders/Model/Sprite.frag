#version 460
#extension GL_GOOGLE_include_directive : require
#define SRGB_COLORS
#include "Unlit.glsl"
