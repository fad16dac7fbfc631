#pragma once

#include "Classes/Terrain/SampleRegion.h"

#include <array>
#include <memory>
#include <optional>
#include <vector>

namespace BrelkEngine {

class Pixmap;

/// The shape of a terrain in grid space, where sample (x, y) lies at (x, height, y).
///
/// There are as many cells as samples, so the last cells end on corners outside the grid, which repeat the nearest
/// sample. Each cell is split along its diagonal from (x, y) to (x + 1, y + 1).
class HeightField {
public:
    /// The corners of a triangle, in the order that makes (b - a) x (c - a) point up.
    using Face = std::array<Vec3, 3>;

    struct Hit {
        double fraction; ///< Of the way along the segment.
        Face face;
    };

    explicit HeightField(const iVec2& size) : size(size) {}

    const iVec2 size;
    std::shared_ptr<Pixmap> heights; ///< R16; null while all are 0.
    std::shared_ptr<Pixmap> holes;   ///< R8, 255 for a hole; null until the first.

    bool Contains(int x, int y) const { return x >= 0 && y >= 0 && x < size.x && y < size.y; }

    float GetHeight(int x, int y) const;
    bool GetHole(int x, int y) const;

    /// For a sample of the grid. They return whether it changed.
    bool SetHeight(int x, int y, float height);
    bool SetHole(int x, int y, bool hole);

    /// Copies an image of this size with 16 bits to a pixel.
    void SetHeights(const Pixmap& image);

    /// The lowest and highest height in a region of the grid.
    Vec2 GetRange(const SampleRegion& region) const;

    /// The unit normal of a sample of the grid when that is stretched by `scale`.
    Vec3 GetNormal(int x, int y, const Vec3& scale) const;

    /// The triangle above or below a point; none outside the grid.
    std::optional<Face> FindFace(const Vec3& point) const;

    /// Where a segment first enters the ground from above, outside the holes.
    std::optional<Hit> Cast(const dVec3& start, const dVec3& end) const;

private:
    /// The half of a cell that lies towards +X, or the other.
    Face GetFace(int x, int y, bool towardsX) const;
    std::optional<Hit> CastAtCell(int x, int y, const dVec3& start, const dVec3& delta) const;
};

} // namespace BrelkEngine
