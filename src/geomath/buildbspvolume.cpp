#include "geomath/bsptree.h"
#include "geomath/exactspace.h"
#include "geomath/storedtree.h"

#include <array>
#include <stdexcept>
#include <string>

namespace {

constexpr float gridPerUnit = 200;

// Cuts space by the planes of the faces until no face is left: what lies behind the last plane is inside.
class CBSPTreeBuilder {
public:
    CBSPTreeBuilder(std::span<const CVector3> vertices, std::span<const std::span<const uint32_t>> faces) {
        addFaces(vertices, faces);
        // A stack, as a convex volume has as many parts behind each other as it has faces.
        std::vector<Part> open;
        open.push_back({groupPolygons(), 0, noParent, 0});
        while (!open.empty()) {
            const Part part = std::move(open.back());
            open.pop_back();
            cut(part, open);
        }
    }

    CBSPTree compile() const;

private:
    static constexpr int32_t outside = -1, inside = -2;  // in place of nodes
    static constexpr uint32_t noParent = ~0u;

    struct Polygon {
        uint32_t plane;
        std::vector<uint32_t> corners;
        ExactSpace::Point center;
        double radius;  // of a sphere around it: most planes pass at a distance
    };

    // The polygons in one plane, and how many of all polygons around lie to it in which way: in it, in front (1),
    // behind (2), on both sides (3).
    struct Group {
        uint32_t plane;
        std::vector<uint32_t> polygons;
        std::array<uint32_t, 4> sides = {};
    };

    // Of space, with the polygons in it.
    struct Part {
        std::vector<Group> groups;
        unsigned depth;
        uint32_t parent;
        int side;  // of the parent: 0 in front, 1 behind
    };

    struct Node {
        CPlane3D plane;
        int32_t children[2];
    };

    void addFaces(std::span<const CVector3> vertices, std::span<const std::span<const uint32_t>> faces);
    uint32_t addPolygon(uint32_t plane, std::vector<uint32_t> corners);
    std::vector<Group> groupPolygons();
    void cut(const Part& part, std::vector<Part>& open);
    size_t chooseGroup(const Part& part) const;
    std::array<std::vector<uint32_t>, 2> splitCorners(uint32_t plane, const std::vector<uint32_t>& corners);
    CPlane3D nodePlane(uint32_t plane) const;

    unsigned sidesOf(uint32_t plane, const Polygon& polygon) const {
        const double sideOfAll = space_.sideOfSphere(plane, polygon.center, polygon.radius);
        if (sideOfAll != 0) return sideOfAll > 0 ? 1 : 2;
        unsigned sides = 0;
        for (const uint32_t corner : polygon.corners) {
            const double side = space_.side(plane, corner);
            sides |= (side > 0 ? 1 : 0) | (side < 0 ? 2 : 0);
        }
        return sides;
    }

    void countSides(Group& group, std::span<const uint32_t> polygons, int step) const {
        for (const uint32_t polygon : polygons) group.sides[sidesOf(group.plane, polygons_[polygon])] += step;
    }

    ExactSpace space_;
    std::vector<Polygon> polygons_;
    std::vector<Node> nodes_;
    int32_t root_ = outside;
};

void CBSPTreeBuilder::addFaces(std::span<const CVector3> vertices, std::span<const std::span<const uint32_t>> faces) {
    constexpr uint32_t none = ~0u;
    std::vector<uint32_t> points(vertices.size(), none);
    for (size_t i = 0; i < faces.size(); ++i) {
        const auto fail = [i](const char* reason) {
            throw std::runtime_error("face #" + std::to_string(i + 1) + reason);
        };
        std::vector<uint32_t> corners;
        for (const uint32_t vertex : faces[i]) {
            if (vertex >= vertices.size()) fail(" has no such vertex");
            if (points[vertex] == none) {
                const auto [x, y, z] = vertices[vertex] * gridPerUnit;
                if (!std::isfinite(x) || !std::isfinite(y) || !std::isfinite(z)) fail(" has an invalid vertex");
                points[vertex] = space_.addPoint(std::trunc(x), std::trunc(y), std::trunc(z));
            }
            corners.push_back(points[vertex]);
        }
        const std::optional<uint32_t> plane = space_.addPlane(corners);
        if (!plane) continue;
        addPolygon(*plane, std::move(corners));
        if (sidesOf(*plane, polygons_.back()) != 0) fail(" is not planar");
    }
}

uint32_t CBSPTreeBuilder::addPolygon(uint32_t plane, std::vector<uint32_t> corners) {
    ExactSpace::Point center = {0, 0, 0, true};
    const double share = 1 / static_cast<double>(corners.size());
    for (const uint32_t corner : corners) {
        const ExactSpace::Point& point = space_.point(corner);
        center = {center.x + point.x * share, center.y + point.y * share, center.z + point.z * share, true};
    }
    double radius = 0;
    for (const uint32_t corner : corners) {
        const ExactSpace::Point& point = space_.point(corner);
        radius = std::max(radius, std::hypot(point.x - center.x, point.y - center.y, point.z - center.z));
    }
    polygons_.push_back({plane, std::move(corners), center, radius});
    return static_cast<uint32_t>(polygons_.size() - 1);
}

// The largest group first.
std::vector<CBSPTreeBuilder::Group> CBSPTreeBuilder::groupPolygons() {
    std::vector<Group> groups;
    std::vector<uint32_t> all;
    for (uint32_t i = 0; i < polygons_.size(); ++i) {
        // Planes are numbered in the order in which they first appear.
        const uint32_t plane = polygons_[i].plane;
        if (plane == groups.size()) groups.push_back({plane, {}});
        groups[plane].polygons.push_back(i);
        all.push_back(i);
    }
    std::ranges::stable_sort(groups, std::greater(), [](const Group& group) { return group.polygons.size(); });
    for (Group& group : groups) countSides(group, all, 1);
    return groups;
}

// Near the root halves of equal size count most, further down it matters more to leave polygons whole.
size_t CBSPTreeBuilder::chooseGroup(const Part& part) const {
    constexpr float weightPerLevel = 0.8f;
    const long double weight = std::pow(static_cast<long double>(weightPerLevel), part.depth);
    size_t best = 0;
    float bestCost = std::numeric_limits<float>::infinity();
    for (size_t i = 0; i < part.groups.size(); ++i) {
        const auto& [plane, polygons, sides] = part.groups[i];
        const auto& [flat, front, behind, crossed] = sides;
        const uint32_t unevenness = std::max(front, behind) - std::min(front, behind) + (flat - polygons.size()) % 2;
        const auto cost = static_cast<float>(weight * unevenness + (1 - weight) * crossed);
        if (cost >= bestCost) continue;
        best = i;
        bestCost = cost;
    }
    return best;
}

void CBSPTreeBuilder::cut(const Part& part, std::vector<Part>& open) {
    int32_t& place = part.parent == noParent ? root_ : nodes_[part.parent].children[part.side];
    if (part.groups.empty()) {
        place = part.side == 0 ? outside : inside;
        return;
    }
    const Group& chosen = part.groups[chooseGroup(part)];
    const auto node = static_cast<uint32_t>(nodes_.size());
    place = static_cast<int32_t>(node);
    nodes_.push_back({nodePlane(chosen.plane), {}});

    std::vector<Group> groups[2];
    std::vector<uint32_t> whole[2], pieces[2], gone = chosen.polygons;
    for (const Group& group : part.groups) {
        if (&group == &chosen) continue;
        for (std::vector<Group>& half : groups) half.push_back({group.plane, {}, group.sides});
        for (const uint32_t polygon : group.polygons) {
            const unsigned sides = sidesOf(chosen.plane, polygons_[polygon]);
            if (sides == 3) {
                const auto corners = splitCorners(chosen.plane, polygons_[polygon].corners);
                for (int side = 0; side < 2; ++side) {
                    const uint32_t piece = addPolygon(group.plane, corners[side]);
                    groups[side].back().polygons.push_back(piece);
                    pieces[side].push_back(piece);
                }
                gone.push_back(polygon);
            } else {
                // What lies in the plane bounds the volume behind it, if it faces the same way.
                const bool behind = sides == 2 || (sides == 0 && space_.sameDirection(group.plane, chosen.plane));
                groups[behind].back().polygons.push_back(polygon);
                whole[behind].push_back(polygon);
            }
        }
        for (std::vector<Group>& half : groups) {
            if (half.back().polygons.empty()) half.pop_back();
        }
    }

    // Only the smaller share of the polygons is counted anew: what is here now, or what is no longer here.
    for (int side = 0; side < 2; ++side) {
        const bool most = whole[side].size() > whole[1 - side].size() + gone.size();
        for (Group& group : groups[side]) {
            if (most) {
                countSides(group, whole[1 - side], -1);
                countSides(group, gone, -1);
            } else {
                group.sides = {};
                countSides(group, whole[side], 1);
            }
            countSides(group, pieces[side], 1);
        }
    }
    open.push_back({std::move(groups[1]), part.depth + 1, node, 1});
    open.push_back({std::move(groups[0]), part.depth + 1, node, 0});
}

std::array<std::vector<uint32_t>, 2> CBSPTreeBuilder::splitCorners(uint32_t plane,
                                                                   const std::vector<uint32_t>& corners) {
    std::array<std::vector<uint32_t>, 2> parts;
    uint32_t previous = corners.back();
    double previousSide = space_.side(plane, previous);
    for (const uint32_t corner : corners) {
        const double side = space_.side(plane, corner);
        if ((side > 0 && previousSide < 0) || (side < 0 && previousSide > 0)) {
            const uint32_t crossing = space_.addCrossing(plane, previous, corner);
            for (std::vector<uint32_t>& part : parts) part.push_back(crossing);
        }
        if (side >= 0) parts[0].push_back(corner);
        if (side <= 0) parts[1].push_back(corner);
        previous = corner;
        previousSide = side;
    }
    return parts;
}

CPlane3D CBSPTreeBuilder::nodePlane(uint32_t plane) const {
    auto [x, y, z, d, length] = space_.plane(plane);
    // A power of two changes no digit, but keeps the squares of large coefficients finite.
    const int exponent = std::ilogb(length);
    for (double* coefficient : {&x, &y, &z, &d}) *coefficient = std::scalbn(*coefficient, -exponent);
    const CVector3 normal = {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)};
    const auto scale = static_cast<float>(
        1 / std::sqrt(double{normal.x} * normal.x + double{normal.y} * normal.y + double{normal.z} * normal.z));
    return {normal * scale, static_cast<float>(d) * scale * (1 / gridPerUnit)};
}

CBSPTree CBSPTreeBuilder::compile() const {
    struct Open {
        int32_t node;
        uint32_t parent;  // in the compiled tree
        int32_t CBSPTree::Node::*place;
        unsigned depth;
    };
    CBSPTree tree;
    std::vector<Open> open = {{root_, noParent, nullptr, 0}};
    while (!open.empty()) {
        const auto [node, parent, place, depth] = open.back();
        open.pop_back();
        if (depth > StoredTreeCheck::maxDepth) throw std::runtime_error("the volume has too many faces");

        // Planes with nothing but outside in front of them, down to an inside: one convex cell.
        CBSPTree::Leaf planes;
        int32_t last = node;
        for (; last >= 0 && nodes_[last].children[0] < 0; last = nodes_[last].children[1]) {
            planes.push_back(nodes_[last].plane);
        }
        int32_t child = outside;
        if (last >= 0) {
            child = static_cast<int32_t>(tree.nodes.size());
            tree.nodes.push_back({nodes_[node].plane, 0, 0});
            const auto compiled = static_cast<uint32_t>(child);
            open.push_back({nodes_[node].children[1], compiled, &CBSPTree::Node::back, depth + 1});
            open.push_back({nodes_[node].children[0], compiled, &CBSPTree::Node::front, depth + 1});
        } else if (last == inside) {
            child = inside - static_cast<int32_t>(tree.leaves.size());  // until the number of nodes is known
            tree.leaves.push_back(std::move(planes));
        }
        if (parent != noParent) tree.nodes[parent].*place = child;
    }
    for (CBSPTree::Node& node : tree.nodes) {
        for (int32_t* child : {&node.front, &node.back}) {
            if (*child <= inside) *child = static_cast<int32_t>(tree.nodes.size()) + inside - *child;
        }
    }
    return tree;
}

}  // namespace

CBSPVolume buildBspVolume(std::span<const CVector3> vertices, std::span<const std::span<const uint32_t>> faces) {
    return {.tree = CBSPTreeBuilder(vertices, faces).compile()};
}
