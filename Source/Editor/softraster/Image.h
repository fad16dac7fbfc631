#pragma once

#include "Classes/Math/Vector.h"

#include <array>
#include <cstdint>
#include <vector>

namespace BrelkEngine::softraster {

/// In the channel order of whichever image it comes from.
using Color = std::array<uint8_t, 4>;

/// Rows of pixels of one to four bytes, row 0 first. Zero at first.
class Image {
public:
    Image() = default;
    Image(int width, int height, int bytesPerPixel);

    bool IsEmpty() const { return bytes.empty(); }
    int Width() const { return width; }
    int Height() const { return height; }
    int BytesPerPixel() const { return bytesPerPixel; }
    uint8_t* Buffer() { return bytes.data(); }
    const uint8_t* Buffer() const { return bytes.data(); }

    /// The coordinates wrap and must not be negative, nor the image empty. A missing fourth channel reads 255.
    Color Get(int x, int y) const;

    /// Does nothing outside the image.
    void Set(int x, int y, const Color& color);

    /// Repeats in both directions. The image must not be empty.
    Color SampleBilinear(const Vec2& uv) const;

    void Clear();
    void FlipHorizontally();
    void FlipVertically();

    /// Takes the nearest pixels. Does nothing to an empty image or for a size below 1.
    void Scale(int newWidth, int newHeight);

private:
    size_t Offset(int x, int y) const { return (size_t(y) * width + x) * bytesPerPixel; }
    void Swap(const iVec2& a, const iVec2& b);

    int width = 0, height = 0, bytesPerPixel = 0;
    std::vector<uint8_t> bytes;
};

} // namespace BrelkEngine::softraster
