/*
 * Puts one instance of a prefab's mesh into a scene. The mesh, its leaf tree and the shared
 * materials stay with the prefab; the instance adds its matrix, its effects' parameters and its
 * baked light. Baked light goes from the import data through bindLight() to the materials, while
 * the page textures go to lightmaps_, where the materials look them up by slot. Whatever alters
 * light or place ends in requestNewLights() or place(), and lightsChanged() then hands the lights
 * to the effects. As a member of a composite the instance leaves its place in the scene, its
 * visibility and its light source to the composite.
 */
#include "geometry/geometryrigid.h"

#include "core/core.h"
#include "effects/effects.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "geometry/geomsampler.h"
#include "scene/scene.h"
#include "scene/scenes.h"
#include "textures/textures.h"

namespace renderer {

namespace {

// Has to pass before a bake that lays out pages, because layOutPage() dereferences the result of
// findCoordSet() without a test. The first material without coordinates of a wanted type ends the
// bake.
void requireLightmapCoords(const CGeometryPrefabRigid& prefab, const LightUsers& users) {
    for (const auto& [type, materials] : users)
        for (const uint32_t material : materials)
            if (!(*prefab.source())[material].findCoordSet(type))
                throw gen_exception(u"prefab \"" + prefab.name() + u"\" has no lightmap coordinates");
}

// Vertices are the prefab's: each lies in one chart, and so in one place for all its faces.
void storeLight(LightmapCoords& light, const LightmapCoords& baked, const MaterialMesh& mesh) {
    // Values kept at the vertices need no conversion, unlike the coordinates below.
    for (const LightmapCoords::ValueSet& set : baked.valueSets) light.store(set);
    // The bake gives coordinates by face corner, three to a face, but an instance keeps them by
    // vertex.
    for (const LightmapCoords::UVSet& atCorners : baked.uvSets) {
        LightmapCoords::UVSet set = {atCorners.lightingId, atCorners.type, atCorners.lightmap, {}};
        set.coords.resize(mesh.vertexCount());
        // Corner 7 belongs to face 7 / 3 = 2 and is its corner 7 % 3 = 1. A vertex used by several
        // faces is written once for each, with the last one staying; a vertex that no face uses
        // keeps the value from resize().
        for (size_t corner = 0; corner < atCorners.coords.size(); ++corner)
            set.coords[mesh.faces[corner / 3][corner % 3]] = atCorners.coords[corner];
        light.store(std::move(set));
    }
}

}  // namespace

// One of the prefab's materials on this instance.
class CGeometryRigid::Material final : public CLocalMaterialInstance, public IMaterialPV {
public:
    Material(CGeometryRigid& geometry, CGeometryPrefabRigid::CMatInfo& material)
        : CLocalMaterialInstance(material), geometry_(geometry) {}

    // The cast holds because the constructor takes nothing but a CMatInfo of the prefab.
    CGeometryPrefabRigid::CMatInfo& shared() const { return static_cast<CGeometryPrefabRigid::CMatInfo&>(material()); }
    // Light is worked out at the vertices if either this material or the whole geometry asks for
    // it, so clearing one flag has no effect while the other is set.
    void setLights(const CReceiverLightSet& lights) {
        if (effect()) effect()->setLights(lights, isPerVertex_ || geometry_.isPerVertexLighting_);
    }

    // Filled by bindLight() and emptied by dropLight(). Its pages name slots of the geometry's
    // lightmaps_, so the two must be replaced together.
    CMaterialLightmaps light;

    // IMaterialPV
    void* query(uint32_t wanted) override {
        if (wanted == IMaterialPV::id) return static_cast<IMaterialPV*>(this);
        return CLocalEffectParameters::query(wanted);
    }
    bool isPerVertex() override { return isPerVertex_; }
    // Without matching import data the flag stays as it was, since the baked light could not be
    // bound anew. The flag also decides where the next bake puts this material's light.
    void setPerVertex(bool perVertex, IGeneric* importData) override {
        if (perVertex == isPerVertex_ || !geometry_.findImportData(importData)) return;
        isPerVertex_ = perVertex;
        geometry_.resetLightmaps(importData);
    }
    // Sets the flag alone, for load() and clone(), which have no light bound at that point. load()
    // binds it afterwards.
    void restorePerVertex(bool perVertex) { isPerVertex_ = perVertex; }

private:
    // CLocalMaterialInstance
    LightmapPage getLightmapPage(uint32_t channel, const LightInput& input) override {
        // bindLight() runs before the new textures are assigned to lightmaps_, so a page can name
        // a slot that is past the end or has no texture. Either gives an empty page.
        const CMaterialLightmaps::Page* const page = light.findPage(channel, input);
        if (!page || page->slot() >= geometry_.lightmaps_.size() || !geometry_.lightmaps_[page->slot()]) return {};
        return {geometry_.lightmaps_[page->slot()]->getBaseTexture().get(), page->coords.get()};
    }
    CVertexBuffer* getVertexLighting(uint32_t channel, const LightInput& input) override {
        return light.findValues(channel, input);
    }
    // Draws from the prefab's buffers, but only the leaves that the box of the shadow touches as
    // this instance stands.
    void drawShadowFaces(IMaterialRenderChunkView*, CViewRenderInfo& view, const CObb3D& box) override {
        geometry_.collectLeaves(box, leaves_);
        shared().drawLeaves(view, leaves_);
    }
    WText getObjectName() const override { return geometry_.prefab_->name(); }
    void requestLights() override { geometry_.requestNewLights(); }
    void sceneRenderUsesChanged() override { geometry_.sceneRendersChanged(); }

    CGeometryRigid& geometry_;
    bool isPerVertex_ = false;
    std::vector<LeafRange> leaves_;  // kept for its memory
};

// Draws an instance in one scene view. collectParts() works out all_ and isWhole_, on which
// getVisibleLeaves() relies, so it has to run first, and again when the visibility changes.
class CGeometryRigid::View final : public CGeometryABTView {
public:
    View(CSceneView& sceneView, CGeometryRigid& geometry)
        : CGeometryABTView(sceneView, geometry.views_), geometry_(geometry) {
        // Later changes arrive through sceneRendersChanged(); a new view has to fetch the present
        // state itself.
        updateSceneRenders(geometry);
    }

    CGeometryImpl& getGeometry() override { return geometry_; }
    // The result may point into all_ or leaves_, so it holds only until the next call with a
    // clipper or the next collectParts(). With a clipper the tree is asked even if the whole
    // geometry is visible, because the clipper narrows the choice further. Without a tree all
    // leaves count as visible.
    std::span<const LeafRange> getVisibleLeaves(const CGeomClipper* clipper) override {
        const CVisObjGeomTree* const tree = isWhole_ && !clipper ? nullptr : geometry_.seenTree();
        if (!tree) return {&all_, 1};
        if (!clipper) return tree->visibleLeaves(sceneView());
        tree->collectVisibleAt(sceneView(), clipper->center, clipper->radius, leaves_);
        return leaves_;
    }

private:
    CMatrix getWorld() const override { return geometry_.world(); }
    ColorRGB findLightingColor() const override {
        const CDynamicLightReceiver* const source = geometry_.lightSource();
        return source ? source->ambient() : ColorRGB();
    }
    CObb3D getWorldBox() override { return geometry_.getBox(); }
    // A member of a composite has no tree of its own and is seen when the composite is. With
    // neither, as in the foreground, it is always in sight.
    bool isInSight() const override {
        if (const CVisObjGeomTree* const tree = geometry_.seenTree()) return tree->isVisible(sceneView());
        return !geometry_.composite_ || geometry_.composite_->isInSight(sceneView());
    }
    CGeomTransparency* getTransparency() override { return &geometry_; }
    bool receivesFogVolumes() const override { return geometry_.receivesFogVolumes_ || geometry_.isDynamicReceiver_; }
    void collectParts(Faces faces, std::vector<Part>& parts) override {
        all_ = geometry_.allLeaves();
        // Must be cleared before the leaves are asked for, or getVisibleLeaves() would take its
        // short cut and repeat the previous answer.
        isWhole_ = false;
        const std::span<const LeafRange> leaves = getVisibleLeaves(nullptr);
        // Only a single range equal to all_ counts as whole. Several ranges that together cover
        // everything do not, and merely lose the short cut.
        isWhole_ = leaves.size() == 1 && leaves.front() == all_;
        const CMatrix world = geometry_.world();
        for (const std::unique_ptr<Material>& material : geometry_.materials_) {
            // Faces::all also takes materials with no face in the visible leaves. A material
            // without an effect gives no part in either case.
            if (material->effect() && (faces == Faces::all || material->shared().hasFacesIn(leaves)))
                parts.push_back({*material->effect(), transformObb(world, material->shared().box())});
        }
    }

    CGeometryRigid& geometry_;
    LeafRange all_;
    bool isWhole_ = false;  // as most are: then drawing need not ask the scene
    std::vector<LeafRange> leaves_;
};

CGeometryRigid::CGeometryRigid(PrefabPtr prefab, uint32_t identifier)
    : CGeometryBase(identifier), CLitObject({.cast = true, .receive = true}), prefab_(std::move(prefab)) {
    // Kept in the order of the prefab's materials: the index is shared with the light in the
    // import data, with the saved file and with getMaterialPV().
    for (CGeometryPrefabRigid::CMatInfo& material : prefab_->materials().all())
        materials_.push_back(std::make_unique<Material>(*this, material));
    for (const std::unique_ptr<Material>& material : materials_) material->rebuild();
    // Comes last, so that the prefab learns of the instance only when its materials are complete.
    prefab_->addInstance(*this);
}

// What it has in the scene refers to the prefab, which may end with it.
CGeometryRigid::~CGeometryRigid() {
    if (composite_) composite_->removeMember(*this);
    prefab_->removeInstance(*this);
    vanish();
}

// From here until compositeReleased(), local_ is relative to the composite and place() does
// nothing. composite_ is set first, so that the instance already counts as a member while it is
// being added.
void CGeometryRigid::join(CCompositeGeometry& composite) {
    composite_ = &composite;
    composite.addMember(*this);
}

void* CGeometryRigid::query(uint32_t wanted) {
    if (wanted == IGeometryRigid::id) return static_cast<IGeometryRigid*>(this);
    if (wanted == IPlaceableGeometry::id) return static_cast<IPlaceableGeometry*>(this);
    if (wanted == IGeomTransparency::id) return static_cast<IGeomTransparency*>(this);
    if (wanted == IShadowsParams::id) return static_cast<IShadowsParams*>(this);
    return CGeometryBase::query(wanted);
}

std::unique_ptr<CRigidImportData> CGeometryRigid::createImportData() const {
    if (!prefab_->hasImportData()) return nullptr;
    return std::make_unique<CRigidImportData>(prefab_->scenes().effects().textures(), *prefab_);
}

// Gives null if the data does not belong to the prefab; that test comes first because the result
// of queryInterface() is used without one. The data is then matched to the prefab as it is now,
// since callers index its light by the instance's materials.
CRigidImportData* CGeometryRigid::findImportData(IGeneric* importData) const {
    if (!prefab_->findSource(importData)) return nullptr;
    auto* const data = queryInterface<CRigidImportData>(importData);
    data->keepUpWith(*prefab_);
    return data;
}

// The copy shares the prefab but has the identifier 0, and takes over neither the baked light nor
// the membership in a composite. The caller owns the copy and, if asked for, its import data,
// which is null when the prefab has none.
IGeometryRigid* CGeometryRigid::clone(IGeneric** importData) {
    auto copy = std::make_unique<CGeometryRigid>(usePrefab(*prefab_), 0);
    copy->setCast(flags().cast);
    copy->setReceive(flags().receive);
    copy->setOcclude(flags().occlude);
    copy->setSelf(flags().self);
    // Assigned directly, not through setWorldMatrix(): the copy is in no scene yet and has nothing
    // to move.
    copy->local_ = local_;
    copy->setVisibleInPlanarViews(isVisibleInPlanarViews());
    copy->isDynamicReceiver_ = isDynamicReceiver_;
    copy->receivesFogVolumes_ = receivesFogVolumes_;
    copy->isPerVertexLighting_ = isPerVertexLighting_;
    for (size_t i = 0; i < materials_.size(); ++i) copy->materials_[i]->restorePerVertex(materials_[i]->isPerVertex());
    if (importData) *importData = copy->createImportData().release();
    return copy.release();
}

// Its file: one chunk with the identifier that the prefab had, which tells whether the light still fits.
//
//      8  identifier
//      chunk 1: for each material its baked light, and a byte that says whether it is kept at the vertices
//      the lightmaps
bool CGeometryRigid::save(IWOStream* stream, IXmlWriterNode* description, IErrorSink* sink, IGeneric* importData) {
    return orReport(sink, [&] {
        const CRigidImportData* const data = findImportData(importData);
        if (!data) throw std::runtime_error("no import data of this geometry");
        // Collected in memory first, so that a failure while writing the chunks leaves the
        // caller's stream untouched.
        CMemoryWriteStream content;
        CChunkWriter writer(content);
        writer.beginChunk(0);
        writer.writeValue<uint64_t>(prefab_->identifier());
        writer.beginChunk(1);
        for (size_t i = 0; i < materials_.size(); ++i) {
            data->light[i].write(writer, materials_[i]->shared().getVertexCount());
            writer.writeBool(materials_[i]->isPerVertex());
        }
        writer.endChunk();
        data->pages->write(writer);
        writer.endChunk();
        CSStreamWriter(*stream).writeBlock(content.bytes.data(), content.bytes.size());
        if (description) {
            CShadowsParams::write(*description);
            CSceneRenderList::write(*description);
        }
        return true;
    });
}

// False means that the light was baked for another state of the prefab. The description has been
// applied even then, but the light is left as it was. Without a stream there is no light to fit,
// and the result is true.
bool CGeometryRigid::load(IReadStream* stream, IXmlReaderNode* description, CRigidImportData* importData) {
    CShadowsParams::read(description);
    CSceneRenderList::read(description);
    if (!stream) return true;
    CChunkReader reader(*stream);
    reader.openChunk();
    const bool fits = reader.readValue<uint64_t>() == prefab_->identifier();
    if (fits) {
        std::vector<LightmapCoords> light(materials_.size());
        reader.openChunk();
        for (size_t i = 0; i < materials_.size(); ++i) {
            // The file states no number of materials or vertices; both come from the prefab, which
            // is why nothing may be read before the identifier has matched.
            light[i].read(reader, materials_[i]->shared().getVertexCount());
            materials_[i]->restorePerVertex(reader.readBool());
        }
        reader.closeChunk();
        // Binding comes before the light is moved into the import data, and tells which pages need
        // a texture.
        const std::vector<bool> usedPages = bindLight(light);
        Textures& textures = prefab_->scenes().effects().textures();
        if (importData) {
            importData->light = std::move(light);
            // Both branches read the same pages from the reader. With import data they are kept
            // and the textures made from them; otherwise they go straight into textures.
            importData->pages = std::make_unique<CLightmapsSet>(textures, reader);
            lightmaps_ = makeLightmapTextures(*importData->pages, usedPages);
        } else {
            lightmaps_ = CLightmapsSet::readPageTextures(textures, reader, usedPages);
        }
    }
    reader.closeChunk();
    return fits;
}

// Baked light

std::vector<bool> CGeometryRigid::bindLight(const std::vector<LightmapCoords>& light) {
    // Marks the slots used by any material, so that the callers can make textures for those.
    // Expects one entry of light for each material, and replaces what was bound before.
    std::vector<bool> usedPages;
    for (size_t i = 0; i < materials_.size(); ++i) {
        Material& material = *materials_[i];
        material.light.bindLightmapStreams(prefab_->scenes().core().vertexBuffers(), light[i],
                                           material.shared().getVertexCount(), material.shared().streamEffect());
        for (const CMaterialLightmaps::Page& page : material.light.pages())
            addUsedSlot(usedPages, page.lightmap, page.input);
    }
    requestNewLights();
    return usedPages;
}

// Baked light belongs to the vertices of one mesh, so it cannot outlive a change of that mesh.
void CGeometryRigid::dropLight() {
    for (const std::unique_ptr<Material>& material : materials_) material->light.clear();
    lightmaps_.clear();
    requestNewLights();
}

void CGeometryRigid::resetLightmaps(IGeneric* importData) {
    const CRigidImportData* const data = findImportData(importData);
    // The argument bindLight() is evaluated before the call, so the streams are bound and the used
    // pages known when the textures are made. Without import data the present light stays.
    if (data) lightmaps_ = tryMakeLightmapTextures(prefab_->scenes().core(), *data->pages, bindLight(data->light));
}

void CGeometryRigid::setPerVertexLighting(bool on) {
    // The flag reaches the effects only with the next lights, so these are requested, but only if
    // it really changed.
    if (std::exchange(isPerVertexLighting_, on) != on) requestNewLights();
}

uint32_t CGeometryRigid::getMemorySize(IGeneric* importData) {
    const CRigidImportData* const data = findImportData(importData);
    if (!data) return 0;
    uint32_t size = data->pages->getMemorySize();
    for (const LightmapCoords& light : data->light) size += light.getSize();
    return size;
}

bool CGeometryRigid::exportLightmaps(const WChar* nativePrefix, IGeneric* importData) {
    const CRigidImportData* const data = findImportData(importData);
    return data && data->pages->exportPages(nativePrefix);
}

bool CGeometryRigid::storeBakedLighting(ILightmapBuilderScene* scene, ILightmapObject* object, uint32_t channel,
                                        const AtlasParams& atlas, uint32_t detail, IGeneric* importData,
                                        IProgressCallback* progress, IErrorSink* sink) {
    return orReport(sink, [&] {
        CRigidImportData* const data = findImportData(importData);
        if (!data) throw gen_exception("no import data of this geometry");
        std::vector<bool> atVertices;
        for (const std::unique_ptr<Material>& material : materials_) atVertices.push_back(material->isPerVertex());
        // Coordinates are needed only when pages are laid out; a bake without an atlas density
        // passes without them.
        if (atlas.density) requireLightmapCoords(*prefab_, prefab_->materials().collectLightmapTypes(atVertices));

        // On copies, so that a bake which fails changes nothing.
        CLightmapsSet lightmaps = *data->pages;
        std::vector<LightmapCoords> light = data->light;
        const BakedLight baked = bakeLight(
            {*scene, *object, channel, atlas, detail, progress}, *data->source, prefab_->materials(), atVertices,
            [&](const auto& pictures, const auto& chosen) { return layOutPage(pictures, chosen, atlas); }, lightmaps);
        // Thrown before anything is written back, so the import data still holds the previous
        // bake.
        if (!baked.tooLarge.empty())
            throw gen_exception(u"no page has room for the light on \"" + prefab_->name() + u"\"");
        std::set<uint32_t> used;
        for (size_t i = 0; i < light.size(); ++i) {
            // The channel's former pages make way for the new ones, while other channels keep
            // theirs. Without an atlas density no new pages come, and the old ones stay.
            if (atlas.density) light[i].removePages(channel);
            storeLight(light[i], baked.materials[i], data->source->materials[i]->mesh());
            // Gathered over all channels, since a page may still serve one that was not baked now.
            // If page 3 was named only by the channel's former sets, it is missing here and
            // keepOnly() drops it.
            for (const LightmapCoords::UVSet& set : light[i].uvSets) used.insert(set.lightmap);
        }
        lightmaps.keepOnly(used);
        *data->pages = std::move(lightmaps);
        data->light = std::move(light);
        // Reads the import data again, so it has to follow both moves above.
        resetLightmaps(importData);
        return true;
    });
}

// All on one page, with the charts that the prefab has.
std::vector<FacePage> CGeometryRigid::layOutPage(const CFacePictures& pictures, std::span<const uint32_t> materials,
                                                 const AtlasParams& atlas) const {
    const CGeomImportDataRigid& source = *prefab_->source();
    std::vector<uint32_t> faces = source.listFaces(materials);
    // No lit face means no page at all, not an empty one.
    if (!pictures.isAnyLit(faces)) return {};
    Charts charts;
    for (const uint32_t material : materials) {
        // Dereferenced without a test: requireLightmapCoords() has made sure of the set.
        const CGeomMaterialABTPrefab::CoordSet& set = *source[material].findCoordSet(pictures.type());
        charts.chartOf.insert(charts.chartOf.end(), set.charts.begin(), set.charts.end());
        // The packer wants coordinates by corner, so those of shared vertices are repeated: 4
        // faces give 12 entries. Faces, charts and corners all follow the order of the list of
        // materials, which keeps their indices in step. storeLight() later goes back to vertices.
        for (const Face& face : source[material].mesh().faces)
            for (const uint32_t vertex : face) charts.coords.push_back(set.coords[vertex]);
    }
    const std::vector<float> densities = pictures.getDensities(faces);
    // A copy, because density is to point at the local densities, which live only until this
    // method returns.
    AtlasParams params = atlas;
    params.density = densities.data();
    return {{0, std::move(faces), packCharts(*source.createSimpleMesh(materials), charts, params)}};
}

IGeomSampler* CGeometryRigid::createSampler(IGeneric* importData) {
    if (!prefab_->findSource(importData)) return nullptr;
    return new CGeomSampler(prefab_->source(), prefab_->materials(), prefab_->scenes().effects().textures().library());
}

// Its place

CMatrix CGeometryRigid::world() const {
    // The instance's own matrix applies first, then that of the composite.
    return composite_ ? multiplyAffineMatrix(local_, composite_->world()) : local_;
}

void CGeometryRigid::setWorldMatrix(const CMatrix& matrix) {
    if (matrix == local_) return;
    local_ = matrix;
    // A member's box is part of the composite's bounds. place() does nothing for a member, so this
    // is all that tells the composite.
    if (composite_) composite_->invalidateBounds();
    place();
}

// Leaves the old scene even if there is no new one; place() then returns at once.
void CGeometryRigid::sceneChanged(CScene*) {
    vanish();
    place();
}

// What is in the foreground is not culled, and takes no part in light. A composite stands there for its members.
void CGeometryRigid::place() {
    if (!scene() || composite_ || layer() != IScene::normal) return;
    const std::optional<CAabb3D> lightingBox =
        isDynamicReceiver_ ? std::optional(prefab_->lightingBox()) : std::nullopt;
    // Called again for an instance that already stands, as after a move. Only a dynamic receiver
    // passes a lighting box.
    stand(*scene(), {getBox(), local_, lightingBox});
    // The tree and the entity exist only after stand(). local_ is the world matrix here, because
    // members of a composite have returned above.
    seenTree()->setMatrix(local_);
    entity()->lightReceiver()->setTransform(local_);
}

// Without the composite, local_ alone gives the place in the world, and the instance has to stand
// in the scene by itself.
void CGeometryRigid::compositeReleased() {
    composite_ = nullptr;
    place();
}

// What stands in the scene refers to the prefab's tree, so it must be gone before the mesh is
// replaced. meshChanged() brings it back.
void CGeometryRigid::meshChanging() {
    vanish();
}

void CGeometryRigid::meshChanged() {
    dropLight();
    if (composite_) composite_->invalidateBounds();
    place();
}

void CGeometryRigid::lightingBoxChanged() {
    place();
}

void CGeometryRigid::setDynamicReceiver(bool on) {
    if (std::exchange(isDynamicReceiver_, on) == on) return;
    // Standing anew hands the lighting box over or takes it away, before lights are requested on
    // that basis.
    place();
    requestNewLights();
}

CObb3D CGeometryRigid::getBox() {
    return transformAabbToObb(world(), prefab_->tree().box);
}

// Encloses the turned box, not the mesh, and so can be larger than needed: a cube with edges of 1,
// turned by 45 degrees about one axis, gets a width of about 1.41.
CAabb3D CGeometryRigid::getWorldAabb() {
    return aabbFromObb(getBox());
}

ReleasePtr<IBaseMesh> CGeometryRigid::getPlacementSource(IGeneric* importData, CMatrix* matrix) {
    *matrix = world();
    return ReleasePtr<IBaseMesh>(createSimpleMesh(0, nullptr, importData));
}

// How it is seen and lit

std::unique_ptr<CGeometryView> CGeometryRigid::createView(CSceneView& view) {
    return std::make_unique<View>(view, *this);
}

std::unique_ptr<CVisibilityObject> CGeometryRigid::createVisibility(CGeomEntity& entity) {
    return std::make_unique<CVisObjGeomTree>(entity, prefab_->tree(), world());
}

std::unique_ptr<CLightReceiverRecord> CGeometryRigid::createLightReceiver(CGeomEntity& entity) {
    return std::make_unique<CLightReceiverRecord>(entity.scene().lights(), entity, *this, prefab_->tree(), world());
}

// Replaces the content of leaves. Without a tree nothing can be ruled out, so it is all of them.
void CGeometryRigid::collectLeaves(const CObb3D& box, std::vector<LeafRange>& leaves) const {
    if (const CVisObjGeomTree* const tree = seenTree())
        tree->collectInBox(box, leaves);
    else
        leaves = {allLeaves()};
}

// A member does not stand in the scene itself, so the composite receives light for it;
// requestNewLights() makes the same choice.
const CDynamicLightReceiver* CGeometryRigid::lightSource() const {
    return composite_ ? composite_->dynamicReceiver() : dynamicReceiver();
}

void CGeometryRigid::requestNewLights() {
    if (composite_)
        composite_->requestLights();
    else
        requestLights();
}

// Collected once for the geometry; each material then adds its own choice between vertices and
// pixels.
void CGeometryRigid::lightsChanged(const ReceivedLights& lights) {
    const CReceiverLightSet& set = receiverLights_.collect(lightSource(), lights);
    for (const std::unique_ptr<Material>& material : materials_) material->setLights(set);
}

void CGeometryRigid::drawShadowDepth(CViewRenderInfo& view, const ShadowMapRecord& map) {
    if (!isOpaque()) return;
    for (const std::unique_ptr<Material>& material : materials_)
        if (material->effect()) material->effect()->submitShadowDepth(view, map, world());
}

void CGeometryRigid::sceneRendersChanged() {
    // The cast holds as long as createView() makes nothing but a View, since it is these that
    // enter views_.
    for (CLitGeometryView* view : views_) static_cast<View*>(view)->updateSceneRenders(*this);
}

// Its materials and its mesh

void CGeometryRigid::advanceTextures(uint32_t nanoseconds) {
    for (const std::unique_ptr<Material>& material : materials_) material->advanceTextures(nanoseconds);
}

// An index past the end gives null. This and getMaterialParameters() return the same object
// through different interfaces.
IMaterialPV* CGeometryRigid::getMaterialPV(uint32_t material) {
    return material < materials_.size() ? materials_[material].get() : nullptr;
}

ILocalEffectParameters* CGeometryRigid::getMaterialParameters(uint32_t material) {
    return material < materials_.size() ? materials_[material].get() : nullptr;
}

ISimpleMesh* CGeometryRigid::createSimpleMesh(uint32_t count, const uint32_t* materials, IGeneric* importData) {
    const CGeomImportData* const source = prefab_->findSource(importData);
    return source ? source->createSimpleMesh({materials, count}).release() : nullptr;
}

// Moving the ray into the space of the mesh takes one inversion, where moving the mesh would take
// every vertex. For an instance shifted by (10, 0, 0), an origin of (12, 0, 0) becomes (2, 0, 0),
// while the direction is unchanged by the shift. The world matrix must be invertible.
CRay3D CGeometryRigid::toLocal(const CRay3D& ray) const {
    const CMatrix inverse = invertAffineMatrix(world());
    return {transformPoint(ray.origin, inverse), transformDirection(ray.direction, inverse)};
}

// Without matching import data there are no faces to test, so the answer is false and distance is
// not written.
bool CGeometryRigid::intersectRay(const CRay3D& ray, bool edges, IGeneric* importData, float* distance) {
    const CGeomImportData* const source = prefab_->findSource(importData);
    return source && source->intersectRay(toLocal(ray), edges, distance);
}

bool CGeometryRigid::intersectRayAny(const CRay3D& ray, bool edges, IGeneric* importData) {
    const CGeomImportData* const source = prefab_->findSource(importData);
    return source && source->intersectRayAny(toLocal(ray), edges);
}

}  // namespace renderer
