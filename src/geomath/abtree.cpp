/*
 * Answers whether a shape touches a leaf of the tree, and loads and saves the tree in chunks.
 * Queries walk down from reference 0 and narrow the box at each node, so nodes store only two
 * planes instead of a box. They follow references without testing them; that is why a tree that
 * was read is checked before it is handed out.
 */
#include "geomath/abtree.h"

#include "geomath/boxtests.h"
#include "geomath/storedtree.h"

namespace {

// Boxes of inner nodes follow from the tree's own box on the way down.
template <typename Touches>
bool touchesLeaf(const CABTree& tree, uint32_t reference, const CBounds3D& bounds, const Touches& touches) {
    // References count the nodes first and then the leaves. With 3 nodes and 4 leaves, 0 to 2 are
    // nodes, 3 is leaf 0 and 6 is leaf 3. In a tree of a single leaf, reference 0 is that leaf.
    if (reference >= tree.nodes.size()) return touches(tree.leaves[reference - tree.nodes.size()].box);
    if (!touches(aabbFromBounds(bounds))) return false;
    const ABTreeNode& node = tree.nodes[reference];
    // Each child keeps five sides of its parent's box and moves one. The two may overlap, so a
    // miss on the left says nothing about the right.
    CBounds3D left = bounds, right = bounds;
    left.max[node.axis] = node.leftMax;
    right.min[node.axis] = node.rightMin;
    return touchesLeaf(tree, node.children[0], left, touches) || touchesLeaf(tree, node.children[1], right, touches);
}

void checkStoredTree(const CABTree& tree) {
    const size_t nodeCount = tree.nodes.size();
    // A tree in which each node has two children has one leaf more than nodes. Only the empty
    // tree, with none of either, is excepted.
    if (tree.leaves.size() != nodeCount + 1 && nodeCount + tree.leaves.size() > 0) throw read_error();
    StoredTreeCheck check(nodeCount + tree.leaves.size(), CABTree::maxDepth);
    for (size_t i = 0; i < nodeCount; ++i) {
        for (const uint32_t child : tree.nodes[i].children) check.addChild(i, child);
        // The axis picks a component of a vector during queries.
        if (tree.nodes[i].axis > 2) throw read_error();
    }
    // Wide enough for the sum of two 32-bit counts, which could otherwise wrap round to a matching
    // value. It indexes without a range test, so it is used only after the loop that hands the
    // children to the check.
    const auto itemCount = [&](uint32_t child) -> uint64_t {
        return child < nodeCount ? tree.nodes[child].itemCount : tree.leaves[child - nodeCount].itemCount;
    };
    for (const ABTreeNode& node : tree.nodes) {
        if (itemCount(node.children[0]) + itemCount(node.children[1]) != node.itemCount) throw read_error();
    }
}

}  // namespace

bool CABTree::intersectsSphere(const CSphere3D& sphere) const {
    const float squaredRadius = sphere.radius * sphere.radius;
    // Without leaves, reference 0 would point at a leaf that does not exist.
    return !leaves.empty() && touchesLeaf(*this, 0, boundsFromAabb(box), [&](const CAabb3D& part) {
        return sqDistPointAabb(sphere.center, part) <= squaredRadius;
    });
}

bool CABTree::intersectsObb(const CObb3D& obb) const {
    return !leaves.empty() &&
           touchesLeaf(*this, 0, boundsFromAabb(box), [&](const CAabb3D& part) { return testAabbObb(part, obb); });
}

// Three chunks:
//
//      box           centre and half extents, 6 floats; number of nodes, number of leaves
//      nodes         21 bytes each: axis (8 bits), leftMax, rightMin, two children, number of items
//      leaves        28 bytes each: number of items, centre and half extents of the box
//
CABTree CABTree::read(CChunkReader& reader) {
    CABTree tree;
    reader.openChunk();
    tree.box = reader.readValue<CAabb3D>();
    const auto nodeCount = reader.readValue<uint32_t>();
    const auto leafCount = reader.readValue<uint32_t>();
    reader.closeChunk();

    reader.openChunk();
    // Tested before the loop, so that a false count cannot make the list of nodes grow. The
    // product is taken in 64 bits because it can exceed 32.
    reader.requireRemaining(uint64_t{nodeCount} * 21);
    for (uint32_t i = 0; i < nodeCount; ++i) {
        ABTreeNode& node = tree.nodes.emplace_back();
        node.axis = reader.readValue<uint8_t>();
        node.leftMax = reader.readValue<float>();
        node.rightMin = reader.readValue<float>();
        for (uint32_t& child : node.children) child = reader.readValue<uint32_t>();
        node.itemCount = reader.readValue<uint32_t>();
    }
    reader.closeChunk();

    reader.openChunk();
    // Leaves are read as one block, so their layout in memory has to be that of the file: 4 bytes
    // of count and 24 of box.
    static_assert(sizeof(Leaf) == 28);
    tree.leaves = reader.readArray<Leaf>(leafCount);
    reader.closeChunk();

    checkStoredTree(tree);
    return tree;
}

void CABTree::write(CChunkWriter& writer) const {
    writer.beginChunk(0);
    writer.writeValue<CAabb3D>(box);
    writer.writeValue<uint32_t>(static_cast<uint32_t>(nodes.size()));
    writer.writeValue<uint32_t>(static_cast<uint32_t>(leaves.size()));
    writer.endChunk();

    writer.beginChunk(0);
    for (const ABTreeNode& node : nodes) {
        // Field by field, in the order in which read takes them: 1 + 4 + 4 + 8 + 4 = 21 bytes,
        // without padding.
        writer.writeValue<uint8_t>(node.axis);
        writer.writeValue<float>(node.leftMax);
        writer.writeValue<float>(node.rightMin);
        for (const uint32_t child : node.children) writer.writeValue<uint32_t>(child);
        writer.writeValue<uint32_t>(node.itemCount);
    }
    writer.endChunk();

    writer.beginChunk(0);
    writer.writeArray(leaves);
    writer.endChunk();
}
