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
    void setMoved();          // its dynamic lights are looked for anew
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
    CMatrix world_, inverseWorld_;
    std::vector<CLightImplDynamic*> lights_;
    bool moved_ = true;
    bool lightsChanged_ = true;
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
    bool dirty_ = true;
};

// Who asks for light in a way of its own, as particles do.
struct ICustomLightReceiver {
    virtual void refresh() = 0;

protected:
    ~ICustomLightReceiver() = default;
};

}  // namespace renderer
