#pragma once

#include "growth.h"

#include <array>

// A mesh on its way into a description, as hosts import them.
struct MeshSource {
    struct Vertex {
        CVector3 position;
        CVector2 coordinates;
        CVector3 normal = {0, 1, 0};
    };

    std::string describe(const std::string& texture) const;

    std::vector<Vertex> vertices;
    std::vector<std::array<uint32_t, 3>> faces;  // clockwise, seen from their front
};

MeshSource shapePlant(const Plant& plant, const Growth& growth);
