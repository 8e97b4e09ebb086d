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
    std::vector<int32_t> open{root(tree)};
    while (!open.empty()) {
        const int32_t child = open.back();
        open.pop_back();
        if (child == CBSPTree::outside) continue;
        if (const CBSPTree::Leaf* const leaf = findLeaf(tree, child)) {
            const auto isBehind = [&](const CPlane3D& plane) {
                return distance(plane, sphere.center) <= sphere.radius;
            };
            if (std::ranges::all_of(*leaf, isBehind)) return true;
            continue;
        }
        const CBSPTree::Node& node = tree.nodes[static_cast<size_t>(child)];
        const float height = distance(node.plane, sphere.center);
        if (height <= sphere.radius) open.push_back(node.back);
        if (height >= -sphere.radius) open.push_back(node.front);
    }
    return false;
}

int classifyObbAgainstTree(const CObb3D& box, const CBSPTree& tree) {
    bool isIn = false, isOut = false;
    std::vector<int32_t> open{root(tree)};
    while (!open.empty() && !(isIn && isOut)) {
        const int32_t child = open.back();
        open.pop_back();
        if (child == CBSPTree::outside) {
            isOut = true;
        } else if (const CBSPTree::Leaf* const leaf = findLeaf(tree, child)) {
            int side = -1;
            for (const CPlane3D& plane : *leaf) side = std::max(side, classifyObbPlane(box, plane));
            isIn |= side <= 0;
            isOut |= side >= 0;
        } else {
            const CBSPTree::Node& node = tree.nodes[static_cast<size_t>(child)];
            const int side = classifyObbPlane(box, node.plane);
            if (side <= 0) open.push_back(node.back);
            if (side >= 0) open.push_back(node.front);
        }
    }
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
