#pragma once

#include <LinearMath/btTransform.h>

namespace BrelkEngine::Physics {

/// Four numbers that the processor handles at once. Bullet's vectors hold three and a zero.
using Lanes [[gnu::vector_size(16), gnu::aligned(4), gnu::may_alias]] = float;

inline Lanes& AsLanes(btVector3& vector) {
    return reinterpret_cast<Lanes&>(vector);
}
inline const Lanes& AsLanes(const btVector3& vector) {
    return reinterpret_cast<const Lanes&>(vector);
}

/// Leads from a shape's space into the world. It calculates exactly what btTransform does, but in fewer steps.
class LanePose {
public:
    explicit LanePose(const btTransform& pose)
        : rows(pose.getBasis()), origin(pose.getOrigin()), columns(rows.transpose()) {}

    btVector3 operator*(const btVector3& point) const { return Turn(point) + origin; }
    btVector3 Turn(const btVector3& direction) const { return Sum(columns, direction); }
    btVector3 TurnBack(const btVector3& direction) const { return Sum(rows, direction); }

private:
    static btVector3 Sum(const btMatrix3x3& parts, const btVector3& shares) {
        btVector3 sum;
        AsLanes(sum) = AsLanes(parts[0]) * shares.x() + AsLanes(parts[1]) * shares.y() + AsLanes(parts[2]) * shares.z();
        return sum;
    }

    const btMatrix3x3& rows;
    const btVector3& origin;
    const btMatrix3x3 columns;
};

} // namespace BrelkEngine::Physics
