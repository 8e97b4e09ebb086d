#pragma once

#include "geomath/bsptree.h"

// What lies inside a volume. Trees get deep, so all of these walk in loops.

// Whether a sphere reaches into it.
bool treeSearchSphere(const CBSPTree& tree, const CSphere3D& sphere);

// -1 for a box inside, 0 for one that is partly so, 1 for one outside.
int classifyObbAgainstTree(const CObb3D& box, const CBSPTree& tree);

// Whether some part of a triangle lies outside.
bool triangleLeavesBspVolume(const std::array<CVector3, 3>& corners, const CBSPTree& tree);
