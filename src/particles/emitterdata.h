#pragma once

#include "particles/particlerenderer.h"

#include <vector>

namespace renderer {

// An emitter as it runs: what its description says, made ready. Many places share it; each has a state and renderers.
class CPSysEmmiterData {
public:
    struct Parameter {
        ParticleValueType type;
        uint32_t index;  // of its first float
    };

    virtual ~CPSysEmmiterData() = default;

    virtual const std::u16string& name() const = 0;
    virtual CMatrix placement() const = 0;                             // in the system
    virtual uint32_t startupTime() const = 0;                          // milliseconds
    virtual int32_t findParameter(const std::string& name) const = 0;  // of the emitter; -1 when there is none
    virtual std::optional<Parameter> parameter(int32_t index) const = 0;

    virtual std::unique_ptr<CParticlesStateBase> createState() const = 0;
    virtual std::unique_ptr<CPSysEmmiterRenderer> createRenderer(
        CParticlesStateBase& state) const = 0;  // null: no shader
    virtual std::unique_ptr<CPSysEmmiterRenderer> createRBufferRenderer(CParticlesStateBase& state) const = 0;

    virtual void update(CParticlesStateBase& state, uint32_t microseconds) const = 0;
    virtual void restart(CParticlesStateBase& state) const = 0;

    // In the world; none without particles.
    virtual std::optional<CAabb3D> getBounds(CParticlesStateBase& state) const = 0;
    // Lit particles take a colour each, at their places in the world. Others have no points.
    virtual std::optional<CAabb3D> getLightingBounds(CParticlesStateBase& state) const = 0;
    virtual void getLightingPoints(CParticlesStateBase& state, std::vector<CVector3>& points) const = 0;
    virtual void setLighting(CParticlesStateBase& state, std::span<const ColorRGB> colors) const = 0;

    virtual IParticlesCustomShapes* getCustomShapes(CParticlesStateBase& state) const = 0;
    virtual IParticlesSpline* getSpline(CParticlesStateBase& state) const = 0;

    virtual void validate(engine::IValidator* validator, IUsageCollector* usage) const = 0;
};

}  // namespace renderer
