/*
 * Finds the first thing that a ray meets among the ground and the oriented boxes. One function for
 * each shape returns a hit or nothing, and `findNearest` keeps the closest within reach. Distances
 * are multiples of the ray's direction, so they are lengths only when that is a unit vector.
 */
#include "host/collider.h"

#include "foundation/math.h"

namespace host {

namespace {

struct Hit {
    float distance;
    CVector3 normal;
};

std::optional<Hit> meetGround(const CRay3D& ray, float height) {
    const float above = ray.origin.y - height;
    if (above < 0 || !(ray.direction.y < 0)) return std::nullopt;
    return Hit{-above / ray.direction.y, {0, 1, 0}};
}

// The ray is in the box once it has passed the last of the three sides that face it, if it has left none by then.
std::optional<Hit> meetBox(const CRay3D& ray, const CObb3D& box) {
    std::optional<Hit> entry;
    float exit = std::numeric_limits<float>::infinity();
    for (size_t axis = 0; axis < 3; ++axis) {
        const float approach = dot(ray.direction, box.axes[axis]);
        const float side = approach > 0 ? -box.extents[axis] : box.extents[axis];
        const float offset = dot(ray.origin - box.center, box.axes[axis]);
        // Parallel to these two sides the ray crosses neither, and the division below would be by
        // zero. Between them they set no limit.
        if (approach == 0) {
            if (std::abs(offset) > box.extents[axis]) return std::nullopt;
            continue;
        }
        // With an extent of 1, an offset of -5 and an approach of 1, the ray enters at -1 + 5 = 4
        // and leaves at 1 + 5 = 6.
        const float entered = (side - offset) / approach;
        exit = std::min(exit, (-side - offset) / approach);
        if (!entry || entered > entry->distance) entry = {entered, box.axes[axis] * (approach > 0 ? -1.0f : 1.0f)};
    }
    // A negative entry means that the ray starts inside the box or past it, which is no hit.
    return entry && entry->distance >= 0 && entry->distance <= exit ? entry : std::nullopt;
}

}  // namespace

bool Collider::findNearest(const CRay3D& ray, float farthest, float* distance, CVector3* normal) {
    std::optional<Hit> nearest;
    const auto consider = [&](const std::optional<Hit>& hit) {
        if (hit && hit->distance <= farthest && (!nearest || hit->distance < nearest->distance)) nearest = hit;
    };
    if (ground) consider(meetGround(ray, *ground));
    for (const CObb3D& box : boxes) consider(meetBox(ray, box));
    if (!nearest) return false;
    *distance = nearest->distance;
    *normal = nearest->normal;
    return true;
}

}  // namespace host
