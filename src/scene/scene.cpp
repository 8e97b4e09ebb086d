/*
 * Keeps the lists of what stands in a scene and holds them in step with its views and levels.
 * Lights, flares and scene renders point back to their scene through scene_, which take and
 * dismiss change. Geometry goes on to each view under the index it has here. New entities and
 * changed levels only mark that placement is pending; updateFrame does the placing, once a frame
 * and before visibility is worked out.
 */
#include "scene/scene.h"

#include "core/core.h"
#include "foundation/errors.h"
#include "scene/lensflare.h"
#include "scene/occluders.h"
#include "scene/rootsceneview.h"
#include "scene/scenerender.h"
#include "scene/scenes.h"
#include "textures/textures.h"

#include <algorithm>

namespace renderer {

namespace {

CGeometryImpl& implementationOf(IBase& geometry) {
    return *queryInterface<CGeometryImpl>(&geometry);
}

}  // namespace

// What stands in one scene at a time leaves the one it is in. False when that is this one.
template <typename Object, typename Interface>
bool CScene::take(Object& object, Interface* interface, void (CScene::*remove)(Interface*)) {
    // remove runs on the old scene, so the object is off that scene's lists before this one claims
    // it. An object that is here already gives false, which keeps callers from listing it twice.
    if (object.scene_ == this) return false;
    if (object.scene_) (object.scene_->*remove)(interface);
    object.scene_ = this;
    return true;
}

// False for what is in another scene, or in none.
template <typename Object>
bool CScene::dismiss(Object& object) {
    if (object.scene_ != this) return false;
    object.scene_ = nullptr;
    return true;
}

CScene::CScene(Scenes& scenes) : scenes_(scenes), skyBox_(scenes.core()) {
    scenes_.core().addCallback(this);
}

CScene::~CScene() {
    scenes_.core().removeCallback(this);
    // Nobody is to hear of levels that end along with the geometries below.
    levelListener_ = nullptr;
    while (!geometries_.empty()) {  // from the back, where nothing has to move up
        CGeometryImpl* const geometry = geometries_.back().geometry;
        // This has to take the geometry off geometries_, or the loop would come back to a deleted
        // object.
        geometry->leaveScene();
        delete geometry;
    }
    for (CLightImpl* light : lights_.lights()) {
        lights_.removeLight(*light);
        delete light;
    }
    // These stay the host's, who may end them later.
    for (CLensFlare* flare : lensFlares_) flare->scene_ = nullptr;
    for (CSceneRender* sceneRender : sceneRenders_) sceneRender->scene_ = nullptr;
    // Views come last because geometries that leave are taken out of them too. They are not
    // deleted: each ends by its own release.
    for (CRootSceneView* view : views_) view->leaveScene();
}

void* CScene::query(uint32_t wanted) {
    if (wanted == IScene::id) return static_cast<IScene*>(this);
    if (wanted == ICallback::id) return static_cast<ICallback*>(this);
    return nullptr;
}

void CScene::release() {
    delete this;
}

IRenderer* CScene::getRenderer() {
    return scenes_.core().renderer();
}

// Baked light is in textures: others may have come.
void CScene::notify(uint32_t kind) {
    if (kind == 0) lights_.flagLightsChanged();
}

// Geometry

IGeometry* CScene::getGeometry(uint32_t index) {
    return index < geometries_.size() ? geometries_[index].geometry->getInterface() : nullptr;
}

int32_t CScene::findGeometry(uint32_t identifier) {
    // Of several with the same identifier the first is found. The index holds only until an
    // earlier geometry leaves.
    const auto found =
        std::ranges::find(geometries_, identifier, [](const Entry& entry) { return entry.geometry->identifier(); });
    return found == geometries_.end() ? -1 : static_cast<int32_t>(found - geometries_.begin());
}

bool CScene::addGeometry(IBase* object, Layer layer) {
    CGeometryImpl& geometry = implementationOf(*object);
    // Unlike a light, a geometry is not moved over from another scene: it has to be removed there
    // first.
    if (geometry.scene_) return false;
    if (layer == foreground && !geometry.supportsForeground()) return false;
    if (layer == background && !geometry.supportsBackground()) return false;
    geometry.sceneIndex_ = getGeometryCount();
    geometry.layer_ = layer;
    geometries_.push_back({&geometry, layer});
    // When a view throws, the entry is taken out again and the error goes on to the caller. scene_
    // is set and sceneChanged called only after every view has accepted the geometry.
    try {
        for (CRootSceneView* view : views_) view->addGeometry(geometry);
    } catch (...) {
        removeGeometryEntry(geometry);
        throw;
    }
    geometry.scene_ = this;
    geometry.sceneChanged(nullptr);
    return true;
}

void CScene::removeGeometry(IBase* object) {
    CGeometryImpl& geometry = implementationOf(*object);
    if (geometry.scene_ != this) return;
    removeGeometryEntry(geometry);
    geometry.sceneChanged(this);
}

// The geometry must be in the list, as the search has no other end. Entries only ever move down:
// if seven came and numbers 1 and 2 have left, number 5 is sought from min(5, 4) = 4 and found at
// 3.
void CScene::removeGeometryEntry(CGeometryImpl& geometry) {
    // It stands where it came, or before that when others have left.
    uint32_t index = std::min(geometry.sceneIndex_, getGeometryCount() - 1);
    while (geometries_[index].geometry != &geometry) --index;
    // Before the erase, while the index still means the same geometry here and in the views.
    for (CRootSceneView* view : views_) view->removeGeometry(index);
    geometries_.erase(geometries_.begin() + index);
    geometry.scene_ = nullptr;
}

// Lights

void CScene::addLight(ILight* light) {
    CLightImpl& implementation = *queryInterface<CLightImpl>(light);
    if (take(implementation, light, &CScene::removeLight)) lights_.addLight(implementation);
}

void CScene::removeLight(ILight* light) {
    CLightImpl& implementation = *queryInterface<CLightImpl>(light);
    if (dismiss(implementation)) lights_.removeLight(implementation);
}

void CScene::setLightingGrid(ILightingGrid* grid) {
    lights_.setGrid(static_cast<CLightingGrid*>(grid));
}

void CScene::getChannelColor(uint32_t channel, ColorRGB* color) {
    *color = channel < channelCount ? lights_.channelColor(channel) : ColorRGB{};
}

// Channels 0 to 31 exist. Writing to another does nothing, and reading one gives a default colour.
void CScene::setChannelColor(uint32_t channel, const ColorRGB& color) {
    if (channel < channelCount) lights_.setChannelColor(channel, color);
}

// Occluders

void CScene::addOccluder(IOccluder* occluder) {
    visibility_.addOccluder(static_cast<COccluderObj*>(occluder)->data());
}

void CScene::removeOccluder(IOccluder* occluder) {
    visibility_.removeOccluder(static_cast<COccluderObj*>(occluder)->data());
}

// Places

void CScene::addEntity(CGeomEntity& entity) {
    // One index serves entities_, entityBounds_ and the slots of each level, so all of them must
    // grow and shrink together.
    entity.index_ = static_cast<uint32_t>(entities_.size());
    entities_.push_back(&entity);
    entityBounds_.push_back(aabbFromObb(entity.box()));
    for (CLevelInfo* level : levels_) level->addEntitySlot();
    placementPending_ = true;
}

void CScene::removeEntity(CGeomEntity& entity) {
    // Levels go first, while index_ still names the entity's slot.
    for (CLevelInfo* level : levels_) level->removeEntitySlot(entity);
    // In no particular order: a world has thousands, and drops hundreds of them while people play.
    entities_.back()->index_ = entity.index_;
    // The last entity fills the gap. Of five, removing number 1 gives number 4 the index 1 and
    // copies its bounds there, and then the lists shrink to four. If the entity is itself the
    // last, it is copied onto itself and dropped.
    entityBounds_.set(entity.index_, entityBounds_[entities_.size() - 1]);
    entityBounds_.pop_back();
    entities_[entity.index_] = entities_.back();
    entities_.pop_back();
}

std::span<CGeomEntity* const> CScene::findEntities(const CAabb3D& box) {
    std::array<CPlane3D, 6> outwards;
    for (size_t axis = 0; axis < 3; ++axis) {
        outwards[axis].normal[axis] = 1;
        // The planes face out of the box. With centre 10 and extent 2 on an axis they are x - 12
        // and 8 - x: both are negative at 10, while 13 and 7 each make one of them positive.
        outwards[axis].d = -box.center[axis] - box.extents[axis];
        outwards[axis + 3].normal[axis] = -1;
        outwards[axis + 3].d = box.center[axis] - box.extents[axis];
    }
    // This tests axis-aligned bounds, so a turned entity near the box may be found without truly
    // reaching into it.
    entityBounds_.classify(outwards, entitySides_);
    foundEntities_.clear();
    for (size_t i = 0; i < entities_.size(); ++i)
        if (entitySides_[i] <= 0) foundEntities_.push_back(entities_[i]);
    return foundEntities_;
}

void CScene::addLevel(CLevelInfo& level) {
    level.index_ = static_cast<uint32_t>(levels_.size());
    levels_.push_back(&level);
    visibility_.addLevel(level);
    levelsChanged();
}

void CScene::removeLevel(CLevelInfo& level) {
    visibility_.removeLevel(level);
    levels_.erase(levels_.begin() + level.index_);
    // Levels keep their order, so all behind the gap move down: with number 1 of four gone, 2 and
    // 3 become 1 and 2.
    for (size_t i = level.index_; i < levels_.size(); ++i) levels_[i]->index_ = static_cast<uint32_t>(i);
    levelsChanged();
}

void CScene::levelsChanged() {
    // A new level may take in any entity, and a lost one may have held any, so all are placed
    // afresh.
    for (CGeomEntity* entity : entities_) entity->placed_ = false;
    placementPending_ = true;
}

void CScene::updateFrame() {
    lights_.refresh();
    if (!placementPending_) return;
    // Cleared before the work, so that a change made during placement is kept for the next frame.
    placementPending_ = false;
    for (CGeomEntity* entity : entities_) {
        if (entity->placed_) continue;
        // The &= does not stop early, so each level is asked even after one has taken the entity.
        // Without levels everything counts as outside.
        bool outside = true;
        for (CLevelInfo* level : levels_) outside &= !level->placeEntity(*entity);  // it may reach into several
        entity->setPlaced(outside);
    }
}

// What lies around it all

void CScene::setSkyBoxTexture(uint32_t face, uint64_t texture) {
    if (face < CSkyBox::faceCount) skyBox_.setTexture(face, createTexture(texture));
}

void CScene::setSkyBoxBottom(float extent) {
    skyBox_.setBottom(extent);
}

void CScene::setSkyBoxRotation(float angle) {
    skyBox_.setRotation(angle);
}

void CScene::setFogType(uint32_t type) {
    // Unknown types and the present one change nothing. Any other replaces the parameters, which
    // ends those that getFogParameters gave out before.
    if (type == getFogType() || type > static_cast<uint32_t>(FogType::heightExponential)) return;
    fog_ = {static_cast<FogType>(type), scenes_.effects().fogProvider(type).createParameters()};
    lights_.flagLightsChanged();  // materials have other shaders with it
}

IFogParameters* CScene::getFogParameters() {
    return fog_.values ? &fog_.values->getParameters() : nullptr;
}

uint64_t CScene::getRBufferTexture() {
    return rBufferTexture_ ? rBufferTexture_->getTextureObject()->getLibraryID() : 0;
}

void CScene::setRBufferTexture(uint64_t texture) {
    rBufferTexture_ = createTexture(texture);
}

TextureSourcePtr CScene::createTexture(uint64_t identifier) {
    return identifier ? scenes_.effects().textures().library().getTexture(identifier, true)->createInstance() : nullptr;
}

void CScene::advanceTime(uint32_t nanoseconds) {
    if (rBufferTexture_) rBufferTexture_->advance(nanoseconds);
    skyBox_.advance(nanoseconds);
    for (CLensFlare* flare : lensFlares_) flare->advance(nanoseconds);
}

// Views, and what only they draw

ISceneView* CScene::createView(ITargetSurface* surface, const HdrSettings* hdr, IErrorSink* sink) {
    return orReport(sink, [&]() -> ISceneView* {
        if (!queryInterface<ID3DSurface>(surface)->getDepthSurface())
            throw std::runtime_error("surface has no depth buffer");
        // Room is made first: if the list had to grow after the view was built and failed, nobody
        // would own the view.
        views_.reserve(views_.size() + 1);
        return views_.emplace_back(new CRootSceneView(*this, *surface, hdr));
    });
}

void CScene::addSceneRender(ISceneRender* object) {
    auto& sceneRender = static_cast<CSceneRender&>(*object);
    if (!take(sceneRender, object, &CScene::removeSceneRender)) return;
    // Listed before the views are told, so that they can already find it in the scene.
    sceneRenders_.push_back(&sceneRender);
    for (CRootSceneView* view : views_) view->planarViews().addSceneRender(sceneRender);
}

void CScene::removeSceneRender(ISceneRender* object) {
    auto& sceneRender = static_cast<CSceneRender&>(*object);
    if (!dismiss(sceneRender)) return;
    std::erase(sceneRenders_, &sceneRender);
    for (CRootSceneView* view : views_) view->planarViews().removeSceneRender(sceneRender);
}

void CScene::sceneRenderChanged(CSceneRender& sceneRender) {
    for (CRootSceneView* view : views_) view->planarViews().changeSceneRender(sceneRender);
}

void CScene::addLensFlare(ILensFlare* object) {
    auto& flare = static_cast<CLensFlare&>(*object);
    // No view has to be told: each frame draws the flares from the scene itself.
    if (take(flare, object, &CScene::removeLensFlare)) lensFlares_.push_back(&flare);
}

void CScene::removeLensFlare(ILensFlare* object) {
    auto& flare = static_cast<CLensFlare&>(*object);
    if (dismiss(flare)) std::erase(lensFlares_, &flare);
}

}  // namespace renderer
