/*
 * Keeps a level divided into chunks by material and sector, and keeps its scene informed of it. A
 * level comes from an import, with all faces in sector 0, or from a stream that save wrote. The
 * host works out real sectors in askHost, and divide applies its answer. info_ stands for the
 * level in the scene's visibility and is built from sectors, bound and matrix, so these are
 * replaced together with a leaveLevels and enterLevels, followed by tellOfLevels. Operations that
 * edit or save need the import data, which has the source meshes, portals and lightmap pages.
 */
#include "geometry/geometrylevel.h"

#include "foundation/errors.h"
#include "foundation/genfile.h"
#include "foundation/identifiers.h"
#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "foundation/types.h"
#include "foundation/values.h"
#include "geometry/import/importmesh.h"
#include "geometry/levelmaterial.h"
#include "geometry/sectorpages.h"
#include "overlay/auxgeometrymanager.h"
#include "scene/scene.h"
#include "scene/visibilitysystem.h"
#include "textures/textures.h"

namespace renderer {

namespace {

// Not part of the saved data: a loaded bound gets this value just as an imported one does.
constexpr float boundRadius = 0.001f;

CGenFileNode loadDescription(IReadStream& source) {
    CStreamReader reader(source);
    CGenFileNode root;
    root.load(reader);
    return root;
}

std::unique_ptr<LevelBound> buildBound(const PolygonMesh& mesh) {
    // The spans only refer to the index lists in mesh, which must stay alive until the tree is
    // built.
    const std::vector<std::span<const uint32_t>> faces(mesh.faces.begin(), mesh.faces.end());
    return std::make_unique<LevelBound>(LevelBound{boundRadius, buildBspVolume(mesh.vertices, faces).tree});
}

}  // namespace

class CGeometryLevel::View final : public CMaterialGeometryView {
public:
    View(CSceneView& sceneView, CGeometryLevel& level)
        : CMaterialGeometryView(sceneView, level.views_), level_(level) {}

    CGeometryImpl& getGeometry() override { return level_; }

private:
    CMatrix getWorld() const override { return level_.world(); }
    // Needs info_, which is null while the level is in no scene; isInSight tests for that first.
    bool isSectorVisible(uint32_t sector) const {
        return sceneView().visibility().isSectorVisible(*level_.info_, sector);
    }
    bool isInSight() const override {
        if (!level_.info_) return false;
        for (uint32_t sector = 0; sector < level_.sectors_->getSectorCount(); ++sector)
            if (isSectorVisible(sector)) return true;
        return false;
    }
    CGeomTransparency* getTransparency() override { return nullptr; }
    void collectParts(Faces faces, std::vector<Part>& parts) override {
        for (const CMatInfo& material : level_.materials_.all()) {
            for (const std::unique_ptr<Chunk>& chunk : material.chunks()) {
                // Faces::all takes each chunk that has an effect, seen or not. Otherwise the
                // sector has to be visible and the box in the picture, and a hidden sector already
                // spares transforming the box.
                if (!chunk->effect() || (faces != Faces::all && !isSectorVisible(chunk->sector()))) continue;
                const CObb3D box = transformObb(level_.world(), chunk->box());
                if (faces == Faces::all || sceneView().visibility().isInPicture(box))
                    parts.push_back({*chunk->effect(), box});
            }
        }
    }

    CGeometryLevel& level_;
};

CGeometryLevel::CGeometryLevel(Scenes& scenes, const CImportSystem& limits, IReadStream& source,
                               IMissingTextureCallback* missingTexture, IGeneric** importData)
    : CScenery(scenes, generateUID32(), u"{level}"), isAllVisible_(true) {
    Textures& textures = scenes.effects().textures();
    ImportedMesh imported = importMesh(loadDescription(source), MeshUse::level, textures.library(), missingTexture);
    world_ = matrixFromQuatTranslation(imported.rotation, imported.translation);
    // The occluders have their own copy of the transformation to keep in step, here and in
    // setWorldMatrix.
    occluders_.setTransform(world_);

    const auto meshes = std::make_shared<CGeomImportDataLevel>();
    for (ImportedMaterial& material : imported.materials) {
        // CMatInfo reads the imported material before the next line moves its mesh away.
        materials_.add(std::make_unique<CMatInfo>(*this, materials_.size(), material));
        meshes->add(std::move(material.mesh));
    }
    // Comes before the loop below, which welds, divides and measures the meshes without checks of
    // its own.
    meshes->requireValidMesh(limits);

    std::optional<CBounds3D> bounds;
    for (uint32_t i = 0; i < materials_.size(); ++i) {
        CGeomImportData::CMaterial& mesh = *meshes->materials[i];
        mesh.weldVertices();
        // A zero for each face puts them all into sector 0, as nothing divides the level yet.
        // Welding comes first, so that the chunks are made from the final vertices.
        materials_[i].divide(mesh, std::vector<uint32_t>(mesh.mesh().faceCount()));
        materials_[i].optimizeAndBuild(mesh);
        const CBounds3D own = boundsFromPoints(mesh.mesh().positions);
        // Grows the box by each material: x from 0 to 4 joined with x from -2 to 1 gives -2 to 4.
        bounds = bounds ? CBounds3D{minimum(bounds->min, own.min), maximum(bounds->max, own.max)} : own;
    }
    box_ = aabbFromBounds(*bounds);
    // The host gets just the box at this point; its data must know sector 0, to which the chunks
    // above refer.
    sectors_.reset(scenes.core().hostServices().createSectorData(box_));

    // A caller that does not ask for import data gets a level that can be drawn, while the source
    // meshes go away with this constructor.
    if (!importData) return;
    source_ = meshes;
    auto data = std::make_unique<CLevelImportData>(meshes, std::make_unique<CLightmapsSet>(textures));
    data->outside = std::move(imported.outside);
    *importData = data.release();
}

// One chunk, with what the host has written of its sectors behind it:
//
//         the meshes, their materials, the lightmaps
//         chunk: what else is in the import data
//      24 box
//      1  whether there is a bound, and its tree if so
//         occluders; not in the first form
constexpr uint32_t formWithOccluders = 1;

CGeometryLevel::CGeometryLevel(Scenes& scenes, uint32_t identifier, IReadStream& stream, IGeneric** importData)
    : CScenery(scenes, identifier, u"{level}"), isAllVisible_(false) {
    Textures& textures = scenes.effects().textures();
    CChunkReader reader(stream);
    // Form 0 ends after the bound; reading occluders from it would run into what follows.
    const bool hasOccluders = reader.openChunk() >= formWithOccluders;
    const auto meshes = std::make_shared<CGeomImportDataLevel>(reader);
    // The stream has no separate count of materials: there is one record for each mesh, in the
    // same order.
    for (uint32_t i = 0; i < meshes->materials.size(); ++i)
        materials_.add(std::make_unique<CMatInfo>(*this, i, reader)).readChunks(reader);
    for (uint32_t i = 0; i < meshes->materials.size(); ++i) materials_[i].build(*meshes->materials[i]);

    std::unique_ptr<CLevelImportData> data;
    if (importData) {
        data = std::make_unique<CLevelImportData>(meshes, std::make_unique<CLightmapsSet>(textures, reader));
        // usedPages looks at the chunks, so the materials must have been read by now. Pages that
        // no chunk uses need no texture.
        lightmaps_ = makeLightmapTextures(*data->pages, usedPages());
        data->read(reader);
    } else {
        lightmaps_ = CLightmapsSet::readPageTextures(textures, reader, usedPages());
        // Passes over the chunk with the rest of the import data, which nobody asked for, so that
        // the box is read from the right place.
        reader.openChunk();
        reader.closeChunk();
    }
    box_ = reader.readValue<CAabb3D>();
    if (reader.readBool()) bound_ = std::make_unique<LevelBound>(LevelBound{boundRadius, loadBspTree(reader)});
    if (hasOccluders) occluders_.read(reader);
    reader.closeChunk();

    WText fault;
    CSafeStringW safeFault(fault);
    // The sector data follows the chunk in the same stream, so closeChunk has to come first. The
    // host may explain a failure in fault, which becomes the text of the exception.
    sectors_.reset(scenes.core().hostServices().loadSectorData(&stream, &safeFault));
    if (!sectors_) throw std::runtime_error(wideToUtf8(fault));
    // The number of sectors is known only now, so the chunks read earlier are checked here against
    // it and against the faces of their mesh.
    for (uint32_t i = 0; i < meshes->materials.size(); ++i)
        materials_[i].requireChunks(meshes->materials[i]->mesh().faceCount(), sectors_->getSectorCount());

    // Has to come before release, after which data is null.
    source_ = data ? meshes : nullptr;
    if (data) *importData = data.release();
}

CGeometryLevel::~CGeometryLevel() {
    // Fetched first because leaveLevels destroys info_. The scene is told at the very end, when
    // the level is already gone from it.
    const CScene* const scene = info_ ? &info_->scene() : nullptr;
    leaveLevels();
    occluders_.detach();
    lightReceiver_.reset();
    entity_.reset();
    if (scene) scene->tellOfLevels();
}

bool CGeometryLevel::save(IWOStream* stream, IXmlWriterNode*, IErrorSink* sink, IGeneric* importData) {
    return orReport(sink, [&] {
        // The level itself does not own the meshes and lightmap pages that the stream needs, so
        // saving depends on the import data.
        const CLevelImportData& data = requireImportData(importData);
        CMemoryWriteStream content;
        CChunkWriter writer(content);
        writer.beginChunk(formWithOccluders);
        data.source->write(writer);
        for (const CMatInfo& material : materials_.all()) material.write(writer);
        data.pages->write(writer);
        data.write(writer);
        writer.writeValue<CAabb3D>(box_);
        writer.writeBool(bound_ != nullptr);
        if (bound_) writeBspTree(bound_->tree, writer);
        occluders_.write(writer);
        writer.endChunk();
        // Goes behind the closed chunk, where the loading constructor looks for it. If the host
        // fails, nothing has reached the caller's stream.
        if (!sectors_->saveSectorData(&content, sink)) return false;
        CSStreamWriter(*stream).writeBlock(content.bytes.data(), content.bytes.size());
        return true;
    });
}

void* CGeometryLevel::query(uint32_t wanted) {
    return wanted == IOccluderList::id ? static_cast<IOccluderList*>(&occluders_) : CScenery::query(wanted);
}

CLevelImportData& CGeometryLevel::requireImportData(IGeneric* importData) const {
    // The import data of a level is a CLevelImportData, so the check of the base suffices for this
    // cast.
    return static_cast<CLevelImportData&>(CScenery::requireImportData(importData));
}

// In its scene

std::unique_ptr<CGeometryView> CGeometryLevel::createView(CSceneView& view) {
    return std::make_unique<View>(view, *this);
}

void CGeometryLevel::sceneChanged(CScene* previous) {
    // Undone in reverse: the light receiver refers to the entity and therefore goes before it, and
    // is made after it below.
    occluders_.detach();
    lightReceiver_.reset();
    entity_.reset();
    if (!scene()) {
        leaveLevels();
        // Without a new scene there must have been a previous one, which now learns that the level
        // has left.
        return previous->tellOfLevels();
    }
    entity_ = std::make_unique<CGeomEntity>(*scene(), transformAabbToObb(world_, box_));
    lightReceiver_ = std::make_unique<CLightReceiverRecord>(scene()->lights(), *entity_, *this);
    enterLevels();
    occluders_.attachToVisibility(scene()->visibility());
    scene()->tellOfLevels();
}

void CGeometryLevel::enterLevels() {
    if (!scene()) return;
    // CLevelInfo receives the sectors and bound as they are now. Whoever replaces them has to
    // leave before and enter again afterwards, as divide and importBound do; the flag and the
    // identifier can be changed in place.
    info_ = std::make_unique<CLevelInfo>(*scene(), *sectors_, bound_.get(), world_, isAllVisible_);
    info_->setIdentifier(identifier());
    occluders_.setOwner(info_.get());
}

void CGeometryLevel::leaveLevels() {
    // The occluders hold a plain pointer to info_, so it is cleared before the object goes.
    occluders_.setOwner(nullptr);
    info_.reset();
}

void CGeometryLevel::setId(uint32_t identifier) {
    CScenery::setId(identifier);
    if (info_) info_->setIdentifier(identifier);
}

void CGeometryLevel::setAllVisible(bool allVisible) {
    // Stored as well, so that the next enterLevels starts with it.
    isAllVisible_ = allVisible;
    if (info_) info_->setAllVisible(allVisible);
}

void CGeometryLevel::setWorldMatrix(const CMatrix& matrix) {
    // An equal matrix would cost a new CLevelInfo and a notice to the scene for nothing.
    if (matrix == world_) return;
    world_ = matrix;
    occluders_.setTransform(world_);
    // In no scene the stored matrix is enough; sceneChanged uses it when the level gets one.
    if (!entity_) return;
    leaveLevels();
    enterLevels();
    entity_->setBox(transformAabbToObb(world_, box_));
    scene()->tellOfLevels();
}

void CGeometryLevel::setLights(const CReceiverLightSet& lights) {
    for (CMatInfo& material : materials_.all()) material.setLights(lights);
}

// How it is divided

CGeometryLevel::Division CGeometryLevel::askHost(const CLevelImportData& data, const Portals& portals) const {
    // Changes nothing in the level, so an exception from here leaves it as it was. The faces
    // outside are appended behind those of the level: with 100 and 20 the host sees 120, of which
    // the last 20 are outside. Welding must keep the number and order of faces, because the answer
    // is matched to them by position.
    const std::unique_ptr<CSimpleMesh> mesh = data.source->createSimpleMesh();
    const uint32_t levelFaceCount = mesh->getFaceCount();
    if (!data.outside.indices().empty()) mesh->append(data.outside.positions(), data.outside.indices());
    mesh->weld();
    std::vector<engine::SectorBuild::Portal> openings;
    // Each opening points into the caller's portals, which have to outlive the call to the host.
    for (const std::vector<CVector3>& portal : portals)
        openings.push_back({static_cast<uint32_t>(portal.size()), portal.data()});

    Division division;
    // The host writes one sector for each face here, so the space must be there before the call.
    division.faceSectors.resize(mesh->getFaceCount());
    WText fault;
    std::optional<CVector3> place;
    CSafeStringW safeFault(fault);
    CSafeOptional<CVector3> safePlace(place);
    division.sectors.reset(
        scenes_.core().hostServices().buildSectorData({.vertexCount = mesh->getVertexCount(),
                                                       .positions = mesh->getVertices(),
                                                       .levelFaceCount = levelFaceCount,
                                                       .indices = mesh->getFaces(),
                                                       .outFaceCount = mesh->getFaceCount() - levelFaceCount,
                                                       .portalCount = static_cast<uint32_t>(openings.size()),
                                                       .portals = openings.data(),
                                                       .faceSectors = division.faceSectors.data()},
                                                      &safeFault, &safePlace));
    if (!division.sectors)
        throw std::runtime_error(wideToUtf8(fault) +
                                 (place ? " (at " + toText(transformPoint(*place, world_)) + ")" : ""));
    // Drops the entries of the outside faces, 120 to 100 in the example above, since they belong
    // to no material.
    division.faceSectors.resize(levelFaceCount);
    const uint32_t sectorCount = division.sectors->getSectorCount();
    // The numbers come from the host and later select sectors for the chunks, so one equal to the
    // count is already too large.
    if (std::ranges::any_of(division.faceSectors, [&](uint32_t sector) { return sector >= sectorCount; }))
        throw std::runtime_error("a face of the level lies in a sector that does not exist");
    return division;
}

void CGeometryLevel::divide(CLevelImportData& data, Division division) {
    // info_ was built on the old sector data, which the next line destroys.
    leaveLevels();
    sectors_ = std::move(division.sectors);
    const std::vector<uint32_t> offsets = data.source->getFaceOffsets();
    for (uint32_t i = 0; i < materials_.size(); ++i)
        materials_[i].divide(*data.source->materials[i],
                             std::span(division.faceSectors).subspan(offsets[i], offsets[i + 1] - offsets[i]));
    // The chunks are new, so the earlier assignment of lightmap pages no longer fits them.
    resetLightmaps(&data);
    enterLevels();
}

engine::ISectorData* CGeometryLevel::importPortals(IReadStream* source, IGeneric* importData, IErrorSink* sink) {
    return orReport(sink, [&] {
        CLevelImportData& data = requireImportData(importData);
        // The inverse matrix takes the portals from the world into the level's own space, where
        // askHost combines them with the mesh.
        Portals portals = renderer::importPortals(loadDescription(*source), invertRigidMatrix(world_));
        divide(data, askHost(data, portals));
        // Remembered only once the division has succeeded, so that replaceMesh repeats with
        // portals that worked.
        data.portals = std::move(portals);
        // The level goes on owning the sector data; the pointer holds until the next division
        // replaces it.
        engine::ISectorData* const sectors = sectors_.get();
        if (scene()) scene()->tellOfLevels();
        return sectors;
    });
}

bool CGeometryLevel::importBound(IReadStream* source, IGeneric* importData, IErrorSink* sink) {
    return orReport(sink, [&] {
        CLevelImportData& data = requireImportData(importData);
        PolygonMesh mesh = renderer::importBound(loadDescription(*source));
        // Reading and building can fail, so both come before leaveLevels, and a failure leaves the
        // old bound in use.
        std::unique_ptr<LevelBound> bound = buildBound(mesh);
        leaveLevels();
        bound_ = std::move(bound);
        enterLevels();
        // Moved last, as buildBound reads the mesh.
        data.bound = std::move(mesh);
        if (scene()) scene()->tellOfLevels();
        return true;
    });
}

bool CGeometryLevel::replaceMesh(uint32_t material, std::unique_ptr<CGeomImportData::CMaterial> mesh,
                                 CSceneryImportData& importData) {
    auto& data = static_cast<CLevelImportData&>(importData);
    std::unique_ptr<CGeomImportData::CMaterial>& current = data.source->materials[material];
    // Puts the new mesh where askHost will find it, and keeps the former one in the parameter in
    // case it has to return.
    std::swap(current, mesh);
    // With one sector and no portals the faces need no new sectors, and resetting the lightmaps is
    // enough.
    const bool isDivided = sectors_->getSectorCount() > 1 || !data.portals.empty();
    if (!isDivided) {
        resetLightmaps(&data);
        return true;
    }
    // Only the host knows the sectors of faces.
    try {
        divide(data, askHost(data, data.portals));
        if (scene()) scene()->tellOfLevels();
        return true;
    } catch (const std::exception&) {
        // The refused mesh goes back into the parameter and is destroyed with it; the import data
        // has the former one again.
        std::swap(current, mesh);
        return false;
    }
}

IAuxGeometry* CGeometryLevel::createPortalOverlay(bool fromSectorData, IGeneric* importData) {
    // May be null: portals from the sector data can be shown without import data.
    const auto* const data = static_cast<CLevelImportData*>(findImportData(importData));
    Portals portals;
    if (fromSectorData) {
        for (uint32_t i = 0; i < sectors_->getPortalCount(); ++i) {
            auto& portal = static_cast<engine::IPortal&>(*sectors_->getLink(i));
            std::vector<CVector3>& points = portals.emplace_back(portal.getPortalPointCount());
            for (uint32_t point = 0; point < points.size(); ++point) portal.getPortalPoint(&points[point], point);
        }
    } else if (data) {
        portals = data->portals;
    }

    std::vector<CVector3> points;
    std::vector<uint32_t> indices;
    for (const std::vector<CVector3>& portal : portals) {
        const auto first = static_cast<uint32_t>(points.size());
        // A fan around the first point: four points starting at index 0 give the triangles 0, 1, 2
        // and 0, 2, 3. Fewer than three points give none.
        for (uint32_t i = 2; i < portal.size(); ++i) indices.insert(indices.end(), {first, first + i - 1, first + i});
        points.insert(points.end(), portal.begin(), portal.end());
    }
    CSimpleMesh mesh;
    if (!indices.empty()) mesh.append(points, indices);
    if (data && !data->outside.indices().empty()) mesh.append(data->outside.positions(), data->outside.indices());
    // Null tells the caller that there is neither a portal nor an outside face to show.
    if (mesh.indices().empty()) return nullptr;
    return CAuxGeometryManager(scenes_.core(), scenes_.effects().textures().library()).createMeshFromSimpleMesh(&mesh);
}

// Its materials

IMaterialList* CGeometryLevel::getMaterials() {
    return &materials_;
}

void CGeometryLevel::advanceTextures(uint32_t nanoseconds) {
    for (const CMatInfo& material : materials_.all())
        for (const std::unique_ptr<Chunk>& chunk : material.chunks()) chunk->advanceTextures(nanoseconds);
}

void CGeometryLevel::validate(engine::IValidator* validator, IUsageCollector* usage, IGeneric* importData) {
    const CSceneryImportData* const data = findImportData(importData);
    // Works without import data too; the materials then get null in place of the meshes.
    materials_.validate(*validator, *usage, data ? data->source.get() : nullptr);
    materials_.reportDuplicates(*validator, data ? data->source.get() : nullptr);
}

void CGeometryLevel::buildMaterial(uint32_t material, const CGeomImportData::CMaterial& mesh) {
    materials_[material].build(mesh);
}

void CGeometryLevel::resetLightmaps(IGeneric* importData) {
    // Pages can be reset only along with the import data, so without it the chunks keep theirs.
    if (!findImportData(importData)) return;
    for (const CMatInfo& material : materials_.all())
        for (const std::unique_ptr<Chunk>& chunk : material.chunks()) chunk->pages.clear();
    CScenery::resetLightmaps(importData);
}

std::vector<bool> CGeometryLevel::usedPages() const {
    std::vector<bool> used;
    for (const CMatInfo& material : materials_.all())
        for (const CMaterialLightmaps::Page& page : material.light().pages())
            for (const std::unique_ptr<Chunk>& chunk : material.chunks())
                addUsedSlot(used, chunk->pageOf(page.lightmap), page.input);
    return used;
}

bool CGeometryLevel::keepsLightAtVertices(uint32_t material) const {
    return materials_[material].isPerVertex();
}

std::vector<FacePage> CGeometryLevel::layOutPages(const CGeomImportData& source, const CFacePictures& pictures,
                                                  std::span<const uint32_t> materials) {
    const std::vector<uint32_t> offsets = source.getFaceOffsets();
    std::map<uint32_t, SectorFaces> sectors;
    for (const uint32_t material : materials) {
        const MaterialMesh& mesh = source.materials[material]->mesh();
        for (const std::unique_ptr<Chunk>& chunk : materials_[material].chunks()) {
            // Chunks of different materials in the same sector end up in one mesh, so the layout
            // can treat the sector as a whole.
            SectorFaces& sector = sectors[chunk->sector()];
            const auto [first, count] = materials_[material].ranges()[chunk->range()];
            for (uint32_t face = first; face < first + count; ++face) {
                for (const uint32_t vertex : mesh.faces[face])
                    sector.mesh.addIndex(sector.mesh.addVertex(mesh.positionIds[vertex], mesh.positions[vertex]));
                // Faces are numbered through the whole level: with an offset of 60, face 5 of the
                // material is 65. The entries stay in step with the triangles added to the mesh.
                sector.faces.push_back(offsets[material] + face);
            }
        }
    }
    // Sectors without a lit face would only take up space on the pages.
    std::erase_if(sectors, [&](const auto& sector) { return !pictures.isAnyLit(sector.second.faces); });
    return layOutSectors(pictures, std::move(sectors), *sectors_);
}

std::set<uint32_t> CGeometryLevel::assignLightmaps(const CSceneryImportData& data, uint32_t channel,
                                                   const BakedLight& baked) {
    const std::vector<uint32_t> offsets = data.source->getFaceOffsets();
    std::set<uint32_t> used;
    for (uint32_t i = 0; i < materials_.size(); ++i) {
        // The baked light is numbered by faces of the level, so each material needs the offset of
        // its first one.
        materials_[i].assignPages(data.mesh(i).light.uvSets, channel, offsets[i], baked);
        // Gathered from all materials, not only those just lit, so the result covers every page
        // still in use.
        for (const std::unique_ptr<Chunk>& chunk : materials_[i].chunks())
            used.insert(chunk->pages.begin(), chunk->pages.end());
    }
    return used;
}

std::set<uint32_t> CGeometryLevel::releaseLightmaps(const CSceneryImportData&, uint32_t material) {
    std::set<uint32_t> used;
    for (const std::unique_ptr<Chunk>& chunk : materials_[material].chunks()) chunk->pages.clear();
    // The material's own pages are cleared by now, so what is left belongs to others; a page it
    // shared with one of them stays in the result.
    for (const CMatInfo& other : materials_.all())
        for (const std::unique_ptr<Chunk>& chunk : other.chunks())
            used.insert(chunk->pages.begin(), chunk->pages.end());
    return used;
}

}  // namespace renderer
