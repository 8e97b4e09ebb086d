/*
 * Declares the running form of an emitter, which holds shaders, textures and simulation, while
 * what changes with time lies in states. Several states can thus share one object. A state has to
 * come from createState() of the object that it is passed to, since its values and textures are
 * laid out there.
 */
#pragma once

#include "particles/emitterdata.h"

namespace renderer {

class Particles;

// An emitter that was made of its description, with its shaders and textures.
class CPSysEmmiterStdData final : public CPSysEmmiterData {
public:
    // Throws what is wrong with the description or its shaders.
    CPSysEmmiterStdData(Particles& particles, const CPSBEmmiterImpl& description, bool privateShaders);

    const std::u16string& name() const override { return name_; }
    CMatrix placement() const override { return placement_; }
    uint32_t startupTime() const override { return startupTime_; }
    int32_t findParameter(const std::string& name) const override;
    std::optional<Parameter> parameter(int32_t index) const override;

    std::unique_ptr<CParticlesStateBase> createState() const override;
    std::unique_ptr<CPSysEmmiterRenderer> createRenderer(CParticlesStateBase& state) const override;
    std::unique_ptr<CPSysEmmiterRenderer> createRBufferRenderer(CParticlesStateBase& state) const override;

    void update(CParticlesStateBase& state, uint32_t microseconds) const override;
    void restart(CParticlesStateBase& state) const override { simulation_->restart(state); }

    std::optional<CAabb3D> getBounds(CParticlesStateBase& state) const override;
    std::optional<CAabb3D> getLightingBounds(CParticlesStateBase& state) const override;
    void getLightingPoints(CParticlesStateBase& state, std::vector<CVector3>& points) const override;
    void setLighting(CParticlesStateBase& state, std::span<const ColorRGB> colors) const override;

    IParticlesCustomShapes* getCustomShapes(CParticlesStateBase& state) const override {
        return state.getCustomShapes();
    }
    IParticlesSpline* getSpline(CParticlesStateBase& state) const override { return state.getSpline(); }

    void validate(engine::IValidator* validator, IUsageCollector* usage) const override;

private:
    // Asks the simulation's program, which was made with the answer of both shaders; so this needs
    // simulation_ to be set.
    bool isLit() const { return simulation_->program().isLit(); }

    // Only referred to, for making renderers and for validate(), so it has to outlive this object.
    Particles& particles_;
    const std::u16string name_;
    // Where the emitter starts in its geometry. CGeometryParticles copies it and lets hosts move
    // the copy.
    const CMatrix placement_;
    const uint32_t startupTime_;
    const float boundsMargin_;
    const bool sorted_;
    // In the order of textures_, kept because validate() asks the library by identifier.
    std::vector<uint64_t> textureIds_;
    std::vector<TexturePtr> textures_;
    std::shared_ptr<const CPSysShader> shader_, rBufferShader_;
    std::unique_ptr<const ParticleSimulation> simulation_;
    // Empty where the pass has no shader. Declared last, so that they are destroyed before the
    // shaders and the simulation they were made from.
    std::optional<ShaderData> data_, rBufferData_;
};

}  // namespace renderer
