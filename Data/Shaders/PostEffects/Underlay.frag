#version 460
#extension GL_GOOGLE_include_directive : require
#include "PostEffect.glsl"

// Starts a camera's picture with what its target shows already. When effects follow, the last of them applies the camera's
// gamma, which is taken off here.
void main() {
    outColor = SampleInput(0, texCoords, 0.0);
    if ((effect.renderFlags & RENDER_FINAL) == 0) outColor.rgb = ApplyGamma(outColor.rgb, 1.0 / CameraGamma(effect.camera));
}
