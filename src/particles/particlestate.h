#pragma once

#include "foundation/math.h"
#include "particles/particlepaths.h"
#include "particles/particleprogram.h"
#include "textures/texturebase.h"

namespace renderer {

struct ParticleRecord {
    CVector3 position;           // in emitter space where the emitter keeps its particles there
    uint32_t lifetime = 0;       // milliseconds
    uint64_t lived = 0;          // microseconds
    uint32_t age = 0;            // parts of its life that its values have seen
    uint32_t nextAction = 0;     // of the emitter's program
    uint32_t nextActionAge = 0;  // when it is due

    bool hasBounced = false;  // of those that fly
    int8_t direction = 1;     // of those on a path, -1 for back
    CVector3 velocity;        // in the world, once it has bounced
    uint32_t path = 0;
    PathCursor cursor;
};

// A curve that drives a value of a particle; of the function none when nothing does.
struct RunningCurve {
    uint32_t begun = 0;  // at this age
    ParticleCurve curve;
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
    uint32_t valueCount() const { return valueCount_; }  // of each particle
    uint32_t curveCount() const { return curveCount_; }
    float* valuesOf(uint32_t particle) { return values_.data() + size_t{particle} * valueCount_; }
    const float* valuesOf(uint32_t particle) const { return values_.data() + size_t{particle} * valueCount_; }
    // One for each of the program's driven values.
    RunningCurve* curvesOf(uint32_t particle) { return curves_.data() + size_t{particle} * curveCount_; }
    const RunningCurve* curvesOf(uint32_t particle) const { return curves_.data() + size_t{particle} * curveCount_; }
    void add(uint32_t lifetime);
    void remove(uint32_t particle);  // the last one takes its number
    void removeAll();

    const CMatrix& emitterToWorld() const { return emitterToWorld_; }
    const CMatrix& worldToEmitter() const { return worldToEmitter_; }
    void setPlace(const CMatrix& emitterToWorld);
    CVector3 worldPosition(uint32_t particle) const {
        const CVector3& position = particles_[particle].position;
        return localSpace_ ? transformPoint(position, emitterToWorld_) : position;
    }

    // In the world, with some room on all sides; none without particles.
    std::optional<CAabb3D> getBounds(float margin);

    void setMoved();          // buffers and bounds are out of date
    void setValuesChanged();  // those of the emitter: shaders get them anew

    IParticleCollider* collider = nullptr;   // the geometry's, may be null
    std::vector<TextureSourcePtr> textures;  // of the emitter's list, with clocks of their own
    std::vector<float> emitterValues;        // the host may change them
    uint32_t untilBirth = 0;                 // microseconds until the next particle
    uint64_t work = 0;                       // of all updates, in values that have moved on
    bool verticesPending[2] = {true, true};  // of the normal and of the R-buffer pass
    bool constantsPending[2] = {true, true};

private:
    const uint32_t valueCount_, curveCount_;
    const bool localSpace_;
    std::vector<ParticleRecord> particles_;
    std::vector<float> values_;  // of all particles, as the curves
    std::vector<RunningCurve> curves_;
    CMatrix emitterToWorld_, worldToEmitter_;
    std::optional<CBounds3D> bounds_;  // of the positions
    bool boundsPending_ = true;
};

}  // namespace renderer
