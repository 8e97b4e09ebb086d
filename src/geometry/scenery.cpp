#include "geometry/scenery.h"

#include "foundation/errors.h"
#include "foundation/math.h"
#include "geometry/geomsampler.h"
#include "textures/textures.h"

namespace renderer {

namespace {

constexpr const char* noBakes = "baking light on a geometry is not available in this version";

}  // namespace

template <typename Interface>
CSceneryImportData* CScenery<Interface>::findImportData(IGeneric* importData) const {
    auto* const data = queryInterface<CSceneryImportData>(importData);
    return data && data->source == source_.lock() ? data : nullptr;
}

template <typename Interface>
void* CScenery<Interface>::query(uint32_t wanted) {
    if (wanted == IGeometryScenery::id) return static_cast<IGeometryScenery*>(this);
    return CGeometryBase<Interface>::query(wanted);
}

template <typename Interface>
void CScenery<Interface>::requestLights() {
    if (lightReceiver_) lightReceiver_->setLightsChanged();
}

template <typename Interface>
void CScenery<Interface>::setPerVertexLighting(bool on) {
    if (std::exchange(isPerVertexLighting_, on) != on) requestLights();
}

// Its mesh

template <typename Interface>
CRay3D CScenery<Interface>::toLocal(const CRay3D& ray) const {
    const CMatrix inverse = invertAffineMatrix(world_);
    return {transformPoint(ray.origin, inverse), transformDirection(ray.direction, inverse)};
}

template <typename Interface>
bool CScenery<Interface>::intersectRay(const CRay3D& ray, bool edges, IGeneric* importData, float* distance) {
    const CSceneryImportData* const data = findImportData(importData);
    return data && data->source->intersectRay(toLocal(ray), edges, distance);
}

template <typename Interface>
bool CScenery<Interface>::intersectRayAny(const CRay3D& ray, bool edges, IGeneric* importData) {
    const CSceneryImportData* const data = findImportData(importData);
    return data && data->source->intersectRayAny(toLocal(ray), edges);
}

template <typename Interface>
ISimpleMesh* CScenery<Interface>::createSimpleMesh(uint32_t count, const uint32_t* materials, IGeneric* importData) {
    const CSceneryImportData* const data = findImportData(importData);
    return data ? data->source->createSimpleMesh({materials, count}).release() : nullptr;
}

template <typename Interface>
void CScenery<Interface>::rebuildBuffers(IGeneric* importData) {
    const CSceneryImportData* const data = findImportData(importData);
    if (!data) return;
    for (uint32_t i = 0; i < data->source->materials.size(); ++i) {
        data->source->materials[i]->weldVertices();
        rebuildMaterial(i, *data->source->materials[i]);
    }
    updateLightmaps(*data->pages);
}

// Its baked light

template <typename Interface>
IDirect3DBaseTexture9* CScenery<Interface>::findLightmap(uint32_t lightmap, const LightInput& input) const {
    const uint32_t slot = slotOf(lightmap, input);
    return slot < lightmaps_.size() && lightmaps_[slot] ? lightmaps_[slot]->getBaseTexture().get() : nullptr;
}

template <typename Interface>
void CScenery<Interface>::updateLightmaps(const CLightmapsSet& pages) {
    lightmaps_ = makeLightmapTextures(pages, usedPages());
}

template <typename Interface>
void CScenery<Interface>::resetLightmaps(IGeneric* importData) {
    const CSceneryImportData* const data = findImportData(importData);
    if (!data) return;
    data->pages->clear();
    for (const auto& mesh : data->source->materials) mesh->clearLightmapCoords();
    rebuildBuffers(importData);
}

template <typename Interface>
uint32_t CScenery<Interface>::getMemorySize(IGeneric* importData) {
    const CSceneryImportData* const data = findImportData(importData);
    return data ? data->pages->getMemorySize() + data->source->getExtraDataSize() : 0;
}

template <typename Interface>
bool CScenery<Interface>::exportLightmaps(const WChar* nativePrefix, IGeneric* importData) {
    const CSceneryImportData* const data = findImportData(importData);
    return data && data->pages->exportPages(nativePrefix);
}

template <typename Interface>
IGeomSampler* CScenery<Interface>::createSampler(IGeneric* importData) {
    const CSceneryImportData* const data = findImportData(importData);
    if (!data) return nullptr;
    return new CGeomSampler(data->source, *this->getMaterials(), scenes_.effects().textures().library());
}

template <typename Interface>
bool CScenery<Interface>::storeBakedLighting(ILightmapBuilderScene*, ILightmapObject*, uint32_t, const AtlasParams&,
                                             uint32_t, IGeneric*, IProgressCallback*, IErrorSink* sink) {
    reportError(sink, std::runtime_error(noBakes));
    return false;
}

template class CScenery<IGeometryStatic>;
template class CScenery<IGeometryLevel>;

}  // namespace renderer
