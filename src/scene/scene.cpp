#include "scene/scene.h"

#include "core/core.h"
#include "foundation/errors.h"
#include "scene/scenes.h"
#include "textures/textures.h"

#include <algorithm>

namespace renderer {

namespace {

// Takes one object out of a list whose members know their places.
template <typename Object>
void eraseNumbered(std::vector<Object*>& list, uint32_t index, uint32_t Object::*place) {
    list.erase(list.begin() + index);
    for (size_t i = index; i < list.size(); ++i) list[i]->*place = static_cast<uint32_t>(i);
}

CGeometryImpl& implementationOf(IBase& geometry) {
    return *queryInterface<CGeometryImpl>(&geometry);
}

}  // namespace

CScene::CScene(Scenes& scenes) : scenes_(scenes), skyBox_(scenes.core()) {
    scenes_.core().addCallback(this);
}

CScene::~CScene() {
    scenes_.core().removeCallback(this);
    while (!geometries_.empty()) {  // from the back, where nothing has to move up
        CGeometryImpl* const geometry = geometries_.back().geometry;
        geometry->leaveScene();
        delete geometry;
    }
    for (CLightImpl* light : lights_.lights()) {
        lights_.removeLight(*light);
        delete light;
    }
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
    const auto found =
        std::ranges::find(geometries_, identifier, [](const Entry& entry) { return entry.geometry->identifier(); });
    return found == geometries_.end() ? -1 : static_cast<int32_t>(found - geometries_.begin());
}

bool CScene::addGeometry(IBase* object, Layer layer) {
    CGeometryImpl& geometry = implementationOf(*object);
    if (geometry.scene_) return false;
    if (layer == foreground && !geometry.supportsForeground()) return false;
    if (layer == background && !geometry.supportsBackground()) return false;
    geometry.sceneIndex_ = getGeometryCount();
    geometry.layer_ = layer;
    geometries_.push_back({&geometry, layer});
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

void CScene::removeGeometryEntry(CGeometryImpl& geometry) {
    geometries_.erase(geometries_.begin() + geometry.sceneIndex_);
    for (size_t i = geometry.sceneIndex_; i < geometries_.size(); ++i)
        geometries_[i].geometry->sceneIndex_ = static_cast<uint32_t>(i);
    geometry.scene_ = nullptr;
}

// Lights

void CScene::addLight(ILight* light) {
    CLightImpl& implementation = *queryInterface<CLightImpl>(light);
    if (implementation.scene_ == this) return;
    if (implementation.scene_) implementation.scene_->removeLight(light);
    implementation.scene_ = this;
    lights_.addLight(implementation);
}

void CScene::removeLight(ILight* light) {
    CLightImpl& implementation = *queryInterface<CLightImpl>(light);
    if (implementation.scene_ != this) return;
    implementation.scene_ = nullptr;
    lights_.removeLight(implementation);
}

void CScene::setLightingGrid(ILightingGrid* grid) {
    lights_.setGrid(static_cast<CLightingGrid*>(grid));
}

void CScene::getChannelColor(uint32_t channel, ColorRGB* color) {
    *color = channel < channelCount ? lights_.channelColor(channel) : ColorRGB{};
}

void CScene::setChannelColor(uint32_t channel, const ColorRGB& color) {
    if (channel < channelCount) lights_.setChannelColor(channel, color);
}

// Places

void CScene::addEntity(CGeomEntity& entity) {
    entity.index_ = static_cast<uint32_t>(entities_.size());
    entities_.push_back(&entity);
    for (CLevelInfo* level : levels_) level->addEntitySlot();
    placementPending_ = true;
}

void CScene::removeEntity(CGeomEntity& entity) {
    for (CLevelInfo* level : levels_) level->removeEntitySlot(entity);
    if (entity.outside_) std::erase(outside_, &entity);
    eraseNumbered(entities_, entity.index_, &CGeomEntity::index_);
}

void CScene::addLevel(CLevelInfo& level) {
    level.index_ = static_cast<uint32_t>(levels_.size());
    levels_.push_back(&level);
    visibility_.addLevel(level);
    levelsChanged();
}

void CScene::removeLevel(CLevelInfo& level) {
    visibility_.removeLevel(level);
    eraseNumbered(levels_, level.index_, &CLevelInfo::index_);
    levelsChanged();
}

void CScene::levelsChanged() {
    for (CGeomEntity* entity : entities_) entity->placed_ = false;
    placementPending_ = true;
    if (levelListener_) levelListener_->onLevelsChanged();
}

void CScene::updateFrame() {
    lights_.refresh();
    if (!placementPending_) return;
    placementPending_ = false;
    for (CGeomEntity* entity : entities_) {
        if (entity->placed_) continue;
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

ISceneView* CScene::createView(ITargetSurface*, const HdrSettings*, IErrorSink* sink) {
    reportError(sink, std::runtime_error("views are not available in this version"));
    return nullptr;
}

void CScene::advanceTime(uint32_t nanoseconds) {
    if (rBufferTexture_) rBufferTexture_->advance(nanoseconds);
    skyBox_.advance(nanoseconds);
}

}  // namespace renderer
