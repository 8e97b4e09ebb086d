#pragma once

#include "scene/geometryimpl.h"
#include "scene/sceneobjects.h"

#include <array>
#include <memory>
#include <optional>

struct IXmlReaderNode;
struct IXmlWriterNode;

namespace renderer {

class CSceneLightRegistry;
class CVisObjBox;

// Something whose shadow falls on others. The space where that can be stands in the scene as an entity of its own, so
// that a view knows which shadows it can see.
class CShadowCaster {
public:
    CShadowCaster(CSceneLightRegistry& registry, CGeomEntity& entity, IShadowCasterCallback& callback,
                  const CPrefabShadowsParam& parameters);
    ~CShadowCaster();
    CShadowCaster(const CShadowCaster&) = delete;
    CShadowCaster& operator=(const CShadowCaster&) = delete;

    void setParameters(const CPrefabShadowsParam& parameters);
    const CPrefabShadowsParam& parameters() const { return parameters_; }
    void invalidate();  // its box or its lights have changed

    IShadowCasterCallback& callback() const { return callback_; }
    CGeomEntity& entity() const { return entity_; }

    bool isVisible(const CSceneView& view) const;  // the space where its shadow can be
    // How its maps lie; it changes only in the scene's `updateFrame`.
    const ShadowFrame& frame() const { return frame_; }
    float depthRange() const { return depthRange_; }              // in the world, of the whole map
    const CVector2& mapHalfSize() const { return mapHalfSize_; }  // in the world

private:
    friend class CSceneLightRegistry;

    void update();
    CVector3 findLightDirection();

    CSceneLightRegistry& registry_;
    CGeomEntity& entity_;
    IShadowCasterCallback& callback_;
    CPrefabShadowsParam parameters_;
    bool changed_ = true;
    ShadowFrame frame_;
    float depthRange_ = 0;
    CVector2 mapHalfSize_;
    std::unique_ptr<CGeomEntity> volume_;
    std::unique_ptr<CVisObjBox> volumeVisibility_;
};

// The part of a geometry through which the host sets its shadows. The geometry hears of changes.
class CShadowsParams : public IShadowsParams {
public:
    struct Flags {
        bool cast = false, receive = false, occlude = false, self = false;
    };

    explicit CShadowsParams(const Flags& flags) : flags_(flags) {}

    const Flags& flags() const { return flags_; }
    void read(IXmlReaderNode* description);  // the child "Shadows"; what is not there stays
    void write(IXmlWriterNode& description) const;

    bool getCast() final { return flags_.cast; }
    void setCast(bool on) final;
    bool getReceive() final { return flags_.receive; }
    void setReceive(bool on) final;
    bool getSelf() final { return flags_.self; }
    void setSelf(bool on) final;
    bool getOcclude() final { return flags_.occlude; }
    void setOcclude(bool on) final;
    float getSolidLength() final { return getCasterParams().solidLength; }
    void setSolidLength(float length) final;
    float getFadeLength() final { return getCasterParams().fadeLength; }
    void setFadeLength(float length) final;
    float getIntensity() final { return getCasterParams().intensity; }
    void setIntensity(float intensity) final;
    float getDepthBias() final { return getCasterParams().depthBias; }
    void setDepthBias(float bias) final;
    float getResolution() final { return getCasterParams().resolution; }
    void setResolution(float resolution) final;

protected:
    virtual CPrefabShadowsParam& getCasterParams() = 0;
    virtual void castChanged() {}
    virtual void receiveChanged() {}
    virtual void occludeChanged() {}
    virtual void selfChanged() {}
    virtual void casterParamsChanged() {}

private:
    Flags flags_;
};

}  // namespace renderer
