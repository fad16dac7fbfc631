#pragma once

#include <bit>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <limits>
#include <type_traits>

namespace BrelkEngine {

template <class T>
concept Arithmetic = std::is_arithmetic_v<T>;

inline constexpr double PI = 3.14159265358979323846;

/// Converts to an integer type, clamping what does not fit. NaN gives 0.
template <std::integral I, std::floating_point F>
constexpr I SaturateCast(F value) {
    if (value >= static_cast<F>(std::numeric_limits<I>::max())) return std::numeric_limits<I>::max();
    if (value <= static_cast<F>(std::numeric_limits<I>::min())) return std::numeric_limits<I>::min();
    return value == value ? static_cast<I>(value) : 0;
}

template <Arithmetic A, Arithmetic B>
constexpr std::common_type_t<A, B> Min(A a, B b) {
    using T = std::common_type_t<A, B>;
    return T(a) < T(b) ? T(a) : T(b);
}

template <Arithmetic A, Arithmetic B>
constexpr std::common_type_t<A, B> Max(A a, B b) {
    using T = std::common_type_t<A, B>;
    return T(a) > T(b) ? T(a) : T(b);
}

/// The upper limit wins when the limits cross.
template <Arithmetic T, Arithmetic L, Arithmetic H>
constexpr std::common_type_t<T, L, H> Clamp(T value, L low, H high) {
    return Min(Max(value, low), high);
}

template <Arithmetic T>
constexpr T Abs(T value) {
    return value < 0 ? -value : value + T(0); // the sum turns -0 into 0
}

/// 1 or -1; zero gives 1.
template <Arithmetic T>
constexpr T Sign(T value) {
    return value < 0 ? T(-1) : T(1);
}

/// The nearest integer, halves away from zero.
inline int Round(float value) {
    return SaturateCast<int>(std::round(value));
}
inline int64_t Round(double value) {
    return SaturateCast<int64_t>(std::round(value));
}

inline int Floor(double value) {
    return SaturateCast<int>(std::floor(value));
}
inline int Ceil(double value) {
    return SaturateCast<int>(std::ceil(value));
}

/// The remainder of a / b, with b added when it is negative. An integer divisor of zero gives 0.
template <Arithmetic A, Arithmetic B>
std::common_type_t<A, B> Mod(A a, B b) {
    using T = std::common_type_t<A, B>;
    T remainder;
    if constexpr (std::is_integral_v<T>)
        remainder = b == 0 ? 0 : T(a) % T(b);
    else
        remainder = std::fmod(T(a), T(b));
    return remainder < 0 ? remainder + T(b) : remainder;
}

/// a at t = 0, b at t = 1.
template <Arithmetic A, Arithmetic B, std::floating_point T>
constexpr std::common_type_t<A, B, T> Mix(A a, B b, T t) {
    return a * (1 - t) + b * t;
}

inline float Log2(float value) {
    return std::log2(value);
}

/// The power of two whose logarithm is nearest to that of the value; 0 for a value below 1.
int Pow2(int value);

/// The type in which a function of T calculates: float for float, else double.
template <class T>
using Real = std::conditional_t<std::is_same_v<T, float>, float, double>;

/// b when it is within `step` of a, else a moved by `step` towards b.
template <Arithmetic T>
constexpr Real<T> MoveTowards(T a, Real<T> b, Real<T> step) {
    if (step > 0 && Abs(b - a) < step) return b;
    return a + Sign(b - a) * step;
}

template <Arithmetic T>
constexpr Real<T> Radians(T degrees) {
    return static_cast<Real<T>>(degrees * (PI / 180));
}
template <Arithmetic T>
constexpr Real<T> Degrees(T radians) {
    return static_cast<Real<T>>(radians * (180 / PI));
}

// Trigonometry in degrees.
template <Arithmetic T>
Real<T> Sin(T degrees) {
    return std::sin(Radians(degrees));
}
template <Arithmetic T>
Real<T> Cos(T degrees) {
    return std::cos(Radians(degrees));
}
template <Arithmetic T>
Real<T> Tan(T degrees) {
    return std::tan(Radians(degrees));
}
template <Arithmetic T>
Real<T> ASin(T value) {
    return Degrees(std::asin(value));
}
template <Arithmetic T>
Real<T> ACos(T value) {
    return Degrees(std::acos(value));
}
template <Arithmetic T>
Real<T> ATan(T value) {
    return Degrees(std::atan(value));
}
template <Arithmetic T>
Real<T> ATan(T y, T x) {
    return Degrees(std::atan2(y, x));
}

/// The shortest turn from angle a to angle b, from -180 to 180 degrees.
template <Arithmetic T>
Real<T> DeltaAngle(T a, Real<T> b) {
    const Real<T> delta = std::remainder(b - a, Real<T>(360));
    return delta == -180 ? 180 : delta;
}

/// Mixes two angles the short way round. The result is from 0 to 360 degrees.
template <Arithmetic T>
Real<T> MixAngle(T a, Real<T> b, Real<T> t) {
    return Mod(a + DeltaAngle(a, b) * t, 360.f);
}

/// Turns an angle towards `target` by at most `step` degrees, the short way round.
template <Arithmetic T>
Real<T> MoveAngle(T angle, Real<T> target, Real<T> step) {
    return MoveTowards(angle, angle + DeltaAngle(angle, target), step);
}

/// Uniform random numbers from one generator that all threads share.
float Random(float max = 1);
float Random(float min, float max);
void Seed(uint32_t seed);

constexpr int32_t FloatBitsToInt(float value) {
    return std::bit_cast<int32_t>(value);
}
constexpr float IntBitsToFloat(int32_t bits) {
    return std::bit_cast<float>(bits);
}

} // namespace BrelkEngine
