#include "Classes/Physics/Solver2D/Shape2D.h"

#include "Classes/Physics/PhysicsShape.h"

#include <box2d/b2_distance.h>
#include <box2d/box2d.h>

namespace BrelkEngine::Physics {
namespace {

const b2Transform IDENTITY({0, 0}, b2Rot(0));

std::unique_ptr<b2Shape> MakePolygon(const std::vector<float>& floats) {
    std::vector<b2Vec2> corners;
    for (size_t i = 0; i + 1 < floats.size() && corners.size() < b2_maxPolygonVertices; i += 2) {
        const b2Vec2 corner = ToBox2D(Vec2(floats[i], floats[i + 1]));
        if (std::ranges::none_of(corners,
                                 [&](const b2Vec2& other) { return b2Distance(corner, other) < b2_linearSlop; }))
            corners.push_back(corner);
    }

    // Box2D aborts on an outline that has collapsed.
    const auto spansArea = [&](const b2Vec2& corner) {
        return Abs(b2Cross(corners[1] - corners[0], corner - corners[0])) > b2_linearSlop * b2_linearSlop;
    };
    if (corners.size() < 3 || std::ranges::none_of(corners, spansArea)) return nullptr;

    auto polygon = std::make_unique<b2PolygonShape>();
    polygon->Set(corners.data(), corners.size());
    return polygon;
}

/// Without the skin that Box2D gives a polygon.
std::unique_ptr<b2Shape> MakeExactShape(const PhysicsShape& shape) {
    auto exact = GetShape2D(shape);
    if (exact && exact->GetType() == b2Shape::e_polygon) exact->m_radius = 0;
    return exact;
}

} // namespace

std::unique_ptr<b2Shape> GetShape2D(const PhysicsShape& shape) {
    const Vec2 low = shape.offset.xy(), high = low + shape.size.xy();
    if (shape.kind == ShapeKind::Polygon2D) return MakePolygon(shape.vertices);
    if (shape.kind == ShapeKind::Rectangle2D)
        return MakePolygon({low.x, low.y, high.x, low.y, high.x, high.y, low.x, high.y});
    if (shape.kind != ShapeKind::Circle2D || !(shape.size.x > 0)) return nullptr;

    auto circle = std::make_unique<b2CircleShape>();
    circle->m_radius = shape.size.x / 2 * UNITS_2D;
    circle->m_p = ToBox2D(low + shape.size.x / 2);
    return circle;
}

Aabb GetBounds2D(const PhysicsShape& shape) {
    const auto exact = MakeExactShape(shape);
    if (!exact) return {};
    b2AABB box;
    exact->ComputeAABB(&box, IDENTITY, 0);
    return {Vec3(FromBox2D(box.lowerBound), 0), Vec3(FromBox2D(box.upperBound), 0)};
}

bool Contains2D(const PhysicsShape& shape, const Vec2& point) {
    const auto exact = MakeExactShape(shape);
    return exact && exact->TestPoint(IDENTITY, ToBox2D(point));
}

Vec2 ClosestPoint2D(const PhysicsShape& shape, const Vec2& point) {
    const auto exact = MakeExactShape(shape);
    const b2Vec2 probe = ToBox2D(point);
    if (!exact || exact->TestPoint(IDENTITY, probe)) return point;

    b2DistanceInput input{.proxyA = {}, .proxyB = {}, .transformA = IDENTITY, .transformB = IDENTITY, .useRadii = true};
    input.proxyA.Set(exact.get(), 0);
    input.proxyB.Set(&probe, 1, 0);
    b2SimplexCache cache{};
    b2DistanceOutput output;
    b2Distance(&output, &cache, &input);
    return FromBox2D(output.pointA);
}

} // namespace BrelkEngine::Physics
