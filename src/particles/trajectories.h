#pragma once

#include "particles/particlestate.h"

namespace renderer {

// The lines along which the particles of a state travel.
class CEmmiterTrajectoryData final : public IParticlesSpline {
public:
    CEmmiterTrajectoryData(CParticlesStateBase& state, std::span<const CPSBEmmiterTrajectory::Trajectory> trajectories);

    // By their weights. None where nothing can be born.
    std::optional<uint32_t> choosePath(RandomGenerator& random) const;
    // That of a particle: it has one.
    const PathPolyline& path(uint32_t index) const { return *paths_[index]; }
    void place(ParticleRecord& particle) const;  // in the world, where its cursor stands

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    uint32_t getCount() override { return static_cast<uint32_t>(paths_.size()); }
    void add(uint32_t pointCount, const CVector3* points) override;
    void setWeight(uint32_t index, float weight) override;
    // Particles keep their part of the way; without points, they are gone.
    void set(uint32_t index, uint32_t pointCount, const CVector3* points) override;
    void clear() override;

private:
    void addPath(std::span<const CVector3> points, float weight);
    void removeParticles(uint32_t path);

    CParticlesStateBase& state_;
    std::vector<std::optional<PathPolyline>> paths_;  // none for a line without points
    std::vector<float> weights_;
    float weight_ = 0;
};

}  // namespace renderer
