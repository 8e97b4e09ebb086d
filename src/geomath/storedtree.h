#pragma once

#include "foundation/errors.h"

#include <vector>

// What a file says about the children of its nodes must make a tree, or whoever walks it never returns. Nodes come
// before what is below them, leaves after all nodes.
class StoredTreeCheck {
public:
    // Builders keep to the greatest depth too: trees are walked by functions that call themselves.
    StoredTreeCheck(size_t nodesAndLeaves, uint16_t maxDepth) : depths_(nodesAndLeaves), maxDepth_(maxDepth) {}

    void addChild(size_t parent, size_t child) {
        if (child <= parent || child >= depths_.size() || depths_[child] != 0) throw read_error();
        depths_[child] = depths_[parent] + 1;
        if (depths_[child] > maxDepth_) throw read_error();
    }

private:
    std::vector<uint16_t> depths_;  // 0 for the root, and for what is nobody's child yet
    uint16_t maxDepth_;
};
