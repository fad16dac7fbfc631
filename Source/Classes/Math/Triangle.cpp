#include "Classes/Math/Triangle.h"

#include <utility>

namespace BrelkEngine {
namespace {

/// A fraction of a segment that stands for no contact.
constexpr double MISS = 2;

/// The points of a cut triangle. P and Q are where the cut crosses the edges from the first and the second of the two
/// vertices that share a side.
enum Point { A, B, C, P, Q };
using Corners = Point[3];

struct Pieces {
    Corners back, middle, front;
};

/// By the vertex that is alone on its side, and by whether that side is the front or the back.
constexpr Pieces PIECES[3][2] = {
    {{{Q, C, P}, {B, C, P}, {A, Q, P}}, {{A, Q, P}, {B, C, P}, {Q, C, P}}},
    {{{A, C, P}, {C, P, Q}, {P, B, Q}}, {{Q, B, P}, {C, A, Q}, {A, P, Q}}},
    {{{A, B, P}, {B, P, Q}, {P, C, Q}}, {{P, C, Q}, {A, B, P}, {B, P, Q}}},
};

/// Whether a point lies over the triangle, edges included.
template <class T>
bool Covers(const BasicTriangle<T>& triangle, const Vector<T, 3>& point) {
    for (int i = 0; i < 3; ++i) {
        const auto &from = triangle.GetVertex(i), &to = triangle.GetVertex(i + 1);
        if ((to - from).Cross(point - from).Dot(triangle.plane.GetNormal()) < 0) return false;
    }
    return true;
}

/// The first fraction of `step` at which `start` comes within `radius` of the origin.
template <class T>
T FirstApproach(const Vector<T, 3>& start, const Vector<T, 3>& step, T radius) {
    const T closing = -start.Dot(step), gap = start.LengthSquared() - radius * radius;
    const T discriminant = closing * closing - step.LengthSquared() * gap;
    if (closing <= 0 || discriminant < 0) return MISS;
    return Max((closing - std::sqrt(discriminant)) / step.LengthSquared(), T(0));
}

/// The first fraction of `step` at which a moving sphere touches an edge or a corner.
template <class T>
T FirstRimContact(const BasicTriangle<T>& triangle, const Vector<T, 3>& p0, const Vector<T, 3>& step, T radius) {
    T first = MISS;
    for (int i = 0; i < 3; ++i) {
        const auto start = p0 - triangle.GetVertex(i);
        first = Min(first, FirstApproach(start, step, radius));

        const auto edge = triangle.GetVertex(i + 1) - triangle.GetVertex(i), axis = edge.Normalize();
        const T fraction = FirstApproach(start - axis * start.Dot(axis), step - axis * step.Dot(axis), radius);
        const T along = (start + step * fraction).Dot(axis);
        if (along >= 0 && along <= edge.Length()) first = Min(first, fraction);
    }
    return first;
}

} // namespace

template <class T>
void BasicTriangle<T>::Update() {
    plane = {a, b, c};
    bounds = {Min(Min(a, b), c), Max(Max(a, b), c)};
}

template <class T>
Vector<T, 3> BasicTriangle<T>::GetNormal() const {
    return BasicPlane<T>(a, b, c).GetNormal();
}

template <class T>
T BasicTriangle<T>::GetArea() const {
    return (b - a).Cross(c - a).Length() / 2;
}

template <class T>
void BasicTriangle<T>::Flip() {
    std::swap(a, b);
}

template <class T>
int BasicTriangle<T>::Slice(const BasicPlane<T>& cut, BasicTriangle& back, BasicTriangle& middle, BasicTriangle& front,
                            T epsilon) const {
    const Vector3 vertices[] = {a, b, c}, normal = GetNormal();
    T distances[3];
    int sides[3], inFront = 0, behind = 0;
    for (int i = 0; i < 3; ++i) {
        distances[i] = cut.DistanceToPoint(vertices[i]);
        sides[i] = Abs(distances[i]) >= epsilon ? static_cast<int>(Sign(distances[i])) : 0;
        inFront += sides[i] > 0;
        behind += sides[i] < 0;
    }
    if (behind == 0) return 2;
    if (inFront == 0) return -2;

    const auto crossing = [&](int from, int to) {
        return Mix(vertices[from], vertices[to], distances[from] / (distances[from] - distances[to]));
    };
    const auto write = [&](BasicTriangle& piece, const Vector3& p0, const Vector3& p1, const Vector3& p2) {
        piece.a = p0;
        piece.b = p1;
        piece.c = p2;
        if (piece.GetNormal().Dot(normal) < 0) piece.Flip();
    };

    // The odd vertex is the one on the plane, or else the one alone on its side.
    const int majority = inFront - behind;
    int odd = 0;
    while (sides[odd] != -majority) ++odd;
    const int earlier = odd == A ? B : A, later = odd == C ? B : C;

    if (majority == 0) {
        const Vector3 point = crossing(earlier, later);
        write(back, vertices[earlier], vertices[odd], point);
        write(middle, vertices[later], vertices[odd], point);
        return 0;
    }

    const Vector3 points[] = {a, b, c, crossing(earlier, odd), crossing(later, odd)};
    const auto writeCorners = [&](BasicTriangle& piece, const Corners& corners) {
        write(piece, points[corners[0]], points[corners[1]], points[corners[2]]);
    };
    const Pieces& pieces = PIECES[odd][majority > 0];
    writeCorners(back, pieces.back);
    writeCorners(middle, pieces.middle);
    writeCorners(front, pieces.front);
    return majority;
}

template <class T>
bool BasicTriangle<T>::IntersectsLine(const Vector3& p0, const Vector3& p1, Vector3& out, T radius) const {
    const bool swept = radius > 0;
    BasicPlane<T> contactPlane = plane;
    if (swept) contactPlane.w -= radius;
    if (contactPlane.IntersectsLine(p0, p1, out) && Covers(*this, out)) return true;

    const Vector3 step = p1 - p0;
    if (!swept || plane.DistanceToPoint(p0) < -radius || plane.GetNormal().Dot(step) >= 0) return false;
    const T fraction = FirstRimContact(*this, p0, step, radius);
    if (fraction > 1) return false;
    out = p0 + step * fraction;
    return true;
}

template struct BasicTriangle<float>;
template struct BasicTriangle<double>;

} // namespace BrelkEngine
