#pragma once

#include "foundation/packedvalues.h"
#include "foundation/random.h"
#include "geomath/genabtree.h"
#include "lighting/tarvix.h"

#include <array>
#include <vector>

namespace renderer {

class CLightmapLight;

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
    // Photons that never bounced are only kept with `storeDirect`.
    CPhotonMap(CTarvix& tarvix, uint32_t maxBounces, float bounceProbability, bool storeDirect);

    // They return when all photons have come to rest. `progress` may be null.
    void emitPointPhotons(const CLightmapLight& light, uint32_t count, const CVector3& position, float radius,
                          IProgressCallback* progress);
    void emitDirectionalPhotons(const CLightmapLight& light, uint32_t count, const CVector3& direction,
                                const CAabb3D& bounds, IProgressCallback* progress);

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

// Photons in order, to find the light that arrives around a point.
class CGIData {
public:
    // Fewer than `minPhotons` around a point count as darkness.
    CGIData(CPhotonMap&& map, uint32_t minPhotons, float scale);

    // Of photons that arrived on surfaces which face as `normal` does, and whose tags are equal to `tag` in the bits of
    // `mask`. The radius is above 0.
    ColorRGB gatherPhotons(const CVector3& position, const CVector3& normal, float radius, bool includeDirect,
                           uint32_t tag, uint32_t mask) const;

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
