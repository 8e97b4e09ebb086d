#pragma once

#include "norvane/base.h"

#include <vector>

class CGenFileNode;

namespace renderer {

// Flat faces with any number of corners, as descriptions have them in their "PolyFaces". All errors are an exception
// with what is wrong and where.

using Portals = std::vector<std::vector<CVector3>>;  // the corners of each

// The openings between the rooms of a level. The matrix leads from the world into the level's space.
Portals importPortals(const CGenFileNode& root, const CMatrix& toLevel);

struct PolygonMesh {
    std::vector<CVector3> vertices;
    std::vector<std::vector<uint32_t>> faces;
};

// What encloses a level, in the level's own space.
PolygonMesh importBound(const CGenFileNode& root);

}  // namespace renderer
