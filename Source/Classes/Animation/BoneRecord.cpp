#include "Classes/Animation/BoneRecord.h"

#include "PluginSDK/HalfFloat.h"

#include <algorithm>

namespace BrelkEngine {

BoneRecord::BoneRecord(const Mat4& skinningMatrix) {
    const Vec3 position = skinningMatrix.GetPosition();
    const Quat rotation = skinningMatrix.GetQuaternion();
    const float values[] = {position.x, position.y, position.z, GetUniformScale(skinningMatrix),
                            rotation.x, rotation.y, rotation.z, rotation.w};
    std::ranges::transform(values, halves.begin(), FloatToHalf);
}

float GetUniformScale(const Mat4& matrix) {
    const Vec3 scale = matrix.GetScale();
    return (scale.x + scale.y + scale.z) / 3;
}

} // namespace BrelkEngine
