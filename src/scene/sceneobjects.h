#pragma once

#include "effects/shadowreceivers.h"
#include "effects/viewrenderinfo.h"
#include "geomath/boxes.h"

#include <cstdint>
#include <functional>
#include <span>

// What a geometry has in its scene: a place, a part in the lights and in the shadows. The geometry owns these objects;
// each takes itself out of the scene when it ends.

namespace renderer {

class CLightImpl;
class CLightImplDynamic;
class CLightReceiverRecord;
class CScene;
class CSceneView;
class CShadowCaster;
class CVisibilityObject;

// Where something stands. By its box the scene knows which sectors of its levels it touches.
class CGeomEntity {
public:
    // The space of a shadow is outside, too, where what throws it is: that outlives it.
    CGeomEntity(CScene& scene, const CObb3D& box, const CGeomEntity* thrownBy = nullptr);
    ~CGeomEntity();
    CGeomEntity(const CGeomEntity&) = delete;
    CGeomEntity& operator=(const CGeomEntity&) = delete;

    CScene& scene() const { return scene_; }
    const CObb3D& box() const { return box_; }
    // An equal one changes nothing.
    void setBox(const CObb3D& box);

    // Its place in the scene's list, which changes when others leave.
    uint32_t index() const { return index_; }
    bool isPlaced() const { return placed_; }
    bool isOutside() const { return outside_ || (thrownBy_ && thrownBy_->outside_); }  // of all levels
    // The scene finds its place anew before the next frame.
    void requestPlacement();
    // Its place was found by other means.
    void setPlaced(bool outside);

    CVisibilityObject* visibility() const { return visibility_; }
    CLightReceiverRecord* lightReceiver() const { return lightReceiver_; }
    CShadowCaster* shadowCaster() const { return shadowCaster_; }

private:
    friend class CScene;
    friend class CVisibilityObject;
    friend class CLightReceiverRecord;
    friend class CShadowCaster;

    CScene& scene_;
    CObb3D box_;
    const CGeomEntity* const thrownBy_;
    uint32_t index_ = 0;
    bool placed_ = false;
    bool outside_ = false;
    CVisibilityObject* visibility_ = nullptr;
    CLightReceiverRecord* lightReceiver_ = nullptr;
    CShadowCaster* shadowCaster_ = nullptr;
};

// A light receiver in one view, for the shadows that fall on it.
struct ILightReceiverView {
    virtual bool isReceiving() = 0;                        // it is visible there
    virtual bool stopsShadows() { return isReceiving(); }  // for others, also where nobody sees it
    virtual bool isInForeground() = 0;                     // and lies before all that is not
    virtual void setShadowed(bool shadowed) = 0;           // whether the picture of shadows on the screen concerns it
    virtual void drawSecondDepth(CViewRenderInfo& view, const ShadowMapRecord& map) = 0;
    virtual void drawShadow(CViewRenderInfo& view, CShadowReceiverGroup& shadows, bool adds) = 0;

protected:
    ~ILightReceiverView() = default;
};

// The lights that reach a receiver, as the scene's registry tells them.
struct ReceivedLights {
    std::span<CLightImplDynamic* const> dynamic;
    std::span<const uint32_t> activeChannels;  // ascending
    uint32_t activeMask;
};

struct ILightReceiverCallback {
    virtual void lightsChanged(const ReceivedLights& lights) = 0;
    virtual ILightReceiverView* getReceiverView(CSceneView& view) = 0;  // null where it has none
    virtual bool receivesShadowFrom(const CShadowCaster& caster) = 0;
    virtual void ambientChanged() {}
    virtual void lightChanged(CLightImplDynamic&) {}  // one that reaches it has other values

protected:
    ~ILightReceiverCallback() = default;
};

struct IShadowCasterCallback {
    using Enumerator = std::function<void(CLightImpl& light, float weight)>;

    virtual bool castsOnto(const CLightReceiverRecord& receiver) = 0;
    virtual void enumLights(const Enumerator& callback) = 0;
    virtual void drawShadowDepth(CViewRenderInfo& view, const ShadowMapRecord& map) = 0;

protected:
    ~IShadowCasterCallback() = default;
};

}  // namespace renderer
