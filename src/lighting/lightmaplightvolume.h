#pragma once

#include "lighting/lightmaplight.h"
#include "lighting/photonmap.h"
#include "lighting/skylightsystem.h"

namespace renderer {

// A mesh that glows. Its photons carry all of its light, but for what the sky's light sees of a displayed one.
class CLightmapLightVolume final : public CLightmapLight, public IDisplayedLight {
public:
    // The mesh is copied. `core` draws a displayed light; null for others. Throws std::runtime_error for a mesh with
    // wrong indices, and BufferError.
    CLightmapLightVolume(Description description, IBaseMesh& mesh, const CMatrix& placement, float photonRadius,
                         Core* core);

    void shootPhotons(CPhotonMap& map, uint32_t count, const CAabb3D& bounds,
                      IProgressCallback* progress) const override;
    void addToLightingGrid(CLightingGridBuilder&, uint16_t, IProgressCallback*) const override {}
    const IDisplayedLight* displayed() const override { return drawn_ ? this : nullptr; }

    // IDisplayedLight
    bool isInFront(const CVector3& point, const CVector3& normal) const override;
    void draw(const std::array<CPlane3D, 6>& planes, const CMatrix4& viewProjection) const override;

private:
    std::optional<Arrival> arriveAt(const CVector3&) const override { return {}; }

    CPhotonMap::CVolumeLightData surface_;
    float photonRadius_;
    Core* core_;
    std::optional<CDrawnMesh> drawn_;
};

}  // namespace renderer
