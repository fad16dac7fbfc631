#include "Classes/Navigation/SolidColumns.h"

#include <algorithm>
#include <tuple>

namespace BrelkEngine::Navigation {

namespace {

/// Where the middle line of a column meets the surface.
struct Crossing {
    int column;
    float height;
    bool leaves; ///< The solid, on the way up.

    auto operator<=>(const Crossing&) const = default;
};

/// Seen from above. Two triangles that share an edge ask with its ends exchanged and get opposite answers, so that no
/// column slips between them or counts for both.
bool IsLeftOf(const Vec3& a, const Vec3& b, float x, float z) {
    if (std::tie(b.x, b.z) < std::tie(a.x, a.z)) return !IsLeftOf(b, a, x, z);
    return (b.x - a.x) * (z - a.z) >= (b.z - a.z) * (x - a.x);
}

/// Those of the cells along one axis whose middles lie between two coordinates.
std::pair<int, int> FindCells(float low, float high, float origin, float cellSize, int count) {
    return {Max(Ceil((low - origin) / cellSize - 0.5f), 0), Min(Floor((high - origin) / cellSize - 0.5f), count - 1)};
}

void AddCrossings(const Vec3& a, const Vec3& b, const Vec3& c, const ColumnGrid& grid, std::vector<Crossing>& found) {
    const Vec3 normal = (b - a).Cross(c - a), low = Min(Min(a, b), c), high = Max(Max(a, b), c);
    if (normal.y == 0) return;
    const bool faceUp = normal.y > 0;
    const auto [left, right] = FindCells(low.x, high.x, grid.origin.x, grid.cellSize, grid.width);
    const auto [near, far] = FindCells(low.z, high.z, grid.origin.z, grid.cellSize, grid.depth);
    for (int j = near; j <= far; ++j) {
        const float z = grid.origin.z + (j + 0.5f) * grid.cellSize;
        for (int i = left; i <= right; ++i) {
            const float x = grid.origin.x + (i + 0.5f) * grid.cellSize;
            if (IsLeftOf(a, b, x, z) == faceUp || IsLeftOf(b, c, x, z) == faceUp || IsLeftOf(c, a, x, z) == faceUp)
                continue;
            const float height = a.y - (normal.x * (x - a.x) + normal.z * (z - a.z)) / normal.y;
            found.push_back({i + j * grid.width, Clamp(height, low.y, high.y), faceUp});
        }
    }
}

bool HasUnderside(std::span<const Vec3> triangles) {
    for (size_t i = 0; i + 2 < triangles.size(); i += 3)
        if ((triangles[i + 1] - triangles[i]).Cross(triangles[i + 2] - triangles[i]).y < 0) return true;
    return false;
}

} // namespace

std::vector<SolidStretch> FindInside(std::span<const Vec3> triangles, const ColumnGrid& grid) {
    if (!HasUnderside(triangles)) return {}; // as most ground, which so costs no more
    std::vector<Crossing> crossings;
    for (size_t i = 0; i + 2 < triangles.size(); i += 3)
        AddCrossings(triangles[i], triangles[i + 1], triangles[i + 2], grid, crossings);
    std::ranges::sort(crossings);

    std::vector<SolidStretch> inside;
    for (auto first = crossings.begin(); first != crossings.end();) {
        const int column = first->column;
        const size_t before = inside.size();
        int depth = 0;
        bool closed = true;
        float bottom = 0;
        for (; first != crossings.end() && first->column == column; ++first) {
            if (!first->leaves && depth++ == 0) bottom = first->height;
            if (first->leaves && --depth == 0)
                inside.push_back({column % grid.width, column / grid.width, bottom, first->height});
            closed &= depth >= 0;
        }
        if (!closed || depth != 0) inside.resize(before);
    }
    return inside;
}

} // namespace BrelkEngine::Navigation
