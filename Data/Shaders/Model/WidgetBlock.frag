#version 460
#extension GL_GOOGLE_include_directive : require
#define SRGB_COLORS
#define CLIPPED_IN_WORLD
#include "Unlit.glsl"
