/*
 * Builds static scenery from an imported mesh or a saved chunk, and keeps it standing in its
 * scene. The faces of all materials share one tree, and each material holds ranges into the leaves
 * of that tree. A view asks the visibility object which leaves are seen, and the materials draw
 * their faces in them. The entity, the visibility object and the light receiver are made together
 * by stand() and dropped together by vanish(). The tree may be rebuilt only while they are gone,
 * because they refer to it.
 */
#include "geometry/geometrystatic.h"

#include "foundation/errors.h"
#include "foundation/genfile.h"
#include "foundation/identifiers.h"
#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "geometry/import/facetree.h"
#include "geometry/import/importmesh.h"
#include "geometry/materialinstance.h"
#include "overlay/auxgeometrymanager.h"
#include "scene/scene.h"
#include "textures/textures.h"

#include <map>

namespace renderer {

// One material of the mesh. The base keeps its ranges, box and baked light, while the nested
// Instance connects its effect with the geometry, which supplies lightmap textures, visibility and
// the notice of changed lights.
class CGeometryStatic::CMatInfo final : public CSceneryMaterial<CStdMaterialInfoABT, CGeometryStatic>,
                                        public IMaterialLGroup {
public:
    using CSceneryMaterial::CSceneryMaterial;

    CMaterialInstance& instance() { return instance_; }
    bool isPerVertex() const { return isPerVertex_; }
    // Sets the flag and nothing else. It serves the loading constructor, where the geometry does
    // not stand in a scene yet.
    void restorePerVertex(bool perVertex) { isPerVertex_ = perVertex; }
    // A material without an effect is passed over. Light at the vertices is used if either this
    // material or the whole geometry asks for it.
    void setLights(const CReceiverLightSet& lights) {
        if (instance_.effect()) instance_.effect()->setLights(lights, isPerVertex_ || geometry_.isPerVertexLighting());
    }

    // IMaterialStatic, IMaterialLGroup
    void* query(uint32_t wanted) override {
        // The cast comes before the conversion to void*, because the two bases lie at different
        // addresses within the object.
        return wanted == IMaterialLGroup::id ? static_cast<IMaterialLGroup*>(this) : CSceneryMaterial::query(wanted);
    }
    void setEffect(IBase* effect, IGeneric* importData) override;
    int32_t getAtlasGroup(IGeneric* importData) override;
    void setAtlasGroup(int32_t group, IGeneric* importData) override;

private:
    // Answers the questions of CMaterialInstance from the material and geometry around it. It
    // holds references to both and owns neither.
    class Instance final : public CMaterialInstance {
    public:
        explicit Instance(CMatInfo& material)
            : CMaterialInstance(material), material_(material), geometry_(material.geometry_) {}

    private:
        LightmapPage getLightmapPage(uint32_t channel, const LightInput& input) override;
        CVertexBuffer* getVertexLighting(uint32_t channel, const LightInput& input) override {
            return material_.light().findValues(channel, input);
        }
        void drawShadowFaces(IMaterialRenderChunkView*, CViewRenderInfo& view, const CObb3D& box) override;
        WText getObjectName() const override { return geometry_.name(); }
        void requestLights() override { geometry_.requestLights(); }
        void sceneRenderUsesChanged() override { geometry_.sceneRendersChanged(); }

        CMatInfo& material_;
        CGeometryStatic& geometry_;
        std::vector<LeafRange> leaves_;  // kept for its memory
    };

    // Initialised after the base CSceneryMaterial, whose geometry_ the constructor of Instance
    // reads. It keeps a reference to this material, so the material must stay at its address; the
    // list therefore receives it in a unique_ptr.
    Instance instance_{*this};
    bool isPerVertex_ = false;
};

// The geometry as seen in one scene view. It keeps no state of the scene itself but asks the
// geometry's visibility object each time.
class CGeometryStatic::View final : public CGeometryABTView {
public:
    View(CSceneView& sceneView, CGeometryStatic& geometry)
        : CGeometryABTView(sceneView, geometry.views_), geometry_(geometry) {
        // sceneRendersChanged reaches only the views that exist at that moment, so a new one has
        // to take over the present list by itself.
        updateSceneRenders(geometry);
    }

    CGeometryImpl& getGeometry() override { return geometry_; }
    // Without a clipper the result belongs to the visibility object. With one it lies in leaves_,
    // so the span holds only until the next call with a clipper. Both ways need a geometry that
    // stands in a scene.
    std::span<const LeafRange> getVisibleLeaves(const CGeomClipper* clipper) override {
        if (!clipper) return geometry_.visibility_->visibleLeaves(sceneView());
        geometry_.visibility_->collectVisibleAt(sceneView(), clipper->center, clipper->radius, leaves_);
        return leaves_;
    }

private:
    CMatrix getWorld() const override { return geometry_.world(); }
    CObb3D getWorldBox() override { return geometry_.getBox(); }
    // visibility_ is null while the geometry is in no scene, and it then counts as out of sight.
    bool isInSight() const override { return geometry_.visibility_ && geometry_.visibility_->isVisible(sceneView()); }
    CGeomTransparency* getTransparency() override { return &geometry_; }
    bool receivesFogVolumes() const override { return geometry_.receivesFogVolumes_; }
    // Lists the effects to draw with their boxes in the world. Unless all faces are wanted, a
    // material counts only if it has faces in a visible leaf. A material without an effect is left
    // out either way.
    void collectParts(Faces faces, std::vector<Part>& parts) override {
        const std::span<const LeafRange> leaves = getVisibleLeaves(nullptr);
        for (CMatInfo& material : geometry_.materials_.all()) {
            CEffectInstance* const effect = material.instance().effect();
            if (effect && (faces == Faces::all || material.hasFacesIn(leaves)))
                parts.push_back({*effect, transformObb(geometry_.world(), material.box())});
        }
    }

    CGeometryStatic& geometry_;
    std::vector<LeafRange> leaves_;
};

CGeometryStatic::CGeometryStatic(Scenes& scenes, const CImportSystem& limits, IReadStream& source,
                                 IMissingTextureCallback* missingTexture, IGeneric** importData)
    : CScenery(scenes, generateUID32(), u"{static}") {
    CStreamReader reader(source);
    CGenFileNode root;
    root.load(reader);
    Textures& textures = scenes.effects().textures();
    // The identifier is newly made, while rotation and translation come from the description and
    // become the first world matrix.
    ImportedMesh imported = importMesh(root, MeshUse::object, textures.library(), missingTexture);
    world_ = matrixFromQuatTranslation(imported.rotation, imported.translation);

    const auto meshes = std::make_shared<CGeomImportDataStatic>();
    for (ImportedMaterial& material : imported.materials) {
        // The material is made before its mesh is moved out in the next step, so the constructor
        // still finds the imported material whole. Welding is then done on the mesh in its new
        // place.
        materials_.add(std::make_unique<CMatInfo>(*this, materials_.size(), material));
        meshes->add(std::move(material.mesh));
        meshes->materials.back()->weldVertices();
    }
    // The limits are checked before the tree is built, so buildTree works only on a mesh that has
    // passed.
    meshes->requireValidMesh(limits);
    buildTree(*meshes);

    // The mesh outlives this constructor only if the caller asked for import data. Otherwise
    // source_ stays empty and the mesh goes when the constructor ends.
    if (!importData) return;
    source_ = meshes;
    *importData = new CSceneryImportData(meshes, std::make_unique<CLightmapsSet>(textures));
}

// One chunk: the meshes, their materials, the tree over their faces, and the lightmaps. The list of scene renders
// stands in the description.
CGeometryStatic::CGeometryStatic(Scenes& scenes, uint32_t identifier, IReadStream& stream, IXmlReaderNode* description,
                                 IGeneric** importData)
    : CScenery(scenes, identifier, u"{static}") {
    // Takes its data from the description and not from the stream, just as save writes it there.
    CSceneRenderList::read(description);
    CChunkReader reader(stream);
    reader.openChunk();
    // The parts have to be read in the order in which save writes them: meshes, materials, tree,
    // lightmaps.
    const auto meshes = std::make_shared<CGeomImportDataStatic>(reader);
    // The chunk holds no count of its own for the materials. There is one for each mesh, in the
    // same order.
    for (uint32_t i = 0; i < meshes->materials.size(); ++i)
        materials_.add(std::make_unique<CMatInfo>(*this, i, reader));
    tree_ = CABTree::read(reader);
    // A second pass is needed because the ranges can be checked only against the tree, which
    // follows the materials in the chunk. The check comes before build, which relies on the mesh.
    for (uint32_t i = 0; i < meshes->materials.size(); ++i) {
        const CGeomMaterialStatic& mesh = (*meshes)[i];
        materials_[i].requireRanges(tree_.leaves.size(), mesh.mesh().faceCount());
        // The flag is derived from the atlas group: noGroup means that the light is kept at the
        // vertices.
        materials_[i].restorePerVertex(mesh.atlasGroup == CGeomMaterialStatic::noGroup);
        materials_[i].build(mesh);
    }

    Textures& textures = scenes.effects().textures();
    // Without import data only textures for the used pages are made, and the full set of pages is
    // not kept. usedPages needs the materials with their baked light, so this cannot come earlier.
    if (!importData) {
        lightmaps_ = CLightmapsSet::readPageTextures(textures, reader, usedPages());
        reader.closeChunk();
        return;
    }
    auto pages = std::make_unique<CLightmapsSet>(textures, reader);
    reader.closeChunk();
    // The textures are made while `pages` still owns the set. Below it is moved into the import
    // data.
    lightmaps_ = makeLightmapTextures(*pages, usedPages());
    source_ = meshes;
    *importData = new CSceneryImportData(meshes, std::move(pages));
}

// What stands in the scene refers to the tree.
CGeometryStatic::~CGeometryStatic() {
    // entity_ and lightReceiver_ are members of the base, so they would be destroyed after tree_
    // if they were not dropped here.
    vanish();
}

// Needs the import data, because the meshes and the full lightmaps are kept there. Errors on the
// way go to the sink through orReport.
bool CGeometryStatic::save(IWOStream* stream, IXmlWriterNode* description, IErrorSink* sink, IGeneric* importData) {
    return orReport(sink, [&] {
        const CSceneryImportData& data = requireImportData(importData);
        // The chunk is composed in memory and written in one block, so an error while composing
        // leaves the stream untouched.
        CMemoryWriteStream content;
        CChunkWriter writer(content);
        writer.beginChunk(0);
        data.source->write(writer);
        for (const CMatInfo& material : materials_.all()) material.write(writer);
        tree_.write(writer);
        data.pages->write(writer);
        writer.endChunk();
        CSStreamWriter(*stream).writeBlock(content.bytes.data(), content.bytes.size());
        // Without a description the list of scene renders is not saved, since the chunk does not
        // contain it.
        if (description) CSceneRenderList::write(*description);
        return true;
    });
}

// Each cast leads to the right base within the object before the address becomes a void*. Whatever
// is not found here is left to the base.
void* CGeometryStatic::query(uint32_t wanted) {
    if (wanted == IPlaceableGeometry::id) return static_cast<IPlaceableGeometry*>(this);
    if (wanted == IGeomTransparency::id) return static_cast<IGeomTransparency*>(this);
    if (wanted == ISceneRenderList::id) return static_cast<ISceneRenderList*>(this);
    return CScenery::query(wanted);
}

// Its mesh

void CGeometryStatic::buildTree(CGeomImportData& source) {
    // built.ranges has one entry for each material, by index. materials_ and source.materials must
    // therefore agree in number and order before this is called.
    FaceTree built = buildFaceTree(source);
    tree_ = std::move(built.tree);
    for (uint32_t i = 0; i < materials_.size(); ++i) {
        CGeomImportData::CMaterial& mesh = *source.materials[i];
        materials_[i].setRanges(std::move(built.ranges[i]));
        materials_[i].fitBox(mesh);
        // This takes the mesh as one that may be changed. The loading constructor calls build
        // alone, as a saved mesh has been through here already.
        materials_[i].optimizeAndBuild(mesh);
    }
}

// Tree and ranges stay as they are, so the mesh must still have the same faces in the same order
// as when the tree was built.
void CGeometryStatic::buildMaterial(uint32_t material, const CGeomImportData::CMaterial& mesh) {
    materials_[material].build(mesh);
}

// Exchanges the mesh of one material. As all materials share the tree, the tree, the ranges and
// the boxes of all of them are made anew, and the baked light of the whole geometry is lost.
bool CGeometryStatic::replaceMesh(uint32_t material, std::unique_ptr<CGeomImportData::CMaterial> mesh,
                                  CSceneryImportData& importData) {
    // The visibility object and the light receiver refer to tree_, so they must go before
    // buildTree replaces its content.
    vanish();
    CGeomImportData& source = *importData.source;
    source.materials[material] = std::move(mesh);
    // The pages, their textures and the coordinates in the meshes go together. If one stayed, a
    // mesh could refer to a page that no longer exists.
    importData.pages->clear();
    lightmaps_.clear();
    for (const auto& other : source.materials) {
        other->clearLightmapCoords();
        // Comes after the clearing, since vertices that differed only in their lightmap
        // coordinates can now be merged.
        other->weldVertices();
    }
    buildTree(source);
    // Does nothing if the geometry is in no scene.
    stand();
    return true;
}

// The materials are checked in any case, but duplicates are looked for only with import data, as
// the atlas groups are kept there.
void CGeometryStatic::validate(engine::IValidator* validator, IUsageCollector* usage, IGeneric* importData) {
    const CSceneryImportData* const data = findImportData(importData);
    materials_.validate(*validator, *usage, data ? data->source.get() : nullptr);
    if (!data) return;
    std::map<int32_t, std::vector<uint32_t>> groups;
    // Materials are compared only within their own group. Those lit at the vertices share noGroup
    // and are thus compared with one another.
    for (uint32_t i = 0; i < materials_.size(); ++i) groups[materials_[i].getAtlasGroup(importData)].push_back(i);
    for (const auto& [group, materials] : groups)
        materials_.reportDuplicates(*validator, materials, data->source.get(),
                                    latin1ToWide("Atlas group: " + std::to_string(group) + ", materials: "));
}

ReleasePtr<IBaseMesh> CGeometryStatic::getPlacementSource(IGeneric* importData, CMatrix* world) {
    *world = world_;
    return ReleasePtr<IBaseMesh>(createSimpleMesh(0, nullptr, importData));
}

// Draws the boxes of the tree at one depth, and those of leaves that end a branch earlier. Depth 0
// gives the one box around everything; depth 2 gives up to four.
void CGeometryStatic::drawTreeBoxes(IDrawing* drawing, uint32_t depth, const ColorRGB& color) {
    CAuxGeometryManager shapes(scenes_.core(), scenes_.effects().textures().library());
    const auto drawBox = [&](const CAabb3D& box) {
        const ReleasePtr<IAuxGeomBox> shape(shapes.createBox(box.extents));
        if (!shape) return;
        shape->setCullMode(CullMode::clockwise);
        // The shape knows only its extents, so the matrix must bring the position: the axes stay
        // those of world_, and the fourth row becomes the centre of the box in the world.
        CMatrix place = world_;
        place.rows[3] = transformPoint(box.center, world_);
        shape->draw(drawing, color, place, false);
    };
    struct Part {
        uint32_t reference, depth;
        CBounds3D bounds;
    };
    // An explicit stack takes the place of recursion. In a tree without nodes, reference 0 already
    // counts as a leaf, so the whole box is drawn.
    std::vector<Part> parts = {{0, 0, boundsFromAabb(tree_.box)}};
    while (!parts.empty()) {
        const Part part = parts.back();
        parts.pop_back();
        // References from nodes.size() upwards stand for leaves: with three nodes, 0 to 2 are
        // nodes and 3 is a leaf, which cannot be divided further.
        if (part.depth == depth || part.reference >= tree_.nodes.size()) {
            drawBox(aabbFromBounds(part.bounds));
            continue;
        }
        const ABTreeNode& node = tree_.nodes[part.reference];
        // Each child takes the parent's box and changes one side on the node's axis. With a parent
        // from 0 to 10, leftMax 6 and rightMin 5, the left goes from 0 to 6 and the right from 5
        // to 10, so the two may overlap.
        CBounds3D left = part.bounds, right = part.bounds;
        left.max[node.axis] = node.leftMax;
        right.min[node.axis] = node.rightMin;
        // The right child is pushed first so that the left one is taken from the stack and handled
        // first.
        parts.push_back({node.children[1], part.depth + 1, right});
        parts.push_back({node.children[0], part.depth + 1, left});
    }
}

// Its baked light

std::vector<bool> CGeometryStatic::usedPages() const {
    // Several materials may refer to the same page, which is marked once. The loading constructor
    // passes the result on to get textures for just these pages.
    std::vector<bool> used;
    for (const CMatInfo& material : materials_.all())
        for (const CMaterialLightmaps::Page& page : material.light().pages())
            addUsedSlot(used, page.lightmap, page.input);
    return used;
}

// Tells only of the material's own flag. The setting for the whole geometry, which
// CMatInfo::setLights also takes into account, does not count here.
bool CGeometryStatic::keepsLightAtVertices(uint32_t material) const {
    return materials_[material].isPerVertex();
}

// One page for each atlas group.
std::vector<FacePage> CGeometryStatic::layOutPages(const CGeomImportData& source, const CFacePictures& pictures,
                                                   std::span<const uint32_t> materials) {
    // Materials 0, 1 and 2 in groups 3, 3 and 5 give two pages: one for group 3 with the faces of
    // 0 and 1, and one for group 5 with those of 2.
    std::map<int32_t, std::vector<uint32_t>> groups;
    for (const uint32_t material : materials)
        groups[static_cast<const CGeomMaterialStatic&>(*source.materials[material]).atlasGroup].push_back(material);
    std::vector<FacePage> pages;
    for (const auto& [group, members] : groups) {
        std::vector<uint32_t> faces = source.listFaces(members);
        // A group without any lit face gets no page.
        if (!pictures.isAnyLit(faces)) continue;
        // Mesh and face list are both made from `members`, so they follow the same order. The list
        // is moved away only after the layout has used it.
        AtlasPage place = pictures.layOut(*source.createSimpleMesh(members), faces);
        pages.push_back({group, std::move(faces), std::move(place)});
    }
    return pages;
}

// Collects every lightmap that the coordinates in the meshes refer to. Neither the channel nor the
// baked light affects the result.
std::set<uint32_t> CGeometryStatic::assignLightmaps(const CSceneryImportData& data, uint32_t, const BakedLight&) {
    std::set<uint32_t> used;
    for (uint32_t i = 0; i < materials_.size(); ++i)
        for (const LightmapCoords::UVSet& set : data.mesh(i).light.uvSets) used.insert(set.lightmap);
    return used;
}

// The material is not looked at: a lightmap remains in the result as long as the coordinates of
// any mesh name it. The arguments passed on are mere fillers.
std::set<uint32_t> CGeometryStatic::releaseLightmaps(const CSceneryImportData& data, uint32_t) {
    return assignLightmaps(data, 0, {});
}

// In its scene

std::unique_ptr<CGeometryView> CGeometryStatic::createView(CSceneView& view) {
    return std::make_unique<View>(view, *this);
}

// The previous scene is not needed, because what stood in it is dropped before anything is made
// for the new one.
void CGeometryStatic::sceneChanged(CScene*) {
    vanish();
    stand();
}

// The reverse order of stand(): the light receiver and the visibility object were made with the
// entity, so it goes last. A second call finds null pointers and does nothing.
void CGeometryStatic::vanish() {
    lightReceiver_.reset();
    visibility_.reset();
    entity_.reset();
}

// Needs a finished tree_ and world_. Without a scene all three pointers stay null, which other
// methods take as the sign that nothing stands.
void CGeometryStatic::stand() {
    if (!scene()) return;
    entity_ = std::make_unique<CGeomEntity>(*scene(), getBox());
    visibility_ = std::make_unique<CVisObjGeomTree>(*entity_, tree_, world_);
    lightReceiver_ = std::make_unique<CLightReceiverRecord>(scene()->lights(), *entity_, *this, tree_, world_);
}

void CGeometryStatic::setWorldMatrix(const CMatrix& matrix) {
    if (matrix == world_) return;
    world_ = matrix;
    // entity_ speaks for all three objects, since they are made and dropped together. world_ is
    // already set at this point, because getBox works from it.
    if (!entity_) return;
    entity_->setBox(getBox());
    visibility_->setMatrix(world_);
    lightReceiver_->setTransform(world_);
}

void CGeometryStatic::setLights(const CReceiverLightSet& lights) {
    for (CMatInfo& material : materials_.all()) material.setLights(lights);
}

// The cast relies on createView making no other kind of view for this geometry.
void CGeometryStatic::sceneRendersChanged() {
    for (CLitGeometryView* view : views_) static_cast<View*>(view)->updateSceneRenders(*this);
}

// Its materials

IMaterialList* CGeometryStatic::getMaterials() {
    return &materials_;
}

uint32_t CGeometryStatic::getUses(uint32_t index) {
    return materials_.getProjectionUses(index);
}

void CGeometryStatic::advanceTextures(uint32_t nanoseconds) {
    for (CMatInfo& material : materials_.all()) material.instance().advanceTextures(nanoseconds);
}

// Does nothing if the object is not a CEffectImpl or if there is no import data, since the
// material can be built again only from its source mesh.
void CGeometryStatic::CMatInfo::setEffect(IBase* effect, IGeneric* importData) {
    const auto* const wanted = queryInterface<CEffectImpl>(effect);
    const CGeomMaterialLMap* const source = findSource(importData);
    if (!wanted || !source) return;
    // The new identifier must be set before build, so that the material is built for the new
    // effect. The lightmaps follow from the pages in the import data.
    setEffectID(wanted->getID());
    build(*source);
    geometry_.updateLightmaps(*geometry_.findImportData(importData)->pages);
}

// Without import data the answer is 0, which cannot be told from a real group 0.
int32_t CGeometryStatic::CMatInfo::getAtlasGroup(IGeneric* importData) {
    const auto* const source = static_cast<CGeomMaterialStatic*>(findSource(importData));
    return source ? source->atlasGroup : 0;
}

void CGeometryStatic::CMatInfo::setAtlasGroup(int32_t group, IGeneric* importData) {
    auto* const source = static_cast<CGeomMaterialStatic*>(findSource(importData));
    if (!source) return;
    // The group is kept in the mesh of the import data and so is saved with it. The flag of the
    // material is derived from it, as it is on loading.
    source->atlasGroup = group;
    const bool perVertex = group == CGeomMaterialStatic::noGroup;
    if (std::exchange(isPerVertex_, perVertex) == perVertex)
        geometry_.requestLights();
    else
        geometry_.resetLightmaps(importData);
}

// Texture and coordinates are given as a pair or not at all. If the channel has no page, or the
// page no texture, the result is an empty LightmapPage.
CEffectRenderData::LightmapPage CGeometryStatic::CMatInfo::Instance::getLightmapPage(uint32_t channel,
                                                                                     const LightInput& input) {
    const CMaterialLightmaps::Page* const page = material_.light().findPage(channel, input);
    IDirect3DBaseTexture9* const texture = page ? geometry_.findLightmap(page->lightmap, input) : nullptr;
    return texture ? LightmapPage{texture, page->coords.get()} : LightmapPage();
}

// The leaves are chosen by the given box and not by what a view sees, since faces out of sight can
// still cast a shadow into it. This needs a geometry that stands in a scene.
void CGeometryStatic::CMatInfo::Instance::drawShadowFaces(IMaterialRenderChunkView*, CViewRenderInfo& view,
                                                          const CObb3D& box) {
    geometry_.visibility_->collectInBox(box, leaves_);
    material_.drawLeaves(view, leaves_);
}

}  // namespace renderer
