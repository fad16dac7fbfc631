#include "Classes/Physics/Solver3D/TriangleTree.h"

#include <BulletCollision/CollisionShapes/btTriangleCallback.h>
#include <LinearMath/btAabbUtil2.h>

#include <algorithm>
#include <cstdint>

namespace BrelkEngine::Physics {
namespace {

/// The triangles in each of the smallest boxes, and the boxes in each larger one.
constexpr size_t BRANCHES = 4;

/// The cells into which the whole is divided along each axis, as a power of two.
constexpr int CELL_BITS = 10;

btVector3 ToVector(const std::array<float, 3>& corner) {
    return {corner[0], corner[1], corner[2]};
}

/// Puts two empty bits before each of the lowest ten.
uint32_t Spread(uint32_t value) {
    value = (value | value << 16) & 0x030000ff;
    value = (value | value << 8) & 0x0300f00f;
    value = (value | value << 4) & 0x030c30c3;
    return (value | value << 2) & 0x09249249;
}

} // namespace

TriangleTree::TriangleTree(std::vector<Triangle> list) : triangles(std::move(list)) {
    m_shapeType = TYPE;
    Sort();

    auto& leaves = levels.emplace_back((triangles.size() + BRANCHES - 1) / BRANCHES);
    for (size_t i = 0; i < triangles.size(); ++i)
        for (const auto& corner : triangles[i].corners) leaves[i / BRANCHES].Add(ToVector(corner), ToVector(corner));
    while (levels.back().size() > 1) {
        const auto& below = levels.back();
        std::vector<Box> level((below.size() + BRANCHES - 1) / BRANCHES);
        for (size_t i = 0; i < below.size(); ++i) level[i / BRANCHES].Add(below[i].low, below[i].high);
        levels.push_back(std::move(level));
    }
}

/// Along a curve that fills the space, so that whatever follows each other is near.
void TriangleTree::Sort() {
    Box whole;
    const auto middleOf = [](const Triangle& triangle) {
        const auto& [a, b, c] = triangle.corners;
        return (ToVector(a) + ToVector(b) + ToVector(c)) / 3;
    };
    for (const Triangle& triangle : triangles) whole.Add(middleOf(triangle), middleOf(triangle));
    const btVector3 size = whole.high - whole.low;
    const float cells = (1 << CELL_BITS) - 1, scale = size[size.maxAxis()] > 0 ? cells / size[size.maxAxis()] : 0;

    std::vector<uint64_t> order; // the place on the curve, then the index
    order.reserve(triangles.size());
    for (const Triangle& triangle : triangles) {
        const btVector3 cell = (middleOf(triangle) - whole.low) * scale;
        const uint64_t place = Spread(cell.x()) | Spread(cell.y()) << 1 | Spread(cell.z()) << 2;
        order.push_back(place << 32 | order.size());
    }
    std::ranges::sort(order);
    std::vector<Triangle> sorted;
    sorted.reserve(triangles.size());
    for (const uint64_t entry : order) sorted.push_back(triangles[uint32_t(entry)]);
    triangles = std::move(sorted);
}

template <class Reaches>
void TriangleTree::Visit(btTriangleCallback& callback, int level, size_t index, const Reaches& reaches) const {
    const Box& box = levels[level][index];
    if (!reaches(box.low, box.high)) return;
    const size_t begin = index * BRANCHES;
    if (level > 0) {
        for (size_t i = begin; i < std::min(begin + BRANCHES, levels[level - 1].size()); ++i)
            Visit(callback, level - 1, i, reaches);
        return;
    }
    for (size_t i = begin; i < std::min(begin + BRANCHES, triangles.size()); ++i) {
        const auto& [a, b, c] = triangles[i].corners;
        btVector3 corners[] = {ToVector(a), ToVector(b), ToVector(c)};
        Box own;
        for (const btVector3& corner : corners) own.Add(corner, corner);
        if (reaches(own.low, own.high)) callback.processTriangle(corners, 0, triangles[i].index);
    }
}

void TriangleTree::processAllTriangles(btTriangleCallback* callback, const btVector3& low,
                                       const btVector3& high) const {
    Visit(*callback, levels.size() - 1, 0, [&](const btVector3& boxLow, const btVector3& boxHigh) {
        return TestAabbAgainstAabb2(low, high, boxLow, boxHigh);
    });
}

void TriangleTree::CastRay(btTriangleCallback& callback, const btVector3& from, const btVector3& to) const {
    const btVector3 way = to - from;
    Visit(callback, levels.size() - 1, 0, [&](const btVector3& low, const btVector3& high) {
        float enter = 0, leave = 1;
        for (int axis = 0; axis < 3; ++axis) {
            if (way[axis] == 0) {
                if (from[axis] < low[axis] || from[axis] > high[axis]) return false;
                continue;
            }
            const float a = (low[axis] - from[axis]) / way[axis], b = (high[axis] - from[axis]) / way[axis];
            enter = std::max(enter, std::min(a, b));
            leave = std::min(leave, std::max(a, b));
        }
        return enter <= leave + SIMD_EPSILON;
    });
}

void TriangleTree::getAabb(const btTransform& pose, btVector3& low, btVector3& high) const {
    const Box& whole = levels.back().front();
    btTransformAabb(whole.low, whole.high, getMargin(), pose, low, high);
}

} // namespace BrelkEngine::Physics
