#pragma once

// For the sources of this folder only.

#include "Classes/Math/Vector.h"

#include <recastnavigation/DebugDraw.h>
#include <vector>

namespace BrelkEngine::Navigation {

/// Collects the lines and triangles that Recast's drawing utilities describe, lifted clear of the floor.
class NavMeshDebugger : public duDebugDraw {
public:
    void depthMask(bool) override {}
    void texture(bool) override {}
    void begin(duDebugDrawPrimitives kind, float) override { primitive = kind; }
    void end() override {}

    void vertex(float x, float y, float z, unsigned) override {
        if (primitive == DU_DRAW_LINES) lines.emplace_back(x, y + LIFT, z);
        if (primitive == DU_DRAW_TRIS) triangles.emplace_back(x, y + LIFT, z);
    }
    void vertex(float x, float y, float z, unsigned color, float, float) override { vertex(x, y, z, color); }
    void vertex(const float* point, unsigned color) override { vertex(point[0], point[1], point[2], color); }
    void vertex(const float* point, unsigned color, const float*) override { vertex(point, color); }

    std::vector<Vec3> lines;
    std::vector<Vec3> triangles;

private:
    static constexpr float LIFT = 0.25f;

    duDebugDrawPrimitives primitive = DU_DRAW_POINTS;
};

} // namespace BrelkEngine::Navigation
