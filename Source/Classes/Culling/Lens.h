#pragma once

#include "Classes/Culling/ConvexVolume.h"

#include <array>
#include <initializer_list>
#include <optional>

namespace BrelkEngine::Culling {

/// The shape of a camera's view, in the camera's own space.
struct Lens {
    bool perspective = true;
    Vec2 halfSize; ///< half the width and height of the view; in perspective, at a depth of 1
    Vec2 range;

    /// `zoom` is 1 / tan(half the vertical field of view), or pixels per unit when orthographic.
    static Lens Make(bool perspective, const Vec2& pictureSize, float zoom, const Vec2& range);

    ConvexVolume GetVolume() const;

    /// A camera's poses on its way, from the first to the last.
    using Way = std::initializer_list<Mat4>;

    /// A matrix with its axes stretched so that this lens shows from there what it does anywhere on the way. None when
    /// that is too much for one view, as after a leap.
    std::optional<Mat4> Span(Way way) const;

    /// Whether the way from what was shown to what is to be shown is too long for a camera to glide.
    bool IsCut(const Mat4& from, const Mat4& to) const;

    /// Whether this lens, in the space to which `inverseView` leads, shows all that the other one does from `pose`, but
    /// for what is too little to be noticed.
    bool Covers(const Lens& other, const Mat4& pose, const Mat4& inverseView) const;

private:
    std::array<Vec3, 8> GetCorners() const;
    std::optional<Mat4> SpanPerspective(Way way) const;
    std::optional<Mat4> SpanOrthographic(Way way) const;
};

} // namespace BrelkEngine::Culling
