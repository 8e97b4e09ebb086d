/*
 * Answers what the surface of a mesh is like at a point of a face. The constructor takes over the
 * placement and the face flags once, then builds the drawn mesh from both. The sampling methods
 * ask sampler_ and fall back to a default when it is null.
 */
#include "lighting/lightmapobject.h"

#include "foundation/math.h"

namespace renderer {

CLightmapObject::CLightmapObject(ReleasePtr<tarvix::IMesh> mesh, ReleasePtr<IGeomSampler> sampler, Core* core)
    : mesh_(std::move(mesh)), sampler_(std::move(sampler)) {
    mesh_->getMatrix(&placement_);
    uint8_t* const flags = mesh_->getFaceFlags();
    // The flags go into the mesh's own array and must be there before the drawn mesh is built from
    // it. Without a sampler they stay as they are.
    for (uint32_t face = 0; sampler_ && face < mesh_->getFaceCount(); ++face) flags[face] = sampler_->isVarying(face);
    if (!core || !mesh_->isValid()) return;
    drawn_.emplace(*core, mesh_->getVertexCount(), mesh_->getVertices(), mesh_->getFaceCount(), mesh_->getFaces(),
                   placement_, flags);
}

void* CLightmapObject::query(uint32_t wanted) {
    // The casts matter: the bases lie at different addresses in the object, and a void pointer
    // can't be adjusted later.
    if (wanted == ILightmapObject::id) return static_cast<ILightmapObject*>(this);
    if (wanted == IBaseMesh::id) return static_cast<IBaseMesh*>(this);
    return nullptr;
}

CVector3 CLightmapObject::getNormal(uint32_t face, float u, float v) const {
    if (!sampler_) return getFaceNormal(face);
    CVector3 normal;
    sampler_->sampleWeightAndNormal(face, u, v, nullptr, &normal);
    return normal;
}

CVector3 CLightmapObject::getTangent(uint32_t stream, uint32_t face, float u, float v) const {
    CVector3 tangent;
    if (sampler_) sampler_->sampleTangent(&tangent, stream, face, u, v);
    return tangent;
}

CVector3 CLightmapObject::getBinormal(uint32_t stream, uint32_t face, float u, float v) const {
    CVector3 binormal;
    if (sampler_) sampler_->sampleBinormal(&binormal, stream, face, u, v);
    return binormal;
}

ColorRGB CLightmapObject::sampleAt(uint32_t face, float u, float v) const {
    ColorRGB color = {1, 1, 1};
    if (sampler_) sampler_->sampleColor(&color, face, u, v);
    return color;
}

float CLightmapObject::getOpacity(uint32_t face, float u, float v) const {
    return sampler_ ? sampler_->sampleWeight(face, u, v) : 1;
}

float CLightmapObject::getGatherRadius() const {
    const float radius = sampler_ ? sampler_->getGatherRadius() : 1;
    // Zero, a negative radius and NaN all fail this test and give 1.
    return radius > 0 ? radius : 1;
}

CVector3 CLightmapObject::getFaceNormal(uint32_t face) const {
    // The order of the corners decides the side: (0,0,0), (1,0,0), (0,1,0) gives (0,0,1), and
    // swapping the last two turns it round.
    const uint32_t* const corners = mesh_->getFaces() + size_t{3} * face;
    const CVector3* const vertices = mesh_->getVertices();
    const CVector3& first = vertices[corners[0]];
    return normalizeVector3(cross(vertices[corners[1]] - first, vertices[corners[2]] - first));
}

}  // namespace renderer
