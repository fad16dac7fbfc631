#pragma once

#include "Classes/Math/MathFwd.h"
#include "Classes/Math/Scalar.h"

#include <iosfwd>
#include <string>

namespace BrelkEngine {

namespace Detail {

/// Raises the runtime error of a bad component index.
[[noreturn]] void IndexOutOfRange();

template <class T, int N>
struct Components;

template <class T>
struct Components<T, 2> {
    T x, y;
};

// Three and four components also answer to their names as a colour.
// clang-format off
template <class T>
struct Components<T, 3> {
    union { T x, r; };
    union { T y, g; };
    union { T z, b; };
};

template <class T>
struct Components<T, 4> {
    union { T x, r; };
    union { T y, g; };
    union { T z, b; };
    union { T w, a; };
};
// clang-format on

} // namespace Detail

/// N tightly packed numbers, zero by default. Arithmetic works per component.
template <class T, int N>
struct Vector : Detail::Components<T, N> {
    using Base = Detail::Components<T, N>;
    using Component = T;
    static constexpr int SIZE = N;

    // clang-format off
    constexpr Vector() : Base{} {}
    constexpr explicit Vector(T all) requires(N == 2) : Base{all, all} {}
    constexpr explicit Vector(T all) requires(N == 3) : Base{{all}, {all}, {all}} {}
    constexpr explicit Vector(T all) requires(N == 4) : Base{{all}, {all}, {all}, {all}} {}
    constexpr Vector(T x, T y) requires(N == 2) : Base{x, y} {}
    constexpr explicit Vector(T x, T yz) requires(N == 3) : Base{{x}, {yz}, {yz}} {}
    constexpr Vector(T x, T y, T z) requires(N == 3) : Base{{x}, {y}, {z}} {}
    constexpr Vector(T x, T y, T z, T w) requires(N == 4) : Base{{x}, {y}, {z}, {w}} {}
    constexpr Vector(const Vector<T, 2>& v, T z) requires(N == 3) : Base{{v.x}, {v.y}, {z}} {}
    constexpr Vector(const Vector<T, 3>& v, T w) requires(N == 4) : Base{{v.x}, {v.y}, {v.z}, {w}} {}

    /// Converts each component as a cast would.
    template <class U>
    constexpr explicit Vector(const Vector<U, N>& v) : Base{} {
        for (int i = 0; i < N; ++i) (*this)[i] = static_cast<T>(v[i]);
    }

    constexpr Vector<T, 2> xy() const { return {this->x, this->y}; }
    constexpr Vector<T, 2> xz() const requires(N >= 3) { return {this->x, this->z}; }
    constexpr Vector<T, 3> xyz() const requires(N >= 3) { return {this->x, this->y, this->z}; }

    constexpr Vector Cross(const Vector& v) const requires(N == 3) {
        return {this->y * v.z - this->z * v.y, this->z * v.x - this->x * v.z, this->x * v.y - this->y * v.x};
    }
    constexpr void Cross(const Vector& v, Vector& result) const requires(N == 3) { result = Cross(v); }

    /// A copy of length 1; zero stays zero.
    [[nodiscard]] Vector Normalize() const requires std::floating_point<T> {
        const T length = Length();
        return length == 0 ? *this : *this / length;
    }
    // clang-format on

    /// Any other index is a runtime error with two components, and the last component with more.
    constexpr const T& operator[](int index) const {
        if (index == 0) return this->x;
        if (index == 1) return this->y;
        if constexpr (N == 2)
            Detail::IndexOutOfRange();
        else if constexpr (N == 3)
            return this->z;
        else
            return index == 2 ? this->z : this->w;
    }
    constexpr T& operator[](int index) { return const_cast<T&>(static_cast<const Vector&>(*this)[index]); }

    constexpr T Dot(const Vector& v) const {
        T sum = this->x * v.x + this->y * v.y;
        if constexpr (N > 2) sum += this->z * v.z;
        if constexpr (N > 3) sum += this->w * v.w;
        return sum;
    }
    constexpr T LengthSquared() const { return Dot(*this); }
    Real<T> Length() const { return std::sqrt(static_cast<Real<T>>(LengthSquared())); }
    Real<T> DistanceToPoint(const Vector& point) const { return (point - *this).Length(); }
    Real<T> Distance(const Vector& point) const { return DistanceToPoint(point); }

    /// The components joined with ", ".
    std::string ToString() const;

#define BRELK_VECTOR_OPERATOR(op)                                                                                      \
    constexpr Vector& operator op##=(const Vector & v) {                                                               \
        this->x op## = v.x;                                                                                            \
        this->y op## = v.y;                                                                                            \
        if constexpr (N > 2) this->z op## = v.z;                                                                       \
        if constexpr (N > 3) this->w op## = v.w;                                                                       \
        return *this;                                                                                                  \
    }                                                                                                                  \
    constexpr Vector& operator op##=(T s) { return *this op## = Vector(s); }                                           \
    friend constexpr Vector operator op(Vector left, const Vector& right) { return left op## = right; }                \
    friend constexpr Vector operator op(Vector left, T right) { return left op## = Vector(right); }                    \
    friend constexpr Vector operator op(T left, const Vector& right) { return Vector(left) op## = right; }

    BRELK_VECTOR_OPERATOR(+)
    BRELK_VECTOR_OPERATOR(-)
    BRELK_VECTOR_OPERATOR(*)
    BRELK_VECTOR_OPERATOR(/)
#undef BRELK_VECTOR_OPERATOR

    friend constexpr Vector operator-(const Vector& v) { return Vector() - v; }

    friend constexpr bool operator==(const Vector& left, const Vector& right) {
        bool equal = left.x == right.x && left.y == right.y;
        if constexpr (N > 2) equal = equal && left.z == right.z;
        if constexpr (N > 3) equal = equal && left.w == right.w;
        return equal;
    }

    /// Orders by x, then y, and so on, for use as a key. NaN counts as less.
    friend constexpr bool operator<(const Vector& left, const Vector& right) {
        for (int i = 0; i < N; ++i)
            if (left[i] != right[i]) return !(left[i] >= right[i]);
        return false;
    }
    friend constexpr bool operator>(const Vector& left, const Vector& right) { return right < left; }
};

template <class T, int N>
constexpr Vector<T, N> Min(Vector<T, N> a, const Vector<T, N>& b) {
    for (int i = 0; i < N; ++i) a[i] = Min(a[i], b[i]);
    return a;
}

template <class T, int N>
constexpr Vector<T, N> Max(Vector<T, N> a, const Vector<T, N>& b) {
    for (int i = 0; i < N; ++i) a[i] = Max(a[i], b[i]);
    return a;
}

template <class T, int N>
constexpr Vector<T, N> Abs(Vector<T, N> v) {
    for (int i = 0; i < N; ++i) v[i] = Abs(v[i]);
    return v;
}

template <std::floating_point T, int N>
constexpr Vector<T, N> Mix(const Vector<T, N>& a, const Vector<T, N>& b, std::type_identity_t<T> t) {
    return a * (1 - t) + b * t;
}

template <class T, int N>
std::ostream& operator<<(std::ostream& out, const Vector<T, N>& v) {
    return out << v.ToString();
}

/// Convert r, g and b with a gamma of 2.2 and keep alpha.
Vec4 LinearToGamma(const Vec4& color);
Vec4 GammaToLinear(const Vec4& color);

} // namespace BrelkEngine
