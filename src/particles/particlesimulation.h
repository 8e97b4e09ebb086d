#pragma once

#include "particles/particlestate.h"

namespace renderer {

// How the particles of an emitter are born, move and die. Knows nothing of drawing; many places share it.
class ParticleSimulation {
public:
    virtual ~ParticleSimulation() = default;

    virtual std::unique_ptr<CParticlesStateBase> createState() const = 0;
    virtual void update(CParticlesStateBase& state, uint32_t microseconds) const = 0;
    virtual void restart(CParticlesStateBase& state) const = 0;  // the next particle comes after one period

    // What shaders know as "Velocity", in the world, of particles that fly, or as "Tangent", in the space of their
    // emitter, of those on a path.
    virtual const char* headingName() const = 0;
    virtual CVector3 heading(const CParticlesStateBase& state, uint32_t particle) const = 0;

    const ParticleProgram& program() const { return program_; }

protected:
    ParticleSimulation(const CPSBEmmiterImpl& description, bool isLit) : program_(description, isLit) {}

    const ParticleProgram program_;
};

// Throws ParticleError with the text that cannot be understood. Lit particles have room for the colour of their light.
std::unique_ptr<const ParticleSimulation> createSimulation(const CPSBEmmiterImpl& description, bool isLit);

}  // namespace renderer
