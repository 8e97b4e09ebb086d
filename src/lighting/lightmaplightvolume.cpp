/*
 * Gives a glowing mesh its two roles: surface_ is what the photon map shoots photons from, and
 * drawn_, which exists only with a core, is what isInFront tests for and draw paints in the
 * light's colour.
 */
#include "lighting/lightmaplightvolume.h"

#include "core/core.h"

namespace renderer {

CLightmapLightVolume::CLightmapLightVolume(Description description, IBaseMesh& mesh, const CMatrix& placement,
                                           float photonRadius, Core* core)
    : CLightmapLight(std::move(description)), surface_(mesh, placement), photonRadius_(photonRadius), core_(core) {
    if (!core) return;
    drawn_.emplace(*core, mesh.getVertexCount(), mesh.getVertices(), mesh.getFaceCount(), mesh.getFaces(), placement,
                   nullptr);
}

void CLightmapLightVolume::shootPhotons(CPhotonMap& map, uint32_t count, const CAabb3D&,
                                        IProgressCallback* progress) const {
    map.emitVolumePhotons(*this, count, surface_, photonRadius_, progress);
}

bool CLightmapLightVolume::isInFront(const CVector3& point, const CVector3& normal) const {
    return drawn_ && surface_.isInFront(point, normal);
}

// Needs a light that was made with a core, since core_ and drawn_ are used unchecked. displayed()
// gives null for the others, so going through it keeps to this.
void CLightmapLightVolume::draw(const std::array<CPlane3D, 6>& planes, const CMatrix4& viewProjection) const {
    const ColorRGB& light = description().color;
    const CVector4 color = {light.r, light.g, light.b, 1};
    IDirect3DDevice9& device = *core_->device();
    device.SetPixelShader(core_->internals().simpleColor());
    device.SetPixelShaderConstantF(0, &color.x, 1);
    drawn_->draw(planes, viewProjection);
}

}  // namespace renderer
