#pragma once

#include "foundation/math.h"
#include "lighting/lightmapobject.h"

namespace renderer {

// Rays start and end a little off their surface. Where two faces meet, they would pass the other one by: the sun would
// shine into closed rooms, and photons would leave them. So points that light meets keep off the edges, so far.
inline float gapToEdges(const CVector3& point) {
    const CVector3 fromOrigin = absolute(point);
    return std::max(0.002f, 2e-6f * std::max({fromOrigin.x, fromOrigin.y, fromOrigin.z}));
}

// A face of an object in the world.
class PlacedFace {
public:
    PlacedFace(const CLightmapObject& object, uint32_t face) {
        const uint32_t* const indices = object.mesh().getFaces() + size_t{3} * face;
        const CVector3* const vertices = object.mesh().getVertices();
        for (size_t i = 0; i < 3; ++i) corners_[i] = transformPoint(vertices[indices[i]], object.placement());
        const auto& [a, b, c] = corners_;
        const float gap = gapToEdges((a + b + c) / 3), doubleArea = length(cross(b - a, c - a));
        leastWeights_ = CVector3{length(c - b), length(a - c), length(b - a)} * (gap / doubleArea);
        const float sum = leastWeights_.x + leastWeights_.y + leastWeights_.z;
        if (!(sum < 1)) leastWeights_ = leastWeights_ / sum;  // too small to keep off all edges
        if (!(doubleArea > 0)) leastWeights_ = CVector3{1, 1, 1} / 3;
    }

    // A point that light meets. The weights of the first two corners may lead a little out of the face.
    CVector3 pointAt(float u, float v) const {
        const CVector3 rest = maximum(CVector3{u, v, 1 - u - v} - leastWeights_, CVector3());
        const float sum = rest.x + rest.y + rest.z, left = 1 - (leastWeights_.x + leastWeights_.y + leastWeights_.z);
        const CVector3 weights = sum > 0 ? leastWeights_ + rest * (std::max(left, 0.0f) / sum) : leastWeights_;
        const auto& [a, b, c] = corners_;
        return a + (b - a) * weights.y + (c - a) * weights.z;  // on the plane, rounded or not
    }

private:
    std::array<CVector3, 3> corners_;
    CVector3 leastWeights_;  // of the corners: a point with less is too near to the edge on the other side
};

}  // namespace renderer
