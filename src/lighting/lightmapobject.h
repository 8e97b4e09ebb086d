#pragma once

#include "lighting/drawnmesh.h"
#include "lighting/lightmaptype.h"
#include "norvane/lighting.h"
#include "tarvix/tarvix.h"

#include <memory>
#include <optional>
#include <vector>

namespace renderer {

// A mesh of a bake scene: what rays hit, and what the surface is like there. `u` and `v` weigh the first and the second
// corner of a face.
class CLightmapObject final : public ILightmapObject, public IBaseMesh, public ILightmapSurface {
public:
    // Without a sampler the surface is white, opaque and flat. `core` draws the object, to hide the sky behind it; null
    // where there is no sky. Throws BufferError.
    CLightmapObject(ReleasePtr<tarvix::IMesh> mesh, ReleasePtr<IGeomSampler> sampler, Core* core = nullptr);

    // ILightmapObject
    void* query(uint32_t wanted) override;
    void setValid(bool valid) override { mesh_->setValid(valid); }
    bool getNoPhotonFlag() override { return ignoresPhotons_; }
    void setNoPhotonFlag(bool ignoresPhotons) override { ignoresPhotons_ = ignoresPhotons; }
    void getMasks(Masks* masks) override { *masks = masks_; }
    void setMasks(const Masks& masks) override { masks_ = masks; }

    // IBaseMesh
    void release() override {}  // it belongs to the bake scene
    uint32_t getFaceCount() override { return mesh_->getFaceCount(); }
    const uint32_t* getFaces() override { return mesh_->getFaces(); }
    uint32_t getVertexCount() override { return mesh_->getVertexCount(); }
    const CVector3* getVertices() override { return mesh_->getVertices(); }

    // ILightmapSurface
    const CMatrix& placement() const override { return placement_; }
    CVector3 getNormal(uint32_t face, float u, float v) const override;
    CVector3 getTangent(uint32_t stream, uint32_t face, float u, float v) const override;
    CVector3 getBinormal(uint32_t stream, uint32_t face, float u, float v) const override;

    ColorRGB sampleAt(uint32_t face, float u, float v) const;
    float getOpacity(uint32_t face, float u, float v) const;
    CVector3 getFaceNormal(uint32_t face) const;  // before the placement, as all normals here
    float getGatherRadius() const;                // above 0

    tarvix::IMesh& mesh() const { return *mesh_; }
    // Null without `core`, and for an object that is not valid.
    const CDrawnMesh* drawnMesh() const { return drawn_ && mesh_->isValid() ? &*drawn_ : nullptr; }
    const Masks& masks() const { return masks_; }
    // Those of a light with this mask.
    bool ignoresPhotons(uint32_t mask) const { return ignoresPhotons_ || !(masks_.photons & mask); }

private:
    ReleasePtr<tarvix::IMesh> mesh_;
    ReleasePtr<IGeomSampler> sampler_;  // or null
    std::optional<CDrawnMesh> drawn_;
    CMatrix placement_;
    Masks masks_ = {0xffffffff, 0xffffffff};
    bool ignoresPhotons_ = false;
};

// In the order of their meshes, so that the index of what a ray hits finds the object.
using LightmapObjects = std::vector<std::unique_ptr<CLightmapObject>>;

}  // namespace renderer
