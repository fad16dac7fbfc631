#version 460
#extension GL_GOOGLE_include_directive : require
#include "PostEffect.glsl"

// Lays the transparent surfaces over the opaque scene, which is shifted and blurred behind them.
const int SCENE = 0, TRANSPARENCY = 1, REFRACTION = 2;

void main() {
    vec3 refraction = SampleInput(REFRACTION, texCoords, 0.0).xyz;
    vec2 shift = refraction.xy * vec2(float(effect.outputSize.y) / effect.outputSize.x, 1);
    float level = effect.inputs[SCENE] < 0 ? 0.0 : refraction.z * (textureQueryLevels(textures[effect.inputs[SCENE]]) - 1);
    vec4 behind = SampleInput(SCENE, texCoords + shift, level);
    vec4 front = SampleInput(TRANSPARENCY, texCoords, 0.0);
    outColor = FinishColor(front + behind * (1.0 - front.a));
}
