#include "Classes/Brushes/Brush.h"

#include "Classes/Math/Transform.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

namespace BrelkEngine {
namespace {

/// Points of a part that are nearer to each other become one vertex.
constexpr float WELD_DISTANCE = 0.001f;

/// Adds a face that looks like `look`, unless fewer than three distinct corners remain.
bool AddFaceLike(Brush& target, std::vector<int> corners, const Face* look) {
    corners.erase(std::unique(corners.begin(), corners.end()), corners.end());
    if (corners.size() > 1 && corners.front() == corners.back()) corners.pop_back();
    const size_t count = corners.size();
    if (count < 3) return false;

    // A face's plane goes through its first three corners, so start with those that span the most.
    const auto span = [&](size_t first) {
        const auto corner = [&](size_t i) { return target.GetVertex(corners[(first + i) % count]); };
        return (corner(1) - corner(0)).Cross(corner(2) - corner(0)).Length();
    };
    size_t best = 0;
    for (size_t first = 1; first < count; ++first)
        if (span(first) > span(best)) best = first;

    const auto face = target.AddFace();
    for (size_t i = 0; i < count; ++i) face->AddVertex(corners[(best + i) % count]);
    if (look) face->CopyAppearance(*look);
    return true;
}

/// Gives `part` the pieces of the hull's faces that lie in front of the plane, and returns the vertices around the cut.
std::vector<int> ClipFaces(const Core::ConvexHull& hull, const Plane& plane, float tolerance, Brush& part) {
    std::vector<float> distances;
    for (const Vec3& vertex : hull.vertices) {
        const float distance = plane.DistanceToPoint(vertex);
        distances.push_back(Abs(distance) <= tolerance ? 0 : distance);
    }
    const auto crossing = [&](int a, int b) {
        return hull.vertices[a] +
               (hull.vertices[b] - hull.vertices[a]) * (distances[a] / (distances[a] - distances[b]));
    };

    std::vector<int> rim;
    for (const auto& face : hull.faces) {
        const std::vector<int>& indices = face->GetIndices();
        if (std::ranges::none_of(indices, [&](int index) { return distances[index] > 0; })) continue;

        std::vector<int> corners;
        const auto add = [&](const Vec3& point, bool onPlane) {
            corners.push_back(part.FindVertex(point, WELD_DISTANCE));
            if (onPlane) rim.push_back(corners.back());
        };
        int previous = indices.back();
        for (const int current : indices) {
            if (distances[previous] * distances[current] < 0)
                add(crossing(std::min(previous, current), std::max(previous, current)), true);
            if (distances[current] >= 0) add(hull.vertices[current], distances[current] == 0);
            previous = current;
        }
        AddFaceLike(part, std::move(corners), face.get());
    }

    // A vertex may lie within the tolerance and yet be closed in by faces.
    part.GetHull()->BuildEdges();
    std::erase_if(rim, [&](int vertex) {
        return std::ranges::none_of(part.GetHull()->edges, [&](const Core::Edge& edge) {
            return !edge.secondFace && (edge.a == vertex || edge.b == vertex);
        });
    });
    return rim;
}

} // namespace

bool Brush::Slice(const Plane& plane, const std::shared_ptr<Brush>& back, const std::shared_ptr<Brush>& front,
                  const std::shared_ptr<Face>& capFace, float tolerance) const {
    const Plane local = TransformPlane(plane, Mat4(), matrix);
    if ((!back && !front) || back == front || back.get() == this || front.get() == this) return false;
    if (!hull->IntersectsPlane(local, tolerance)) return false;

    for (const auto& [part, side] : {std::pair(back, -local), std::pair(front, local)}) {
        if (!part) continue;
        part->SetMatrix(matrix);
        AddPolygon(-side, ClipFaces(*hull, side, tolerance, *part), part, capFace);
        part->Build();
    }
    return true;
}

bool Brush::AddPolygon(const Plane& plane, const std::vector<int>& indices, const std::shared_ptr<Brush>& target,
                       const std::shared_ptr<Face>& templateFace) {
    const std::set<int> distinct(indices.begin(), indices.end());
    Vec3 center;
    for (const int index : distinct) center += target->GetVertex(index) / static_cast<float>(distinct.size());

    Mat4 frame;
    frame.AlignToVector(plane.GetNormal());
    std::map<float, int> byAngle;
    for (const int index : distinct) {
        const Vec3 offset = target->GetVertex(index) - center;
        byAngle[std::atan2(offset.Dot(frame.j.xyz()), offset.Dot(frame.i.xyz()))] = index;
    }

    std::vector<int> corners;
    for (const auto& [angle, index] : byAngle) corners.push_back(index);
    return AddFaceLike(*target, std::move(corners), templateFace.get());
}

} // namespace BrelkEngine
