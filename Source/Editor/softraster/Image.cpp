#include "Editor/softraster/Image.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace BrelkEngine::softraster {
namespace {

float Wrap(float coordinate) {
    return std::isfinite(coordinate) ? coordinate - std::floor(coordinate) : 0;
}

} // namespace

Image::Image(int width, int height, int bytesPerPixel)
    : width(width), height(height), bytesPerPixel(bytesPerPixel), bytes(size_t(width) * height * bytesPerPixel) {}

Color Image::Get(int x, int y) const {
    Color color{0, 0, 0, 255};
    std::memcpy(color.data(), Buffer() + Offset(x % width, y % height), bytesPerPixel);
    return color;
}

void Image::Set(int x, int y, const Color& color) {
    if (x >= 0 && y >= 0 && x < width && y < height) std::memcpy(Buffer() + Offset(x, y), color.data(), bytesPerPixel);
}

Color Image::SampleBilinear(const Vec2& uv) const {
    const float fx = width * Wrap(uv.x), fy = height * Wrap(uv.y);
    const int x = int(fx), y = int(fy);
    const Color a = Get(x, y), b = Get(x + 1, y), c = Get(x, y + 1), d = Get(x + 1, y + 1);
    const auto mix = [](float from, float to, float t) { return from + (to - from) * t; };
    Color color;
    for (size_t i = 0; i < color.size(); ++i)
        color[i] = uint8_t(mix(mix(a[i], b[i], fx - x), mix(c[i], d[i], fx - x), fy - y));
    return color;
}

void Image::Clear() {
    std::ranges::fill(bytes, 0);
}

void Image::Swap(const iVec2& a, const iVec2& b) {
    uint8_t* first = Buffer() + Offset(a.x, a.y);
    std::swap_ranges(first, first + bytesPerPixel, Buffer() + Offset(b.x, b.y));
}

void Image::FlipHorizontally() {
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width / 2; ++x) Swap({x, y}, {width - 1 - x, y});
}

void Image::FlipVertically() {
    for (int y = 0; y < height / 2; ++y)
        for (int x = 0; x < width; ++x) Swap({x, y}, {x, height - 1 - y});
}

void Image::Scale(int newWidth, int newHeight) {
    if (IsEmpty() || newWidth < 1 || newHeight < 1) return;
    Image scaled(newWidth, newHeight, bytesPerPixel);
    for (int y = 0; y < newHeight; ++y)
        for (int x = 0; x < newWidth; ++x)
            scaled.Set(x, y, Get(int(int64_t(x) * width / newWidth), int(int64_t(y) * height / newHeight)));
    *this = std::move(scaled);
}

} // namespace BrelkEngine::softraster
