// The attachments of a scene pass: the colour, then whichever images the camera's post effects read.
#ifndef OUTPUT_GLSL
#define OUTPUT_GLSL
#include "Color.glsl"
#include "Records.glsl"

layout(location = 0) out vec4 outColor;
layout(location = 1) out vec4 outImage1;
layout(location = 2) out vec4 outImage2;
layout(location = 3) out vec4 outImage3;
layout(location = 4) out vec4 outImage4;

bool IsRefractionPass() { return draw.cameraIndices.x < 0; }

bool NeedsSurfaceImages() {
    return (draw.renderFlags & (RENDER_NORMAL | RENDER_METALLIC_ROUGHNESS | RENDER_ALBEDO | RENDER_VIEW_POSITION)) != 0;
}

// `color` is an sRGB value that is not multiplied by alpha.
vec3 FinishColor(vec3 color) { return (draw.renderFlags & RENDER_FINAL) != 0 ? ApplyGamma(color, draw.gamma) : color; }

// Moves the images so far one attachment on, when this one is in use.
void PrependImage(int flag, vec4 value) {
    if ((draw.renderFlags & flag) == 0) return;
    outImage4 = outImage3;
    outImage3 = outImage2;
    outImage2 = outImage1;
    outImage1 = value;
}

void WriteSurfaceImages(vec3 position, vec3 normal, vec3 albedo, float metalness, float roughness, float alpha) {
    outImage1 = outImage2 = outImage3 = outImage4 = vec4(0);
    if (!NeedsSurfaceImages()) return;
    PrependImage(RENDER_VIEW_POSITION, vec4((CameraView(draw.camera) * vec4(position, 1)).xyz, alpha));
    PrependImage(RENDER_ALBEDO, vec4(albedo, alpha));
    PrependImage(RENDER_METALLIC_ROUGHNESS, vec4(0, roughness, metalness, alpha));
    PrependImage(RENDER_NORMAL, vec4(normal, alpha));
}

// For a surface that takes no light and bends none. `color` is an sRGB value that is not multiplied by alpha.
void WriteUnlit(vec4 color, vec3 position, vec3 normal) {
    float alpha = draw.transparent != 0 ? clamp(color.a, 0.0, 1.0) : 1.0;
    outColor = vec4(FinishColor(color.rgb) * alpha, alpha);
    WriteSurfaceImages(position, normal, color.rgb, 0.0, 1.0, alpha);
    if (IsRefractionPass()) outImage1 = vec4(0);
}

#endif
