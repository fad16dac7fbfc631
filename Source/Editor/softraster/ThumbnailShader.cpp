#include "Editor/softraster/ThumbnailShader.h"

#include <algorithm>
#include <thread>

namespace BrelkEngine::softraster {
namespace {

constexpr float AMBIENT_LIGHT = 0.25f;

/// Every thread transforms every face, so a narrower band would not pay.
constexpr int MIN_COLUMNS_PER_THREAD = 128;

} // namespace

ThumbnailShader::ThumbnailShader(const RasterMesh& mesh, const View& view, const Vec3& light)
    : mesh(mesh), transform(view.projection * view.modelView), light(light.Normalize()) {}

Vec4 ThumbnailShader::Vertex(int face, int corner) {
    const RasterVertex& vertex = mesh.Corner(face, corner);
    u[corner] = vertex.texCoords.x;
    v[corner] = vertex.texCoords.y;
    normals[corner] = vertex.normal;
    positions[corner] = vertex.position;
    return transform * Vec4(vertex.position, 1);
}

Vec3 ThumbnailShader::ApplyNormalMap(const Vec3& normal, const Vec2& uv) const {
    // The direction across the normal in which a coordinate grows as it does along the two edges.
    const Vec3 first = positions.j - positions.i, second = positions.k - positions.i;
    const float volume = first.Dot(second.Cross(normal));
    if (volume == 0) return normal;
    const auto gradient = [&](const Vec3& t) {
        return ((second.Cross(normal) * (t.y - t.x) + normal.Cross(first) * (t.z - t.x)) / volume).Normalize();
    };
    return (Mat3(gradient(u), gradient(v), normal) * mesh.NormalSample(uv)).Normalize();
}

bool ThumbnailShader::Fragment(const Vec3& barycentric, Color& color) const {
    const Vec2 uv(u.Dot(barycentric), v.Dot(barycentric));
    Vec3 normal = (normals * barycentric).Normalize();
    if (!mesh.normalMap.IsEmpty()) normal = ApplyNormalMap(normal, uv);

    const float intensity = std::fmax(normal.Dot(light), 0.0f) + AMBIENT_LIGHT;
    color = mesh.DiffuseSample(uv);
    const Vec3 emission = mesh.EmissionSample(uv);
    for (int i = 0; i < 3; ++i)
        color[i] = uint8_t(std::fmin(std::fmax(color[i] * mesh.color[i] * intensity + emission[i], 0), 255));
    return false;
}

bool DrawMesh(const RasterMesh& mesh, const View& view, const Vec3& light, Target& target,
              const std::atomic<bool>& cancelled) {
    const int width = target.image.Width();
    const int bands = std::max(1, std::min(width / MIN_COLUMNS_PER_THREAD, int(std::thread::hardware_concurrency())));
    const auto drawBand = [&](int band) {
        ThumbnailShader shader(mesh, view, light);
        for (int face = 0; face < mesh.FaceCount() && !cancelled; ++face) {
            const std::array clip{shader.Vertex(face, 0), shader.Vertex(face, 1), shader.Vertex(face, 2)};
            DrawTriangle(clip, view.viewport, shader, target, width * band / bands, width * (band + 1) / bands);
        }
    };

    std::vector<std::jthread> threads;
    for (int band = 1; band < bands; ++band) threads.emplace_back(drawBand, band);
    drawBand(0);
    threads.clear();
    return !cancelled;
}

} // namespace BrelkEngine::softraster
