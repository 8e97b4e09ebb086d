/*
 * Builds, loads, saves and edits rigid prefabs: meshes by material, a face tree over all of them,
 * and optional lightmap coordinates. Entry i of the materials always belongs to mesh i of the
 * import data. Edits of the mesh work on a copy, which changeMeshes then puts in place; it
 * rebuilds the tree, ranges and buffers and tells the instances before and after. Edits need
 * import data and do nothing without it.
 */
#include "geometry/prefabrigid.h"

#include "core/core.h"
#include "effects/effects.h"
#include "foundation/errors.h"
#include "foundation/genfile.h"
#include "foundation/text.h"
#include "geometry/geometryrigid.h"
#include "geometry/import/facetree.h"
#include "geometry/import/importmesh.h"
#include "geometry/import/meshdescription.h"
#include "lighting/atlas.h"
#include "scene/scenes.h"
#include "textures/textures.h"

#include <algorithm>
#include <iterator>
#include <numeric>

namespace renderer {

namespace {

// Number of the chunk form from which on the transformation is stored. Chunks with a lower number
// are still read, without it.
constexpr uint32_t formWithTransform = 1;

// Each chart begins at 0. Side by side, a corner where two of them meet stays two vertices.
void separateCharts(Charts& charts) {
    // There are three coordinates for each face but one chart number, so corner / 3 is the face
    // that a corner belongs to.
    std::vector<float> widths(charts.count), starts(charts.count);
    for (size_t corner = 0; corner < charts.coords.size(); ++corner) {
        float& width = widths[charts.chartOf[corner / 3]];
        width = std::max(width, charts.coords[corner].x);
    }
    // Each chart starts where the one before it ends, plus a gap of 1. Widths of 3, 2 and 4 give
    // starts of 0, 4 and 7, so the charts cover 0 to 3, 4 to 6 and 7 to 11 and share no x.
    std::exclusive_scan(widths.begin(), widths.end(), starts.begin(), 0.0f, [](float a, float b) { return a + b + 1; });
    for (size_t corner = 0; corner < charts.coords.size(); ++corner)
        charts.coords[corner].x += starts[charts.chartOf[corner / 3]];
}

// Clones every material, so that an edit that fails halfway leaves the source as it was.
CGeomImportDataRigid copyOf(const CGeomImportDataRigid& source) {
    CGeomImportDataRigid copy;
    for (const auto& material : source.materials) copy.materials.push_back(material->clone());
    return copy;
}

}  // namespace

// Starts with one entry of light for each material and notes the current count of mesh edits, by
// which keepUpWith later sees whether the light still fits.
CRigidImportData::CRigidImportData(Textures& textures, const CGeometryPrefabRigid& prefab)
    : source(prefab.source()),
      light(source->materials.size()),
      pages(std::make_unique<CLightmapsSet>(textures)),
      meshEdits_(prefab.meshEdits()) {}

void CRigidImportData::keepUpWith(const CGeometryPrefabRigid& prefab) {
    // Stores the new count and compares the old one in a single step. If they differ, the faces
    // and vertices that the light was made for have been replaced, so coordinates and pages are
    // both dropped.
    if (std::exchange(meshEdits_, prefab.meshEdits()) == prefab.meshEdits()) return;
    for (LightmapCoords& coords : light) coords.clear();
    pages->clear();
}

CGeometryPrefabRigid::CGeometryPrefabRigid(Scenes& scenes, const CImportSystem& limits, IReadStream& description,
                                           IMissingTextureCallback* missingTexture)
    : CMeshPrefab(scenes, nullptr, {}) {
    source_ = std::make_shared<CGeomImportDataRigid>();
    CStreamReader reader(description);
    CGenFileNode root;
    root.load(reader);
    ImportedMesh imported = importMesh(root, MeshUse::object, scenes.effects().textures().library(), missingTexture);
    transform_ = MeshTransform{imported.rotation, imported.translation}.matrix();
    for (ImportedMaterial& material : imported.materials) {
        // The material takes its index from the number of materials before it is added, and its
        // mesh is appended right after. This keeps both lists in step.
        materials_.add(std::make_unique<CMatInfo>(*this, material));
        source_->add(std::move(material.mesh));
        source_->materials.back()->weldVertices();
    }
    // The limits are checked before any tree or buffer is built from the mesh. The lighting box
    // below needs the tree, so it comes after buildMeshes.
    source_->requireValidMesh(limits);
    buildMeshes(*source_);
    // A little inside, where nothing that it touches darkens it.
    lightingBox_ = {tree_.box.center, tree_.box.extents * 0.9f};
}

// Behind the byte with its kind, one chunk:
//
//      8  identifier
//      48 transformation; not in the first form
//         shadow parameters, meshes, materials, tree
//      4  stretch of lightmap coordinates
//      1  whether there are such coordinates
//      24 lighting box
//         for each material its lightmap coordinates, if there are any
CGeometryPrefabRigid::CGeometryPrefabRigid(Scenes& scenes, CPrefabManager& manager, const WText& name,
                                           CChunkReader& reader)
    : CMeshPrefab(scenes, &manager, name) {
    // For the first form, transform_ keeps the value it has from construction.
    const bool hasTransform = reader.openChunk() >= formWithTransform;
    setIdentifier(reader.readValue<uint64_t>());
    if (hasTransform) transform_ = reader.readValue<CMatrix>();
    casterParams_.read(reader);
    source_ = std::make_shared<CGeomImportDataRigid>(reader);
    for (uint32_t i = 0; i < source_->materials.size(); ++i)
        materials_.add(std::make_unique<CMatInfo>(*this, i, reader));
    tree_ = CABTree::read(reader);
    if (tree_.leaves.empty()) throw read_error();  // no mesh is empty, and whoever draws it as a whole counts on that
    lightmapStretch_ = reader.readValue<float>();
    hasLightmapCoords_ = reader.readBool();
    lightingBox_ = reader.readValue<CAabb3D>();
    for (uint32_t i = 0; hasLightmapCoords_ && i < source_->materials.size(); ++i)
        (*source_)[i].readCoordSets(reader, source_->getFaceOffsets().back());
    reader.closeChunk();

    // Ranges come from the file, so they are checked against the leaves of the tree and the faces
    // of the mesh before buffers are built. This can't happen while the materials are read,
    // because the tree follows them in the chunk.
    for (uint32_t i = 0; i < source_->materials.size(); ++i) {
        materials_[i].requireRanges(tree_.leaves.size(), source_->materials[i]->mesh().faceCount());
        materials_[i].buildBuffers(*source_->materials[i]);
    }
}

CGeometryPrefabRigid::~CGeometryPrefabRigid() = default;

void CGeometryPrefabRigid::write(CChunkWriter& writer) const {
    // The order of the fields must match the reading constructor. A change of layout needs a new
    // form number there and here.
    writer.beginChunk(formWithTransform);
    writer.writeValue<uint64_t>(identifier());
    writer.writeValue<CMatrix>(transform_);
    casterParams_.write(writer);
    source_->write(writer);
    for (const CMatInfo& material : materials_.all()) material.write(writer);
    tree_.write(writer);
    writer.writeValue<float>(lightmapStretch_);
    writer.writeBool(hasLightmapCoords_);
    writer.writeValue<CAabb3D>(lightingBox_);
    for (uint32_t i = 0; hasLightmapCoords_ && i < source_->materials.size(); ++i) (*source_)[i].writeCoordSets(writer);
    writer.endChunk();
}

void CGeometryPrefabRigid::validate(engine::IValidator* validator, IUsageCollector* usage) {
    // The materials are checked against their meshes, so without import data there is nothing to
    // compare.
    if (!source_) return;
    materials_.validate(*validator, *usage, source_.get());
    materials_.reportDuplicates(*validator, source_.get());
}

// Changes

void CGeometryPrefabRigid::casterParamsChanged() {
    for (CGeometryRigid* instance : instances_) instance->updateShadow();
    setModified();
}

void CGeometryPrefabRigid::setLightingBox(const CAabb3D& box) {
    lightingBox_ = box;
    setModified();
    for (CGeometryRigid* instance : instances_) instance->lightingBoxChanged();
    // The listeners run over a copy, because they may change instances_ and so break an iteration
    // over it. Instances that they add are not told.
    std::vector<CGeometryRigid*> told;
    std::ranges::copy_if(instances_, std::back_inserter(told), &CGeometryRigid::hasListener);
    // Listeners may add instances, and end them. When all have gone and the prefab is saved, nothing else keeps it.
    const PrefabUse<CGeometryPrefabRigid> kept = usePrefab(*this);
    // An earlier listener may have ended this instance. The pointer is therefore looked up by
    // value first and followed only if it is still listed.
    for (CGeometryRigid* instance : told)
        if (std::ranges::find(instances_, instance) != instances_.end()) instance->tellListener();
}

void CGeometryPrefabRigid::changeMeshes(CGeomImportDataRigid& source, CGeomImportDataRigid changed) {
    // Instances hear of the change while the old mesh is still there, and again once the new tree
    // and buffers are complete.
    for (CGeometryRigid* instance : instances_) instance->meshChanging();
    // Only the list inside the object is replaced, not the object itself, so whoever shares the
    // import data sees the new meshes. Pointers to single materials taken before this are dead
    // afterwards.
    source.materials = std::move(changed.materials);
    // This count is what makes keepUpWith discard light that was made for the old mesh.
    ++meshEdits_;
    buildMeshes(source);
    for (CGeometryRigid* instance : instances_) instance->meshChanged();
    setModified();
}

void CGeometryPrefabRigid::buildMeshes(CGeomImportDataRigid& source) {
    FaceTree built = buildFaceTree(source);
    tree_ = std::move(built.tree);
    for (uint32_t i = 0; i < source.materials.size(); ++i) {
        CGeomImportData::CMaterial& mesh = *source.materials[i];
        // The ranges are needed here before they move into the material. The buffers come last,
        // when the faces have their final order.
        mesh.optimizeFaceRanges(built.ranges[i]);
        materials_[i].setRanges(std::move(built.ranges[i]));
        materials_[i].fitBox(mesh);
        materials_[i].buildBuffers(mesh);
    }
}

// Lightmap coordinates

void CGeometryPrefabRigid::setLightmapCoords(bool on, IGeneric* importData) {
    // Asking for the present state does nothing, so a new stretch for existing coordinates has to
    // go through generateLightmapCoords.
    if (on == hasLightmapCoords_) return;
    if (on) return generateLightmapCoords(lightmapStretch_, importData);
    CGeomImportDataRigid* const source = findSource(importData);
    if (!source) return;
    CGeomImportDataRigid changed = copyOf(*source);
    for (const auto& material : changed.materials) {
        material->clearBakedLight();
        // Vertices that differed only in their lightmap coordinates can be joined again once these
        // are gone.
        material->weldVertices();
    }
    hasLightmapCoords_ = false;
    changeMeshes(*source, std::move(changed));
}

void CGeometryPrefabRigid::generateLightmapCoords(float stretch, IGeneric* importData) {
    CGeomImportDataRigid* const source = findSource(importData);
    if (!source) return;
    // Values outside the range are pulled to its ends: 1.5 becomes 1.
    stretch = std::clamp(stretch, 0.0f, 1.0f);
    try {
        // What can fail in making the charts happens on the copy. If it throws, the mesh, the flag
        // and the stretch stay as they were and the error goes to the log, not to the caller.
        CGeomImportDataRigid changed = copyOf(*source);
        addLightmapCoords(changed, stretch);
        hasLightmapCoords_ = true;
        lightmapStretch_ = stretch;
        changeMeshes(*source, std::move(changed));
    } catch (const std::exception& error) {
        scenes_.core().log("No lightmap coordinates for prefab \"" + wideToUtf8(name()) + "\": " + error.what(),
                           LogLevel::error);
    }
}

void CGeometryPrefabRigid::addLightmapCoords(CGeomImportDataRigid& source, float stretch) {
    for (const auto& material : source.materials) {
        material->clearBakedLight();
        // Corners that share a vertex may land in different charts and then need different
        // coordinates, so each gets a vertex of its own first. The welding at the end joins those
        // that turned out equal.
        material->splitVertices();
    }
    // Materials whose light is of one type share its charts.
    for (const auto& [type, materials] : materials_.collectLightmapTypes()) {
        const std::unique_ptr<CSimpleMesh> mesh = source.createSimpleMesh(materials);
        Charts charts = partitionCharts(*scenes_.core().device(), *mesh, stretch, {}, {});
        separateCharts(charts);
        auto chart = charts.chartOf.begin();
        auto coords = charts.coords.begin();
        for (const uint32_t material : materials) {
            // The charts list the faces of all these materials one after another, so each material
            // takes the next slice. With 10 and 4 faces, the first takes coordinates 0 to 29 and
            // chart numbers 0 to 9, the second 30 to 41 and 10 to 13.
            const uint32_t faceCount = source[material].mesh().faceCount();
            source[material].coordSets.push_back(
                {type, {coords, coords + size_t{faceCount} * 3}, {chart, chart + faceCount}});
            coords += size_t{faceCount} * 3;
            chart += faceCount;
        }
    }
    for (uint32_t i = 0; i < source.materials.size(); ++i) {
        source.materials[i]->weldVertices();
        // Counted after welding, since the split mesh has far more vertices than the final one may
        // need.
        requireVertexCount(materials_[i].name(), *source.materials[i]);
    }
}

// Its materials

CGeometryPrefabRigid::CMatInfo::CMatInfo(CGeometryPrefabRigid& prefab, const ImportedMaterial& source)
    : CStdMaterialInfoABT(prefab.scenes().effects(), source), prefab_(prefab), index_(prefab.materials().size()) {}

CGeometryPrefabRigid::CMatInfo::CMatInfo(CGeometryPrefabRigid& prefab, uint32_t index, CChunkReader& reader)
    : CStdMaterialInfoABT(prefab.scenes().effects(), reader), prefab_(prefab), index_(index) {}

void* CGeometryPrefabRigid::CMatInfo::query(uint32_t wanted) {
    return wanted == IStreamImport::id ? static_cast<IStreamImport*>(this) : CStdMaterialInfoABT::query(wanted);
}

// Gives null when the prefab finds no import data, and the setters below then leave everything
// unchanged.
CGeomImportData::CMaterial* CGeometryPrefabRigid::CMatInfo::findSource(IGeneric* importData) {
    CGeomImportDataRigid* const source = prefab_.findSource(importData);
    return source ? source->materials[index_].get() : nullptr;
}

void CGeometryPrefabRigid::CMatInfo::setEffect(IBase* effect, IGeneric* importData) {
    const auto* const wanted = queryInterface<CEffectImpl>(effect);
    const CGeomImportData::CMaterial* const source = findSource(importData);
    if (!wanted || !source) return;
    setEffectID(wanted->getID());
    // The buffers are built anew for the effect that was just set, so the identifier has to be set
    // first.
    buildBuffers(*source);
    prefab_.setModified();
    // Other effects want other kinds of light.
    if (prefab_.hasLightmapCoords()) prefab_.generateLightmapCoords(prefab_.getLightmapStretch(), importData);
}

void CGeometryPrefabRigid::CMatInfo::removeStream(uint32_t index, IGeneric* importData) {
    if (index >= getStreamCount(importData)) return;
    CGeomImportDataRigid& source = *prefab_.findSource(importData);
    CGeomImportDataRigid changed = copyOf(source);
    changed.materials[index_]->removeElement(index);
    // Goes through changeMeshes although one material changed, because the tree spans all of them
    // and its ranges have to be built again together.
    prefab_.changeMeshes(source, std::move(changed));
}

void CGeometryPrefabRigid::CMatInfo::setTextureId(const uint64_t* texture, IGeneric* importData) {
    // The import data is not altered here; it is required because a prefab without it can't be
    // saved. The mesh and its buffers stay as they are.
    if (!findSource(importData)) return;
    CStdMaterialInfoABT::setTextureId(texture, importData);
    prefab_.setModified();
}

bool CGeometryPrefabRigid::CMatInfo::importStreams(const Source& streams, IGeneric* importData) {
    CGeomImportDataRigid* const source = prefab_.findSource(importData);
    std::unique_ptr<CGeomImportData::CMaterial> imported =
        source ? source->materials[index_]->importStreams(streams) : nullptr;
    // Null stands for missing import data as well as for streams that could not be imported. In
    // both cases nothing has been touched yet.
    if (!imported) return false;
    CGeomImportDataRigid changed = copyOf(*source);
    changed.materials[index_] = std::move(imported);
    prefab_.changeMeshes(*source, std::move(changed));
    // The imported mesh has no coordinates from the shared charts of the prefab, so they are made
    // again for all materials. The source object outlives the first change, since just its list
    // was replaced.
    if (prefab_.hasLightmapCoords()) prefab_.generateLightmapCoords(prefab_.getLightmapStretch(), importData);
    return true;
}

void CGeometryPrefabRigid::CMatInfo::getStreamName(uint32_t index, ISafeString* name, IGeneric* importData) {
    if (index < getStreamCount(importData)) name->assign(findSource(importData)->mesh().elements[index].name.c_str());
}

}  // namespace renderer
