#pragma once

#include "norvane/base.h"

#include <algorithm>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <limits>

// Arithmetic on the records of norvane/base.h.
//
// Points and directions are row vectors: the matrix stands on their right, and of a product the left factor acts first.
// Nothing here guards against zero lengths or singular matrices; the result is then not finite.

// Scalars

// Towards zero; what no integer can hold becomes the nearest that there is, and NaN becomes 0.
template <std::integral Integer = int32_t>
constexpr Integer truncToInt(float value) {
    using Limits = std::numeric_limits<Integer>;
    if (value != value) return 0;
    // The largest integer has no float of its own; the conversion rounds it up to the first value that does not fit.
    if (value >= static_cast<float>(Limits::max())) return Limits::max();
    if (value <= static_cast<float>(Limits::min())) return Limits::min();
    return static_cast<Integer>(value);
}

// Vectors and colours

// The record whose components are op(a.x, b.x...), op(a.y, b.y...) and so on.
constexpr CVector2 eachComponent(auto op, const CVector2& a, const std::same_as<CVector2> auto&... b) {
    return {op(a.x, b.x...), op(a.y, b.y...)};
}
constexpr CVector3 eachComponent(auto op, const CVector3& a, const std::same_as<CVector3> auto&... b) {
    return {op(a.x, b.x...), op(a.y, b.y...), op(a.z, b.z...)};
}
constexpr CVector4 eachComponent(auto op, const CVector4& a, const std::same_as<CVector4> auto&... b) {
    return {op(a.x, b.x...), op(a.y, b.y...), op(a.z, b.z...), op(a.w, b.w...)};
}
constexpr ColorRGB eachComponent(auto op, const ColorRGB& a, const std::same_as<ColorRGB> auto&... b) {
    return {op(a.r, b.r...), op(a.g, b.g...), op(a.b, b.b...)};
}
constexpr ColorRGBA eachComponent(auto op, const ColorRGBA& a, const std::same_as<ColorRGBA> auto&... b) {
    return {op(a.r, b.r...), op(a.g, b.g...), op(a.b, b.b...), op(a.a, b.a...)};
}

template <typename T>
concept Color = std::same_as<T, ColorRGB> || std::same_as<T, ColorRGBA>;
template <typename T>
concept VectorOrColor = std::same_as<T, CVector3> || std::same_as<T, CVector2> || std::same_as<T, CVector4> || Color<T>;

template <VectorOrColor T>
constexpr T operator+(const T& a, const T& b) {
    return eachComponent([](float x, float y) { return x + y; }, a, b);
}
template <VectorOrColor T>
constexpr T operator-(const T& a, const T& b) {
    return eachComponent([](float x, float y) { return x - y; }, a, b);
}
template <VectorOrColor T>
constexpr T operator-(const T& a) {
    return eachComponent([](float x) { return -x; }, a);
}
template <VectorOrColor T>
constexpr T operator*(const T& a, float factor) {
    return eachComponent([factor](float x) { return x * factor; }, a);
}
template <VectorOrColor T>
constexpr T operator*(float factor, const T& a) {
    return a * factor;
}
template <VectorOrColor T>
constexpr T operator/(const T& a, float divisor) {
    return a * (1 / divisor);
}
// Light of one colour on a surface of the other.
template <Color T>
constexpr T operator*(const T& a, const T& b) {
    return eachComponent([](float x, float y) { return x * y; }, a, b);
}

template <VectorOrColor T>
constexpr T& operator+=(T& a, const T& b) {
    return a = a + b;
}
template <VectorOrColor T>
constexpr T& operator-=(T& a, const T& b) {
    return a = a - b;
}
template <VectorOrColor T>
constexpr T& operator*=(T& a, float factor) {
    return a = a * factor;
}

// Component by component: the corners of the box around two points.
template <VectorOrColor T>
constexpr T minimum(const T& a, const T& b) {
    return eachComponent([](float x, float y) { return std::min(x, y); }, a, b);
}
template <VectorOrColor T>
constexpr T maximum(const T& a, const T& b) {
    return eachComponent([](float x, float y) { return std::max(x, y); }, a, b);
}

template <VectorOrColor T>
T absolute(const T& a) {
    return eachComponent([](float x) { return std::abs(x); }, a);
}

constexpr float dot(const CVector2& a, const CVector2& b) {
    return a.x * b.x + a.y * b.y;
}
constexpr float dot(const CVector3& a, const CVector3& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
constexpr float dot(const CVector4& a, const CVector4& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}

constexpr CVector3 cross(const CVector3& a, const CVector3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

inline float length(const CVector3& v) {
    return std::sqrt(dot(v, v));
}

inline CVector3 normalizeVector3(const CVector3& v) {
    return v / length(v);
}

// Texture coordinates, brought into one tile of a texture that repeats.
inline CVector2 wrapUV(const CVector2& uv) {
    const auto wrap = [](float x) {
        const float rest = std::fmod(x, 1.0f);
        return rest < 0 ? rest + 1 : rest;
    };
    return eachComponent(wrap, uv);
}

// Boxes

constexpr CAabb3D aabbFromBounds(const CBounds3D& b) {
    return {(b.min + b.max) * 0.5f, (b.max - b.min) * 0.5f};
}

constexpr CBounds3D boundsFromAabb(const CAabb3D& a) {
    return {a.center - a.extents, a.center + a.extents};
}

// Matrices

struct CMatrix3 {
    CVector3 rows[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    bool operator==(const CMatrix3&) const = default;
};

// A transformation without its translation.
constexpr CMatrix3 linearPart(const CMatrix& m) {
    return {{m.rows[0], m.rows[1], m.rows[2]}};
}

// By a CMatrix3, or by the linear part of a CMatrix.
template <typename Matrix>
constexpr CVector3 transformDirection(const CVector3& v, const Matrix& m) {
    return v.x * m.rows[0] + v.y * m.rows[1] + v.z * m.rows[2];
}

constexpr CVector3 transformPoint(const CVector3& p, const CMatrix& m) {
    return transformDirection(p, m) + m.rows[3];
}

constexpr CVector4 transformVector4(const CVector4& v, const CMatrix4& m) {
    const auto column = [&](int c) { return v.x * m.m[0][c] + v.y * m.m[1][c] + v.z * m.m[2][c] + v.w * m.m[3][c]; };
    return {column(0), column(1), column(2), column(3)};
}

// The rows of a matrix, each transformed: the product of the two.
constexpr CMatrix3 transformVectors3(const CMatrix3& vectors, const CMatrix3& m) {
    CMatrix3 result;
    for (int i = 0; i < 3; ++i) result.rows[i] = transformDirection(vectors.rows[i], m);
    return result;
}
constexpr CMatrix transformVectors4By3x3(const CMatrix& vectors, const CMatrix3& m) {
    CMatrix result;
    for (int i = 0; i < 4; ++i) result.rows[i] = transformDirection(vectors.rows[i], m);
    return result;
}

constexpr CMatrix multiplyAffineMatrix(const CMatrix& a, const CMatrix& b) {
    CMatrix result = transformVectors4By3x3(a, linearPart(b));
    result.rows[3] += b.rows[3];
    return result;
}

constexpr CMatrix4 multiplyMatrix4(const CMatrix4& a, const CMatrix4& b) {
    CMatrix4 result;
    for (int r = 0; r < 4; ++r) {
        for (int c = 0; c < 4; ++c) {
            result.m[r][c] =
                a.m[r][0] * b.m[0][c] + a.m[r][1] * b.m[1][c] + a.m[r][2] * b.m[2][c] + a.m[r][3] * b.m[3][c];
        }
    }
    return result;
}

constexpr CMatrix4 expandAffineMatrix(const CMatrix& m) {
    CMatrix4 result;
    for (int r = 0; r < 4; ++r) {
        for (int c = 0; c < 3; ++c) result.m[r][c] = m.rows[r][c];
    }
    return result;
}

constexpr CMatrix3 transposeMatrix3(const CMatrix3& m) {
    const auto& [x, y, z] = m.rows;
    return {{{x.x, y.x, z.x}, {x.y, y.y, z.y}, {x.z, y.z, z.z}}};
}

constexpr CMatrix4 transposeMatrix4(const CMatrix4& m) {
    CMatrix4 result;
    for (int r = 0; r < 4; ++r) {
        for (int c = 0; c < 4; ++c) result.m[r][c] = m.m[c][r];
    }
    return result;
}

constexpr CMatrix3 invertMatrix3(const CMatrix3& m) {
    const auto& [x, y, z] = m.rows;
    const CMatrix3 cofactors{{cross(y, z), cross(z, x), cross(x, y)}};
    const float scale = 1 / dot(x, cofactors.rows[0]);
    return transposeMatrix3({{cofactors.rows[0] * scale, cofactors.rows[1] * scale, cofactors.rows[2] * scale}});
}

constexpr CMatrix matrixFromRotationTranslation(const CMatrix3& rotation, const CVector3& translation) {
    return {{rotation.rows[0], rotation.rows[1], rotation.rows[2], translation}};
}

// Of a rotation with a translation.
constexpr CMatrix invertRigidMatrix(const CMatrix& m) {
    const CMatrix3 inverse = transposeMatrix3(linearPart(m));
    return matrixFromRotationTranslation(inverse, -transformDirection(m.rows[3], inverse));
}

constexpr CMatrix invertAffineMatrix(const CMatrix& m) {
    const CMatrix3 inverse = invertMatrix3(linearPart(m));
    return matrixFromRotationTranslation(inverse, -transformDirection(m.rows[3], inverse));
}

// Quaternions

inline CQuat normalizeQuat(const CQuat& q) {
    const float scale = 1 / std::sqrt(q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w);
    return {q.x * scale, q.y * scale, q.z * scale, q.w * scale};
}

// The rotation `a` followed by `b`: the Hamilton product b * a.
constexpr CQuat multiplyQuat(const CQuat& a, const CQuat& b) {
    return {b.w * a.x + b.x * a.w + b.y * a.z - b.z * a.y, b.w * a.y + b.y * a.w + b.z * a.x - b.x * a.z,
            b.w * a.z + b.z * a.w + b.x * a.y - b.y * a.x, b.w * a.w - b.x * a.x - b.y * a.y - b.z * a.z};
}

// Of a unit quaternion.
constexpr CMatrix3 quatToMatrix3(const CQuat& q) {
    const float x2 = q.x + q.x, y2 = q.y + q.y, z2 = q.z + q.z;
    const float xx = q.x * x2, xy = q.x * y2, xz = q.x * z2, yy = q.y * y2, yz = q.y * z2, zz = q.z * z2;
    const float wx = q.w * x2, wy = q.w * y2, wz = q.w * z2;
    return {{{1 - (yy + zz), xy - wz, xz + wy}, {xy + wz, 1 - (xx + zz), yz - wx}, {xz - wy, yz + wx, 1 - (xx + yy)}}};
}

constexpr CMatrix matrixFromQuatTranslation(const CQuat& q, const CVector3& translation) {
    return matrixFromRotationTranslation(quatToMatrix3(q), translation);
}

constexpr CMatrix quatToMatrix(const CQuat& q) {
    return matrixFromQuatTranslation(q, {});
}
