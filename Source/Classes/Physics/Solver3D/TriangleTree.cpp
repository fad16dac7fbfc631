#include "Classes/Physics/Solver3D/TriangleTree.h"

#include <BulletCollision/CollisionShapes/btTriangleCallback.h>
#include <LinearMath/btAabbUtil2.h>

#include <algorithm>
#include <bit>
#include <cstdint>

namespace BrelkEngine::Physics {
namespace {

/// The boxes in each larger one.
constexpr size_t BRANCHES = 4;
constexpr unsigned ALL = (1 << BRANCHES) - 1;

/// The cells into which the whole is divided along each axis, as a power of two.
constexpr int CELL_BITS = 10;

btVector3 ToVector(const std::array<float, 3>& corner) {
    return {corner[0], corner[1], corner[2]};
}

std::array<__m128, 3> ForAllFour(const btVector3& v) {
    return {_mm_set1_ps(v.x()), _mm_set1_ps(v.y()), _mm_set1_ps(v.z())};
}

/// Puts two empty bits before each of the lowest ten.
uint32_t Spread(uint32_t value) {
    value = (value | value << 16) & 0x030000ff;
    value = (value | value << 8) & 0x0300f00f;
    value = (value | value << 4) & 0x030c30c3;
    return (value | value << 2) & 0x09249249;
}

} // namespace

struct TriangleTree::Box {
    btVector3 low{SIMD_INFINITY, SIMD_INFINITY, SIMD_INFINITY}, high = -low;

    void Add(const btVector3& lowest, const btVector3& highest) {
        low.setMin(lowest);
        high.setMax(highest);
    }
};

TriangleTree::TriangleTree(std::vector<Triangle> list) : triangles(std::move(list)) {
    m_shapeType = TYPE;
    Sort();

    std::vector<Box> boxes(triangles.size());
    for (size_t i = 0; i < triangles.size(); ++i)
        for (const auto& corner : triangles[i].corners) boxes[i].Add(ToVector(corner), ToVector(corner));
    do {
        levels.push_back(Pack(boxes));
        std::vector<Box> larger(levels.back().size());
        for (size_t i = 0; i < boxes.size(); ++i) larger[i / BRANCHES].Add(boxes[i].low, boxes[i].high);
        boxes = std::move(larger);
    } while (boxes.size() > 1);
    wholeLow = boxes.front().low;
    wholeHigh = boxes.front().high;
}

std::vector<TriangleTree::Quad> TriangleTree::Pack(const std::vector<Box>& boxes) {
    std::vector<Quad> quads((boxes.size() + BRANCHES - 1) / BRANCHES);
    for (size_t i = 0; i < quads.size(); ++i) {
        std::array<Box, BRANCHES> four;
        std::copy_n(&boxes[i * BRANCHES], std::min(BRANCHES, boxes.size() - i * BRANCHES), four.begin());
        for (int axis = 0; axis < 3; ++axis) {
            const auto gather = [&](btVector3 Box::* end) {
                return _mm_setr_ps((four[0].*end)[axis], (four[1].*end)[axis], (four[2].*end)[axis],
                                   (four[3].*end)[axis]);
            };
            quads[i].low[axis] = gather(&Box::low);
            quads[i].high[axis] = gather(&Box::high);
        }
    }
    return quads;
}

std::array<btVector3, 3> TriangleTree::GetCorners(int triangle) const {
    const auto& [a, b, c] = triangles[triangle].corners;
    return {ToVector(a), ToVector(b), ToVector(c)};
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
    const auto cellOf = [longest = size[size.maxAxis()]](float distance) {
        constexpr float LAST = (1 << CELL_BITS) - 1;
        const float cell = distance / longest * LAST;
        return cell > 0 ? uint32_t(std::min(cell, LAST)) : 0; // a mesh may be a point, or too large for a number
    };

    std::vector<uint64_t> order; // the place on the curve, then the index
    order.reserve(triangles.size());
    for (const Triangle& triangle : triangles) {
        const btVector3 way = middleOf(triangle) - whole.low;
        const uint64_t place = Spread(cellOf(way.x())) | Spread(cellOf(way.y())) << 1 | Spread(cellOf(way.z())) << 2;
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
    const size_t end = level > 0 ? levels[level - 1].size() : triangles.size();
    for (unsigned found = reaches(levels[level][index]); found != 0; found &= found - 1) {
        const size_t next = index * BRANCHES + std::countr_zero(found);
        if (next >= end) return; // a ray takes the missing boxes for endless ones
        if (level > 0) {
            Visit(callback, level - 1, next, reaches);
            continue;
        }
        const auto& [a, b, c] = triangles[next].corners;
        btVector3 corners[] = {ToVector(a), ToVector(b), ToVector(c)};
        callback.processTriangle(corners, 0, next);
    }
}

void TriangleTree::processAllTriangles(btTriangleCallback* callback, const btVector3& low,
                                       const btVector3& high) const {
    Visit(*callback, levels.size() - 1, 0, [least = ForAllFour(low), most = ForAllFour(high)](const Quad& quad) {
        __m128 apart = _mm_setzero_ps();
        for (int axis = 0; axis < 3; ++axis) {
            apart = _mm_or_ps(apart, _mm_cmpgt_ps(quad.low[axis], most[axis]));
            apart = _mm_or_ps(apart, _mm_cmplt_ps(quad.high[axis], least[axis]));
        }
        return ~_mm_movemask_ps(apart) & ALL;
    });
}

void TriangleTree::FindNear(btTriangleCallback& callback, const btVector3& low, const btVector3& high,
                            const float& reach) const {
    Visit(callback, levels.size() - 1, 0, [&, least = ForAllFour(low), most = ForAllFour(high)](const Quad& quad) {
        __m128 squares = _mm_setzero_ps();
        for (int axis = 0; axis < 3; ++axis) {
            const __m128 gap =
                _mm_max_ps(_mm_sub_ps(quad.low[axis], most[axis]), _mm_sub_ps(least[axis], quad.high[axis]));
            const __m128 way = _mm_max_ps(gap, _mm_setzero_ps());
            squares = _mm_add_ps(squares, _mm_mul_ps(way, way));
        }
        return _mm_movemask_ps(_mm_cmple_ps(squares, _mm_set1_ps(reach * reach))) & ALL;
    });
}

void TriangleTree::CastRay(btTriangleCallback& callback, const btVector3& from, const btVector3& to) const {
    const btVector3 way = to - from;
    Visit(callback, levels.size() - 1, 0, [&](const Quad& quad) {
        __m128 enter = _mm_setzero_ps(), leave = _mm_set1_ps(1 + SIMD_EPSILON), apart = enter;
        for (int axis = 0; axis < 3; ++axis) {
            const __m128 origin = _mm_set1_ps(from[axis]), step = _mm_set1_ps(way[axis]);
            const __m128 low = _mm_sub_ps(quad.low[axis], origin), high = _mm_sub_ps(quad.high[axis], origin);
            if (way[axis] == 0) {
                apart = _mm_or_ps(apart,
                                  _mm_or_ps(_mm_cmpgt_ps(low, _mm_setzero_ps()), _mm_cmplt_ps(high, _mm_setzero_ps())));
                continue;
            }
            const __m128 a = _mm_div_ps(low, step), b = _mm_div_ps(high, step);
            enter = _mm_max_ps(enter, _mm_min_ps(a, b));
            leave = _mm_min_ps(leave, _mm_max_ps(a, b));
        }
        return ~_mm_movemask_ps(_mm_or_ps(apart, _mm_cmpgt_ps(enter, leave))) & ALL;
    });
}

void TriangleTree::getAabb(const btTransform& pose, btVector3& low, btVector3& high) const {
    btTransformAabb(wholeLow, wholeHigh, getMargin(), pose, low, high);
}

} // namespace BrelkEngine::Physics
