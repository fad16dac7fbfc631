#version 460
#extension GL_GOOGLE_include_directive : require
#include "Bindings.glsl"
#include "Output.glsl"

layout(location = 0) in vec3 direction;
layout(location = 1) flat in int background;

void main() {
    vec3 color = texture(cubeTextures[background], direction).rgb;
    if ((draw.linearMaps & (1 << ENVIRONMENT_BACKGROUND)) != 0) color = ToSrgb(color);
    outColor = vec4(FinishColor(color), 1);
    outImage1 = outImage2 = outImage3 = outImage4 = vec4(0);
}
