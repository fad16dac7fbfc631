#pragma once

#include <cstdint>
#include <vector>

namespace BrelkEngine {

/// An image in the form that windows paint: 0xAARRGGBB words with premultiplied alpha (Cairo's ARGB32), rows top to
/// bottom without padding.
struct Bitmap {
    int width = 0;
    int height = 0;
    std::vector<uint32_t> pixels;
};

} // namespace BrelkEngine
