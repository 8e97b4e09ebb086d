#pragma once

#include "lighting/lightmaptype.h"

// A surface whose normal is y, turned by a quarter in the world: its x axis points along the world's z. The tangent of
// stream 2 is x; other streams have none.
struct BakedSurface final : renderer::ILightmapSurface, renderer::LightmapType::ITexelInfo {
    const CMatrix& placement() const override { return turned; }
    CVector3 getNormal(uint32_t, float, float) const override { return getNormal(); }
    CVector3 getTangent(uint32_t stream, uint32_t, float, float) const override { return getTangent(stream); }
    CVector3 getBinormal(uint32_t stream, uint32_t, float, float) const override { return getBinormal(stream); }

    CVector3 getNormal() const override { return {0, 1, 0}; }
    CVector3 getTangent(uint32_t stream) const override { return stream == 2 ? CVector3{1, 0, 0} : CVector3(); }
    CVector3 getBinormal(uint32_t stream) const override { return stream == 2 ? CVector3{0, 0, 1} : CVector3(); }

    CMatrix turned = {{{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}, {5, 6, 7}}};
};
