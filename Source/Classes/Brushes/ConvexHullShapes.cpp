#include "Classes/Brushes/ConvexHull.h"

#include <numeric>

namespace BrelkEngine {

namespace {

constexpr int FLAT = 0;
constexpr int SMOOTH = 1;

/// Takes coordinates from -1 to 1 and faces in any winding.
class HullBuilder {
public:
    HullBuilder(float width, float height, float depth) : halfSize(Vec3(width, height, depth) / 2) {}

    int AddVertex(float x, float y, float z) { return hull->AddVertex(x * halfSize.x, y * halfSize.y, z * halfSize.z); }

    /// Returns the index of the ring's first vertex.
    int AddRing(int sides, float y, float radius = 1) {
        const int first = static_cast<int>(hull->vertices.size());
        for (int i = 0; i < sides; ++i) {
            const float angle = 360.0f * i / sides;
            AddVertex(Cos(angle) * radius, y, Sin(angle) * radius);
        }
        return first;
    }

    void AddFace(const std::vector<int>& corners, int smoothGroups = FLAT) {
        const auto face = hull->AddFace();
        for (const int corner : corners) face->AddVertex(corner);
        face->SetSmoothGroups(smoothGroups);
    }

    void AddCap(int ring, int sides) {
        std::vector<int> corners(sides);
        std::iota(corners.begin(), corners.end(), ring);
        AddFace(corners);
    }

    void AddBand(int ringA, int ringB, int sides) {
        for (int i = 0; i < sides; ++i) {
            const int next = (i + 1) % sides;
            AddFace({ringA + i, ringA + next, ringB + next, ringB + i}, SMOOTH);
        }
    }

    void AddFan(int pole, int ring, int sides) {
        for (int i = 0; i < sides; ++i) AddFace({pole, ring + i, ring + (i + 1) % sides}, SMOOTH);
    }

    void AddSquare(float y) {
        AddVertex(-1, y, -1);
        AddVertex(1, y, -1);
        AddVertex(1, y, 1);
        AddVertex(-1, y, 1);
    }

    std::shared_ptr<Core::ConvexHull> Finish() {
        hull->Update();
        hull->OrientFaces();
        hull->BuildEdges();
        return hull;
    }

private:
    std::shared_ptr<Core::ConvexHull> hull = CreateConvexHull();
    Vec3 halfSize;
};

} // namespace

std::shared_ptr<Core::ConvexHull> CreateConvexHull() {
    return std::make_shared<Core::ConvexHull>();
}

std::shared_ptr<Core::ConvexHull> CreateBoxHull(float width, float height, float depth) {
    HullBuilder builder(width, height, depth);
    builder.AddSquare(-1);
    builder.AddSquare(1);
    const std::vector<int> faces[] = {{3, 2, 1, 0}, {4, 5, 6, 7}, {0, 3, 7, 4},
                                      {1, 2, 6, 5}, {0, 1, 5, 4}, {6, 7, 3, 2}};
    for (const auto& face : faces) builder.AddFace(face);
    return builder.Finish();
}

std::shared_ptr<Core::ConvexHull> CreateWedgeHull(float width, float height, float depth) {
    HullBuilder builder(width, height, depth);
    builder.AddSquare(-1);
    builder.AddVertex(-1, 1, -1);
    builder.AddVertex(-1, 1, 1);
    const std::vector<int> faces[] = {{3, 2, 1, 0}, {0, 3, 5, 4}, {1, 2, 5, 4}, {0, 1, 4}, {3, 5, 2}};
    for (const auto& face : faces) builder.AddFace(face);
    return builder.Finish();
}

std::shared_ptr<Core::ConvexHull> CreateConeHull(float width, float height, float depth, int sides) {
    if (sides < 3) return nullptr;
    HullBuilder builder(width, height, depth);
    builder.AddCap(builder.AddRing(sides, -1), sides);
    const int apex = builder.AddVertex(0, 1, 0);
    for (int i = 0; i < sides; ++i) builder.AddFace({i, (i + 1) % sides, apex}, SMOOTH);
    return builder.Finish();
}

std::shared_ptr<Core::ConvexHull> CreateCylinderHull(float width, float height, float depth, int sides) {
    if (sides < 3) return nullptr;
    HullBuilder builder(width, height, depth);
    const int bottom = builder.AddRing(sides, -1), top = builder.AddRing(sides, 1);
    builder.AddCap(bottom, sides);
    builder.AddCap(top, sides);
    builder.AddBand(bottom, top, sides);
    return builder.Finish();
}

std::shared_ptr<Core::ConvexHull> CreateSphereHull(float width, float height, float depth, int segments) {
    if (segments < 4) return nullptr;
    HullBuilder builder(width, height, depth);
    const int rows = segments / 2;
    const int north = builder.AddVertex(0, 1, 0);
    std::vector<int> rings;
    for (int row = 1; row < rows; ++row) {
        const float polarAngle = 180.0f * row / rows;
        rings.push_back(builder.AddRing(segments, Cos(polarAngle), Sin(polarAngle)));
    }
    const int south = builder.AddVertex(0, -1, 0);

    builder.AddFan(north, rings.front(), segments);
    builder.AddFan(south, rings.back(), segments);
    for (size_t i = 0; i + 1 < rings.size(); ++i) builder.AddBand(rings[i], rings[i + 1], segments);
    return builder.Finish();
}

} // namespace BrelkEngine
