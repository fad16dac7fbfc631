#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <shared_mutex>
#include <vector>

namespace BrelkEngine::Physics {

/// A rectangle of samples as they were before an edit, row by row.
struct HeightEdit {
    int x, y, columns, rows;
    std::vector<float> elevations;
};

/// The live samples of a height field, row by row. They serve every scale and every world.
struct HeightSamples {
    HeightSamples(int width, int height)
        : width(width), height(height), elevations(size_t(width + 1) * (height + 1)), attributes(elevations.size()) {}

    size_t IndexOf(int x, int y) const { return x + size_t(y) * (width + 1); }

    const int width, height;       ///< In cells.
    std::vector<float> elevations; ///< From 0 to 1.
    std::vector<uint8_t> attributes;
    std::shared_mutex mutex;

    /// For each body of this shape, the edits that its world has not seen yet. One of holes alone has no elevations.
    std::map<const void*, std::vector<std::shared_ptr<const HeightEdit>>> unseenEdits;
};

} // namespace BrelkEngine::Physics
