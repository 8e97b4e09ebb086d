/*
 * Answers queries on the mesh of a static geometry or level, swaps in new vertex streams and
 * stores baked light. Meshes and lightmap pages live in the import data that the host hands to
 * each call; the geometry itself holds a weak reference, the buffers and the lightmap textures.
 * Calls given foreign import data do nothing or return null, false or 0, except for a bake, which
 * treats it as an error. A change goes into the import data first, and the buffers and textures
 * follow from it.
 */
#include "geometry/scenery.h"

#include "foundation/errors.h"
#include "foundation/math.h"
#include "geometry/geomsampler.h"
#include "textures/textures.h"

namespace renderer {

template <typename Interface>
CSceneryImportData* CScenery<Interface>::findImportData(IGeneric* importData) const {
    auto* const data = queryInterface<CSceneryImportData>(importData);
    // Compared by the mesh pointer, so data of another geometry counts as none. Once nobody holds
    // the meshes, lock() gives null, which no data with meshes equals.
    return data && data->source == source_.lock() ? data : nullptr;
}

template <typename Interface>
CSceneryImportData& CScenery<Interface>::requireImportData(IGeneric* importData) const {
    CSceneryImportData* const data = findImportData(importData);
    if (!data) throw std::runtime_error("no import data of this geometry");
    return *data;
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
    // The new value is stored in any case; the lights are asked for again only when it differs.
    if (std::exchange(isPerVertexLighting_, on) != on) requestLights();
}

// Its mesh

template <typename Interface>
CRay3D CScenery<Interface>::toLocal(const CRay3D& ray) const {
    // The ray goes to the mesh, not the mesh to the ray: one inverse instead of a transform for
    // every vertex.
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
    // Ownership passes to the caller; nothing here keeps the pointer.
    return data ? data->source->createSimpleMesh({materials, count}).release() : nullptr;
}

template <typename Interface>
void CScenery<Interface>::optimizeAndBuild(uint32_t material, CGeomImportData::CMaterial& mesh) {
    // The mesh has to change first, since the buffers are filled from it as it is at that moment.
    mesh.optimizeFaceRanges(static_cast<CStdMaterialInfo&>(materialList().base(material)).ranges());
    buildMaterial(material, mesh);
}

template <typename Interface>
void CScenery<Interface>::rebuildBuffers(IGeneric* importData) {
    const CSceneryImportData* const data = findImportData(importData);
    if (!data) return;
    for (uint32_t i = 0; i < data->source->materials.size(); ++i) {
        // Weld, arrange, build: each step works on what the one before has left in the mesh.
        data->source->materials[i]->weldVertices();
        optimizeAndBuild(i, *data->source->materials[i]);
    }
    updateLightmaps(*data->pages);
}

template <typename Interface>
bool CScenery<Interface>::importStreams(uint32_t material, const IStreamImport::Source& streams, IGeneric* importData) {
    CSceneryImportData* const data = findImportData(importData);
    if (!data) return false;
    std::unique_ptr<CGeomImportData::CMaterial>& mesh = data->source->materials[material];
    // The new mesh is made beside the old one, so a null result returns before anything is
    // replaced here.
    std::unique_ptr<CGeomImportData::CMaterial> imported = mesh->importStreams(streams);
    if (!imported) return false;
    if (!imported->arrangeFacesAs(mesh->mesh())) return replaceMesh(material, std::move(imported), *data);

    // With the same faces in the same places, the other materials can stay as they are, with their light.
    mesh = std::move(imported);
    optimizeAndBuild(material, *mesh);
    // The returned set names the lightmaps that the other materials still use; the pages of the
    // rest go.
    data->pages->keepOnly(releaseLightmaps(*data, material));
    const std::vector<bool> used = usedPages();  // unpacking those anew would take longer than all else
    // Slots past the end of the list count as unused. With three textures and used = {true,
    // false}, slot 0 keeps its texture while 1 and 2 are emptied. The vector keeps its length, so
    // the slot numbers stay valid.
    for (size_t slot = 0; slot < lightmaps_.size(); ++slot)
        if (slot >= used.size() || !used[slot]) lightmaps_[slot] = {};
    return true;
}

// Its baked light

template <typename Interface>
IDirect3DBaseTexture9* CScenery<Interface>::findLightmap(uint32_t lightmap, const LightInput& input) const {
    const uint32_t slot = slotOf(lightmap, input);
    // A slot may lie past the end, or be empty because importStreams cleared it; both give null.
    return slot < lightmaps_.size() && lightmaps_[slot] ? lightmaps_[slot]->getBaseTexture().get() : nullptr;
}

template <typename Interface>
void CScenery<Interface>::updateLightmaps(const CLightmapsSet& pages) {
    // Makes the whole list anew, unlike importStreams, which only empties slots.
    lightmaps_ = tryMakeLightmapTextures(scenes_.core(), pages, usedPages());
}

template <typename Interface>
void CScenery<Interface>::resetLightmaps(IGeneric* importData) {
    const CSceneryImportData* const data = findImportData(importData);
    if (!data) return;
    // Pages and the coordinates that point into them go together. The rebuild comes last because
    // it welds and fills the buffers from the cleared meshes, and makes the textures from the
    // cleared pages.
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
    // The base class depends on Interface, so getMaterials is found only through this->.
    return new CGeomSampler(data->source, *this->getMaterials(), scenes_.effects().textures().library());
}

namespace {

std::string describeTooLarge(std::string_view kind, const std::set<int32_t>& groups) {
    std::string text;
    // The kind goes before the first number only: "groups: " with 3 and 7 gives "groups: 3, 7". An
    // empty set gives an empty text.
    for (const int32_t group : groups) text.append(text.empty() ? kind : ", ").append(std::to_string(group));
    return text;
}

}  // namespace

template <typename Interface>
bool CScenery<Interface>::storeBakedLighting(ILightmapBuilderScene* scene, ILightmapObject* object, uint32_t channel,
                                             const AtlasParams& atlas, uint32_t detail, IGeneric* importData,
                                             IProgressCallback* progress, IErrorSink* sink) {
    return orReport(sink, [&] {
        CSceneryImportData& data = requireImportData(importData);
        CMaterialListBase& materials = materialList();
        std::vector<bool> atVertices;
        for (uint32_t i = 0; i < materials.size(); ++i) atVertices.push_back(keepsLightAtVertices(i));

        // On copies, so that a bake which fails changes nothing.
        CLightmapsSet lightmaps = *data.pages;
        // The bake works on the copied pages. The callback leaves it to the derived class how
        // faces are divided among pages, as sectors and groups differ in that.
        const BakedLight baked = bakeLight(
            {*scene, *object, channel, atlas, detail, progress}, *data.source, materials, atVertices,
            [&](const auto& pictures, const auto& chosen) { return layOutPages(*data.source, pictures, chosen); },
            lightmaps);
        std::vector<std::unique_ptr<CGeomImportData::CMaterial>> meshes;
        for (uint32_t i = 0; i < materials.size(); ++i) {
            auto& mesh = static_cast<CGeomMaterialLMap&>(*meshes.emplace_back(data.mesh(i).clone()));
            // With a density of 0 the pages that this channel had before stay on the mesh.
            if (atlas.density) mesh.light.removePages(channel);
            mesh.storeLight(baked.materials[i]);
            // Checked on the clone, while the import data still has its old meshes, so that a
            // failure here leaves those in place.
            requireVertexCount(materials.base(i).name(), mesh);
        }

        // The faces keep their order: other channels may follow from the same bake scene.
        data.source->materials = std::move(meshes);
        // Comes after the swap, because assignLightmaps is given data and must find the new meshes
        // there. Its answer decides which pages are kept before they replace the old ones.
        lightmaps.keepOnly(assignLightmaps(data, channel, baked));
        *data.pages = std::move(lightmaps);
        // Not optimizeAndBuild, which could move faces and break the order that later channels
        // count on.
        for (uint32_t i = 0; i < materials.size(); ++i) buildMaterial(i, data.mesh(i));
        // Reads the pages from data, since the local copy has been moved from.
        lightmaps_ = makeLightmapTextures(*data.pages, usedPages());
        constexpr bool isLevel = std::is_same_v<Interface, IGeometryLevel>;
        // Thrown only after everything is stored: the light that was baked stays in use, and the
        // caller still learns which sectors or groups were too large.
        if (!baked.tooLarge.empty())
            throw gen_exception(describeTooLarge(isLevel ? "sectors: " : "groups: ", baked.tooLarge));
        return true;
    });
}

// The member templates are defined in this source file, so another Interface would need its own
// line here to link.
template class CScenery<IGeometryStatic>;
template class CScenery<IGeometryLevel>;

}  // namespace renderer
