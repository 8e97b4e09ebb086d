/*
 * Sorts the lights that reach an object into the lists its effects read: directional lights,
 * weighted points and dynamic points. A receiver's own lights come first, its points ordered by an
 * estimate of their strength at its box. The registry's dynamic lights then join undimmed, also
 * when there is no receiver.
 */
#include "geometry/receiverlights.h"

#include "geomath/boxtests.h"

namespace renderer {

namespace {

float mean(const ColorRGB& color) {
    return (color.r + color.g + color.b) / 3;
}

// How much a point light adds to what stands in the box.
float importanceOf(const CLightImpl& light, const ColorRGB& weight, const CObb3D& box) {
    const std::optional<PlacedLight> placed = placedLight(light);
    // Such a light counts as 0 but stays in the set; a range of 0 would divide by zero below.
    if (!placed || placed->range <= 0) return 0;
    // The divisor is 1 at distance 0, 2 at the light's range and 5 at twice that range.
    const float relativeDistance = std::sqrt(sqDistPointObb(box, placed->position)) / placed->range;
    return mean(placed->color) * mean(weight) / (relativeDistance * relativeDistance + 1);
}

}  // namespace

const CReceiverLightSet& ReceiverLights::collect(const CDynamicLightReceiver* receiver, const ReceivedLights& lights) {
    set_.directional.clear();
    set_.points.clear();
    set_.dynamicPoints.clear();
    set_.activeChannels = lights.activeChannels;

    if (receiver) {
        candidates_.clear();
        for (const auto& [light, weight] : receiver->lights()) {
            if (light->kind() == LightKind::directional) set_.directional.push_back({light->effectData(), weight});
            if (light->kind() == LightKind::point)
                candidates_.push_back(
                    {{light->effectData(), weight}, importanceOf(*light, weight, receiver->worldBox())});
        }
        std::ranges::sort(candidates_, std::greater(), &Candidate::importance);
        for (const Candidate& candidate : candidates_) set_.points.push_back(candidate.point);
    }

    for (const CLightImplDynamic* light : lights.dynamic) {
        if (light->kind() == LightKind::dynamicDirectional)
            set_.directional.push_back({light->effectData(), {1, 1, 1}});
        if (light->kind() == LightKind::dynamicPoint) set_.dynamicPoints.push_back(light->pointData());
    }
    return set_;
}

}  // namespace renderer
