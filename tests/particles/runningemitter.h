/*
 * Runs the simulation of one emitter description with a state of its own, for tests that need no
 * scene; the readers look at particle 0, so advance() must have borne one first.
 */
#pragma once

#include "particles/particlesimulation.h"

// An emitter at work, in a place of its own.
struct RunningEmitter {
    template <typename Description>
    explicit RunningEmitter(const Description& description, bool isLit = false)
        : simulation(renderer::createSimulation(description, isLit)), state(simulation->createState()) {}

    void advance(uint32_t microseconds) { simulation->update(*state, microseconds); }

    // Of the first particle
    renderer::ParticleRecord& particle() { return state->particles()[0]; }
    CVector3 position() const { return state->worldPosition(0); }
    CVector3 heading() const { return simulation->heading(*state, 0); }
    // A particle's values begin with those of the simulation; the description's own parameters
    // follow from firstParameter() on.
    float parameter(uint32_t index) const { return state->valuesOf(0)[simulation->program().firstParameter() + index]; }

    std::unique_ptr<const renderer::ParticleSimulation> simulation;
    std::unique_ptr<renderer::CParticlesStateBase> state;
};
