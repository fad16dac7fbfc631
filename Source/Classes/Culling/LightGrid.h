#pragma once

#include "Classes/Culling/Lens.h"

#include <vector>

namespace BrelkEngine::Culling {

/// Sorts the lights of one view into its cells, so that a pixel only loops over the lights near it. LightsNear() in
/// Records.glsl finds the same cells.
class LightGrid {
public:
    /// `view` takes world space to the camera's.
    LightGrid(const Lens& lens, const Mat4& view);

    /// Enters a light, by its node id, in the cells that its sphere or volume in world space may touch. A cell lists
    /// its lights in the order they were added.
    void AddSphere(int light, const Vec3& center, float radius);
    void AddVolume(int light, const ConvexVolume& volume);

    /// Enters a light that reaches everything.
    void AddDirectional(int light);

    /// Writes the grid as VisibilityList::lightGrid describes it, padded to a multiple of four entries.
    void AppendTo(std::vector<int32_t>& output) const;

private:
    struct Entry {
        int slot; // in the header
        int light;
    };

    template <class Test>
    void Add(int light, const Aabb& bounds, const Test& touches);

    float GetSliceDepth(int slice) const;
    int FindSlice(float depth) const;
    int FindCell(int axis, float position, float depth) const;
    Aabb GetCellBounds(int x, int y, float near, float far) const;

    const Lens lens;
    const Mat4 view;
    const Vec3 scale; ///< The camera's.
    std::vector<Entry> entries;
};

} // namespace BrelkEngine::Culling
