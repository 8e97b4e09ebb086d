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
    // `gaps` is how far its points keep off the edges, in those of `gapToEdges`.
    PlacedFace(const CLightmapObject& object, uint32_t face, float gaps = 1) {
        const uint32_t* const indices = object.mesh().getFaces() + size_t{3} * face;
        const CVector3* const vertices = object.mesh().getVertices();
        for (size_t i = 0; i < 3; ++i) corners_[i] = transformPoint(vertices[indices[i]], object.placement());
        const auto& [a, b, c] = corners_;
        const CVector3 sides = {length(c - b), length(a - c), length(b - a)};
        const float perimeter = sides.x + sides.y + sides.z;
        inner_.fill(a);
        if (!(perimeter > 0)) return;
        // The point that is as far from all edges shares their weights.
        const CVector3 middle = (a * sides.x + b * sides.y + c * sides.z) / perimeter;
        room_ = length(cross(b - a, c - a)) / perimeter;
        const float share = std::min(gaps * gapToEdges(middle) / room_, 1.0f);  // all of it, where there is no room
        for (size_t i = 0; i < 3; ++i) inner_[i] = corners_[i] + (middle - corners_[i]) * share;
        leastWeights_ = sides * (share / perimeter);
    }

    // The nearest point that light meets. The weights of the first two corners may lead a little out of the face.
    CVector3 pointAt(float u, float v) const {
        const auto& [a, b, c] = corners_;
        const CVector3 place = c + (a - c) * u + (b - c) * v;
        if (u >= leastWeights_.x && v >= leastWeights_.y && 1 - u - v >= leastWeights_.z) return place;
        const std::array nearest = {nearestOnEdge(place, 0), nearestOnEdge(place, 1), nearestOnEdge(place, 2)};
        return *std::ranges::min_element(nearest, {}, [&](const CVector3& point) { return length(point - place); });
    }

    // How far its middle is off the edges.
    float room() const { return room_; }

private:
    CVector3 nearestOnEdge(const CVector3& place, size_t edge) const {
        const CVector3 &from = inner_[edge], way = inner_[(edge + 1) % 3] - from;
        const float square = dot(way, way);
        return square > 0 ? from + way * std::clamp(dot(place - from, way) / square, 0.0f, 1.0f) : from;
    }

    std::array<CVector3, 3> corners_;
    std::array<CVector3, 3> inner_;  // of the part that keeps off the edges
    CVector3 leastWeights_;          // of the corners, in that part
    float room_ = 0;
};

}  // namespace renderer
