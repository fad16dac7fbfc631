#include "Classes/Terrain/Terrain.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Path.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Navigation/Surface.h"
#include "Classes/Terrain/TerrainSurface.h"

namespace BrelkEngine {
namespace {

constexpr Vec3 UP(0, 1, 0);

float SlopeOf(const Vec3& normal) {
    return ACos(Clamp(normal.y, -1.0f, 1.0f));
}

} // namespace

bool Terrain::LoadHeightmap(const WString& path, int flags) {
    const auto image = LoadPixmap(path, 0, 0, flags);
    if (!image) return false; // which has been reported
    const auto refuse = [&](const String& reason) {
        if (!(flags & LOAD_QUIET)) Print("Error: The heightmap \"" + RelativePath(path) + "\" " + reason);
        return false;
    };
    if (image->size != resolution)
        return refuse("has " + image->size.ToString() + " pixels, but the terrain " + resolution.ToString() +
                      " samples.");
    if (image->format != TEXTURE_R16_UNORM && image->format != TEXTURE_R16_UINT)
        return refuse("must have one channel of 16 bits.");
    surface->field.SetHeights(*image);
    InvalidateHeights(SampleRegion::Whole(resolution));
    return true;
}

void Terrain::SetHeight(int x, int y, float height) {
    if (IsEditable(x, y) && surface->field.SetHeight(x, y, height)) InvalidateHeights(SampleRegion::At(x, y));
}

void Terrain::SetElevation(int x, int y, float elevation) {
    SetHeight(x, y, elevation / matrix.GetScale().y);
}

void Terrain::SetHole(int x, int y, bool hole) {
    if (IsEditable(x, y) && surface->field.SetHole(x, y, hole)) InvalidateHoles(x, y, hole);
}

float Terrain::GetHeight(int x, int y) const {
    return surface->field.GetHeight(x, y);
}

float Terrain::GetElevation(int x, int y) const {
    return GetHeight(x, y) * matrix.GetScale().y;
}

Vec3 Terrain::GetNormal(int x, int y) const {
    return surface->field.Contains(x, y) ? surface->GetNormal(x, y, GetSteadyScale()) : UP;
}

float Terrain::GetSlope(int x, int y) const {
    return SlopeOf(GetNormal(x, y));
}

bool Terrain::GetHole(int x, int y) const {
    return surface->field.GetHole(x, y);
}

float Terrain::GetElevation(const Vec3& point) const {
    const Vec3 onGrid = matrix.Inverse() * point + GetGridOffset();
    const auto face = surface->field.FindFace(onGrid);
    if (!face) return 0;
    const auto& [a, b, c] = *face;
    const Vec3 normal = (b - a).Cross(c - a);
    return (a.y - (normal.x * (onGrid.x - a.x) + normal.z * (onGrid.z - a.z)) / normal.y) * matrix.GetScale().y;
}

Vec3 Terrain::GetNormal(const Vec3& point) const {
    const auto face = surface->field.FindFace(matrix.Inverse() * point + GetGridOffset());
    return face ? GetWorldNormal(*face) : UP;
}

float Terrain::GetSlope(float x, float y, float z) const {
    return SlopeOf(GetNormal(x, y, z));
}

Vec3 Terrain::GetWorldNormal(const HeightField::Face& face) const {
    const auto& [a, b, c] = face;
    const Vec3 normal = matrix.TransformVector(b - a).Cross(matrix.TransformVector(c - a)).Normalize();
    return normal.Dot(matrix.TransformVector(UP)) < 0 ? -normal : normal;
}

bool Terrain::Pick(const Vec3& start, const Vec3& end, PickInfo& info, float radius, bool closest, bool recursive,
                   const PickFilter& filter, const std::shared_ptr<Object>& extra) {
    if (pickMode != PICK_MESH) return Entity::Pick(start, end, info, radius, closest, recursive, filter, extra);
    if (filter && !filter(Self<Entity>(), extra)) return false;

    const dMat4 toLocal = dMat4(matrix).Inverse();
    const dVec3 offset(GetGridOffset()), from(start), to(end);
    const auto hit = surface->field.Cast(toLocal * from + offset, toLocal * to + offset);
    if (hit) info.Set(Self<Entity>(), start, Vec3(from + (to - from) * hit->fraction), GetWorldNormal(hit->face));
    if (!recursive || (hit && !closest)) return hit.has_value();
    return PickChildren(start, hit ? info.position : end, info, radius, closest, filter, extra) || hit;
}

SampleRegion Terrain::FindCells(const Aabb& area) const {
    const Vec3 low = area.min + GetGridOffset(), high = area.max + GetGridOffset();
    const auto span = [](float from, float to, int samples) {
        const int first = Clamp(Floor(from), 0, samples - 1), last = Ceil(to);
        return std::pair(first, Clamp(last == first ? last + 1 : last, 0, samples - 1) - 1);
    };
    const auto [left, right] = span(low.x, high.x, resolution.x);
    const auto [near, far] = span(low.z, high.z, resolution.y);
    return {{left, near}, {right, far}};
}

std::shared_ptr<Mesh> Terrain::BuildMesh(const Aabb& area) const {
    const SampleRegion cells = FindCells(area);
    const Vec3 offset = GetGridOffset();
    std::vector<Vertex> vertices;
    std::vector<uint32_t> indices;
    for (int x = cells.min.x; x <= cells.max.x; ++x) {
        for (int y = cells.min.y; y <= cells.max.y; ++y) {
            for (const uint32_t corner : {2, 1, 0, 0, 3, 2}) indices.push_back(uint32_t(vertices.size()) + corner);
            for (const auto& [i, j] : {std::pair(x, y), {x + 1, y}, {x + 1, y + 1}, {x, y + 1}})
                vertices.emplace_back(Vec3(i, GetHeight(i, j), j) - offset, Vec3(), Vec2());
        }
    }
    return vertices.empty() ? nullptr : CreateMesh(MESH_TRIANGLES, std::move(vertices), std::move(indices));
}

Navigation::Surface Terrain::GetNavigationSurface(const Aabb& area) const {
    const SampleRegion cells = FindCells({area.min - 1.0f, area.max + 1.0f});
    if (cells.IsEmpty()) return {};

    std::vector<float> heights;
    for (int y = cells.min.y; y <= cells.max.y + 1; ++y)
        for (int x = cells.min.x; x <= cells.max.x + 1; ++x) heights.push_back(GetHeight(x, y));
    const auto [low, high] = std::ranges::minmax(heights);
    const Vec3 origin = Vec3(cells.min.x, 0, cells.min.y) - GetGridOffset();
    const Vec3 size(cells.Width(), 0, cells.Height());

    const auto findTriangles = [cells, origin, heights = std::move(heights)](const Aabb&) {
        std::vector<Vec3> triangles;
        for (int y = 0; y < cells.Height(); ++y) {
            for (int x = 0; x < cells.Width(); ++x) {
                const auto corner = [&](int i, int j) {
                    return origin + Vec3(x + i, heights[x + i + (y + j) * (cells.Width() + 1)], y + j);
                };
                const Vec3 a = corner(0, 0), c = corner(1, 1);
                triangles.insert(triangles.end(), {c, corner(1, 0), a, a, corner(0, 1), c});
            }
        }
        return triangles;
    };
    return {findTriangles, {origin + Vec3(0, low, 0), origin + size + Vec3(0, high, 0)}};
}

} // namespace BrelkEngine
