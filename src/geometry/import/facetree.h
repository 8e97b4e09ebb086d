#pragma once

#include "geomath/abtree.h"
#include "geometry/import/importdata.h"

namespace renderer {

// The faces of a geometry as they are drawn: for each material the ranges that can be left out when they are not seen.
using FaceRanges = std::vector<std::vector<FaceRange>>;

struct FaceTree {
    CABTree tree;
    FaceRanges ranges;  // one for each leaf
};

// Builds a tree over all faces and puts those of each material in the order of its leaves. Without faces it has one
// empty leaf.
FaceTree buildFaceTree(CGeomImportData& data);

}  // namespace renderer
