#include "Classes/Culling/Lens.h"

#include <algorithm>
#include <iterator>

namespace BrelkEngine::Culling {

namespace {

// The limits of Span(): half the width of a view at a depth of 1, by how much an orthographic one grows, and how far
// the eye steps back, as a share of the range.
constexpr float MAX_SLOPE = 12, MAX_GROWTH = 3, MAX_RETREAT = 0.02f;

// How far a camera glides between two pictures: that many metres, and further where it sees further.
constexpr float MAX_STEP = 5, MAX_STEP_SHARE = 0.005f;

// What Covers() lets pass: a share of the picture, of the depth, and of the range for the place of the eye.
constexpr float PICTURE_TOLERANCE = 0.002f, DEPTH_TOLERANCE = 0.01f, EYE_TOLERANCE = 5e-5f;

bool Exceeds(const Vec2& v, const Vec2& limit) {
    return Abs(v.x) > limit.x || Abs(v.y) > limit.y;
}

// Neither scaled nor mirrored.
Mat4 GetMiddle(Lens::Way way) {
    const Mat4 &first = *way.begin(), &last = *std::prev(way.end());
    return {Mix(first.GetPosition(), last.GetPosition(), 0.5f),
            first.GetQuaternion().Slerp(last.GetQuaternion(), 0.5f)};
}

} // namespace

Lens Lens::Make(bool perspective, const Vec2& pictureSize, float zoom, const Vec2& range) {
    const Vec2 size = perspective ? Vec2(pictureSize.x / pictureSize.y, 1) : pictureSize / 2.0f;
    return {perspective, size / zoom, range};
}

ConvexVolume Lens::GetVolume() const {
    if (perspective) return ConvexVolume::MakeFrustum(halfSize, range);
    return ConvexVolume::MakeBox(Aabb(-halfSize.x, -halfSize.y, range.x, halfSize.x, halfSize.y, range.y));
}

std::array<Vec3, 8> Lens::GetCorners() const {
    std::array<Vec3, 8> corners;
    for (int i = 0; i < 8; ++i) {
        const float depth = i & 4 ? range.y : range.x;
        const Vec2 reach = halfSize * (perspective ? depth : 1);
        corners[i] = {i & 1 ? reach.x : -reach.x, i & 2 ? reach.y : -reach.y, depth};
    }
    return corners;
}

std::optional<Mat4> Lens::Span(Way way) const {
    return perspective ? SpanPerspective(way) : SpanOrthographic(way);
}

// The view is wide enough for every ray from each eye, and steps back until it holds the eyes too.
std::optional<Mat4> Lens::SpanPerspective(Way way) const {
    const Mat4 middle = GetMiddle(way), toMiddle = middle.Inverse();
    Vec2 slope;
    float depth = 0;
    for (const Mat4& pose : way) {
        const Mat4 seen = toMiddle * pose;
        for (const Vec3& corner : GetCorners()) {
            const Vec3 ray = seen.TransformVector(corner);
            if (!(ray.z * MAX_SLOPE > Max(Abs(ray.x), Abs(ray.y)))) return std::nullopt;
            slope = Max(slope, Abs(ray.xy()) / ray.z);
            depth = Max(depth, seen.t.z + ray.z);
        }
    }
    float retreat = 0;
    for (const Mat4& pose : way) {
        const Vec3 eye = toMiddle * pose.GetPosition();
        retreat = Max(retreat, Max(Abs(eye.x) / slope.x, Abs(eye.y) / slope.y) - eye.z);
    }
    if (retreat > range.y * MAX_RETREAT) return std::nullopt;
    const float stretch = (depth + retreat) / (range.y - range.x);
    const Vec3 back(0, 0, -retreat - stretch * range.x);
    return middle * Mat4(back, Quat(), Vec3(slope / halfSize, 1) * stretch);
}

std::optional<Mat4> Lens::SpanOrthographic(Way way) const {
    const Mat4 middle = GetMiddle(way), toMiddle = middle.Inverse();
    Aabb box{Vec3(), Vec3()};
    for (const Mat4& pose : way)
        for (const Vec3& corner : GetCorners()) box.Expand(toMiddle * (pose * corner));
    const Vec3 growth = box.size / Vec3(halfSize * 2.0f, range.y - range.x);
    if (!(Max(growth.x, growth.y) < MAX_GROWTH)) return std::nullopt;
    return middle * Mat4({box.center.x, box.center.y, box.min.z - growth.z * range.x}, Quat(), growth);
}

bool Lens::IsCut(const Mat4& from, const Mat4& to) const {
    if (from == to) return false;
    const float maxStep = Max(MAX_STEP, range.y * MAX_STEP_SHARE);
    const bool isFar = perspective && from.GetPosition().Distance(to.GetPosition()) > maxStep;
    return isFar || !Span({from, to});
}

bool Lens::Covers(const Lens& other, const Mat4& pose, const Mat4& inverseView) const {
    if (perspective != other.perspective || range != other.range) return false;
    const Mat4 seen = inverseView * pose;
    const Vec3 eye = seen.GetPosition();
    if (perspective && Exceeds(eye.xy(), halfSize * eye.z + range.y * EYE_TOLERANCE)) return false;

    const Vec2 reach = halfSize * (1 + PICTURE_TOLERANCE);
    const float spareDepth = (range.y - range.x) * DEPTH_TOLERANCE;
    return std::ranges::none_of(other.GetCorners(), [&](const Vec3& corner) {
        const Vec3 ray = seen.TransformVector(corner);
        const float depth = eye.z + ray.z;
        if (depth < range.x - spareDepth || depth > range.y + spareDepth) return true;
        return perspective ? Exceeds(ray.xy(), reach * ray.z) : Exceeds(eye.xy() + ray.xy(), reach);
    });
}

} // namespace BrelkEngine::Culling
