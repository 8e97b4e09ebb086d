/*
 * Tests the boxes of entities against planes and keeps the answers in the arrays of the asking
 * CVisibilitySystem, under index(), so one object serves many views. In a frame, test() may run
 * many times and settles only what is undecided; finish() then runs once and turns the answers
 * into a result. CVisObjBox has one answer, CVisObjGeomTree one for each part of its tree, from
 * which finish() makes ranges of leaves, near ones first. Planes have the hidden side, or the
 * outside, in front of them.
 */
#include "scene/visibilityobjects.h"

#include "geomath/boxtests.h"
#include "scene/scene.h"
#include "scene/sceneview.h"

#include <algorithm>
#include <limits>

namespace renderer {

namespace {

// Parts are the nodes of a tree, then its leaves.
void appendLeaf(std::vector<LeafRange>& ranges, const CABTree& tree, uint32_t part) {
    // With 10 nodes, part 13 is leaf 3. Leaves that follow each other share a range: 3, 4 and 7
    // become {3, 4} and {7, 7}.
    const auto leaf = static_cast<uint32_t>(part - tree.nodes.size());
    if (!ranges.empty() && ranges.back().last + 1 == leaf)
        ranges.back().last = leaf;
    else
        ranges.push_back({leaf, leaf});
}

// Through the sides of a box, which they have behind them.
std::array<CPlane3D, 6> planesAround(const CObb3D& box) {
    std::array<CPlane3D, 6> planes;
    for (size_t i = 0; i < 3; ++i) {
        // A center at 5 with an extent of 2 gives the planes x - 7 and -x + 3. Both are -2 in the
        // middle, and one of them is positive outside.
        const float center = dot(box.axes[i], box.center);
        planes[2 * i] = {box.axes[i], -center - box.extents[i]};
        planes[2 * i + 1] = {-box.axes[i], center - box.extents[i]};
    }
    return planes;
}

// A part is what the one above it is, unless it was decided about alone. What is hidden stays so, whatever is above.
void collectVisible(const CABTree& tree, std::span<const Visibility> decisions, uint32_t part, Visibility above,
                    std::vector<LeafRange>& ranges) {
    if (decisions[part] != Visibility::undecided) above = decisions[part];
    if (above == Visibility::hidden) return;
    if (part < tree.nodes.size()) {
        for (const uint32_t child : tree.nodes[part].children) collectVisible(tree, decisions, child, above, ranges);
    } else if (above == Visibility::visible) {
        appendLeaf(ranges, tree, part);
    }
}

// Empty leaves are nowhere.
float squaredDistance(const CVector3& eye, std::span<const CABTree::Leaf> leaves) {
    float nearest = std::numeric_limits<float>::max();
    for (const CABTree::Leaf& leaf : leaves) {
        // Known by their zero extents. A range with nothing but empty leaves keeps the largest
        // distance and is sorted to the end.
        if (leaf.box.extents != CVector3{}) nearest = std::min(nearest, sqDistPointAabb(eye, leaf.box));
    }
    return nearest;
}

}  // namespace

CVisibilityObject::CVisibilityObject(CGeomEntity& entity, bool testedInSubViews)
    : entity_(entity), testedInSubViews_(testedInSubViews) {
    // Assigns index_, which setBounds() needs; derived constructors can therefore set their bounds
    // at once.
    entity_.scene().visibility().addObject(*this);
    entity_.visibility_ = this;
}

CVisibilityObject::~CVisibilityObject() {
    entity_.visibility_ = nullptr;
    entity_.scene().visibility().removeObject(*this);
}

void CVisibilityObject::setBounds(const CAabb3D& box) {
    entity_.scene().visibility().bounds_.set(index_, box);
}

// CVisObjBox

CVisObjBox::CVisObjBox(CGeomEntity& entity, bool testedInSubViews) : CVisibilityObject(entity, testedInSubViews) {
    entityMoved();
}

void CVisObjBox::entityMoved() {
    setBounds(aabbFromObb(entity().box()));
}

bool CVisObjBox::isVisible(const CSceneView& view) const {
    return view.visibility().objects_[index()] == Visibility::visible;
}

void CVisObjBox::test(CVisibilitySystem& view, std::span<const CPlane3D> planes, const VisibilityTest& test) {
    const int side = classifyObb(entity().box(), planes);
    // A box can't be divided, so one that is cut takes `partly`: it stays undecided at the edge of
    // the view or of a shadow, and becomes visible at an opening.
    view.objects_[index()] = side < 0 ? test.inside : side > 0 ? test.outside : test.partly;
}

bool CVisObjBox::finish(CVisibilitySystem& view) {
    // What is still undecided after all tests counts as not seen.
    return view.objects_[index()] == Visibility::visible;
}

// CVisObjGeomTree

CVisObjGeomTree::CVisObjGeomTree(CGeomEntity& entity, const CABTree& tree, const CMatrix& world)
    : CVisibilityObject(entity, true), tree_(tree) {
    setMatrix(world);
}

void CVisObjGeomTree::setMatrix(const CMatrix& world) {
    world_ = world;
    // Kept for points that come from the world, such as the eye; planes are brought over with
    // world_ itself.
    inverseWorld_ = invertAffineMatrix(world);
    updateBounds();
}

void CVisObjGeomTree::setMargin(const CVector3& margin) {
    margin_ = margin;
    updateBounds();
}

void CVisObjGeomTree::updateBounds() {
    // The margin is added before the transform, since it is given in the tree's space.
    setBounds(aabbFromObb(transformAabbToObb(world_, {tree_.box.center, tree_.box.extents + margin_})));
}

// From the whole down: visit(part, box, isLeaf) tells whether to go on below a part. Boxes include the margin.
template <typename Visit>
void CVisObjGeomTree::visitParts(const Visit& visit) const {
    // A tree without nodes has its only leaf as part 0; one without leaves has no part 0 to visit.
    if (!tree_.leaves.empty()) visitParts(0, boundsFromAabb(tree_.box), visit);
}

template <typename Visit>
void CVisObjGeomTree::visitParts(uint32_t part, const CBounds3D& bounds, const Visit& visit) const {
    const auto nodeCount = static_cast<uint32_t>(tree_.nodes.size());
    const bool isLeaf = part >= nodeCount;
    // Nodes store no box of their own. Theirs follows from the way down, while a leaf has a closer
    // one.
    const CAabb3D box = isLeaf ? tree_.leaves[part - nodeCount].box : aabbFromBounds(bounds);
    if (!visit(part, CAabb3D{box.center, box.extents + margin_}, isLeaf) || isLeaf) return;
    const ABTreeNode& node = tree_.nodes[part];
    CBounds3D left = bounds, right = bounds;
    // Each child takes over its parent's bounds except for one side, and the two may overlap: 0 to
    // 10 with leftMax 6 and rightMin 4 becomes 0 to 6 and 4 to 10.
    left.max[node.axis] = node.leftMax;
    right.min[node.axis] = node.rightMin;
    visitParts(node.children[0], left, visit);
    visitParts(node.children[1], right, visit);
}

void CVisObjGeomTree::test(CVisibilitySystem& view, std::span<const CPlane3D> planes, const VisibilityTest& test) {
    // Scratch space of the view. Moving the few planes into the tree's space once is cheaper than
    // moving every box into the world.
    std::vector<CPlane3D>& localPlanes = view.localPlanes_;
    localPlanes.clear();
    for (const CPlane3D& plane : planes) localPlanes.push_back(transformPlaneByInverse(world_, plane));

    CVisibilitySystem::Parts& parts = view.parts_[index()];
    visitParts([&](uint32_t part, const CAabb3D& box, bool isLeaf) {
        // The whole is decided in the view's objects_, not in the parts. Other parts are reached
        // only after the root was divided, so `decisions` has its size by then.
        Visibility& decision = part == 0 ? view.objects_[index()] : parts.decisions[part];
        // Decided earlier in the frame, so neither this part nor those below it are looked at
        // again.
        if (decision != Visibility::undecided) return false;
        const int side = classifyAabb(box, localPlanes);
        // A part on one side of the planes answers for everything below it; only a node that is
        // cut is divided.
        if (side != 0 || isLeaf) {
            decision = side < 0 ? test.inside : side > 0 ? test.outside : test.partly;
            return false;
        }
        // Overwrites the decisions of earlier frames. cullObjects() clears the flag, so trees that
        // are never cut don't pay for this.
        if (!parts.areDivided) parts.decisions.assign(tree_.nodes.size() + tree_.leaves.size(), Visibility::undecided);
        parts.areDivided = true;
        return true;
    });
}

bool CVisObjGeomTree::finish(CVisibilitySystem& view) {
    CVisibilitySystem::Parts& parts = view.parts_[index()];
    std::vector<LeafRange>& visible = view.visibleLeaves_;
    visible.clear();
    if (parts.areDivided) {
        // The root's answer comes in as `above`, because its place in `decisions` stays undecided.
        collectVisible(tree_, parts.decisions, 0, view.objects_[index()], visible);
    } else if (view.objects_[index()] == Visibility::visible && !tree_.leaves.empty()) {
        // Never divided: one range covers all leaves.
        visible.push_back({0, static_cast<uint32_t>(tree_.leaves.size() - 1)});
    }
    if (visible.size() > 1) {
        const CVector3 eye = transformPoint(view.eye_, inverseWorld_);
        auto& byDistance = view.byDistance_;
        byDistance.clear();
        for (const LeafRange& range : visible) {
            const auto leaves = std::span(tree_.leaves).subspan(range.first, range.last - range.first + 1);
            byDistance.emplace_back(squaredDistance(eye, leaves), range);
        }
        // Equal distances, such as 0 for ranges that surround the eye, are ordered by their first
        // leaf. Otherwise the order could vary, and the comparison below would report a change.
        std::ranges::sort(byDistance, {}, [](const auto& entry) { return std::pair(entry.first, entry.second.first); });
        std::ranges::transform(byDistance, visible.begin(), [](const auto& entry) { return entry.second; });
    }
    // Another order counts as a change too. The flag stays set until takeChanged() fetches it.
    if (visible != parts.visible) {
        parts.visible = visible;
        parts.changed = true;
    }
    // A tree that passed as a whole is still hidden when none of its leaves is left.
    return !parts.visible.empty();
}

std::span<const LeafRange> CVisObjGeomTree::visibleLeaves(const CSceneView& view) const {
    return isVisible(view) ? std::span(view.visibility().parts_[index()].visible) : std::span<const LeafRange>();
}

bool CVisObjGeomTree::isVisible(const CSceneView& view) const {
    return view.visibility().objects_[index()] == Visibility::visible;
}

bool CVisObjGeomTree::takeChanged(const CSceneView& view) const {
    // Asking resets the flag, so within one view only a single user can rely on it.
    return std::exchange(view.visibility().parts_[index()].changed, false);
}

void CVisObjGeomTree::collectVisibleAt(const CSceneView& view, const CVector3& center, float radius,
                                       std::vector<LeafRange>& leaves) const {
    leaves.clear();
    if (!isVisible(view)) return;
    const CVisibilitySystem::Parts& parts = view.visibility().parts_[index()];
    // Only the center is brought into the tree's space. The radius is used as it is, which
    // presumes a world matrix that doesn't scale.
    const CVector3 place = transformPoint(center, inverseWorld_);
    visitParts([&](uint32_t part, const CAabb3D& box, bool isLeaf) {
        // An undecided part may lie below a visible one and inherit its answer, so only `hidden`
        // ends the way here.
        if (parts.areDivided && parts.decisions[part] == Visibility::hidden) return false;
        if (sqDistPointAabb(place, box) > radius * radius) return false;
        if (isLeaf) appendLeaf(leaves, tree_, part);
        return true;
    });
}

void CVisObjGeomTree::collectInBox(const CObb3D& box, std::vector<LeafRange>& leaves) const {
    leaves.clear();
    std::array<CPlane3D, 6> planes = planesAround(box);
    for (CPlane3D& plane : planes) plane = transformPlaneByInverse(world_, plane);
    visitParts([&](uint32_t part, const CAabb3D& partBox, bool isLeaf) {
        // Near an edge of the box, a part can lie in front of none of the six planes without
        // touching it. The list may hold a few leaves too many, but it misses none.
        if (classifyAabb(partBox, planes) > 0) return false;
        if (isLeaf) appendLeaf(leaves, tree_, part);
        return true;
    });
}

}  // namespace renderer
