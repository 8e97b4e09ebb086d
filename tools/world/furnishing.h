#pragma once

#include "mesh.h"

// Shapes that consist of many small things, each a little different from its neighbours.

namespace shapes {

// Books that fill a board, with their backs to the south. Their texture is a whole picture; see `books` in
// samples/household.cpp.
void addBooks(MeshBuilder& builder, const CBounds3D& space, uint32_t seed);

// The leaves of a tree or a hedge: pictures of twigs that lie around an egg.
struct Crown {
    CBounds3D space;
    float widest = 0.5f;  // at this part of its height
    uint32_t twigs;
    float size;  // of a twig
    uint32_t seed;
};
void addCrown(MeshBuilder& builder, const Crown& crown);

}  // namespace shapes
