#include "Editor/softraster/Rasterizer.h"

#include <algorithm>
#include <limits>

namespace BrelkEngine::softraster {
namespace {

/// In square pixels.
constexpr double MIN_DOUBLED_AREA = 0.001;

/// In double precision, so that two triangles agree on the side of their shared edge that a pixel lies on.
double DoubledArea(const Vec2& a, const Vec2& b, const Vec2& c) {
    return (double(a.x) - c.x) * (double(b.y) - c.y) - (double(a.y) - c.y) * (double(b.x) - c.x);
}

bool IsDrawn(double doubledArea) {
    return std::isfinite(doubledArea) && doubledArea >= MIN_DOUBLED_AREA;
}

/// The first and last whole number that lie both among three values and from `first` up to `end`.
iVec2 Span(float a, float b, float c, int first, int end) {
    return {int(std::ceil(std::clamp(std::min({a, b, c}), float(first), float(end)))),
            int(std::floor(std::clamp(std::max({a, b, c}), float(first - 1), float(end - 1))))};
}

} // namespace

void View::SetLookAt(const Vec3& eye, const Vec3& center, const Vec3& up) {
    const Vec3 z = (eye - center).Normalize(), x = up.Cross(z).Normalize(), y = z.Cross(x);
    modelView = {{x.x, y.x, z.x, 0}, {x.y, y.y, z.y, 0}, {x.z, y.z, z.z, 0}, {0, 0, 0, 1}};
    modelView.SetPosition(modelView.TransformVector(-center));
}

void View::SetProjection(float coefficient) {
    projection = Mat4();
    projection.k.w = coefficient;
}

void View::SetViewport(int x, int y, int width, int height) {
    viewport = Mat4::MakeScale({width / 2.0f, height / 2.0f, 1});
    viewport.SetPosition({x + width / 2.0f, y + height / 2.0f, 0});
}

Target::Target(int width, int height)
    : image(width, height, sizeof(Color)), depth(size_t(width) * height, std::numeric_limits<double>::lowest()) {}

Vec3 Barycentric(const Vec2& a, const Vec2& b, const Vec2& c, const Vec2& point) {
    const double area = DoubledArea(a, b, c);
    if (!IsDrawn(area)) return {-1, 1, 1};
    return {float(DoubledArea(b, c, point) / area), float(DoubledArea(c, a, point) / area),
            float(DoubledArea(a, b, point) / area)};
}

void DrawTriangle(const std::array<Vec4, 3>& clip, const Mat4& viewport, const IShader& shader, Target& target,
                  int firstColumn, int endColumn) {
    const auto toScreen = [&](const Vec4& corner) { return (viewport * corner).xy() / corner.w; };
    const Vec2 a = toScreen(clip[0]), b = toScreen(clip[1]), c = toScreen(clip[2]);
    if (!IsDrawn(DoubledArea(a, b, c))) return;

    const int width = target.image.Width();
    const iVec2 columns = Span(a.x, b.x, c.x, std::max(firstColumn, 0), std::min(endColumn, width));
    const iVec2 rows = Span(a.y, b.y, c.y, 0, target.image.Height());
    const Vec3 w(clip[0].w, clip[1].w, clip[2].w), z(clip[0].z, clip[1].z, clip[2].z);
    for (int y = rows.x; y <= rows.y; ++y) {
        for (int x = columns.x; x <= columns.y; ++x) {
            Vec3 weights = Barycentric(a, b, c, Vec2(float(x), float(y)));
            if (weights.x < 0 || weights.y < 0 || weights.z < 0) continue;
            weights /= w;
            weights /= weights.x + weights.y + weights.z;

            const double depth = z.Dot(weights);
            double& stored = target.depth[size_t(y) * width + x];
            Color color{};
            if (!(depth >= stored) || shader.Fragment(weights, color)) continue;
            stored = depth;
            target.image.Set(x, y, color);
        }
    }
}

} // namespace BrelkEngine::softraster
