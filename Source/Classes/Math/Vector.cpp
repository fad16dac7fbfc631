#include "Classes/Math/Vector.h"

#include "Classes/Core/Report.h"

#include <sstream>

namespace BrelkEngine {
namespace {

constexpr float GAMMA = 2.2f;

Vec4 RaiseColor(const Vec4& color, float power) {
    return {std::pow(color.r, power), std::pow(color.g, power), std::pow(color.b, power), color.a};
}

} // namespace

void Detail::IndexOutOfRange() {
    RuntimeError("Index out of range.");
}

template <class T, int N>
std::string Vector<T, N>::ToString() const {
    std::ostringstream text;
    for (int i = 0; i < N; ++i) text << (i ? ", " : "") << (*this)[i];
    return text.str();
}

template std::string Vec2::ToString() const;
template std::string Vec3::ToString() const;
template std::string Vec4::ToString() const;
template std::string dVec2::ToString() const;
template std::string dVec3::ToString() const;
template std::string dVec4::ToString() const;
template std::string iVec2::ToString() const;
template std::string iVec3::ToString() const;
template std::string iVec4::ToString() const;
template std::string uVec3::ToString() const;

Vec4 LinearToGamma(const Vec4& color) {
    return RaiseColor(color, 1 / GAMMA);
}

Vec4 GammaToLinear(const Vec4& color) {
    return RaiseColor(color, GAMMA);
}

} // namespace BrelkEngine
