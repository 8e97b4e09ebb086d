#pragma once

#include "foundation/packedvalues.h"
#include "foundation/random.h"
#include "geomath/genabtree.h"
#include "lighting/tarvix.h"

#include <array>
#include <vector>

namespace renderer {

class CLightmapLight;
class CLightmapLightPoint;

// A bit of light where it came to rest. Directions are packed as angles.
struct Photon {
    static constexpr uint32_t ofLightmapLight = 1, ofGridLight = 2;  // bits of the tag

    CVector3 position;
    uint16_t normal, direction;
    RgbePixel power;
    uint32_t tag;
};
static_assert(sizeof(Photon) == 24);

// Shoots the photons of lights into a scene, where they bounce until a surface keeps them.
class CPhotonMap {
public:
    class CVolumeLightData;

    // Photons that never bounced are only kept with `storeDirect`.
    CPhotonMap(CTarvix& tarvix, uint32_t maxBounces, float bounceProbability, bool storeDirect);

    // They return when all photons have come to rest. `progress` may be null.
    void emitPointPhotons(const CLightmapLightPoint& light, uint32_t count, IProgressCallback* progress);
    void emitDirectionalPhotons(const CLightmapLight& light, uint32_t count, const CVector3& direction,
                                const CAabb3D& bounds, IProgressCallback* progress);
    // From all over the surface, to all sides in front of it. They fade with their way as those of a lamp with that
    // radius, or not at all where it is 0.
    void emitVolumePhotons(const CLightmapLight& light, uint32_t count, const CVolumeLightData& surface, float radius,
                           IProgressCallback* progress);

    // Those that bounced, then the direct ones.
    std::array<std::vector<Photon>, 2> photons;

private:
    struct Emission;
    class CPhotonState;
    void cast(Emission& emission, const ColorRGB& power, const CRay3D& ray, float maxDistance);

    CTarvix& tarvix_;
    uint32_t maxBounces_;
    float bounceProbability_;
    bool storeDirect_;
    RandomGenerator random_;
};

// The surface of a mesh that glows, in the world. Its faces shine to the side from which their corners go round
// clockwise.
class CPhotonMap::CVolumeLightData {
public:
    // Throws std::runtime_error for indices beyond the vertices.
    CVolumeLightData(IBaseMesh& mesh, const CMatrix& placement);

    struct Point {
        CVector3 position, normal;
    };
    Point randomPoint(RandomGenerator& random) const;  // only where there is an area
    float area() const { return areaSums_.empty() ? 0 : areaSums_.back(); }
    // Whether anything of it shines on a surface at the point.
    bool isInFront(const CVector3& point, const CVector3& normal) const;

private:
    using Triangle = std::array<CVector3, 3>;

    std::vector<Triangle> triangles_;
    std::vector<float> areaSums_;  // of each and all before it
};

// Photons in order, to find the light that arrives around a point.
class CGIData {
public:
    // Fewer than `minPhotons` around a point count as darkness.
    CGIData(CPhotonMap&& map, uint32_t minPhotons, float scale);

    // Of photons that arrived on surfaces which face as `normal` does, and whose tags are equal to `tag` in the bits of
    // `mask`. The radius is above 0.
    ColorRGB gatherPhotons(const CVector3& position, const CVector3& normal, float radius, bool includeDirect,
                           uint32_t tag, uint32_t mask) const;
    // Of map 0 or 1, as in CPhotonMap; none in others.
    uint32_t getPhotonCount(uint32_t map) const {
        return map < maps_.size() ? static_cast<uint32_t>(maps_[map].photons.size()) : 0;
    }

private:
    struct Map {
        std::vector<Photon> photons;
        CGenABTree tree;
    };
    std::array<Map, 2> maps_;  // as in CPhotonMap
    uint32_t minPhotons_;
    float scale_;
};

}  // namespace renderer
