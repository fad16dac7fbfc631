#pragma once

#include "Classes/Math/Aabb.h"
#include "Classes/Math/Plane.h"

namespace BrelkEngine {

/// Three vertices with their plane and bounds. Call Update() after changing a vertex.
template <class T>
struct BasicTriangle {
    using Vector3 = Vector<T, 3>;

    Vector3 a, b, c;
    BasicPlane<T> plane;
    BasicAabb<T> bounds;

    BasicTriangle() = default;
    BasicTriangle(const Vector3& a, const Vector3& b, const Vector3& c) : a(a), b(b), c(c) { Update(); }

    /// Derives plane and bounds from the vertices.
    void Update();

    Vector3& GetVertex(int index) { return index == 1 ? b : index == 2 ? c : a; }
    const Vector3& GetVertex(int index) const { return index == 1 ? b : index == 2 ? c : a; }

    /// From the vertices as they are now; zero when they lie on a line.
    Vector3 GetNormal() const;
    T GetArea() const;

    /// Reverses the winding by exchanging a and b.
    void Flip();

    /// Cuts the triangle and writes the vertices of the pieces, which keep its winding. Returns 2 or -2 when it lies
    /// whole in front or behind (nothing is written), 1 or -1 when `middle` is a second piece in front or behind, and 0
    /// when the cut runs through a vertex (the pieces are `back` and `middle`, on either side).
    int Slice(const BasicPlane<T>& cut, BasicTriangle& back, BasicTriangle& middle, BasicTriangle& front,
              T epsilon) const;

    /// Whether the segment, or a sphere of `radius` moved along it, meets the triangle from the front. `out` is then
    /// the point of the segment where that happens.
    bool IntersectsLine(const Vector3& p0, const Vector3& p1, Vector3& out, T radius = 0) const;
};

} // namespace BrelkEngine
