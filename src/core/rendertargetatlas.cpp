/*
 * Places squares and strips in a 1024 texel square by means of a quadtree: each division halves
 * the side, and a node that holds strips is not divided further. `addStrip` looks only at the
 * squares in `withRoom_`, while `addSquare` goes down the tree and makes new nodes. The pointers
 * in `withRoom_` do not own their nodes, so a leaf has to leave the list before the tree destroys
 * it.
 */
#include "core/rendertargetatlas.h"

namespace renderer {

bool RenderTargetAtlas::hasRoom(const AtlasRequest& request) const {
    if (!root_) return true;
    if (findStripRoom(request)) return true;
    // Mirrors `allocateSquare`: a root that exists can't be handed out whole, and one that holds
    // strips itself has no quadrants to give.
    return request.level < rootLevel && !root_->isLeaf() && findFreeQuadrant(*root_, request.level).node;
}

RenderTargetAtlas::Node* RenderTargetAtlas::findStripRoom(const AtlasRequest& request) const {
    if (request.isSquare()) return nullptr;
    const auto found = std::ranges::find_if(withRoom_, [&](const Node* leaf) {
        return leaf->stacked == request.stacked && leaf->level == request.level && leaf->remaining >= request.thickness;
    });
    return found == withRoom_.end() ? nullptr : *found;
}

std::optional<RenderTargetAtlas::Place> RenderTargetAtlas::addStrip(const AtlasRequest& request, const User& user) {
    Node* leaf = findStripRoom(request);
    if (!leaf) return {};
    // Strips lie without gaps from the square's origin, so the used thickness is the offset: a
    // level 8 square with 192 remaining puts the next strip at 256 - 192 = 64.
    const uint32_t offset = (1u << leaf->level) - leaf->remaining;
    leaf->strips.push_back({user, request.thickness});
    leaf->remaining -= request.thickness;
    if (leaf->remaining == 0) std::erase(withRoom_, leaf);
    return leaf->stacked ? Place{leaf->x, leaf->y + offset} : Place{leaf->x + offset, leaf->y};
}

std::optional<RenderTargetAtlas::Place> RenderTargetAtlas::addSquare(const AtlasRequest& request, const User& user) {
    Node* leaf = allocateSquare(request.level);
    if (!leaf) return {};
    leaf->strips.push_back({user, request.thickness});
    leaf->stacked = request.stacked;
    leaf->remaining = (1u << request.level) - request.thickness;
    if (leaf->remaining) withRoom_.push_back(leaf);
    return Place{leaf->x, leaf->y};
}

RenderTargetAtlas::Node* RenderTargetAtlas::allocateSquare(uint32_t level) {
    if (level > rootLevel) return nullptr;
    if (!root_) {
        root_ = std::make_unique<Node>(Node{nullptr, 0, 0, rootLevel});
        if (level == rootLevel) return root_.get();
    } else if (level == rootLevel || root_->isLeaf()) {
        return nullptr;
    }
    auto [node, quadrant] = findFreeQuadrant(*root_, level);
    if (!node) return nullptr;
    // Divides down to one level above the wanted one: for level 8 in a new level 10 root, a level
    // 9 square is made first, then the level 8 leaf in its quadrant 0.
    while (node->level - 1 > level) {
        node = &addChild(*node, quadrant);
        quadrant = 0;
    }
    return &addChild(*node, quadrant);
}

RenderTargetAtlas::Node& RenderTargetAtlas::addChild(Node& parent, unsigned quadrant) {
    const uint32_t half = 1u << (parent.level - 1);
    parent.quadrants[quadrant] = std::make_unique<Node>(
        Node{&parent, parent.x + (quadrant & 1 ? half : 0), parent.y + (quadrant & 2 ? half : 0), parent.level - 1});
    return *parent.quadrants[quadrant];
}

// The free quadrant in the smallest square that is large enough.
RenderTargetAtlas::FreePlace RenderTargetAtlas::findFreeQuadrant(Node& node, uint32_t level) {
    FreePlace best;
    for (unsigned i = 0; i < node.quadrants.size(); ++i) {
        Node* child = node.quadrants[i].get();
        if (!child) {
            if (!best.node) best = {&node, i};
        } else if (!child->isLeaf() && child->level > level) {
            const FreePlace deeper = findFreeQuadrant(*child, level);
            if (deeper.node && (!best.node || deeper.node->level < best.node->level)) best = deeper;
        }
    }
    return best;
}

RenderTargetAtlas::Node* RenderTargetAtlas::findLeaf(Node& node, const User& user) {
    if (std::ranges::find(node.strips, user, &Strip::user) != node.strips.end()) return &node;
    for (const auto& quadrant : node.quadrants)
        if (quadrant)
            if (Node* found = findLeaf(*quadrant, user)) return found;
    return nullptr;
}

void RenderTargetAtlas::giveBack(Node& leaf, uint32_t thickness) {
    if (leaf.strips.empty()) {
        std::erase(withRoom_, &leaf);
        free(leaf);
        return;
    }
    // Only a full leaf is missing from the list; any other stands there already.
    if (leaf.remaining == 0) withRoom_.push_back(&leaf);
    leaf.remaining += thickness;
}

// Squares that hold nothing any more go too.
void RenderTargetAtlas::free(Node& node) {
    Node* parent = node.parent;
    if (!parent) {
        root_.reset();
        return;
    }
    std::ranges::find(parent->quadrants, &node, &std::unique_ptr<Node>::get)->reset();
    if (std::ranges::none_of(parent->quadrants, [](const auto& quadrant) { return quadrant != nullptr; }))
        free(*parent);
}

}  // namespace renderer
