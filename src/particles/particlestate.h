#pragma once

#include "particles/particlepaths.h"
#include "particles/particleprogram.h"
#include "textures/texturebase.h"

namespace renderer {

struct ParticleRecord {
    struct Curve {
        uint32_t target;   // among the particle's values
        uint32_t elapsed;  // parts of its life since it began
        ParticleCurve curve;
    };

    CVector3 position;        // in emitter space where the emitter keeps its particles there
    uint32_t lifetime = 0;    // milliseconds
    uint64_t lived = 0;       // microseconds
    uint32_t age = 0;         // parts of its life that its values have seen
    uint32_t nextAction = 0;  // of the emitter's program
    std::vector<Curve> curves;

    // Of those that fly
    bool hasBounced = false;
    CVector3 velocity;  // in the world, once it has bounced

    // Of those on a path
    uint32_t path = 0;
    PathCursor cursor;
    float direction = 1;
};

// The particles of one emitter in one place. Made and moved by the emitter's simulation.
class CParticlesStateBase {
public:
    CParticlesStateBase(const ParticleProgram& program, bool localSpace);
    virtual ~CParticlesStateBase() = default;

    // Null where there are none.
    virtual IParticlesCustomShapes* getCustomShapes() = 0;
    virtual IParticlesSpline* getSpline() = 0;

    uint32_t count() const { return static_cast<uint32_t>(particles_.size()); }
    std::span<ParticleRecord> particles() { return particles_; }
    std::span<const ParticleRecord> particles() const { return particles_; }
    float* valuesOf(uint32_t particle) { return &values_[size_t{particle} * valueCount_]; }
    const float* valuesOf(uint32_t particle) const { return &values_[size_t{particle} * valueCount_]; }
    void add(uint32_t lifetime);
    void remove(uint32_t particle);  // the last one takes its number
    void removeAll();

    const CMatrix& emitterToWorld() const { return emitterToWorld_; }
    const CMatrix& worldToEmitter() const { return worldToEmitter_; }
    void setPlace(const CMatrix& emitterToWorld);
    CVector3 worldPosition(uint32_t particle) const;

    // In the world, with some room on all sides; none without particles.
    std::optional<CAabb3D> getBounds(float margin);

    void setMoved();          // buffers and bounds are out of date
    void setValuesChanged();  // those of the emitter: shaders get them anew

    IParticleCollider* collider = nullptr;   // the geometry's, may be null
    std::vector<TextureSourcePtr> textures;  // of the emitter's list, with clocks of their own
    std::vector<float> emitterValues;        // the host may change them
    uint32_t untilBirth = 0;                 // microseconds until the next particle
    bool verticesPending[2] = {true, true};  // of the normal and of the R-buffer pass
    bool constantsPending[2] = {true, true};

private:
    const uint32_t valueCount_;
    const bool localSpace_;
    std::vector<ParticleRecord> particles_;
    std::vector<float> values_;  // of all particles
    CMatrix emitterToWorld_, worldToEmitter_;
    std::optional<CBounds3D> bounds_;  // of the positions
    bool boundsPending_ = true;
};

}  // namespace renderer
