#pragma once

#include "Classes/Math/Mat4.h"
#include "Editor/softraster/Image.h"

// A small rasteriser that draws previews without the GPU. Rows count downwards, and the greater depth wins.

namespace BrelkEngine::softraster {

/// The transforms of one drawing.
struct View {
    /// View space has its origin at `center`, z towards the eye, and y along `up`, which is the way rows count.
    void SetLookAt(const Vec3& eye, const Vec3& center, const Vec3& up);

    /// A perspective in which w = 1 + coefficient * z.
    void SetProjection(float coefficient);

    /// The pixels that -1 to 1 are mapped onto. Depth passes through.
    void SetViewport(int x, int y, int width, int height);

    Mat4 modelView, projection, viewport;
};

class IShader {
public:
    virtual ~IShader() = default;

    /// The corner's position in clip space. Called for all three corners before the face's fragments.
    virtual Vec4 Vertex(int face, int corner) = 0;

    /// True discards the pixel.
    virtual bool Fragment(const Vec3& barycentric, Color& color) const = 0;
};

/// An image of four bytes per pixel with its depth buffer.
struct Target {
    Target(int width, int height);

    Image image;
    std::vector<double> depth;
};

/// The weights of the corners at a point; (-1, 1, 1) for a triangle that runs anticlockwise or has next to no area.
Vec3 Barycentric(const Vec2& a, const Vec2& b, const Vec2& c, const Vec2& point);

/// Fills a triangle within the columns from `firstColumn` up to `endColumn`; threads may draw different columns at
/// once. At equal depth the later triangle wins. Nothing is clipped, so every w must be positive.
void DrawTriangle(const std::array<Vec4, 3>& clip, const Mat4& viewport, const IShader& shader, Target& target,
                  int firstColumn, int endColumn);

} // namespace BrelkEngine::softraster
