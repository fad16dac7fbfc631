#version 460
#extension GL_GOOGLE_include_directive : require
#define DEPTH_ONLY
#define SKINNED
#include "Vertex.glsl"
