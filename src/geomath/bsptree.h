#pragma once

#include "foundation/chunks.h"
#include "geomath/boxes.h"

// The space inside a closed surface, cut into convex cells. The walk to a cell starts at child 0; a tree without nodes
// and leaves has nothing inside.
struct CBSPTree {
    static constexpr int32_t outside = -1;
    static constexpr uint16_t maxDepth = 16384;  // volumes that are almost convex get as deep as they have faces

    // A child is a node, or nodes.size() + the number of a leaf, or `outside`.
    struct Node {
        CPlane3D plane;
        int32_t front, back;
    };
    using Leaf = std::vector<CPlane3D>;  // inside is what lies behind all of them: everything, if there are none

    std::vector<Node> nodes;
    std::vector<Leaf> leaves;
};

CBSPTree loadBspTree(CChunkReader& reader);
void writeBspTree(const CBSPTree& tree, CChunkWriter& writer);

struct CBSPVolume {
    float tolerance = 0.001f;  // points so near to a plane count as on it
    CBSPTree tree;
};

// The faces are flat, convex or not, each a list of vertices, and face out of the volume. Faces without area are left
// out. Throws std::runtime_error for one that is not flat to 1/200 of a unit, or has a vertex that is not there or not
// finite, for a concave one with more than 500 corners, and for faces that cross each other all over.
CBSPVolume buildBspVolume(std::span<const CVector3> vertices, std::span<const std::span<const uint32_t>> faces);
