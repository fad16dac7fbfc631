#pragma once

#include "Classes/Math/Mat4.h"

#include <array>
#include <cstdint>

namespace BrelkEngine {

inline constexpr int MAX_SKELETON_BONES = 256;

/// A skinning matrix as the vertex shader reads it: translation, uniform scale and rotation in half floats.
struct BoneRecord {
    static constexpr uint16_t HALF_ONE = 0x3C00;

    std::array<uint16_t, 8> halves{0, 0, 0, HALF_ONE, 0, 0, 0, HALF_ONE};

    /// The identity.
    BoneRecord() = default;
    explicit BoneRecord(const Mat4& skinningMatrix);

    bool operator==(const BoneRecord&) const = default;
};

static_assert(sizeof(BoneRecord) == 16);

/// The mean length of a matrix's three axes; bones scale uniformly.
float GetUniformScale(const Mat4& matrix);

} // namespace BrelkEngine
