#pragma once

#include <cstdint>

namespace BrelkEngine {

/// Decodes one 16-byte block to sixteen RGBA pixels. An invalid block is reported on the standard output.
bool DecodeBC7Block(const uint8_t* block, uint8_t* pixels);

/// Decodes an image whose sides are multiples of four to RGBA pixels; stops at the first invalid block.
bool DecodeBC7(uint8_t* pixels, const uint8_t* blocks, int width, int height);

} // namespace BrelkEngine
