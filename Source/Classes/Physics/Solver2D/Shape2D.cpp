#include "Classes/Physics/Solver2D/Shape2D.h"

#include "Classes/Physics/PhysicsShape.h"

#include <box2d/b2_distance.h>
#include <box2d/box2d.h>

namespace BrelkEngine::Physics {
namespace {

const b2Transform IDENTITY({0, 0}, b2Rot(0));

/// The corners of the convex outline in order, without those that Box2D would weld.
std::vector<b2Vec2> FindOutline(const std::vector<float>& floats) {
    std::vector<b2Vec2> points;
    for (size_t i = 0; i + 1 < floats.size(); i += 2) points.push_back(ToBox2D(Vec2(floats[i], floats[i + 1])));
    std::ranges::sort(points, {}, [](const b2Vec2& point) { return std::pair(point.x, point.y); });

    // First along the lower side, then back along the upper one, turning left at each corner.
    std::vector<b2Vec2> outline;
    for (const bool upper : {false, true}) {
        const size_t first = outline.size();
        for (const b2Vec2& point : points) {
            const auto turnsLeft = [&] {
                const b2Vec2 &last = outline.back(), &previous = outline[outline.size() - 2];
                return b2Cross(last - previous, point - last) > b2_linearSlop * b2_linearSlop;
            };
            while (outline.size() >= first + 2 && !turnsLeft()) outline.pop_back();
            if (outline.size() == first || b2Distance(outline.back(), point) >= b2_linearSlop) outline.push_back(point);
        }
        if (!outline.empty()) outline.pop_back(); // the other side begins with it
        if (!upper) std::ranges::reverse(points);
    }
    return outline;
}

/// Box2D's polygons have eight corners at most, so an outline with more becomes several that share an edge.
std::vector<std::unique_ptr<b2Shape>> MakePolygons(const std::vector<float>& floats) {
    const auto outline = FindOutline(floats);
    std::vector<std::unique_ptr<b2Shape>> polygons;
    for (size_t next = 1; next + 1 < outline.size(); next += b2_maxPolygonVertices - 2) {
        std::vector<b2Vec2> corners{outline.front()};
        for (size_t i = next; i < outline.size() && corners.size() < b2_maxPolygonVertices; ++i)
            corners.push_back(outline[i]);
        auto polygon = std::make_unique<b2PolygonShape>();
        polygon->Set(corners.data(), corners.size());
        polygons.push_back(std::move(polygon));
    }
    return polygons;
}

/// Without the skin that Box2D gives a polygon.
std::vector<std::unique_ptr<b2Shape>> MakeExactShapes(const PhysicsShape& shape) {
    auto exact = GetShapes2D(shape);
    for (const auto& part : exact)
        if (part->GetType() == b2Shape::e_polygon) part->m_radius = 0;
    return exact;
}

} // namespace

std::vector<std::unique_ptr<b2Shape>> GetShapes2D(const PhysicsShape& shape) {
    const Vec2 low = shape.offset.xy(), high = low + shape.size.xy();
    if (shape.kind == ShapeKind::Polygon2D) return MakePolygons(shape.vertices);
    if (shape.kind == ShapeKind::Rectangle2D)
        return MakePolygons({low.x, low.y, high.x, low.y, high.x, high.y, low.x, high.y});

    std::vector<std::unique_ptr<b2Shape>> shapes;
    if (shape.kind == ShapeKind::Circle2D && shape.size.x > 0) {
        auto circle = std::make_unique<b2CircleShape>();
        circle->m_radius = shape.size.x / 2 * UNITS_2D;
        circle->m_p = ToBox2D(low + shape.size.x / 2);
        shapes.push_back(std::move(circle));
    }
    return shapes;
}

Aabb GetBounds2D(const PhysicsShape& shape) {
    const auto parts = MakeExactShapes(shape);
    if (parts.empty()) return {};
    b2AABB bounds;
    parts.front()->ComputeAABB(&bounds, IDENTITY, 0);
    for (const auto& part : parts) {
        b2AABB box;
        part->ComputeAABB(&box, IDENTITY, 0);
        bounds.Combine(box);
    }
    return {Vec3(FromBox2D(bounds.lowerBound), 0), Vec3(FromBox2D(bounds.upperBound), 0)};
}

bool Contains2D(const PhysicsShape& shape, const Vec2& point) {
    return std::ranges::any_of(MakeExactShapes(shape),
                               [&](const auto& part) { return part->TestPoint(IDENTITY, ToBox2D(point)); });
}

Vec2 ClosestPoint2D(const PhysicsShape& shape, const Vec2& point) {
    if (Contains2D(shape, point)) return point;
    const b2Vec2 probe = ToBox2D(point);
    b2DistanceOutput nearest{.pointA = probe, .pointB = probe, .distance = b2_maxFloat, .iterations = 0};
    for (const auto& part : MakeExactShapes(shape)) {
        b2DistanceInput input{
            .proxyA = {}, .proxyB = {}, .transformA = IDENTITY, .transformB = IDENTITY, .useRadii = true};
        input.proxyA.Set(part.get(), 0);
        input.proxyB.Set(&probe, 1, 0);
        b2SimplexCache cache{};
        b2DistanceOutput output;
        b2Distance(&output, &cache, &input);
        if (output.distance < nearest.distance) nearest = output;
    }
    return FromBox2D(nearest.pointA);
}

} // namespace BrelkEngine::Physics
