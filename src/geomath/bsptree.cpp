/*
 * Stores a CBSPTree in one chunk and reads it back. The writer puts out counts, nodes and leaves
 * in exactly the order in which the loader takes them, so a change to one needs the same change in
 * the other. Links between nodes are checked last, when both counts and all children are known.
 */
#include "geomath/bsptree.h"

#include "geomath/storedtree.h"

namespace {

struct StoredNode {
    float plane[4];
    int32_t front, back;
};
static_assert(sizeof(StoredNode) == 24 && sizeof(CPlane3D) == 16);

void checkStoredTree(const CBSPTree& tree) {
    StoredTreeCheck check(tree.nodes.size() + tree.leaves.size(), CBSPTree::maxDepth);
    for (size_t i = 0; i < tree.nodes.size(); ++i) {
        // Children share one numbering, nodes first: with 3 nodes and 2 leaves, child 4 is leaf 1.
        for (const int32_t child : {tree.nodes[i].front, tree.nodes[i].back}) {
            if (child != CBSPTree::outside) check.addChild(i, static_cast<uint32_t>(child));
        }
    }
}

}  // namespace

// One chunk: number of nodes, number of leaves; the nodes; for each leaf the number of its planes and the planes.
CBSPTree loadBspTree(CChunkReader& reader) {
    reader.openChunk();
    const auto nodeCount = reader.readValue<uint32_t>();
    const auto leafCount = reader.readValue<uint32_t>();
    // Each leaf takes at least its own count, so 3 nodes and 2 leaves need 3 * 24 + 2 * 4 = 80
    // bytes. In 64 bits the products cannot wrap.
    reader.requireRemaining(uint64_t{nodeCount} * sizeof(StoredNode) + uint64_t{leafCount} * sizeof(uint32_t));
    CBSPTree tree;
    for (const auto& [plane, front, back] : reader.readArray<StoredNode>(nodeCount)) {
        tree.nodes.push_back({{{plane[0], plane[1], plane[2]}, plane[3]}, front, back});
    }
    for (uint32_t i = 0; i < leafCount; ++i) {
        tree.leaves.push_back(reader.readArray<CPlane3D>(reader.readValue<uint32_t>()));
    }
    reader.closeChunk();
    checkStoredTree(tree);
    return tree;
}

void writeBspTree(const CBSPTree& tree, CChunkWriter& writer) {
    writer.beginChunk(0);
    writer.writeValue<uint32_t>(static_cast<uint32_t>(tree.nodes.size()));
    writer.writeValue<uint32_t>(static_cast<uint32_t>(tree.leaves.size()));
    for (const auto& [plane, front, back] : tree.nodes) {
        const auto& [x, y, z] = plane.normal;
        writer.writeValue<StoredNode>({{x, y, z, plane.d}, front, back});
    }
    for (const CBSPTree::Leaf& planes : tree.leaves) {
        writer.writeValue<uint32_t>(static_cast<uint32_t>(planes.size()));
        writer.writeArray(planes);
    }
    writer.endChunk();
}
