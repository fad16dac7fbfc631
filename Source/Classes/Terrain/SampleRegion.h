#pragma once

#include "Classes/Math/Vector.h"

#include <vector>

namespace BrelkEngine {

/// A rectangle of a terrain's samples that includes both corners. Empty by default.
struct SampleRegion {
    iVec2 min{0, 0};
    iVec2 max{-1, -1};

    static SampleRegion At(int x, int y) { return {{x, y}, {x, y}}; }
    static SampleRegion Whole(const iVec2& size) { return {{0, 0}, {size.x - 1, size.y - 1}}; }

    bool IsEmpty() const { return max.x < min.x || max.y < min.y; }
    int Width() const { return max.x - min.x + 1; }
    int Height() const { return max.y - min.y + 1; }
    bool Contains(int x, int y) const { return x >= min.x && y >= min.y && x <= max.x && y <= max.y; }
    bool Contains(const SampleRegion& other) const {
        return Contains(other.min.x, other.min.y) && Contains(other.max.x, other.max.y);
    }

    /// Grows to hold `other`, which must not be empty.
    void Add(const SampleRegion& other) {
        *this = IsEmpty() ? other : SampleRegion{Min(min, other.min), Max(max, other.max)};
    }

    int64_t CountSamples() const { return int64_t{Width()} * Height(); }

    /// With `before` more samples at the low ends and `after` at the high ends, as far as a grid of `size` has them.
    SampleRegion Widen(int before, int after, const iVec2& size) const {
        return {{Max(min.x - before, 0), Max(min.y - before, 0)},
                {Min(max.x + after, size.x - 1), Min(max.y + after, size.y - 1)}};
    }
};

/// Where a terrain was edited: a few regions, so that what lies between edits far apart costs nothing.
class SampleRegions {
public:
    void Add(SampleRegion region);

    /// Leaves none.
    std::vector<SampleRegion> Take() { return std::exchange(regions, {}); }

private:
    std::vector<SampleRegion> regions;
};

} // namespace BrelkEngine
