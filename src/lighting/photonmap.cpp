/*
 * Shoots photons from lights through the scene, stores those that come to rest on surfaces, and
 * later estimates the light at a point from the photons around it. The `emit` methods of
 * `CPhotonMap` start the rays; a photon is a `CPhotonState` that casts itself on until it is
 * stored or lost, and then deletes itself. The photons of a light share one `Emission`, which must
 * outlive them. When the lights are done, `CGIData` takes the photons over, builds one tree for
 * bounced and one for direct light, and answers `gatherPhotons`.
 */
#include "lighting/photonmap.h"

#include "foundation/errors.h"
#include "geomath/boxes.h"
#include "geomath/boxtests.h"
#include "geomath/sampling.h"
#include "lighting/countedprogress.h"
#include "lighting/lightmaplight.h"

#include <numbers>

namespace renderer {

namespace {

constexpr float pi = std::numbers::pi_v<float>;
constexpr float maxFlight = 1000;
constexpr float darkest = 1e-4f;  // lights below it shoot nothing

bool isDark(const ColorRGB& color) {
    return color.r <= darkest && color.g <= darkest && color.b <= darkest;
}

// How far from a surface a photon is clear of it. Far from the origin a thousandth is less than what a float can tell
// apart.
float clearanceAt(const CVector3& place) {
    const CVector3 reach = absolute(place);
    return std::max(0.001f, std::max({reach.x, reach.y, reach.z}) * 1e-6f);
}

}  // namespace

// What the photons of a light have in common.
struct CPhotonMap::Emission {
    Emission(const CLightmapLight& light, uint32_t total, float radius, IProgressCallback* progress)
        : radius(radius),
          bounceWeight(light.bounceWeight()),
          tag((light.affectsLightmaps() ? Photon::ofLightmapLight : 0) |
              (light.affectsGrid() ? Photon::ofGridLight : 0)),
          photonMask(light.masks().photons),
          progress(progress, total) {}

    float radius;  // 0 for light that does not fade
    float bounceWeight;
    // The tag is stored with a photon, so that `gatherPhotons` can choose by the kind of light.
    // The mask is needed during the flight, to ask objects whether they ignore it.
    uint32_t tag, photonMask;
    CCountedProgress progress;
};

// A photon in flight.
class CPhotonMap::CPhotonState final : public CTarvix::CNearestIntersectionResult {
public:
    CPhotonState(CPhotonMap& map, Emission& emission, const ColorRGB& power)
        : map_(map), emission_(emission), power_(power) {}

private:
    // Each way through ends either in a new cast of this object or in one `finish`, which deletes
    // it. No member may be used after either.
    void hit(const CRay3D& ray, const Surface& surface) override {
        const bool ignored = surface.object.ignoresPhotons(emission_.photonMask);
        // An object that ignores the light ends a photon that has bounced. One straight from the
        // light goes to `store` below, but does not bounce.
        if (ignored && bounces_ > 0) return finish();
        pathLength_ += surface.distance;
        if (!ignored) {
            // Chance stands in for partial light: at an opacity of 0.3, about 70 of 100 photons
            // pass with their full power.
            if (surface.opacity < 1 && randomUnitFloat(map_.random_) >= surface.opacity) {
                // Where two leaves cross, it would go from one to the other for ever.
                const CVector3 behind = surface.point + ray.direction * clearanceAt(surface.point);
                return map_.tarvix_.castNearest(this, {behind, ray.direction}, maxFlight);
            }
            // A photon that bounces leaves nothing here, and one that has used up its bounces goes
            // to `store`.
            if (bounces_ < map_.maxBounces_ && randomUnitFloat(map_.random_) < map_.bounceProbability_) {
                power_ = power_ * surface.color;
                ++bounces_;
                const CVector3 direction = randomDirectionAbove(map_.random_, surface.normal);
                return map_.tarvix_.castNearest(this, {surface.point, direction}, maxFlight);
            }
        }
        store(surface.point, surface.normal, ray.direction);
        finish();
    }
    void miss(const CRay3D&) override { finish(); }

    void store(const CVector3& place, const CVector3& normal, const CVector3& direction) {
        // This is also the index of the list: photons straight from the light go to `photons[1]`,
        // bounced ones to `photons[0]`. `gatherPhotons` relies on that order.
        const bool direct = bounces_ == 0;
        if (direct && !map_.storeDirect_) return;
        float weight = direct ? 1 : emission_.bounceWeight;
        if (emission_.radius != 0) {
            const float relative = pathLength_ / emission_.radius;
            // Photons from a lamp thin out with the square of the distance. Multiplying by that
            // square cancels this, and the divisor puts the fading by `radius` in its place: after
            // a path of 10 with a radius of 10 the weight is 100 / 2 = 50. The path includes all
            // bounces.
            weight *= pathLength_ * pathLength_ / (relative * relative + 1);
        }
        map_.photons[direct].push_back({place, packDirectionAngles(normal), packDirectionAngles(direction),
                                        colorToRgbe(power_ * weight), emission_.tag});
    }

    void finish() {
        // Takes ownership, so that the photon is deleted on leaving, after its last use of the
        // emission.
        const std::unique_ptr<CPhotonState> self(this);
        emission_.progress.countDone();
    }

    CPhotonMap& map_;
    Emission& emission_;
    ColorRGB power_;
    uint32_t bounces_ = 0;
    float pathLength_ = 0;
};

// The limit of 0.99 keeps the divisor in `cast` at about 0.01 or more, so the power grows a
// hundredfold at most.
CPhotonMap::CPhotonMap(CTarvix& tarvix, uint32_t maxBounces, float bounceProbability, bool storeDirect)
    : tarvix_(tarvix),
      maxBounces_(maxBounces),
      bounceProbability_(std::clamp(bounceProbability, 0.0f, 0.99f)),
      storeDirect_(storeDirect) {}

// With a bounce probability of 0.75, one in four photons stays at a surface where it could bounce,
// and all start with four times the power. From here on the photon owns itself.
void CPhotonMap::cast(Emission& emission, const ColorRGB& power, const CRay3D& ray, float maxDistance) {
    // Surfaces keep only some of the photons that they get: each stands for more light.
    tarvix_.castNearest(new CPhotonState(*this, emission, power / (1 - bounceProbability_)), ray, maxDistance);
}

void CPhotonMap::emitPointPhotons(const CLightmapLightPoint& light, uint32_t count, IProgressCallback* progress) {
    if (count == 0 || isDark(light.description().color)) return;
    Emission emission(light, count, light.radius(), progress);
    // Declared after the emission and so destroyed before it, also when an exception leaves the
    // method.
    const CTarvix::CancelOnExit guard(tarvix_);
    const float share = 4 * pi / static_cast<float>(count);
    for (uint32_t i = 0; i < count; ++i) {
        const CVector3 direction = randomDirection(random_);
        const ColorRGB color = light.colorTowards(direction);
        if (averageColor(color) <= weakestLight) {
            // Not worth a ray, but the progress was told of `count` photons and has to hear of
            // this one too.
            emission.progress.countDone();
        } else {
            cast(emission, color * share, {light.position(), direction}, maxFlight);
        }
    }
    tarvix_.flush();
}

void CPhotonMap::emitDirectionalPhotons(const CLightmapLight& light, uint32_t count, const CVector3& direction,
                                        const CAabb3D& bounds, IProgressCallback* progress) {
    const ColorRGB& color = light.description().color;
    if (count == 0 || isDark(color)) return;
    // They start on the smallest rectangle in front of the scene from which all of it is lit.
    const CObb3D box = obbFromAabb(bounds);
    const CVector3 across = findMinWidthAxis(box, direction), up = cross(direction, across);
    const AxisExtent width = projectObbOnAxis(box, across), height = projectObbOnAxis(box, up),
                     depth = projectObbOnAxis(box, direction);
    const float reach = 1.01f * depth.radius;
    const CVector3 middle = across * width.center + up * height.center + direction * (depth.center - reach);
    // Adding 1.0 makes the sum a double; a `uint32_t` at its maximum would wrap to 0. With 4
    // bounces and a reach of 101, the first flight may go 5 * 202 = 1010 far.
    const float flight = std::max(maxFlight, static_cast<float>(maxBounces_ + 1.0) * 2 * reach);
    // Radii are half sides, so 50 and 20 make a rectangle of 4000, and each of 1000 photons
    // carries 4 times the colour.
    const ColorRGB power = color * (4 * width.radius * height.radius / static_cast<float>(count));

    // The radius of 0 turns off the weight by distance, since parallel light does not thin out.
    Emission emission(light, count, 0, progress);
    const CTarvix::CancelOnExit guard(tarvix_);
    for (uint32_t i = 0; i < count; ++i) {
        const float x = randomFloatRange(random_, -width.radius, width.radius);
        const float y = randomFloatRange(random_, -height.radius, height.radius);
        cast(emission, power, {middle + across * x + up * y, direction}, flight);
    }
    tarvix_.flush();
}

void CPhotonMap::emitVolumePhotons(const CLightmapLight& light, uint32_t count, const CVolumeLightData& surface,
                                   float radius, IProgressCallback* progress) {
    const ColorRGB& color = light.description().color;
    // The negated test stops an area that is not a number, too. `randomPoint` needs at least one
    // triangle.
    if (count == 0 || isDark(color) || !(surface.area() > 0)) return;
    const ColorRGB power = color * (surface.area() / static_cast<float>(count));
    Emission emission(light, count, radius, progress);
    const CTarvix::CancelOnExit guard(tarvix_);
    for (uint32_t i = 0; i < count; ++i) {
        const auto [place, normal] = surface.randomPoint(random_);
        // A lamp is often an object of the scene, too, which must not catch its own light.
        cast(emission, power, {place + normal * clearanceAt(place), randomDirectionAbove(random_, normal)}, maxFlight);
    }
    tarvix_.flush();
}

CPhotonMap::CVolumeLightData::CVolumeLightData(IBaseMesh& mesh, const CMatrix& placement) {
    const std::span corners(mesh.getFaces(), size_t{3} * mesh.getFaceCount());
    const std::span vertices(mesh.getVertices(), mesh.getVertexCount());
    const auto place = [&](uint32_t vertex) {
        if (vertex >= vertices.size()) throw gen_exception("the mesh of a light has wrong indices");
        return transformPoint(vertices[vertex], placement);
    };
    for (size_t i = 0; i < corners.size(); i += 3) {
        const Triangle triangle = {place(corners[i]), place(corners[i + 1]), place(corners[i + 2])};
        const float doubleArea = length(cross(triangle[1] - triangle[0], triangle[2] - triangle[0]));
        if (!(doubleArea > 0)) continue;  // it has no side to shine to
        triangles_.push_back(triangle);
        // Running sums: triangles of 1 and 3 give 1 and 4. Both lists must stay in step, as
        // `randomPoint` uses the index from one in the other.
        areaSums_.push_back(area() + doubleArea / 2);
    }
}

CPhotonMap::CVolumeLightData::Point CPhotonMap::CVolumeLightData::randomPoint(RandomGenerator& random) const {
    // Larger triangles are chosen more often: with sums of 1 and 4, a random 0.5 looks for 2 and
    // finds the second, which gets three quarters of the points.
    const auto found = std::ranges::lower_bound(areaSums_, randomUnitFloat(random) * area());
    const auto& [a, b, c] = triangles_[static_cast<size_t>(found - areaSums_.begin())];
    return {randomPointInTriangle(random, a, b, c), normalizeVector3(cross(b - a, c - a))};
}

bool CPhotonMap::CVolumeLightData::isInFront(const CVector3& point, const CVector3& normal) const {
    // A triangle counts when the point lies on its shining side or in its plane, and one of its
    // corners is above the plane of the receiving surface. Objects in between are not considered.
    return std::ranges::any_of(triangles_, [&](const Triangle& triangle) {
        const auto& [a, b, c] = triangle;
        const bool shines = dot(cross(b - a, c - a), point - a) >= 0;
        return shines &&
               std::ranges::any_of(triangle, [&](const CVector3& corner) { return dot(normal, corner - point) > 0; });
    });
}

namespace {

// Halves the photons along the longest side of the box around them, down to a few.
std::optional<ABTreeCut> cutPhotons(std::span<Photon> photons, const CBounds3D&, unsigned) {
    if (photons.size() < 16) return {};
    CBounds3D bounds = {photons[0].position, photons[0].position};
    for (const Photon& photon : photons) {
        bounds = {minimum(bounds.min, photon.position), maximum(bounds.max, photon.position)};
    }
    const CVector3 size = bounds.max - bounds.min;
    const uint8_t axis = size.x > size.y && size.x > size.z ? 0 : size.y > size.z ? 1 : 2;
    // This reorders the photons themselves. Leaves of the tree are ranges in that order, so it
    // must not change afterwards.
    std::ranges::sort(photons, {}, [axis](const Photon& photon) { return photon.position[axis]; });
    const size_t middle = (photons.size() - 1) / 2;
    const float split = photons[middle].position[axis];
    return ABTreeCut{axis, split, split, middle};
}

}  // namespace

CGIData::CGIData(CPhotonMap&& map, uint32_t minPhotons, float scale) : minPhotons_(minPhotons), scale_(scale) {
    for (size_t i = 0; i < maps_.size(); ++i) {
        maps_[i].photons = std::move(map.photons[i]);
        maps_[i].tree = buildGenABTree(std::span(maps_[i].photons), {}, cutPhotons);
    }
}

ColorRGB CGIData::gatherPhotons(const CVector3& position, const CVector3& normal, float radius, bool includeDirect,
                                uint32_t tag, uint32_t mask) const {
    const float squaredRadius = radius * radius;
    const float sameSide = std::numbers::sqrt2_v<float> / 2;  // to 45 degrees
    ColorRGB sum;
    uint32_t count = 0;
    for (const Map& map : std::span(maps_).first(includeDirect ? 2 : 1)) {
        queryFlatTreeWithinRadius(map.tree, position, squaredRadius, [&](const ABTreeLeafRange& leaf) {
            for (const Photon& photon : std::span(map.photons).subspan(leaf.first, leaf.count)) {
                const CVector3 way = photon.position - position;
                // Tag bits under `mask` have to match, the others may differ. A leaf may reach
                // beyond the sphere, so the distance of each photon is tested.
                if (((photon.tag ^ tag) & mask) || dot(way, way) > squaredRadius) continue;
                if (dot(normal, unpackDirectionAngles(photon.normal)) < sameSide) continue;
                // The stored direction is that of the flight, so light that reaches the front runs
                // against the normal.
                if (dot(normal, unpackDirectionAngles(photon.direction)) >= 0) continue;
                sum += rgbeToColor(photon.power);
                ++count;
            }
            return false;
        });
    }
    // Power per area of a disc: a radius of 2 gives about 12.57, so a sum of 25.14 becomes 2 times
    // the scale. Fewer photons than `minPhotons_` give black.
    return count == 0 || count < minPhotons_ ? ColorRGB() : sum * (scale_ / (squaredRadius * pi));
}

}  // namespace renderer
