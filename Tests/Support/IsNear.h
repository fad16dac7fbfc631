#pragma once

#include "Classes/Math/Mat4.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {

/// The largest difference between components; NaN when either value holds one.
template <class T>
double Difference(const T& a, const T& b) {
    if constexpr (std::is_arithmetic_v<T>) {
        return Abs(static_cast<double>(a) - b);
    } else {
        double largest = 0;
        for (int i = 0; i < static_cast<int>(sizeof a / sizeof a[0]) && !std::isnan(largest); ++i)
            largest = Max(largest, Difference(a[i], b[i]));
        return largest;
    }
}

MATCHER_P2(IsNear, expected, tolerance, "is near " + testing::PrintToString(expected)) {
    return Difference(arg, expected) <= tolerance;
}

/// Matches a vector, quaternion, plane or matrix component by component.
template <class T>
auto IsNear(const T& expected) {
    return IsNear(expected, 1e-4);
}

} // namespace BrelkEngine::Testing
