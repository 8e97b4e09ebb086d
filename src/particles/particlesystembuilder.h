#pragma once

#include "particles/emitterdescription.h"

#include <functional>

namespace renderer {

using EmitterDescriptions = std::vector<std::unique_ptr<CPSBEmmiterImpl>>;

// A system as it is edited and stored.
//
// Its file is one chunk with the number of emitters and the emitters; each begins with a byte that tells its kind.
class CParticleSystemBuilder final : public IParticleSystemBuilder {
public:
    // Makes emitters run. Throws what is wrong with them.
    using CreateData = std::function<IParticleSystemData*(const EmitterDescriptions& emitters, bool privateShaders)>;

    explicit CParticleSystemBuilder(CreateData createData) : createData_(std::move(createData)) {}
    CParticleSystemBuilder(std::string_view file, CreateData createData);

    const EmitterDescriptions& emitters() const { return emitters_; }

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    uint32_t getEmitterCount() override { return static_cast<uint32_t>(emitters_.size()); }
    IPSBEmmiter* getEmitter(uint32_t index) override { return &emitters_[index]->asInterface(); }
    IPSBEmmiterSimple* addSimpleEmitter() override;
    IPSBEmmiterTrajectory* addTrajectoryEmitter() override;
    IPSBEmmiter* loadEmitter(IReadStream* stream, IErrorSink* sink) override;
    void removeEmitter(uint32_t index) override { emitters_.erase(emitters_.begin() + index); }
    void moveEmitter(uint32_t from, uint32_t to) override;
    IPSBEmmiter* duplicateEmitter(uint32_t index) override;
    IParticleSystemData* createParticleSystemData(bool privateShaders, IErrorSink* sink) override;
    bool save(IWOStream* stream, IErrorSink* sink) override;

private:
    IPSBEmmiter* appendEmitter(IReadStream& record);

    CreateData createData_;
    EmitterDescriptions emitters_;
};

}  // namespace renderer
