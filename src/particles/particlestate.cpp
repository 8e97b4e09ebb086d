#include "particles/particlestate.h"

#include "foundation/math.h"
#include "geomath/boxes.h"

namespace renderer {

CParticlesStateBase::CParticlesStateBase(const ParticleProgram& program, bool localSpace)
    : valueCount_(program.valueCount()), localSpace_(localSpace) {
    constexpr size_t usualCount = 50;
    particles_.reserve(usualCount);
    values_.reserve(usualCount * valueCount_);
    program.evaluateEmitter(emitterValues);
}

void CParticlesStateBase::add(uint32_t lifetime) {
    constexpr size_t usualCurves = 4;
    values_.resize(values_.size() + valueCount_);
    ParticleRecord& particle = particles_.emplace_back();
    particle.curves.reserve(usualCurves);
    particle.lifetime = lifetime;
    valuesOf(count() - 1)[0] = static_cast<float>(lifetime);
}

void CParticlesStateBase::remove(uint32_t particle) {
    if (particle + 1 < count()) {
        std::swap(particles_[particle], particles_.back());
        std::copy_n(valuesOf(count() - 1), valueCount_, valuesOf(particle));
    }
    particles_.pop_back();
    values_.resize(values_.size() - valueCount_);
}

void CParticlesStateBase::removeAll() {
    particles_.clear();
    values_.clear();
    setMoved();
}

void CParticlesStateBase::setPlace(const CMatrix& emitterToWorld) {
    emitterToWorld_ = emitterToWorld;
    worldToEmitter_ = invertAffineMatrix(emitterToWorld);
    setMoved();
}

CVector3 CParticlesStateBase::worldPosition(uint32_t particle) const {
    const CVector3& position = particles_[particle].position;
    return localSpace_ ? transformPoint(position, emitterToWorld_) : position;
}

std::optional<CAabb3D> CParticlesStateBase::getBounds(float margin) {
    if (boundsPending_) {
        bounds_.reset();
        if (count() > 0) bounds_ = {particles_[0].position, particles_[0].position};
        for (const ParticleRecord& particle : particles_) {
            bounds_->min = minimum(bounds_->min, particle.position);
            bounds_->max = maximum(bounds_->max, particle.position);
        }
        boundsPending_ = false;
    }
    if (!bounds_) return std::nullopt;
    CAabb3D box = aabbFromBounds(*bounds_);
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
