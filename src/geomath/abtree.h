#pragma once

#include "foundation/chunks.h"
#include "geomath/boxes.h"
#include "geomath/genabtree.h"

// The tree over the faces or plants of a geometry: what is seen, lit or touched is found leaf by leaf. It is saved with
// the geometry.
struct CABTree {
    struct Leaf {
        uint32_t itemCount;
        CAabb3D box;  // around what is in it
    };

    static constexpr uint16_t maxDepth = 4096;

    CAabb3D box;
    std::vector<ABTreeNode> nodes;
    std::vector<Leaf> leaves;

    // Whether the shape touches the box of any leaf.
    bool intersectsSphere(const CSphere3D& sphere) const;
    bool intersectsObb(const CObb3D& obb) const;

    static CABTree read(CChunkReader& reader);
    void write(CChunkWriter& writer) const;
};

// A new tree, and what its leaves hold.
struct FilledABTree {
    CABTree tree;
    std::vector<uint32_t> items;  // numbers of triangles or points, leaf by leaf
    std::vector<ABTreeLeafRange> leaves;

    std::span<const uint32_t> leafItems(size_t leaf) const {
        return std::span(items).subspan(leaves[leaf].first, leaves[leaf].count);
    }
};

// Triangles are given by their bounds. Leaves hold fewer than the threshold, unless too many triangles lie in one
// place.
FilledABTree buildTriangleTree(std::span<const CBounds3D> triangles, size_t leafThreshold = 1000);

// For plants: up to 20 a leaf, or more when they cannot be told apart.
FilledABTree buildPointTree(std::span<const CVector3> points);
