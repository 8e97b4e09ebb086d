#pragma once

#include "norvane/geometry.h"
#include "norvane/renderer.h"

#include <string>

// The crate of the sample content, in many places and of many materials: each of these is a prefab of its own, with the
// same shaders and another texture.
class Crates {
public:
    static constexpr size_t materialCount = 20;
    static constexpr float edge = 1;

    // Imports the prefabs, as the tools of a game do.
    explicit Crates(renderer::IRenderer& renderer);

    // For a scene, which ends it. Places are those of the middle.
    renderer::IGeometryRigid* create(const CVector3& place, size_t material) const;
    static CMatrix worldAt(const CVector3& place) {
        return {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {place.x, place.y - edge / 2, place.z}}};
    }

private:
    renderer::IRenderer& renderer_;
};
