#pragma once

#include <atomic>
#include <cstdint>
#include <shared_mutex>
#include <vector>

namespace BrelkEngine::Physics {

/// The live samples of a height field, row by row. They serve every scale and every world.
struct HeightSamples {
    HeightSamples(int width, int height)
        : width(width), height(height), elevations(size_t(width + 1) * (height + 1)), attributes(elevations.size()) {}

    size_t IndexOf(int x, int y) const { return x + size_t(y) * (width + 1); }

    const int width, height;       ///< In cells.
    std::vector<float> elevations; ///< From 0 to 1.
    std::vector<uint8_t> attributes;
    std::shared_mutex mutex;
    std::atomic<unsigned> revision = 0; ///< Counts the patches.
};

} // namespace BrelkEngine::Physics
