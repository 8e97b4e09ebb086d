/*
 * Gives D3DXVECTOR3 componentwise arithmetic, products and lengths as inline functions of
 * namespace mesh.
 */
#pragma once

#include <d3dx9.h>

#include <cmath>

namespace mesh {

inline D3DXVECTOR3 operator+(const D3DXVECTOR3& a, const D3DXVECTOR3& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}

inline D3DXVECTOR3 operator-(const D3DXVECTOR3& a, const D3DXVECTOR3& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}

inline D3DXVECTOR3 operator*(const D3DXVECTOR3& a, float factor) {
    return {a.x * factor, a.y * factor, a.z * factor};
}

inline float dot(const D3DXVECTOR3& a, const D3DXVECTOR3& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

// Swapping a and b turns the result round: (1,0,0) and (0,1,0) give (0,0,1), the other order
// (0,0,-1).
inline D3DXVECTOR3 cross(const D3DXVECTOR3& a, const D3DXVECTOR3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

inline float length(const D3DXVECTOR3& a) {
    return std::sqrt(dot(a, a));
}

// A vector without length stays as it is.
inline D3DXVECTOR3 normalize(const D3DXVECTOR3& a) {
    // A length that is NaN fails the comparison below as well, so such a vector also comes back
    // unchanged.
    const float size = length(a);
    return size > 0 ? a * (1 / size) : a;
}

}  // namespace mesh
