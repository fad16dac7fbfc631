#include "Classes/Culling/LightGrid.h"

#include "Classes/Culling/DrawRecords.h"

#include <algorithm>

namespace BrelkEngine::Culling {

using Render::LIGHT_GRID_DEPTH_POWER;
using Render::LIGHT_GRID_SIZE;

namespace {

constexpr int DIRECTIONAL_SLOT = 0;
constexpr int HEADER_SIZE = 1 + LIGHT_GRID_SIZE.x * LIGHT_GRID_SIZE.y * LIGHT_GRID_SIZE.z;
constexpr size_t GRID_ALIGNMENT = 4;
constexpr float MIN_PERSPECTIVE_DEPTH = 1e-6f;

int ToCell(float fraction, int cells) {
    return Clamp(Floor(fraction * float(cells)), 0, cells - 1);
}

} // namespace

LightGrid::LightGrid(const Lens& lens, const Mat4& view) : lens(lens), view(view), scale(view.Inverse().GetScale()) {}

void LightGrid::AddDirectional(int light) {
    entries.push_back({DIRECTIONAL_SLOT, light});
}

void LightGrid::AddSphere(int light, const Vec3& center, float radius) {
    const Vec3 middle = view * center, reach = radius / scale;
    Add(light, Aabb(middle - reach, middle + reach), [&](const Aabb& cell) {
        const Vec3 nearest = Min(Max(middle, cell.min), cell.max);
        return ((nearest - middle) * scale).Length() <= radius;
    });
}

void LightGrid::AddVolume(int light, const ConvexVolume& volume) {
    const ConvexVolume seen = volume.Transform(view);
    Add(light, seen.GetBounds(), [&](const Aabb& cell) { return seen.IntersectsAabb(cell); });
}

template <class Test>
void LightGrid::Add(int light, const Aabb& bounds, const Test& touches) {
    for (int z = FindSlice(bounds.min.z), lastSlice = FindSlice(bounds.max.z); z <= lastSlice; ++z) {
        // Only the part of the slice that the light reaches counts, which keeps distant, deep slices tight.
        const float near = Max(GetSliceDepth(z), bounds.min.z);
        const float far = Min(GetSliceDepth(z + 1), bounds.max.z);
        if (near > far) continue;

        iVec2 first, last;
        for (int axis = 0; axis < 2; ++axis) {
            first[axis] = Min(FindCell(axis, bounds.min[axis], near), FindCell(axis, bounds.min[axis], far));
            last[axis] = Max(FindCell(axis, bounds.max[axis], near), FindCell(axis, bounds.max[axis], far));
        }
        for (int y = first.y; y <= last.y; ++y)
            for (int x = first.x; x <= last.x; ++x)
                if (touches(GetCellBounds(x, y, near, far)))
                    entries.push_back({1 + x + LIGHT_GRID_SIZE.x * (y + LIGHT_GRID_SIZE.y * z), light});
    }
}

float LightGrid::GetSliceDepth(int slice) const {
    const float fraction = std::pow(float(slice) / float(LIGHT_GRID_SIZE.z), 1 / LIGHT_GRID_DEPTH_POWER);
    return Mix(lens.perspective ? 0 : lens.range.x, lens.range.y, fraction);
}

int LightGrid::FindSlice(float depth) const {
    const float start = lens.perspective ? 0 : lens.range.x;
    const float fraction = Max((depth - start) / (lens.range.y - start), 0.0f);
    return ToCell(std::pow(fraction, LIGHT_GRID_DEPTH_POWER), LIGHT_GRID_SIZE.z);
}

int LightGrid::FindCell(int axis, float position, float depth) const {
    const float halfSize = lens.halfSize[axis] * (lens.perspective ? Max(depth, MIN_PERSPECTIVE_DEPTH) : 1);
    return ToCell((position / halfSize + 1) / 2, LIGHT_GRID_SIZE[axis]);
}

Aabb LightGrid::GetCellBounds(int x, int y, float near, float far) const {
    const Vec2 step = lens.halfSize * 2.0f / Vec2(LIGHT_GRID_SIZE.xy());
    const Vec2 lower = Vec2(iVec2(x, y)) * step - lens.halfSize, upper = lower + step;
    if (!lens.perspective) return {Vec3(lower, near), Vec3(upper, far)};
    return {Vec3(Min(lower * near, lower * far), near), Vec3(Max(upper * near, upper * far), far)};
}

void LightGrid::AppendTo(std::vector<int32_t>& output) const {
    std::vector<int> counts(HEADER_SIZE);
    for (const Entry& entry : entries) ++counts[entry.slot];

    const size_t start = output.size();
    output.resize(start + HEADER_SIZE, -1);
    for (int slot = 0; slot < HEADER_SIZE; ++slot) {
        if (counts[slot] == 0 && slot != DIRECTIONAL_SLOT) continue;
        output[start + slot] = int32_t(output.size() - start);
        output.resize(output.size() + 1 + counts[slot]);
    }
    for (const Entry& entry : entries) {
        const size_t list = start + output[start + entry.slot];
        const int count = ++output[list];
        output[list + count] = entry.light;
    }
    output.resize((output.size() + GRID_ALIGNMENT - 1) / GRID_ALIGNMENT * GRID_ALIGNMENT);
}

} // namespace BrelkEngine::Culling
