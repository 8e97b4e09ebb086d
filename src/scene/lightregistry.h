#pragma once

#include "lighting/lightinggrid.h"
#include "scene/lightimpl.h"
#include "scene/sceneobjects.h"

#include <array>
#include <memory>
#include <unordered_map>
#include <vector>

struct CABTree;

namespace renderer {

class CSceneLightRegistry;
class CShadowCaster;

// An object that is lit. It tells the registry where it is; the registry tells it which lights reach it.
class CLightReceiverRecord {
public:
    // Lights are tested against the entity's box.
    CLightReceiverRecord(CSceneLightRegistry& registry, CGeomEntity& entity, ILightReceiverCallback& callback);
    // Against the leaves of its tree, which outlives it.
    CLightReceiverRecord(CSceneLightRegistry& registry, CGeomEntity& entity, ILightReceiverCallback& callback,
                         const CABTree& tree, const CMatrix& world);
    ~CLightReceiverRecord();
    CLightReceiverRecord(const CLightReceiverRecord&) = delete;
    CLightReceiverRecord& operator=(const CLightReceiverRecord&) = delete;

    void setTransform(const CMatrix& world);
    void setMoved();          // its entity has another box
    void setLightsChanged();  // its callback is told anew, as when it has a new material

    bool intersectsSphere(const CVector3& center, float radius) const;
    bool intersectsObb(const CObb3D& box) const;

    ILightReceiverCallback& callback() const { return callback_; }
    CGeomEntity& entity() const { return entity_; }

private:
    friend class CSceneLightRegistry;

    CSceneLightRegistry& registry_;
    CGeomEntity& entity_;
    ILightReceiverCallback& callback_;
    const CABTree* tree_ = nullptr;
    CMatrix world_, inverseWorld_;  // of the tree
    std::vector<CLightImplDynamic*> lights_;
    bool moved_ = true;          // its dynamic lights are looked for anew
    bool lightsChanged_ = true;  // its callback is told
};

// An object that moves: it takes its light from the lighting grid.
class CDynamicLightReceiver {
public:
    struct Light {
        CLightImpl* light;
        ColorRGB weight;
    };

    // The box, in the object's space, is where light is taken from.
    CDynamicLightReceiver(CSceneLightRegistry& registry, CLightReceiverRecord& owner, const CAabb3D& box,
                          const CMatrix& world);
    ~CDynamicLightReceiver();
    CDynamicLightReceiver(const CDynamicLightReceiver&) = delete;
    CDynamicLightReceiver& operator=(const CDynamicLightReceiver&) = delete;

    void setTransform(const CMatrix& world);
    const CObb3D& worldBox() const { return worldBox_; }
    const ColorRGB& ambient() const { return ambient_; }
    std::span<const Light> lights() const { return lights_; }

private:
    friend class CSceneLightRegistry;

    CSceneLightRegistry& registry_;
    CLightReceiverRecord& owner_;
    CAabb3D box_;
    CMatrix world_;
    CObb3D worldBox_;
    ColorRGB ambient_;
    std::vector<Light> lights_;
    bool moved_ = true;
};

// Code that asks for light in a way of its own, as particles do.
struct ICustomLightReceiver {
    virtual void refresh() = 0;

protected:
    ~ICustomLightReceiver() = default;
};

// Which lights reach which objects of a scene. Lights and geometry only say what has changed; the work is done once a
// frame, and only for what did.
class CSceneLightRegistry {
public:
    explicit CSceneLightRegistry(CScene& scene);
    ~CSceneLightRegistry();
    CSceneLightRegistry(const CSceneLightRegistry&) = delete;
    CSceneLightRegistry& operator=(const CSceneLightRegistry&) = delete;

    CScene& scene() const { return scene_; }

    void addLight(CLightImpl& light);
    void removeLight(CLightImpl& light);
    std::vector<CLightImpl*> lights() const;

    // What the scene says of all light has changed: everybody is told anew.
    void flagLightsChanged();
    // A concern of what moves alone, unless other channels shine now.
    void staticLightChanged();
    void dynamicLightChanged(CLightImplDynamic& light);

    const ColorRGB& ambientColor() const { return ambientColor_; }
    void setAmbientColor(const ColorRGB& color);
    const ColorRGB& channelColor(uint32_t channel) const { return channelColors_.at(channel); }
    void setChannelColor(uint32_t channel, const ColorRGB& color);
    uint32_t activeMask() const { return activeMask_; }  // channels with an enabled light; always channel 0

    CLightingGrid* grid() const { return grid_.get(); }
    void setGrid(CLightingGrid* grid);  // owned from now on
    // The scene's light for each of the grid's, null for one that is not there.
    std::span<CLightImpl* const> gridLights() const { return gridLights_; }
    // What the grid knows of the light in a box of the world: what has bounced, and the lights that reach into it.
    void addGridLight(const CObb3D& box, ColorRGB& ambient, std::vector<CDynamicLightReceiver::Light>& lights);

    void addCustomReceiver(ICustomLightReceiver& receiver);
    void removeCustomReceiver(ICustomLightReceiver& receiver);

    // In the order in which they came.
    std::span<CLightReceiverRecord* const> receivers() const { return receivers_; }
    std::span<CShadowCaster* const> shadowCasters() const { return casters_; }

    // Tells all receivers what has changed for them. Once a frame.
    void refresh();

private:
    friend class CLightReceiverRecord;
    friend class CDynamicLightReceiver;
    friend class CShadowCaster;

    // A dynamic light and what it reaches: each of these has it among its lights.
    struct DynamicLight {
        CLightImplDynamic* light;
        std::vector<CLightReceiverRecord*> receivers;
        bool changed;
    };

    void add(CLightReceiverRecord& receiver);
    void remove(CLightReceiverRecord& receiver);
    DynamicLight& find(const CLightImplDynamic& light);
    bool isActive(uint32_t channel) const;
    void resolveGridLights();

    // The steps of `refresh`.
    void updateStaticLights();
    void findActiveChannels();
    void findUniformLights();
    void findDynamicLights();
    void updateDynamicLights(CLightReceiverRecord& receiver);
    void lightMovedObjects();
    void tellReceivers();

    void tell(CLightReceiverRecord& receiver);

    CScene& scene_;
    std::vector<CLightImpl*> lights_;
    std::vector<DynamicLight> dynamicLights_;
    ColorRGB ambientColor_;
    std::array<ColorRGB, 32> channelColors_;
    uint32_t activeMask_ = 1;
    std::vector<uint32_t> activeChannels_;
    std::unique_ptr<CLightingGrid> grid_;
    std::vector<CLightImpl*> gridLights_;
    std::vector<CDynamicLightReceiver::Light> uniformLights_;  // the same for all that moves
    std::vector<CLightReceiverRecord*> receivers_;
    std::vector<CDynamicLightReceiver*> dynamicReceivers_;
    std::vector<ICustomLightReceiver*> customReceivers_;
    std::vector<CShadowCaster*> casters_;
    LightingGridQuery gridQuery_;

    // What has changed since the last `refresh`.
    bool lightsChanged_ = true;      // for everybody
    bool staticChanged_ = true;      // for all that moves
    bool receiversChanged_ = false;  // for those that say so
};

}  // namespace renderer
