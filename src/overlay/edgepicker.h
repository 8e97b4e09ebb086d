#pragma once

#include "geomath/raytests.h"

#include <optional>

namespace renderer {

// Finds the nearest of the edges that a ray comes close to. Close is what looks close from the ray's origin.
class EdgePicker {
public:
    explicit EdgePicker(const CRay3D& ray) : ray_(ray) {}

    void test(const CVector3& start, const CVector3& end) {
        const float edgeLength = length(end - start);
        float along = 0;
        const CSegment3D segment = {(start + end) * 0.5f, (end - start) / edgeLength, edgeLength / 2};
        const float squaredDistance = sqDistRaySegment(ray_, segment, &along);
        constexpr float slope = 0.007f;
        const float reach = slope * along;
        if (squaredDistance < reach * reach && (!nearest_ || along < *nearest_)) nearest_ = along;
    }

    // The distance may be null.
    bool result(float* distance) const {
        if (nearest_ && distance) *distance = *nearest_;
        return nearest_.has_value();
    }

private:
    CRay3D ray_;
    std::optional<float> nearest_;
};

}  // namespace renderer
