#pragma once

#include "norvane/host.h"

#include <optional>
#include <vector>

namespace host {

// The solid things of a small world, which sparks and drops bounce off:
//
//     host::Collider solids;
//     solids.ground = 0;
//     solids.boxes.push_back({{2, 0.5f, 0}, {0.5f, 0.5f, 0.5f}});
//     fire->setCollider(&solids);
//
// A game that has physics asks them instead.
class Collider final : public IParticleCollider {
public:
    void* query(uint32_t) override { return nullptr; }
    // Surfaces are met from outside. What is in a box gets out of it.
    bool findNearest(const CRay3D& ray, float farthest, float* distance, CVector3* normal) override;

    std::optional<float> ground;  // its height
    std::vector<CObb3D> boxes;
};

}  // namespace host
