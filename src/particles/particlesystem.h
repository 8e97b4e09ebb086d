#pragma once

#include "particles/emitterdata.h"
#include "particles/particlesystembuilder.h"

namespace renderer {

class Particles;

// A system as it runs. Those that were loaded by name are shared while somebody uses them.
class CParticleSystemData final : public IParticleSystemData {
public:
    // The emitters, made one after the other. Throws ParticleError with the name of the one that failed.
    CParticleSystemData(Particles& particles, const EmitterDescriptions& descriptions, bool privateShaders);

    std::span<const std::unique_ptr<CPSysEmmiterData>> emitters() const { return emitters_; }
    void addReference() { ++references_; }
    void validate(engine::IValidator* validator, IUsageCollector* usage) const;

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void release() override;

private:
    friend class Particles;

    Particles& particles_;
    std::u16string sharedName_;  // empty for one that the host has made
    uint32_t references_ = 1;
    std::vector<std::unique_ptr<CPSysEmmiterData>> emitters_;
};

}  // namespace renderer
