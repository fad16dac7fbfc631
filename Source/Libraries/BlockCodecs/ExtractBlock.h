#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace BrelkEngine {

/// Copies the 4 x 4 pixels at (x, y) to `block`, repeating the last row and column where the image ends.
template <int PIXEL_BYTES>
void ExtractBlock(const uint8_t* pixels, int x, int y, int width, int height, uint8_t* block) {
    for (int row = 0; row < 4; ++row) {
        const uint8_t* line = pixels + size_t(std::min(y + row, height - 1)) * width * PIXEL_BYTES;
        for (int column = 0; column < 4; ++column, block += PIXEL_BYTES)
            std::memcpy(block, line + size_t(std::min(x + column, width - 1)) * PIXEL_BYTES, PIXEL_BYTES);
    }
}

} // namespace BrelkEngine
