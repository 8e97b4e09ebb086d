#pragma once

#include "effects/fogproviders.h"
#include "scene/geometryimpl.h"
#include "scene/lightregistry.h"
#include "scene/skybox.h"
#include "scene/visibilitysystem.h"

namespace renderer {

class CLensFlare;
class CRootSceneView;
class CSceneRender;
class Scenes;

// What the host fills and its views draw. Geometry finds here what it needs of its surroundings: the entities, lights
// and levels take themselves in and out as they begin and end.
class CScene final : public IScene, public IRenderedScene, public IRenderer::ICallback {
public:
    struct Entry {
        CGeometryImpl* geometry;
        Layer layer;
    };
    struct Fog {
        FogType type = FogType::none;
        std::unique_ptr<CFogParametersImpl> values = {};  // null without fog
    };

    explicit CScene(Scenes& scenes);
    ~CScene() override;

    Scenes& scenes() const { return scenes_; }
    CSceneLightRegistry& lights() { return lights_; }
    CSceneVisibilityData& visibility() { return visibility_; }
    CSkyBox& skyBox() { return skyBox_; }
    const Fog& fog() const { return fog_; }

    std::span<const Entry> geometries() const { return geometries_; }
    std::span<CGeomEntity* const> entities() const { return entities_; }
    // Those that reach into a box of the world, whether anybody sees them or not. Until the next call.
    std::span<CGeomEntity* const> findEntities(const CAabb3D& box);
    std::span<CLevelInfo* const> levels() const { return levels_; }
    std::span<CSceneRender* const> sceneRenders() const { return sceneRenders_; }
    std::span<CLensFlare* const> lensFlares() const { return lensFlares_; }
    std::span<CRootSceneView* const> views() const { return views_; }
    const TextureSourcePtr& rBufferTexture() const { return rBufferTexture_; }  // null without one

    // Everything finds its place and its light. Once a frame, before anybody looks what is visible.
    void updateFrame();

    // What belongs to the scene and to the host at once tells of itself.
    void removeView(CRootSceneView& view) { std::erase(views_, &view); }
    void sceneRenderChanged(CSceneRender& sceneRender);  // its pictures have another form
    // The last step of whatever has changed levels: a host that hears of it may end them.
    void tellOfLevels() const {
        if (levelListener_) levelListener_->onLevelsChanged();
    }

    // IRenderedScene
    ColorRGB getAmbientColor() const override { return lights_.ambientColor(); }
    ColorRGB getChannelColor(uint32_t channel) const override { return lights_.channelColor(channel); }

    // IRenderer::ICallback
    void notify(uint32_t kind) override;

    // IScene
    void* query(uint32_t wanted) override;
    void release() override;
    IRenderer* getRenderer() override;
    uint32_t getGeometryCount() override { return static_cast<uint32_t>(geometries_.size()); }
    IGeometry* getGeometry(uint32_t index) override;
    int32_t findGeometry(uint32_t identifier) override;
    bool addGeometry(IBase* geometry, Layer layer) override;
    void removeGeometry(IBase* geometry) override;
    void addLight(ILight* light) override;
    void removeLight(ILight* light) override;
    void addOccluder(IOccluder* occluder) override;
    void removeOccluder(IOccluder* occluder) override;
    ILightingGrid* getLightingGrid() override { return lights_.grid(); }
    void setLightingGrid(ILightingGrid* grid) override;
    void addSceneRender(ISceneRender* sceneRender) override;
    void removeSceneRender(ISceneRender* sceneRender) override;
    void addLensFlare(ILensFlare* flare) override;
    void removeLensFlare(ILensFlare* flare) override;
    ISceneView* createView(ITargetSurface* surface, const HdrSettings* hdr, IErrorSink* sink) override;
    void advanceTime(uint32_t nanoseconds) override;
    void setLevelListener(ILevelListener* listener) override { levelListener_ = listener; }
    void getAmbientColor(ColorRGB* color) override { *color = lights_.ambientColor(); }
    void setAmbientColor(const ColorRGB& color) override { lights_.setAmbientColor(color); }
    uint32_t getChannelCount() override { return channelCount; }
    void getChannelColor(uint32_t channel, ColorRGB* color) override;
    void setChannelColor(uint32_t channel, const ColorRGB& color) override;
    void setSkyBoxTexture(uint32_t face, uint64_t texture) override;
    void setSkyBoxBottom(float extent) override;
    void setSkyBoxRotation(float angle) override;
    uint32_t getFogType() override { return static_cast<uint32_t>(fog_.type); }
    void setFogType(uint32_t type) override;
    IFogParameters* getFogParameters() override;
    float getShadowFadeStart() override { return shadowFadeStart_; }
    void setShadowFadeStart(float distance) override { shadowFadeStart_ = distance; }
    float getShadowFadeEnd() override { return shadowFadeEnd_; }
    void setShadowFadeEnd(float distance) override { shadowFadeEnd_ = distance; }
    uint64_t getRBufferTexture() override;
    void setRBufferTexture(uint64_t texture) override;

private:
    friend class CGeomEntity;
    friend class CGeometryImpl;
    friend class CLevelInfo;
    friend class CRootSceneView;

    template <typename Object, typename Interface>
    bool take(Object& object, Interface* interface, void (CScene::*remove)(Interface*));
    template <typename Object>
    bool dismiss(Object& object);

    void addEntity(CGeomEntity& entity);
    void removeEntity(CGeomEntity& entity);
    void addLevel(CLevelInfo& level);
    void removeLevel(CLevelInfo& level);
    void levelsChanged();
    void removeGeometryEntry(CGeometryImpl& geometry);
    TextureSourcePtr createTexture(uint64_t identifier);  // null for 0

    static constexpr uint32_t channelCount = 32;

    Scenes& scenes_;
    CSkyBox skyBox_;
    Fog fog_;
    TextureSourcePtr rBufferTexture_;
    float shadowFadeStart_ = 10;
    float shadowFadeEnd_ = 15;
    std::vector<Entry> geometries_;
    std::vector<CGeomEntity*> entities_;
    WorldBoxes entityBounds_;
    std::vector<int8_t> entitySides_;          // while they are looked for
    std::vector<CGeomEntity*> foundEntities_;  // by the last call
    std::vector<CLevelInfo*> levels_;
    std::vector<CSceneRender*> sceneRenders_;
    std::vector<CLensFlare*> lensFlares_;
    std::vector<CRootSceneView*> views_;
    bool placementPending_ = false;
    ILevelListener* levelListener_ = nullptr;
    CSceneVisibilityData visibility_;
    CSceneLightRegistry lights_{*this};
};

}  // namespace renderer
