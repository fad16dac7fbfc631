#version 460
#extension GL_GOOGLE_include_directive : require
#include "PostEffect.glsl"

// White in a band around everything that was drawn, and clear elsewhere.
const int WIDTH = 2; // pixels

bool IsCovered(ivec2 offset) { return SampleInput(0, texCoords + vec2(offset) / effect.outputSize, 0.0).r < 0.9999999; }

void main() {
    bool nearCovered = false;
    for (int y = -WIDTH; y <= WIDTH; ++y)
        for (int x = -WIDTH; x <= WIDTH; ++x)
            if (x * x + y * y <= WIDTH * WIDTH + 1) nearCovered = nearCovered || IsCovered(ivec2(x, y));
    outColor = vec4(nearCovered && !IsCovered(ivec2(0)) ? 1 : 0);
}
