/*
 * Keeps the particles of one emitter in three arrays that run in parallel: a record, a row of
 * values and a row of curves for each index. Adding and removing must change all three together.
 * Movement only raises flags, and the bounds are worked out when next asked for.
 */
#include "particles/particlestate.h"

#include "geomath/boxes.h"

namespace renderer {

CParticlesStateBase::CParticlesStateBase(const ParticleProgram& program, bool localSpace)
    : valueCount_(program.valueCount()),
      curveCount_(static_cast<uint32_t>(program.drivenValues().size())),
      localSpace_(localSpace) {
    constexpr size_t usualCount = 50;
    particles_.reserve(usualCount);
    values_.reserve(usualCount * valueCount_);
    curves_.reserve(usualCount * curveCount_);
    program.evaluateEmitter(emitterValues);
}

void CParticlesStateBase::add(uint32_t lifetime) {
    values_.resize(values_.size() + valueCount_);
    curves_.resize(curves_.size() + curveCount_);
    particles_.emplace_back().lifetime = lifetime;
    // The first value of each row is the lifetime in milliseconds; the others start at zero.
    valuesOf(count() - 1)[0] = static_cast<float>(lifetime);
}

void CParticlesStateBase::remove(uint32_t particle) {
    // The last particle fills the hole, so nothing else shifts, but its index changes and the
    // order is not kept.
    if (const uint32_t last = count() - 1; particle < last) {
        particles_[particle] = particles_[last];
        std::copy_n(valuesOf(last), valueCount_, valuesOf(particle));
        std::copy_n(curvesOf(last), curveCount_, curvesOf(particle));
    }
    particles_.pop_back();
    values_.resize(values_.size() - valueCount_);
    curves_.resize(curves_.size() - curveCount_);
}

void CParticlesStateBase::removeAll() {
    particles_.clear();
    values_.clear();
    curves_.clear();
    setMoved();
}

void CParticlesStateBase::setPlace(const CMatrix& emitterToWorld) {
    emitterToWorld_ = emitterToWorld;
    worldToEmitter_ = invertAffineMatrix(emitterToWorld);
    setMoved();
}

std::optional<CAabb3D> CParticlesStateBase::getBounds(float margin) {
    if (boundsPending_) {
        bounds_.reset();
        // Without particles the bounds stay empty, and the loop, which dereferences them, does not
        // run.
        if (count() > 0) bounds_ = {particles_[0].position, particles_[0].position};
        for (const ParticleRecord& particle : particles_) {
            bounds_->min = minimum(bounds_->min, particle.position);
            bounds_->max = maximum(bounds_->max, particle.position);
        }
        boundsPending_ = false;
    }
    if (!bounds_) return std::nullopt;
    CAabb3D box = aabbFromBounds(*bounds_);
    // Added before the transformation, so for local particles the margin is in the emitter's
    // space.
    box.extents += {margin, margin, margin};
    return localSpace_ ? aabbFromObb(transformAabbToObb(emitterToWorld_, box)) : box;
}

void CParticlesStateBase::setMoved() {
    boundsPending_ = true;
    std::ranges::fill(verticesPending, true);
}

void CParticlesStateBase::setValuesChanged() {
    std::ranges::fill(constantsPending, true);
}

}  // namespace renderer
