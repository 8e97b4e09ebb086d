#pragma once

#include "norvane/base.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

// Trees that cut space in two, again and again, always along an axis of the world.
//
// Nodes stand before their left part, that before their right part. References below the number of nodes mean a node,
// all others leaf (reference - nodes); the root is reference 0.
struct ABTreeNode {
    uint32_t itemCount;  // of all leaves below
    uint8_t axis;
    float leftMax;   // where the left part ends along the axis...
    float rightMin;  // ...and where the right one begins: they may overlap
    uint32_t children[2];
};

struct ABTreeLeafRange {
    uint32_t first, count;  // of the items, which lie in the order of the leaves
};

// For items that are only looked up while the module runs.
struct CGenABTree {
    std::vector<ABTreeNode> nodes;
    std::vector<ABTreeLeafRange> leaves;
};

// The first `leftCount` items belong to the left part.
struct ABTreeCut {
    uint8_t axis;
    float leftMax, rightMin;
    size_t leftCount;
};

// Builds a tree over `items`, a std::span, and sorts them by it.
//
//     std::optional<ABTreeCut> cut(items, box, depth)
//
// decides about each part: it puts the items in order for the cut that it returns, or leaves them together. The depth
// of the root is 0.
template <typename Items, typename Cut>
class CGenABTreeBuilder {
public:
    CGenABTreeBuilder(Items items, const CBounds3D& box, Cut cut) : items_(items), cut_(std::move(cut)) {
        add(items, box, 0);
        const auto nodeCount = static_cast<uint32_t>(tree_.nodes.size());
        for (ABTreeNode& node : tree_.nodes) {
            for (uint32_t& child : node.children) {
                if (child & leafFlag) child = nodeCount + (child & ~leafFlag);
            }
        }
    }

    CGenABTree takeTree() { return std::move(tree_); }

private:
    static constexpr uint32_t leafFlag = 1u << 31;  // until the number of nodes is known

    uint32_t add(Items items, const CBounds3D& box, unsigned depth) {
        const auto leaf = static_cast<uint32_t>(tree_.leaves.size());
        const std::optional<ABTreeCut> cut = cut_(items, box, depth);
        if (!cut) {
            tree_.leaves.push_back(
                {static_cast<uint32_t>(items.data() - items_.data()), static_cast<uint32_t>(items.size())});
            return leaf | leafFlag;
        }
        const auto node = static_cast<uint32_t>(tree_.nodes.size());
        tree_.nodes.push_back({0, cut->axis, cut->leftMax, cut->rightMin, {}});
        CBounds3D left = box, right = box;
        left.max[cut->axis] = cut->leftMax;
        right.min[cut->axis] = cut->rightMin;
        const uint32_t children[] = {add(items.first(cut->leftCount), left, depth + 1),
                                     add(items.subspan(cut->leftCount), right, depth + 1)};
        std::ranges::copy(children, tree_.nodes[node].children);
        tree_.nodes[node].itemCount = static_cast<uint32_t>(tree_.leaves.size()) - leaf;
        return node;
    }

    Items items_;
    Cut cut_;
    CGenABTree tree_;
};

template <typename Item, typename Cut>
CGenABTree buildGenABTree(std::span<Item> items, const CBounds3D& box, Cut cut) {
    return CGenABTreeBuilder(items, box, std::move(cut)).takeTree();
}

// Calls `visit` with each leaf that may hold items within the radius, near ones first, until it returns true; tells
// whether it did. For trees whose parts do not overlap.
template <typename Visitor>
bool queryFlatTreeWithinRadius(const CGenABTree& tree, const CVector3& point, float squaredRadius, Visitor&& visit,
                               uint32_t reference = 0) {
    if (reference >= tree.nodes.size()) return visit(tree.leaves[reference - tree.nodes.size()]);
    const ABTreeNode& node = tree.nodes[reference];
    const float distance = point[node.axis] - node.rightMin;
    const uint32_t near = node.children[distance < 0 ? 0 : 1], far = node.children[distance < 0 ? 1 : 0];
    if (queryFlatTreeWithinRadius(tree, point, squaredRadius, visit, near)) return true;
    return squaredRadius >= distance * distance && queryFlatTreeWithinRadius(tree, point, squaredRadius, visit, far);
}
