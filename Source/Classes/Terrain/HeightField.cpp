#include "Classes/Terrain/HeightField.h"

#include "Classes/Images/Pixmap.h"

#include <cstring>

namespace BrelkEngine {
namespace {

constexpr float HEIGHT_STEPS = UINT16_MAX;
constexpr uint8_t HOLE = 255;

/// Triangles overlap by this part of a cell, so that no ray slips between two.
constexpr double OVERLAP = 1e-7;

uint16_t* Samples(const Pixmap& heights) {
    return reinterpret_cast<uint16_t*>(heights.Data());
}

/// Narrows [first, last] to where `start + delta * t` lies between 0 and `limit`.
void Clip(double start, double delta, double limit, double& first, double& last) {
    if (delta == 0) {
        if (start < 0 || start > limit) last = -1;
        return;
    }
    const double a = (-OVERLAP - start) / delta, b = (limit + OVERLAP - start) / delta;
    first = Max(first, Min(a, b));
    last = Min(last, Max(a, b));
}

/// Follows a ray across the cells of one axis.
struct CellWalk {
    CellWalk(double start, double delta, double first, int count)
        : start(start), delta(delta), cell(Clamp(Floor(start + delta * first), 0, count - 1)) {}

    /// The fraction at which the ray leaves the cell.
    double Exit() const { return delta == 0 ? INFINITY : (cell + (delta > 0) - start) / delta; }
    void Advance() { cell += delta > 0 ? 1 : -1; }

    double start, delta;
    int cell;
};

/// The direction of the ground through a sample, as run and rise: midway between those on either side.
Vec2 Tangent(float run, float riseBefore, float riseAfter) {
    return Vec2(run, riseBefore).Normalize() + Vec2(run, riseAfter).Normalize();
}

} // namespace

float HeightField::GetHeight(int x, int y) const {
    return heights && Contains(x, y) ? Samples(*heights)[x + y * size.x] / HEIGHT_STEPS : 0;
}

bool HeightField::GetHole(int x, int y) const {
    return holes && Contains(x, y) && holes->Data()[x + y * size.x] != 0;
}

bool HeightField::SetHeight(int x, int y, float height) {
    if (!heights && !(height > 0)) return false;
    if (!heights) heights = CreatePixmap(size, TEXTURE_R16_UNORM);
    const auto value = uint16_t(Clamp(Round(height * HEIGHT_STEPS), 0, UINT16_MAX));
    return std::exchange(Samples(*heights)[x + y * size.x], value) != value;
}

bool HeightField::SetHole(int x, int y, bool hole) {
    if (GetHole(x, y) == hole) return false;
    if (!holes) holes = CreatePixmap(size, TEXTURE_R8);
    holes->Data()[x + y * size.x] = hole ? HOLE : 0;
    return true;
}

void HeightField::SetHeights(const Pixmap& image) {
    if (!heights) heights = CreatePixmap(size, TEXTURE_R16_UNORM);
    std::memcpy(heights->Data(), image.Data(), sizeof(uint16_t) * size.x * size.y);
}

Vec2 HeightField::GetRange(const SampleRegion& region) const {
    if (!heights) return {0, 0};
    const uint16_t* samples = Samples(*heights);
    uint16_t low = UINT16_MAX, high = 0;
    for (int y = region.min.y; y <= region.max.y; ++y) {
        for (int x = region.min.x; x <= region.max.x; ++x) {
            low = std::min(low, samples[x + y * size.x]);
            high = std::max(high, samples[x + y * size.x]);
        }
    }
    return {low / HEIGHT_STEPS, high / HEIGHT_STEPS};
}

Vec3 HeightField::GetNormal(int x, int y, const Vec3& scale) const {
    if (!heights) return {0, 1, 0};
    const uint16_t* sample = Samples(*heights) + x + y * size.x;
    const float unit = scale.y / HEIGHT_STEPS;

    // At the border, the one neighbour stands for both.
    const auto tangent = [&](int index, int count, int stride, float run) {
        const int before = index > 0 ? sample[0] - sample[-stride] : sample[stride] - sample[0];
        const int after = index < count - 1 ? sample[stride] - sample[0] : before;
        return Tangent(run, before * unit, after * unit);
    };
    const Vec2 alongX = tangent(x, size.x, 1, scale.x), alongZ = tangent(y, size.y, size.x, scale.z);
    return Vec3(0, alongZ.y, alongZ.x).Cross(Vec3(alongX.x, alongX.y, 0)).Normalize();
}

HeightField::Face HeightField::GetFace(int x, int y, bool towardsX) const {
    const auto corner = [&](int i, int j) {
        return Vec3(x + i, GetHeight(Min(x + i, size.x - 1), Min(y + j, size.y - 1)), y + j);
    };
    return towardsX ? Face{corner(0, 0), corner(1, 1), corner(1, 0)} : Face{corner(0, 0), corner(0, 1), corner(1, 1)};
}

std::optional<HeightField::Face> HeightField::FindFace(const Vec3& point) const {
    if (!(point.x >= 0 && point.z >= 0 && point.x <= size.x && point.z <= size.y)) return std::nullopt;
    const int x = Min(Floor(point.x), size.x - 1), y = Min(Floor(point.z), size.y - 1);
    return GetFace(x, y, point.x - x >= point.z - y);
}

std::optional<HeightField::Hit> HeightField::Cast(const dVec3& start, const dVec3& end) const {
    const dVec3 delta = end - start;
    if (!std::isfinite(delta.LengthSquared())) return std::nullopt;
    double first = 0, last = 1;
    Clip(start.x, delta.x, size.x, first, last);
    Clip(start.y, delta.y, 1, first, last);
    Clip(start.z, delta.z, size.y, first, last);
    if (first > last) return std::nullopt;

    CellWalk across(start.x, delta.x, first, size.x), down(start.z, delta.z, first, size.y);
    while (Contains(across.cell, down.cell)) {
        if (const auto hit = CastAtCell(across.cell, down.cell, start, delta)) return hit;
        CellWalk& next = across.Exit() < down.Exit() ? across : down;
        if (next.Exit() > last) break;
        next.Advance();
    }
    return std::nullopt;
}

std::optional<HeightField::Hit> HeightField::CastAtCell(int x, int y, const dVec3& start, const dVec3& delta) const {
    if (GetHole(x, y)) return std::nullopt;
    std::optional<Hit> nearest;
    for (const bool towardsX : {true, false}) {
        const Face face = GetFace(x, y, towardsX);
        const dVec3 origin(face[0]), normal = (dVec3(face[1]) - origin).Cross(dVec3(face[2]) - origin);
        const double descent = -normal.Dot(delta);
        if (descent <= 0) continue;

        const double fraction = normal.Dot(start - origin) / descent;
        const dVec3 offset = start + delta * fraction - origin;
        const double major = towardsX ? offset.x : offset.z, minor = towardsX ? offset.z : offset.x;
        const bool inside = minor >= -OVERLAP && minor <= major + OVERLAP && major <= 1 + OVERLAP;
        if (inside && fraction >= 0 && fraction < (nearest ? nearest->fraction : 1)) nearest = Hit{fraction, face};
    }
    return nearest;
}

} // namespace BrelkEngine
