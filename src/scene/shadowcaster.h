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

private:
    friend class CSceneLightRegistry;

    CSceneLightRegistry& registry_;
    CGeomEntity& entity_;
    IShadowCasterCallback& callback_;
    CPrefabShadowsParam parameters_;
    bool changed_ = true;
    CVector3 lightDirection_;  // the light of all lights that reach it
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
