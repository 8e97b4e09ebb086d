/*
 * Holds the lines of one particle state with their weights, and keeps the particles in step when
 * the host changes a line. Each particle stores the number of its line and a cursor on it. Lines
 * and weights therefore share their numbering, and a particle must never be left on a line without
 * points, since path() reads it unchecked.
 */
#include "particles/trajectories.h"

#include "foundation/math.h"

#include <numeric>

namespace renderer {

CEmmiterTrajectoryData::CEmmiterTrajectoryData(CParticlesStateBase& state,
                                               std::span<const CPSBEmmiterTrajectory::Trajectory> trajectories)
    : state_(state) {
    for (const auto& [points, weight] : trajectories) addPath(points, weight);
}

void CEmmiterTrajectoryData::addPath(std::span<const CVector3> points, float weight) {
    // A line without points still takes a number, so that paths_ and weights_ stay in step.
    std::optional<PathPolyline>& path = paths_.emplace_back();
    if (!points.empty()) path.emplace(std::vector(points.begin(), points.end()));
    weights_.push_back(weight);
    weight_ = std::accumulate(weights_.begin(), weights_.end(), 0.0f);
}

std::optional<uint32_t> CEmmiterTrajectoryData::choosePath(RandomGenerator& random) const {
    if (weight_ == 0) return std::nullopt;
    // With weights 1 and 3, a random 0.5 gives 2 of 4, which lies in the second part. A single
    // line draws no random number.
    const size_t chosen = paths_.size() == 1 ? 0 : findPart(weights_, weight_ * randomUnitFloat(random));
    // A line without points keeps its share of the weight; when it is chosen, nothing is born.
    return paths_[chosen] ? std::optional(static_cast<uint32_t>(chosen)) : std::nullopt;
}

void CEmmiterTrajectoryData::place(ParticleRecord& particle) const {
    particle.position = transformPoint(path(particle.path).pointAt(particle.cursor), state_.emitterToWorld());
}

void CEmmiterTrajectoryData::add(uint32_t pointCount, const CVector3* points) {
    addPath({points, pointCount}, 1);
}

void CEmmiterTrajectoryData::setWeight(uint32_t index, float weight) {
    weights_[index] = weight;
    weight_ = std::accumulate(weights_.begin(), weights_.end(), 0.0f);
}

void CEmmiterTrajectoryData::set(uint32_t index, uint32_t pointCount, const CVector3* points) {
    if (pointCount == 0) {
        // Before the line goes, as its particles would be left without one.
        removeParticles(index);
        paths_[index].reset();
        return;
    }
    PathPolyline newPath({points, points + pointCount});
    if (const std::optional<PathPolyline>& oldPath = paths_[index]) {
        // A particle 3 along a line of 10 gets to 6 on one of 20. The 1 avoids a division by zero.
        const float ratio = oldPath->length() == 0 ? 1 : newPath.length() / oldPath->length();
        for (ParticleRecord& particle : state_.particles()) {
            if (particle.path != index) continue;
            const float distance = oldPath->distanceOf(particle.cursor);
            // The old cursor means nothing on the new line, so the way is walked from its
            // beginning.
            particle.cursor = {};
            newPath.advance(particle.cursor, distance * ratio);
        }
    }
    // Only now, as the old line was needed to measure distances; place() below reads the new one.
    paths_[index] = std::move(newPath);
    for (ParticleRecord& particle : state_.particles()) {
        if (particle.path == index) place(particle);
    }
    state_.setMoved();
}

void CEmmiterTrajectoryData::clear() {
    state_.removeAll();
    paths_.clear();
    weights_.clear();
    weight_ = 0;
}

void CEmmiterTrajectoryData::removeParticles(uint32_t path) {
    // From the back, because remove() fills the gap with the last particle, which has been looked
    // at by then.
    for (uint32_t i = state_.count(); i-- > 0;) {
        if (state_.particles()[i].path == path) state_.remove(i);
    }
    state_.setMoved();
}

}  // namespace renderer
