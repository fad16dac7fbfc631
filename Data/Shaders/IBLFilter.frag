#version 460
#extension GL_GOOGLE_include_directive : require
#include "Bindings.glsl"
#include "Color.glsl"

// Convolves a cube with the Lambert or the GGX lobe, into one level of all six faces of another.
layout(push_constant) uniform EnvironmentConstants {
    float roughness;
    layout(offset = 16) int sampleCount;
    int level;
    int width; // of the destination's first level
    int mode;
    int source;
    int sourceIsLinear;
} filtering;

layout(location = 0) in vec2 texCoords;
layout(location = 0) out vec4 outFaces[6];

const int MODE_DIFFUSE = 0;
const float PI = 3.14159265;

vec4 SampleSource(vec3 direction, float level) {
    vec4 texel = textureLod(cubeTextures[filtering.source], direction, level);
    return filtering.sourceIsLinear != 0 ? texel : vec4(ToLinear(texel.rgb), texel.a);
}

// A direction around +Z, and in w the density with which such directions are drawn.
vec4 SampleLobe(int index) {
    float share = (index + 0.5) / filtering.sampleCount;
    float azimuth = 2.0 * PI * float(bitfieldReverse(uint(index))) * exp2(-32.0);
    vec2 around = vec2(cos(azimuth), sin(azimuth));
    if (filtering.mode == MODE_DIFFUSE) return vec4(around * sqrt(share), sqrt(1.0 - share) * vec2(1, 1.0 / PI));

    float alpha2 = pow(filtering.roughness, 4.0);
    float cos2 = (1.0 - share) / (1.0 - share + alpha2 * share);
    float spread = cos2 * (alpha2 - 1.0) + 1.0;
    vec3 halfway = vec3(around * sqrt(1.0 - cos2), sqrt(cos2));
    return vec4(reflect(vec3(0, 0, -1), halfway), alpha2 / (4.0 * PI * spread * spread));
}

vec4 Convolve(vec3 direction) {
    vec3 normal = normalize(direction);
    if (filtering.mode != MODE_DIFFUSE && filtering.roughness == 0.0) return SampleSource(normal, 0.0);

    vec3 tangent = normalize(cross(abs(normal.y) < 0.999 ? vec3(0, 1, 0) : vec3(1, 0, 0), normal));
    mat3 frame = mat3(tangent, cross(normal, tangent), normal);
    float sourceWidth = textureSize(cubeTextures[filtering.source], 0).x;
    float texelAngle = 4.0 * PI / (6.0 * sourceWidth * sourceWidth);

    vec4 sum = vec4(0);
    float total = 0.0;
    for (int i = 0; i < filtering.sampleCount; ++i) {
        // Each sample reads the level whose texels cover its share of the lobe, so that a few give no noise.
        vec4 lobe = SampleLobe(i);
        float level = 0.5 * log2(1.0 / (filtering.sampleCount * lobe.w * texelAngle)) + 1.0;
        float weight = filtering.mode == MODE_DIFFUSE ? 1.0 : max(lobe.z, 0.0);
        sum += weight * SampleSource(frame * lobe.xyz, level);
        total += weight;
    }
    return sum / total;
}

void main() {
    vec2 p = texCoords * 2.0 - 1.0;
    outFaces[0] = Convolve(vec3(1, -p.y, -p.x));
    outFaces[1] = Convolve(vec3(-1, -p.y, p.x));
    outFaces[2] = Convolve(vec3(p.x, 1, p.y));
    outFaces[3] = Convolve(vec3(p.x, -1, -p.y));
    outFaces[4] = Convolve(vec3(p.x, -p.y, 1));
    outFaces[5] = Convolve(vec3(-p.x, -p.y, -1));
}
