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
        middle_ = (a + b + c) / 3;
        const float longestEdge = std::max({length(b - a), length(c - b), length(a - c)});
        const float toNearestEdge = length(cross(b - a, c - a)) / (3 * longestEdge);
        const float gap = gapToEdges(middle_);
        pull_ = gap < toNearestEdge ? gap / toNearestEdge : 1;
    }

    // A point that light meets. The weights of the first two corners may lead a little out of the face.
    CVector3 pointAt(float u, float v) const {
        const float a = std::max(u, 0.0f), b = std::max(v, 0.0f), c = std::max(1 - u - v, 0.0f);
        const CVector3 point = (corners_[0] * a + corners_[1] * b + corners_[2] * c) / (a + b + c);
        return point + (middle_ - point) * pull_;
    }

private:
    std::array<CVector3, 3> corners_;
    CVector3 middle_;
    float pull_;  // towards the middle, as a share of the way
};

}  // namespace renderer
