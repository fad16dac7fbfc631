#version 460
#extension GL_GOOGLE_include_directive : require
#define PATCH
#define SKINNED
#include "Vertex.glsl"
