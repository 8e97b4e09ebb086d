/*
 * Keeps, edits, lights and draws the plants of a meadow. The plants lie in one vertex buffer per
 * type, ordered by the leaves of a tree; a View for each scene view writes index buffers that name
 * the plants of visible leaves, and the items it queues call back into its draw. sceneChanged ties
 * the object to its scene and vanish unties it, which must come before the tree changes. Editing
 * calls bring their import data along, and findImportData checks it. Light baked by channel is
 * stored with the plant types, and updatePlantColors passes on the current lamp colours.
 */
#include "detailed/geometrydetailedobject.h"

#include "core/defaultstates.h"
#include "core/scopedrenderstate.h"
#include "effects/fixedshaders.h"
#include "effects/fogproviders.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "geomath/boxtests.h"
#include "geomath/raytests.h"
#include "geometry/geometry.h"
#include "geometry/simplemesh.h"
#include "lighting/countedprogress.h"
#include "lighting/lightmapbuilderscene.h"
#include "overlay/auxgeometrymanager.h"
#include "scene/scene.h"
#include "scene/scenes.h"
#include "scene/sceneview.h"

namespace renderer {

namespace {

// Bytes of one vertex in stream 0 as makeLayout lays it out: 12 for the position, 8 for the
// texture coordinates and 12 for the second position.
constexpr uint32_t vertexSize = 32;

// Stream 1 holds what differs between still and swaying plants. With sway, a float comes first and
// the colour starts at byte 4, which makes 16 bytes; without it, the colour starts at 0 and fills
// 12. The strides in View::draw must agree with this.
VDeclManager::Reference makeLayout(Core& core, bool sways) {
    CVertexDeclarationDesc layout;
    layout.addElement(0, 0, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 0);
    layout.addElement(0, 12, D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD, 0);
    layout.addElement(0, 20, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 1);
    if (sways) layout.addElement(1, 0, D3DDECLTYPE_FLOAT1, D3DDECLUSAGE_TEXCOORD, 2);
    layout.addElement(1, sways ? 4 : 0, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_COLOR, 0);
    return core.vertexDeclarations().getDeclaration(layout);
}

// Calls `visit` with the corners of each face until it returns true; tells whether it did.
template <typename Visit>
bool anyFace(const TexturedMesh& mesh, const Visit& visit) {
    // any_of stops at the first true, so a visitor that returns false throughout sees all faces;
    // intersectRay relies on that to find the nearest hit.
    return std::ranges::any_of(mesh.faces, [&](const TexturedMesh::Face& face) {
        const CVector3 corners[] = {mesh.vertices[face[0]].position, mesh.vertices[face[1]].position,
                                    mesh.vertices[face[2]].position};
        return visit(corners);
    });
}

// Callers pass the inverse of the plants' world matrix: moving one ray into the space of the mesh
// is cheaper than moving all vertices out of it.
CRay3D transformRay(const CRay3D& ray, const CMatrix& matrix) {
    return {transformPoint(ray.origin, matrix), transformDirection(ray.direction, matrix)};
}

}  // namespace

// Hears when lamps that were baked are switched, or dimmed by the host.
template <typename Transformer, typename Animator>
class CGeometryDetailedObject<Transformer, Animator>::ChannelWatch final : ICustomLightReceiver {
public:
    // The registry is given this object's own address. That is why copying is deleted, and why the
    // registry must live until the destructor has taken the address back.
    ChannelWatch(CGeometryDetailedObject& object, CSceneLightRegistry& lights) : object_(object), lights_(lights) {
        lights_.addCustomReceiver(*this);
    }
    ~ChannelWatch() { lights_.removeCustomReceiver(*this); }
    ChannelWatch(const ChannelWatch&) = delete;
    ChannelWatch& operator=(const ChannelWatch&) = delete;

    // Compares what each channel gives now with channelColors_, where a lamp that is off counts as
    // a default ColorRGB. Differences are stored even if no plant is lit by that channel, so that
    // the stored colours stay up to date for a later update.
    void refresh() override {
        bool changed = false;
        for (uint32_t channel = 0; channel < object_.channelColors_.size(); ++channel) {
            // The shift binds tighter than the &: with a mask of binary 101, channel 2 gives 1 and
            // channel 1 gives 0.
            const bool shines = lights_.activeMask() >> channel & 1;
            const ColorRGB color = shines ? lights_.channelColor(channel) : ColorRGB();
            if (color == object_.channelColors_[channel]) continue;
            object_.channelColors_[channel] = color;
            changed |= object_.hasNewLight_ || object_.plants_->isLitBy(channel);
        }
        if (changed) object_.updatePlantColors();
    }

private:
    CGeometryDetailedObject& object_;
    CSceneLightRegistry& lights_;
};

// Its index buffers name the plants in sight. They are written when other leaves come into view, not in each frame.
template <typename Transformer, typename Animator>
class CGeometryDetailedObject<Transformer, Animator>::View final : public CLitGeometryView,
                                                                   IRenderChunkView,
                                                                   IDiscardable {
public:
    View(CSceneView& sceneView, CGeometryDetailedObject& object)
        : CLitGeometryView(sceneView, object.views_),
          object_(object),
          registration_(object.geometry_.scenes().core(), this) {}

    // Counts and buffers of the old plants no longer fit. As draw loops over types_, an empty list
    // draws nothing until submit has written new indices.
    void plantsChanged() {
        types_.clear();
        isCurrent_ = false;
    }

    // CGeometryView
    CGeometryImpl& getGeometry() override { return object_; }
    // The matrix is kept because drawing happens later, when the queue calls back. Colour and fog
    // passes both use this copy, so that their depths agree.
    void setCamera(CViewRenderInfo& view) override { viewProjection_ = view.viewProjection; }
    void render(CScenePassQueue& queue, CViewRenderInfo& view) override { submit(queue, view, colors_); }
    void renderDepth(CScenePassQueue& queue, CViewRenderInfo& view) override { submit(queue, view, alpha_); }
    // Writes no indices itself but draws from those that submit wrote for the same visible leaves.
    // The queue item holds the address of fog, and isInFog_ has room for one fog only, so the item
    // must be drawn before the next fog is handed in.
    void renderFogVolume(const FogVolume& fog, CRenderQueueSimple& queue, CViewRenderInfo& view) override {
        if (!isInSight(view) || !findPlantsIn(fog)) return;
        const PlantShaders& shaders = object_.getShaders(sceneView().scene().fog().type, PlantPass::fogDepth);
        queue.addItem(shaders.key, object_.plants_->tree().box.center, *this, fogDepth_, &fog);
    }

private:
    // Tells draw which pass a queue item stands for. The item's data pointer is the fog volume, or
    // null when submit queued it.
    struct Pass final : IRenderNormalCallback {
        Pass(View& view, PlantPass pass) : view(view), pass(pass) {}
        void draw(IRenderChunkView&, CViewRenderInfo& info, const void* fog, SCENE_RENDER_STAT*) override {
            view.draw(info, pass, static_cast<const FogVolume*>(fog));
        }
        View& view;
        PlantPass pass;
    };
    // What is shown of the plant type with the same index in the object's types(). Without plants
    // in sight, indices is null and draw skips the type.
    struct Type {
        uint32_t visibleCount = 0;
        std::shared_ptr<CIndexBufferDynamic> indices;
    };

    // visibility_ is null while the object is in no scene or has no plants, so this test also
    // guards the later uses of visibility_ in submit and renderFogVolume.
    bool isInSight(const CViewRenderInfo& view) const {
        return object_.isVisible() && !view.isPlanar && object_.visibility_ &&
               object_.visibility_->isVisible(sceneView());
    }

    void submit(CScenePassQueue& queue, CViewRenderInfo& view, Pass& pass) {
        if (!isInSight(view)) return;
        object_.plants_->refreshColors();
        // takeChanged stands first so that it is called even when the indices are known to be
        // stale; the other way round, || would skip it.
        if (object_.visibility_->takeChanged(sceneView()) || !isCurrent_) updateIndices();
        for (const CPlantType& type : object_.plants_->types())
            if (type.texture) type.texture->prepare(TextureKind::flat);
        const PlantShaders& shaders = object_.getShaders(sceneView().scene().fog().type, pass.pass);
        queue.bucket(CScenePassQueue::alphaTested)
            .addItem(shaders.key, object_.plants_->tree().box.center, *this, pass);
    }

    void updateIndices() {
        // Set before the work, so that a discard() that came while buffers are being made would
        // still leave the indices marked as stale.
        isCurrent_ = true;
        const std::vector<CPlantType>& types = object_.plants_->types();
        types_.resize(types.size());
        for (size_t i = 0; i < types.size(); ++i) updateIndices(types[i], types_[i]);
    }

    // Writes the indices of the visible plants of one type, leaf range by leaf range.
    // drawPlantsInFog counts its way through the buffer in the same order, so the two loops must
    // be changed together.
    void updateIndices(const CPlantType& type, Type& shown) {
        const std::span<const LeafRange> leaves = object_.visibility_->visibleLeaves(sceneView());
        // Leaf ranges include their last leaf, while the plants of a cell stop before end. If
        // leaves 2 to 4 are visible, cells[2].begin is 10 and cells[4].end is 55, that adds 45
        // plants.
        shown.visibleCount = 0;
        // The plants of neighbouring leaves stand together.
        for (const auto& [first, last] : leaves) shown.visibleCount += type.cells[last].end - type.cells[first].begin;
        // Dropping the buffer is what tells draw that there is nothing to show of this type.
        if (!type.vertices || shown.visibleCount == 0) {
            shown.indices.reset();
            return;
        }
        const TexturedMesh& shape = type.prefab->mesh();
        // In bytes: a shape of 4 faces with 45 plants in sight needs 4 * 3 * 4 * 45 = 2160.
        const auto size = static_cast<uint32_t>(shape.faces.size() * 3 * sizeof(uint32_t) * shown.visibleCount);
        if (const std::shared_ptr<CIndexBufferDynamic> indices = shown.indices)
            indices->resize(size);
        else
            shown.indices = object_.geometry_.scenes().core().indexBuffers().createDynamic32(size);
        auto* index = static_cast<uint32_t*>(shown.indices ? shown.indices->lockDiscard() : nullptr);
        if (!index) return;
        const auto vertexCount = static_cast<uint32_t>(shape.vertices.size());
        // The row depends on the shape, so it is made anew for each type.
        prepareRow(shape);
        for (const auto& [first, last] : leaves) {
            const uint32_t end = type.cells[last].end;
            // Goes on in steps of 16 plants. With plants 10 to 49, rows start at 10, 26 and 42,
            // and the last is cut to 8 plants.
            for (uint32_t plant = type.cells[first].begin; plant < end; plant += rowLength) {
                const size_t size = row_.size() / rowLength * std::min(end - plant, rowLength);
                // Row indices count from the row's first plant, so the number of that plant's
                // first vertex is added: with 8 vertices per plant, the row that starts at plant
                // 42 gets 336 added to each index.
                index = std::transform(row_.data(), row_.data() + size, index,
                                       [vertex = plant * vertexCount](uint32_t corner) { return corner + vertex; });
            }
        }
        shown.indices->unlock();
    }

    // The indices of the first plants. Those of all others are as far apart, and long rows are added to fast.
    void prepareRow(const TexturedMesh& shape) {
        // Relies on the vertex buffer holding the plants one after another, with as many vertices
        // each as the shape has. With 8 vertices, corner 3 of the row's third plant becomes 2 * 8
        // + 3 = 19.
        row_.clear();
        for (size_t plant = 0; plant < rowLength; ++plant)
            for (const TexturedMesh::Face& face : shape.faces)
                for (const uint16_t corner : face)
                    row_.push_back(static_cast<uint32_t>(plant * shape.vertices.size() + corner));
    }

    // Leaf by leaf; false when there are none.
    bool findPlantsIn(const FogVolume& fog) {
        const CABTree& tree = object_.plants_->tree();
        const CVector3 reach = object_.plants_->getReach();
        // Sized by all leaves of the tree, as it is indexed by leaf number; leaves out of sight
        // stay false.
        isInFog_.assign(tree.leaves.size(), false);
        bool isAny = false;
        for (const auto& [first, last] : object_.visibility_->visibleLeaves(sceneView())) {
            for (uint32_t leaf = first; leaf <= last; ++leaf) {
                const auto& [center, extents] = tree.leaves[leaf].box;
                // The leaf's box is grown by the reach of the plants on all sides, the same margin
                // that reachChanged gives to the visibility test.
                isInFog_[leaf] = testObbObb(obbFromAabb({center, extents + reach}), fog.box);
                // The loop does not end at the first hit, because drawPlantsInFog needs the answer
                // for each visible leaf.
                isAny |= isInFog_[leaf];
            }
        }
        return isAny;
    }

    // For a fog, those that stand in it are drawn once more.
    void draw(CViewRenderInfo& view, PlantPass pass, const FogVolume* fog) {
        Core& core = object_.geometry_.scenes().core();
        IDirect3DDevice9& device = *core.device();
        // Both ways set the same view matrix and sway direction. The fog pass must put the
        // vertices exactly where the earlier pass put them, or its test for equal depth fails.
        fog ? setFogConstants(device, view, *fog) : setConstants(device, view, pass);
        // For a fog, only pixels whose depth equals the one already stored pass, so that the fog
        // lies just on the plant surfaces that can be seen.
        const ScopedForeignState seen(device, D3DRS_ZFUNC, D3DCMP_EQUAL, fog);
        device.SetVertexDeclaration(object_.layout_.get());
        const ScopedRenderState alpha(device, D3DRS_ALPHAREF, 200, getDefaultRenderState(D3DRS_ALPHAREF));
        // Plants are drawn from both sides. The last argument is the usual culling, which depends
        // on the view: a mirrored one turns the winding of triangles round, so clockwise ones are
        // culled there instead of counter-clockwise ones.
        const ScopedRenderState culling(device, D3DRS_CULLMODE, D3DCULL_NONE,
                                        view.isMirrored ? D3DCULL_CW : D3DCULL_CCW);
        // Runs over types_ and not over the object's types, since types_ is empty between a change
        // of plants and the next submit.
        for (size_t i = 0; i < types_.size(); ++i) {
            const CPlantType& type = object_.plants_->types()[i];
            const auto& [visibleCount, indices] = types_[i];
            // Any of these buffers can be absent, such as the indices after a discard; the type is
            // then left out.
            if (!indices || !indices->get() || !type.vertices || !type.colorStream) continue;
            device.SetStreamSource(0, type.vertices->get(), 0, vertexSize);
            // The stride of stream 1 in makeLayout: 4 bytes for the sway value and 12 for the
            // colour, or the colour alone.
            device.SetStreamSource(1, type.colorStream->get(), 0, Animator::sways ? 16 : 12);
            device.SetIndices(indices->get());
            device.SetTexture(0, type.texture->getD3DTexture(TextureKind::flat));
            fog ? drawPlantsInFog(device, view, type) : drawPlants(device, view, type, 0, visibleCount);
        }
    }

    // Of those in sight.
    static void drawPlants(IDirect3DDevice9& device, CViewRenderInfo& view, const CPlantType& type, uint32_t first,
                           uint32_t count) {
        // Direct3D takes no draw of zero triangles, and drawPlantsInFog comes here with an empty
        // run when none of its leaves lies in the fog.
        if (count == 0) return;
        const TexturedMesh& shape = type.prefab->mesh();
        const auto faceCount = static_cast<uint32_t>(shape.faces.size());
        // first and count are places in the index buffer, not plant numbers. With 4 faces per
        // plant, first = 10 and count = 45 start at index 120 and draw 180 triangles. The vertex
        // range covers all plants of the type, as those in sight may lie anywhere in the buffer.
        device.DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0,
                                    static_cast<UINT>(shape.vertices.size() * type.plantCount()), first * faceCount * 3,
                                    count * faceCount);
        ++view.draws;
        view.triangles += count * faceCount;
    }

    // Joins foggy leaves into runs, and a run goes on over a gap of up to 500 plants. Take leaves
    // of 300, 400 and 200 plants with the first and third in the fog: the third begins at 700,
    // which is not above 300 + 500, so one draw covers 0 to 900. Were the middle one 600, the
    // third would begin at 900 and the draws would be 0 to 300 and 900 to 1100.
    void drawPlantsInFog(IDirect3DDevice9& device, CViewRenderInfo& view, const CPlantType& type) const {
        constexpr uint32_t widestGap = 500;  // plants that cost less than another draw
        uint32_t first = 0, end = 0, next = 0;
        for (const LeafRange& leaves : object_.visibility_->visibleLeaves(sceneView())) {
            for (uint32_t leaf = leaves.first; leaf <= leaves.last; ++leaf) {
                // next counts the visible plants passed so far, which is where this leaf's indices
                // begin. It has to grow for leaves outside the fog as well, so it comes before the
                // test.
                const uint32_t begin = next;
                next += type.cells[leaf].end - type.cells[leaf].begin;
                if (!isInFog_[leaf]) continue;
                if (begin > end + widestGap) {
                    drawPlants(device, view, type, first, end - first);
                    first = begin;
                }
                end = next;
            }
        }
        // The last run has no later leaf that would end it.
        drawPlants(device, view, type, first, end - first);
    }

    // Register 4 takes the depth axis of the fog here, but the ambient light in setConstants. As
    // the two share it, it has to be set for each draw.
    void setFogConstants(IDirect3DDevice9& device, const CViewRenderInfo& view, const FogVolume& fog) const {
        const CVector4 depth = fogDepthAxis(view.view, fog);
        setVertexShaderMatrix(device, viewProjection_);
        device.SetVertexShaderConstantF(4, &depth.x, 1);
        setSwayDirection(device);
    }

    static void setSwayDirection(IDirect3DDevice9& device) {
        constexpr CVector4 direction = {0, 0, 1, 1};
        // Only the swaying animators get register 10.
        if constexpr (Animator::sways) device.SetVertexShaderConstantF(10, &direction.x, 1);
    }

    void setConstants(IDirect3DDevice9& device, const CViewRenderInfo& view, PlantPass pass) {
        ColorRGB light = view.scene.getAmbientColor();
        // No position is needed, because lightsChanged lets only directional lights into suns_.
        for (const CLightImplDynamic* sun : object_.suns_) light += sun->illuminate({});
        const CVector4 ambient = {light.r, light.g, light.b, 1};
        setVertexShaderMatrix(device, viewProjection_);
        device.SetVertexShaderConstantF(4, &ambient.x, 1);
        setSwayDirection(device);
        const CScene::Fog& fog = sceneView().scene().fog();
        const CFogProvider& provider =
            object_.geometry_.scenes().effects().fogProvider(static_cast<uint32_t>(fog.type));
        const CVector3& eye = view.eye();
        // The three uploads below take their registers from this one reader, so their order is
        // part of the agreement with the shader and must not change.
        RegisterListReader program(object_.getShaders(fog.type, pass).program);
        setConstant(device, ShaderStage::vertex, program, CVector4{eye.x, eye.y, eye.z, 1});
        provider.uploadVertex(device, program, fog.values.get());
        provider.uploadPixel(device, program, fog.values.get(), true);
    }

    // IRenderChunkView
    IEffectSceneView& getSceneView() override { return sceneView(); }
    // There is no matrix to give: draw uploads only the view projection, and sceneChanged places
    // the tree with a default matrix.
    bool getWorldMatrix(CMatrix*) override { return false; }

    // ILightReceiverView. No shadow falls on plants.
    bool isReceiving() override { return true; }
    void setShadowed(bool) override {}
    void drawSecondDepth(CViewRenderInfo&, const ShadowMapRecord&) override {}
    void drawShadow(CViewRenderInfo&, CShadowReceiverGroup&, bool) override {}

    // IDiscardable
    void* query(uint32_t wanted) override { return wanted == id ? static_cast<IDiscardable*>(this) : nullptr; }
    // The entries stay and only lose their buffers, so draw skips them. The next submit finds
    // isCurrent_ false and writes the indices again, which leaves restore with nothing to do.
    void discard() override {
        for (Type& type : types_) type.indices.reset();
        isCurrent_ = false;
    }
    void restore() override {}

    CGeometryDetailedObject& object_;
    CMatrix4 viewProjection_;
    std::vector<Type> types_;
    static constexpr uint32_t rowLength = 16;
    std::vector<uint32_t> row_;  // stays, so that it need not be allocated again
    bool isCurrent_ = false;     // the indices name what is in sight
    // Passes are members because the queue calls them back after submit has returned.
    Pass colors_{*this, PlantPass::colors};
    Pass alpha_{*this, PlantPass::alpha};
    Pass fogDepth_{*this, PlantPass::fogDepth};
    std::vector<bool> isInFog_;  // by leaf, for the fog that is drawn
    // Declared last, so that it is made after the members that discard() touches and goes before
    // them.
    DiscardableRegistration registration_;
};

template <typename Transformer, typename Animator>
CGeometryDetailedObject<Transformer, Animator>::CGeometryDetailedObject(Geometry& geometry, uint32_t identifier,
                                                                        std::unique_ptr<Plants> plants)
    : CGeometryBase<typename Animator::Interface>(identifier),
      plants_(std::move(plants)),
      geometry_(geometry),
      layout_(makeLayout(geometry.scenes().core(), Animator::sways)),
      registration_(geometry.scenes().core(), this) {
    // Created and loaded plants both arrive here without having been given buffers by Detailed.
    // Later changes go through plantsChanged, which also resets the views.
    plants_->buildBuffers();
}

// Defined here because ChannelWatch, which a smart pointer member deletes, is a complete type only
// in this file.
template <typename Transformer, typename Animator>
CGeometryDetailedObject<Transformer, Animator>::~CGeometryDetailedObject() = default;

template <typename Transformer, typename Animator>
void* CGeometryDetailedObject<Transformer, Animator>::query(uint32_t wanted) {
    using Interface = typename Animator::Interface;
    // The cast comes before the conversion to void*: with several bases, the address depends on
    // which one is asked for, and the caller can only cast back to that one.
    if (wanted == Interface::id || wanted == IGeometryDetailedObject::id) return static_cast<Interface*>(this);
    if (wanted == IPlaceableGeometry::id) return static_cast<IPlaceableGeometry*>(this);
    return CGeometryBase<Interface>::query(wanted);
}

// Its plants

template <typename Transformer, typename Animator>
CImportData* CGeometryDetailedObject<Transformer, Animator>::findImportData(IGeneric* importData) const {
    // Null and foreign objects fail the cast, and data of another meadow is turned down by fits.
    // validate goes by entry number into types(), so data that fits must have no more entries than
    // there are types.
    auto* const source = dynamic_cast<CImportData*>(importData);
    return source && plants_->fits(*source) ? source : nullptr;
}

template <typename Transformer, typename Animator>
bool CGeometryDetailedObject<Transformer, Animator>::generatePlants(const WChar* nativePicturePath, IErrorSink* sink,
                                                                    IGeneric* importData) {
    CImportData* const source = findImportData(importData);
    if (!source) return false;
    // Scanning comes before anything is touched, so a picture that cannot be read leaves the old
    // plants standing in the scene.
    const std::optional<DensitySampleMap> samples =
        scanTextureOverMesh(geometry_.scenes().core(), nativePicturePath, source->mesh, sink);
    if (!samples) return false;
    vanish();  // what stands in the scene refers to the tree
    plants_->generate(*samples, *source);
    // Buffers are made for the new plants before sceneChanged puts the new tree into the scene. It
    // takes the scene from the object itself, so null will do as its argument.
    plantsChanged();
    sceneChanged(nullptr);
    return true;
}

template <typename Transformer, typename Animator>
void CGeometryDetailedObject<Transformer, Animator>::plantsChanged() {
    plants_->buildBuffers();
    // The cast holds because createView makes nothing but View objects.
    for (CLitGeometryView* view : views_) static_cast<View*>(view)->plantsChanged();
}

template <typename Transformer, typename Animator>
uint32_t CGeometryDetailedObject<Transformer, Animator>::getPlantTypeColor(uint32_t type, IGeneric* importData) {
    const CImportData* const source = findImportData(importData);
    // Zero also stands for a wrong type or wrong import data, so it can't be told from a black
    // key.
    return source && type < source->entries.size() ? source->entries[type].key : 0;
}

template <typename Transformer, typename Animator>
void CGeometryDetailedObject<Transformer, Animator>::getPlantTypeName(uint32_t type, ISafeStringW* name,
                                                                      IGeneric* importData) {
    const CImportData* const source = findImportData(importData);
    // Without a match, name is left as it was.
    if (source && type < source->entries.size()) name->assign(source->entries[type].prefab.c_str());
}

template <typename Transformer, typename Animator>
void CGeometryDetailedObject<Transformer, Animator>::setPlantTypePrefab(uint32_t type, const WChar* name,
                                                                        IGeneric* importData) {
    CImportData* const source = findImportData(importData);
    if (!source || type >= source->entries.size()) return;
    // The name is kept in two places: the import data answers getPlantTypeName and is saved, while
    // the plants take the prefab itself. Reach is passed on at once, since another prefab may be
    // larger.
    source->entries[type].prefab = name;
    plants_->setPrefab(type, name);
    reachChanged();
    plantsChanged();
}

template <typename Transformer, typename Animator>
void CGeometryDetailedObject<Transformer, Animator>::randomizePlantType(uint32_t type, IGeneric* importData) {
    // The import data is only checked here, not changed.
    if (!findImportData(importData) || type >= plants_->types().size()) return;
    plants_->randomize(type);
    plantsChanged();
}

template <typename Transformer, typename Animator>
IGeometryPrefabPrimitive* CGeometryDetailedObject<Transformer, Animator>::getPlantTypePrefab(uint32_t type) {
    // The pointer is borrowed from the type; null means an unknown type or one without a prefab.
    return type < plants_->types().size() ? plants_->types()[type].prefab.get() : nullptr;
}

template <typename Transformer, typename Animator>
uint32_t CGeometryDetailedObject<Transformer, Animator>::getPlantCount(uint32_t type) {
    return type < plants_->types().size() ? plants_->types()[type].plantCount() : 0;
}

template <typename Transformer, typename Animator>
void CGeometryDetailedObject<Transformer, Animator>::validate(engine::IValidator* validator, IUsageCollector* usage,
                                                              IGeneric* importData) {
    const CImportData* const source = findImportData(importData);
    if (!source) return;
    WText user;
    CSafeStringW context(user);
    validator->getContext(&context);
    // Texture use is reported under the validator's context with this word added, so the context
    // must have been fetched first.
    user += u"Plant";
    for (size_t i = 0; i < source->entries.size(); ++i) {
        const CPlantType& type = plants_->types()[i];
        const auto& [key, prefab, normals] = source->entries[i];
        if (prefab.empty()) {
            // The key holds red, green and blue in its low 24 bits: 0x20C040 is reported as 32,
            // 192, 64.
            const std::string color = "Color: " + std::to_string(key >> 16 & 255) + ", " +
                                      std::to_string(key >> 8 & 255) + ", " + std::to_string(key & 255);
            validator->report(engine::IValidator::warning, u"Geometry", u"Unused plant type",
                              latin1ToWide(color).c_str());
        } else {
            usage->usesPrefab(prefab.c_str());
        }
        // A name may be set while its prefab is absent. Its use has been reported by now, but
        // there is no texture to check.
        if (!type.prefab) continue;
        const uint64_t texture = type.prefab->getTextureId();
        if (!geometry_.scenes().effects().textures().library().hasTexture(texture))
            validator->report(engine::IValidator::error, (u"Plant: " + prefab).c_str(), u"Invalid assigned texture",
                              nullptr);
        // The area of one plant times their number: 0.5 with 2000 plants counts as 1000.
        usage->usesTexture(texture, user.c_str(),
                           type.prefab->computeSurfaceArea() * static_cast<float>(type.plantCount()));
    }
}

// Its ground

template <typename Transformer, typename Animator>
void CGeometryDetailedObject<Transformer, Animator>::getMeshBounds(CAabb3D* bounds, IGeneric* importData) {
    // Without fitting import data, bounds is not written.
    if (const CImportData* const source = findImportData(importData)) *bounds = source->bounds;
}

template <typename Transformer, typename Animator>
IAuxGeometry* CGeometryDetailedObject<Transformer, Animator>::createDensityMeshGeometry(IGeneric* importData) {
    const CImportData* const source = findImportData(importData);
    // An empty mesh has to be turned away here, because front() of an empty vector is undefined.
    if (!source || source->mesh.faces.empty()) return nullptr;
    const TexturedMesh& mesh = source->mesh;
    const Scenes& scenes = geometry_.scenes();
    // Positions are read straight out of the full vertices, which is why the size of a whole
    // vertex is given as the stride.
    return CAuxGeometryManager(scenes.core(), scenes.effects().textures().library())
        .createMesh16(static_cast<uint32_t>(mesh.vertices.size()), &mesh.vertices.front().position,
                      static_cast<uint32_t>(mesh.faces.size()), mesh.faces.front().data(),
                      sizeof(TexturedMesh::Vertex));
}

template <typename Transformer, typename Animator>
bool CGeometryDetailedObject<Transformer, Animator>::intersectRay(const CRay3D& ray, bool edges, IGeneric* importData,
                                                                  float* distance) {
    const CImportData* const source = findImportData(importData);
    if (!source) return false;
    const CRay3D local = transformRay(ray, invertAffineMatrix(plants_->world()));
    std::optional<float> nearest;
    // Returns false even on a hit, so that the faces after it are tried too. Hits at 7, 3 and 5
    // leave nearest at 7, then 3, then 3.
    anyFace(source->mesh, [&](const CVector3(&corners)[3]) {
        float found;
        if (intersectRayMeshFirst(local, corners, edges, found)) nearest = std::min(nearest.value_or(found), found);
        return false;
    });
    // On a miss, distance stays untouched.
    if (nearest) *distance = *nearest;
    return nearest.has_value();
}

template <typename Transformer, typename Animator>
bool CGeometryDetailedObject<Transformer, Animator>::intersectRayAny(const CRay3D& ray, bool edges,
                                                                     IGeneric* importData) {
    float distance;
    const CImportData* const source = findImportData(importData);
    const CRay3D local = transformRay(ray, invertAffineMatrix(plants_->world()));
    // Here the first hit is enough and ends the walk, and its distance is dropped.
    return source && anyFace(source->mesh, [&](const CVector3(&corners)[3]) {
               return intersectRayMeshFirst(local, corners, edges, distance);
           });
}

template <typename Transformer, typename Animator>
ReleasePtr<IBaseMesh> CGeometryDetailedObject<Transformer, Animator>::getPlacementSource(IGeneric* importData,
                                                                                         CMatrix* world) {
    // The matrix is written only when there is a mesh. Positions stay in the space of the mesh, so
    // the caller has to apply world to them.
    const CImportData* const source = findImportData(importData);
    if (!source) return nullptr;
    *world = plants_->world();
    std::vector<CVector3> positions;
    for (const TexturedMesh::Vertex& vertex : source->mesh.vertices) positions.push_back(vertex.position);
    std::vector<uint32_t> indices;
    // The 16-bit corners are widened to the 32-bit indices that CSimpleMesh takes.
    for (const TexturedMesh::Face& face : source->mesh.faces) indices.insert(indices.end(), face.begin(), face.end());
    const auto faceCount = static_cast<uint32_t>(source->mesh.faces.size());
    return ReleasePtr<IBaseMesh>(new CSimpleMesh(std::move(positions), std::move(indices), {faceCount}));
}

template <typename Transformer, typename Animator>
bool CGeometryDetailedObject<Transformer, Animator>::save(IWOStream* stream, IXmlWriterNode* description,
                                                          IErrorSink* sink, IGeneric* importData) {
    return orReport(sink, [&] {
        const CImportData* const source = findImportData(importData);
        if (!source) throw std::runtime_error("no import data of this geometry");
        if (!description) throw std::runtime_error("a detailed object needs its description");
        // The chunks are gathered in memory first, so that an exception while they are written
        // leaves the stream as it was.
        CMemoryWriteStream content;
        CChunkWriter writer(content);
        plants_->write(writer, *source);
        CSStreamWriter(*stream).writeBlock(content.bytes.data(), content.bytes.size());
        // The name written here is what readIsBent compares when loading, so renaming a
        // transformer makes saved meadows unreadable.
        description->setAttributeString(u"type", Transformer::name);
        // Only the loading of swaying objects reads these two, and it throws if one is missing.
        if constexpr (Animator::sways) {
            description->setAttributeFloat(u"DOAmplitude", plants_->animator().amplitude);
            description->setAttributeFloat(u"DOSpeed", plants_->animator().speed);
        }
        return true;
    });
}

// In its scene

template <typename Transformer, typename Animator>
std::unique_ptr<CGeometryView> CGeometryDetailedObject<Transformer, Animator>::createView(CSceneView& view) {
    return std::make_unique<View>(view, *this);
}

template <typename Transformer, typename Animator>
void CGeometryDetailedObject<Transformer, Animator>::vanish() {
    // The reverse of the order in sceneChanged: the light receiver and the visibility were built
    // on the entity and go before it.
    channelWatch_.reset();
    lightReceiver_.reset();
    visibility_.reset();
    entity_.reset();
    // These are bare pointers to lights of the scene, which must not be kept once the object has
    // left it.
    suns_.clear();
}

template <typename Transformer, typename Animator>
void CGeometryDetailedObject<Transformer, Animator>::sceneChanged(CScene*) {
    // Clears first, so that it can be called again for the same scene, as generatePlants does
    // after it has replaced the tree.
    vanish();
    CScene* const scene = this->scene();
    const CABTree& tree = plants_->tree();
    // Without a scene or plants the object stays as vanish left it, and isInSight keeps it from
    // being drawn.
    if (!scene || tree.leaves.empty()) return;
    // The entity comes first because the next two objects are built on it.
    entity_ = std::make_unique<CGeomEntity>(*scene, transformAabbToObb({}, tree.box));
    visibility_ = std::make_unique<CVisObjGeomTree>(*entity_, tree, CMatrix());
    lightReceiver_ = std::make_unique<CLightReceiverRecord>(scene->lights(), *entity_, *this);
    channelWatch_ = std::make_unique<ChannelWatch>(*this, scene->lights());
    // The new visibility knows no margin yet, so it is told the reach of the plants as soon as it
    // exists.
    reachChanged();
}

template <typename Transformer, typename Animator>
void CGeometryDetailedObject<Transformer, Animator>::reachChanged() {
    // Outside a scene there is nothing to tell; sceneChanged calls this again once there is.
    if (visibility_) visibility_->setMargin(plants_->getReach());
}

template <typename Transformer, typename Animator>
const PlantShaders& CGeometryDetailedObject<Transformer, Animator>::getShaders(FogType fog, PlantPass pass) {
    // Shaders are kept for one type of fog at a time, and all three passes are replaced together
    // because fog_ speaks for the whole array. The returned reference points into that array, so a
    // later call with another fog changes what it shows.
    if (fog_ != fog) {
        const PlantShaderKind kind = {fog, Transformer::code, Animator::code, Animator::sways};
        for (const PlantPass each : {PlantPass::colors, PlantPass::alpha, PlantPass::fogDepth})
            shaders_[static_cast<size_t>(each)] = getPlantShaders(geometry_.scenes().effects(), kind, each);
        fog_ = fog;
    }
    return shaders_[static_cast<size_t>(pass)];
}

// Its light

template <typename Transformer, typename Animator>
void CGeometryDetailedObject<Transformer, Animator>::updatePlantColors() {
    // Works from channelColors_, so ChannelWatch::refresh stores all new colours before it calls
    // this.
    plants_->updateColors(channelColors_);
    hasNewLight_ = false;
}

// Also comes before the first frame in a scene: until then, light may still be baked.
template <typename Transformer, typename Animator>
void CGeometryDetailedObject<Transformer, Animator>::lightsChanged(const ReceivedLights& lights) {
    // There is no watch outside a scene, hence the test.
    if (channelWatch_) channelWatch_->refresh();
    suns_.clear();
    // Only directional lights are kept, as setConstants adds one light value for all plants at
    // once. Other dynamic lights have no effect here.
    for (const CLightImplDynamic* light : lights.dynamic)
        if (light->kind() == LightKind::dynamicDirectional) suns_.push_back(light);
}

template <typename Transformer, typename Animator>
void CGeometryDetailedObject<Transformer, Animator>::clearLighting() {
    // Takes away the baked light of all channels and types. Outside a scene there is no receiver
    // to tell about it.
    for (CPlantType& type : plants_->types()) type.lights.clear();
    hasNewLight_ = true;
    if (lightReceiver_) lightReceiver_->setLightsChanged();
}

template <typename Transformer, typename Animator>
bool CGeometryDetailedObject<Transformer, Animator>::bakeLight(ILightmapBuilderScene* scene, uint32_t channel,
                                                               float gatherRadius, IGeneric* importData,
                                                               IProgressCallback* progress) {
    // Light is gathered slightly above the ground along the plant's normal, so that the surface
    // the plant stands on does not get in the way: a plant at height 2 on level ground is lit at
    // 2.05.
    constexpr float aboveGround = 0.05f;
    const CImportData* const source = findImportData(importData);
    if (!source) return false;
    std::vector<CPlantType>& types = plants_->types();
    uint64_t plantCount = 0;
    for (const CPlantType& type : types) plantCount += type.plantCount();
    CCountedProgress counted(progress, plantCount);
    // Results are held back until all types are done. If a later type fails, the light stored
    // before remains whole instead of being a mix of old and new.
    std::vector<std::vector<ColorRGB>> baked;
    try {
        for (uint32_t i = 0; i < types.size(); ++i) {
            const std::vector<CVector3> normals = plants_->getNormals(i, *source);
            std::vector<CVector3> positions;
            // Reads a plant for each normal, so getNormals must give no more normals than the type
            // has plants.
            for (size_t plant = 0; plant < normals.size(); ++plant)
                positions.push_back(plants_->plants(i)[plant].position + normals[plant] * aboveGround);
            // emplace_back makes one colour per plant and returns a reference to the new list,
            // which is then filled in place. The cast demands that the scene is a
            // CLightmapBuilderScene.
            static_cast<CLightmapBuilderScene*>(scene)->lightVertexColors(
                channel, baked.emplace_back(normals.size()), positions.data(), normals.data(), gatherRadius);
            counted.countDone(normals.size());
        }
    } catch (const std::exception& error) {
        geometry_.scenes().core().log(std::string("Can't bake light on plants: ") + error.what(), LogLevel::error);
        return false;
    }
    // From here on baked has one list for each type, in the same order, and the lists are moved
    // rather than copied.
    for (size_t i = 0; i < types.size(); ++i) types[i].storeLight(channel, std::move(baked[i]));
    hasNewLight_ = true;
    return true;
}

// The member definitions are visible only in this file, so other files can link just these four
// combinations. A new transformer or animator needs its own lines here.
template class CGeometryDetailedObject<CDOTransformerBent, CDOStaticAnimator>;
template class CGeometryDetailedObject<CDOTransformerBent, CDOLoopAnimator>;
template class CGeometryDetailedObject<CDOTransformerVertical, CDOStaticAnimator>;
template class CGeometryDetailedObject<CDOTransformerVertical, CDOLoopAnimator>;

}  // namespace renderer
