#include "geomath/bsptreetests.h"

#include <algorithm>

namespace {

float distance(const CPlane3D& plane, const CVector3& point) {
    return dot(plane.normal, point) + plane.d;
}

// Null for a child that is a node.
const CBSPTree::Leaf* findLeaf(const CBSPTree& tree, int32_t child) {
    const auto index = static_cast<size_t>(child);
    return index < tree.nodes.size() ? nullptr : &tree.leaves[index - tree.nodes.size()];
}

// Where every walk begins: a volume of one cell has no nodes, an empty one no cells either.
int32_t root(const CBSPTree& tree) {
    return tree.nodes.empty() && tree.leaves.empty() ? CBSPTree::outside : 0;
}

// Calls `visit` with each cell that something may reach into, and with null for the outside, until it returns true;
// tells whether it did. Frames ask this for things so small that they hardly ever lie on both sides of a plane: only
// then is there a way to come back for, and memory to keep it in.
template <typename SideOf, typename Visit>
bool visitCells(const CBSPTree& tree, const SideOf& sideOf, const Visit& visit) {
    std::vector<int32_t> open;
    for (int32_t child = root(tree);;) {
        if (static_cast<size_t>(child) < tree.nodes.size()) {
            const CBSPTree::Node& node = tree.nodes[static_cast<size_t>(child)];
            const int side = sideOf(node.plane);
            if (side == 0) open.push_back(node.back);
            child = side < 0 ? node.back : node.front;
            continue;
        }
        if (visit(child == CBSPTree::outside ? nullptr : findLeaf(tree, child))) return true;
        if (open.empty()) return false;
        child = open.back();
        open.pop_back();
    }
}

using Polygon = std::vector<CVector3>;

struct Parts {
    Polygon front, back;
};

// A flat polygon in the plane itself goes to the side that its corners, seen clockwise, face away from.
Parts splitPolygonByPlane(const Polygon& polygon, const CPlane3D& plane) {
    constexpr float onPlane = 1e-6f;
    Parts parts;
    bool hasFront = false, hasBack = false;
    CVector3 previous = polygon.back();
    float previousDistance = distance(plane, previous);
    for (const CVector3& point : polygon) {
        const float pointDistance = distance(plane, point);
        const bool inFront = pointDistance > onPlane, behind = pointDistance < -onPlane;
        if ((inFront && previousDistance < -onPlane) || (behind && previousDistance > onPlane)) {
            const CVector3 crossing =
                previous + (point - previous) * (previousDistance / (previousDistance - pointDistance));
            parts.front.push_back(crossing);
            parts.back.push_back(crossing);
        }
        if (!behind) parts.front.push_back(point);
        if (!inFront) parts.back.push_back(point);
        hasFront |= inFront;
        hasBack |= behind;
        previous = point;
        previousDistance = pointDistance;
    }
    if (!hasFront && !hasBack) {
        const CVector3 normal = cross(polygon[2] - polygon[0], polygon[1] - polygon[0]);
        (dot(plane.normal, normal) < 0 ? hasBack : hasFront) = true;
    }
    if (!hasFront) parts.front.clear();
    if (!hasBack) parts.back.clear();
    return parts;
}

bool leavesCell(Polygon polygon, const CBSPTree::Leaf& leaf) {
    for (const CPlane3D& plane : leaf) {
        Parts parts = splitPolygonByPlane(polygon, plane);
        if (!parts.front.empty()) return true;
        if (parts.back.empty()) return false;
        polygon = std::move(parts.back);
    }
    return false;
}

}  // namespace

bool treeSearchSphere(const CBSPTree& tree, const CSphere3D& sphere) {
    const auto sideOf = [&](const CPlane3D& plane) {
        const float height = distance(plane, sphere.center);
        return (height > sphere.radius) - (height < -sphere.radius);
    };
    return visitCells(tree, sideOf, [&](const CBSPTree::Leaf* leaf) {
        return leaf && std::ranges::all_of(*leaf, [&](const CPlane3D& plane) { return sideOf(plane) <= 0; });
    });
}

int classifyObbAgainstTree(const CObb3D& box, const CBSPTree& tree) {
    bool isIn = false, isOut = false;
    const auto sideOf = [&](const CPlane3D& plane) { return classifyObbPlane(box, plane); };
    visitCells(tree, sideOf, [&](const CBSPTree::Leaf* leaf) {
        int side = leaf ? -1 : 1;
        if (leaf) {
            for (const CPlane3D& plane : *leaf) side = std::max(side, sideOf(plane));
        }
        isIn |= side <= 0;
        isOut |= side >= 0;
        return isIn && isOut;
    });
    return !isIn ? 1 : isOut ? 0 : -1;
}

bool triangleLeavesBspVolume(const std::array<CVector3, 3>& corners, const CBSPTree& tree) {
    struct Open {
        int32_t child;
        Polygon part;
    };
    std::vector<Open> open;
    open.push_back({root(tree), Polygon(corners.begin(), corners.end())});
    while (!open.empty()) {
        const Open next = std::move(open.back());
        open.pop_back();
        if (next.child == CBSPTree::outside) return true;
        if (const CBSPTree::Leaf* const leaf = findLeaf(tree, next.child)) {
            if (leavesCell(next.part, *leaf)) return true;
            continue;
        }
        const CBSPTree::Node& node = tree.nodes[static_cast<size_t>(next.child)];
        Parts parts = splitPolygonByPlane(next.part, node.plane);
        if (!parts.back.empty()) open.push_back({node.back, std::move(parts.back)});
        if (!parts.front.empty()) open.push_back({node.front, std::move(parts.front)});
    }
    return false;
}
