#pragma once

#include <cstdint>

// Each encoder writes rows of 4 x 4 blocks. Blocks that overhang the image repeat its last row and column.

namespace BrelkEngine {

/// From RGBA pixels. Those below half alpha become transparent with `hasAlpha`; otherwise alpha is dropped.
void EncodeBC1(uint8_t* blocks, const uint8_t* pixels, int width, int height, bool hasAlpha = false);

/// From RGBA pixels.
void EncodeBC3(uint8_t* blocks, const uint8_t* pixels, int width, int height);

/// From pixels of one byte. With `isSigned`, 0..255 stands for -1..1, as the signed decoder has it.
void EncodeBC4(uint8_t* blocks, const uint8_t* pixels, int width, int height, bool isSigned = false);

/// From the red and green of RGBA pixels. With `isSigned`, 0..255 stands for -1..1.
void EncodeBC5(uint8_t* blocks, const uint8_t* pixels, int width, int height, bool isSigned = false);

} // namespace BrelkEngine
