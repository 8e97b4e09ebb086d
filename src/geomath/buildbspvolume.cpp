#include "geomath/bsptree.h"
#include "geomath/exactspace.h"

#include <array>
#include <stdexcept>
#include <string>

namespace {

constexpr float gridPerUnit = 200;

// Of a face, and twice as long as its area; concave ones have one too.
CVector3 normalOf(std::span<const CVector3> vertices, std::span<const uint32_t> face) {
    const CVector3& origin = vertices[face[0]];
    CVector3 normal;
    for (size_t i = 2; i < face.size(); ++i)
        normal += cross(vertices[face[i - 1]] - origin, vertices[face[i]] - origin);
    return normal;
}

// But for what its corners lose when they are put on the grid.
bool isFlat(std::span<const CVector3> vertices, std::span<const uint32_t> face) {
    const CVector3 normal = normalizeVector3(normalOf(vertices, face));
    const auto height = [&](uint32_t vertex) { return dot(vertices[vertex] - vertices[face[0]], normal); };
    const auto [lowest, highest] = std::ranges::minmax_element(face, {}, height);
    return (height(*highest) - height(*lowest)) * gridPerUnit < 0.5f;
}

// A corner of a face, as one sees that along the axis that it faces most.
struct Corner {
    uint32_t point;
    double x, y;
};

std::vector<Corner> lookAtFace(const ExactSpace& space, std::span<const uint32_t> points, const CVector3& normal) {
    const CVector3 size = absolute(normal);
    const size_t axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
    std::vector<Corner> corners;
    for (const uint32_t point : points) {
        const ExactSpace::Point& place = space.point(point);
        const std::array coordinates = {place.x, place.y, place.z};
        const double x = coordinates[(axis + 1) % 3], y = coordinates[(axis + 2) % 3];
        corners.push_back(normal[axis] > 0 ? Corner{point, x, y} : Corner{point, y, x});
    }
    return corners;
}

// Of a triangle; negative where its corners run against those of the face.
double doubleArea(const Corner& a, const Corner& b, const Corner& c) {
    return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

// What a corner of a face makes with its neighbours.
std::array<Corner, 3> triangleAt(std::span<const Corner> corners, size_t i) {
    return {corners[(i + corners.size() - 1) % corners.size()], corners[i], corners[(i + 1) % corners.size()]};
}

bool isConvex(std::span<const Corner> corners) {
    for (size_t i = 0; i < corners.size(); ++i) {
        const auto [a, b, c] = triangleAt(corners, i);
        if (doubleArea(a, b, c) < 0) return false;
    }
    return true;
}

// Cuts off one corner after the other, with nothing of the face in its way. The widest triangle goes first: rounding
// turns a narrow one far out of its face.
std::vector<std::vector<uint32_t>> cutIntoTriangles(std::vector<Corner> corners) {
    const auto widthAt = [&](size_t i) {
        const auto [a, b, c] = triangleAt(corners, i);
        const double longest = std::max(
            {std::hypot(b.x - a.x, b.y - a.y), std::hypot(c.x - b.x, c.y - b.y), std::hypot(a.x - c.x, a.y - c.y)});
        return longest > 0 ? doubleArea(a, b, c) / longest : 0;
    };
    const auto isFree = [&](size_t i) {
        const auto triangle = triangleAt(corners, i);
        const auto& [a, b, c] = triangle;
        return std::ranges::none_of(corners, [&](const Corner& other) {
            const auto isThere = [&](const Corner& corner) { return corner.x == other.x && corner.y == other.y; };
            return std::ranges::none_of(triangle, isThere) && doubleArea(a, b, other) >= 0 &&
                   doubleArea(b, c, other) >= 0 && doubleArea(c, a, other) >= 0;
        });
    };
    std::vector<std::vector<uint32_t>> triangles;
    while (corners.size() > 2) {
        size_t chosen = 0;  // of a face that crosses itself
        double widest = 0;
        for (size_t i = 0; i < corners.size(); ++i) {
            const double width = widthAt(i);
            if (width <= widest || !isFree(i)) continue;
            chosen = i;
            widest = width;
        }
        const auto [a, b, c] = triangleAt(corners, chosen);
        triangles.push_back({a.point, b.point, c.point});
        corners.erase(corners.begin() + static_cast<ptrdiff_t>(chosen));
    }
    return triangles;
}

// Cuts space by the planes of the faces until no face is left: what lies behind the last plane is inside.
class CBSPTreeBuilder {
public:
    CBSPTreeBuilder(std::span<const CVector3> vertices, std::span<const std::span<const uint32_t>> faces) {
        addFaces(vertices, faces);
        // A stack, as a convex volume has as many parts behind each other as it has faces.
        std::vector<Part> open = {wholeSpace()};
        const size_t mostPieces = 1000 + 30 * polygons_.size();  // closed volumes need less than ten for a face
        while (!open.empty()) {
            const Part part = std::move(open.back());
            open.pop_back();
            if (part.groups.empty()) {
                place(part, part.side == 0 ? outside : inside);
                continue;
            }
            if (polygons_.size() > mostPieces) throw std::runtime_error("the faces cross each other too often");
            auto [front, behind] = cut(part);
            open.push_back(std::move(behind));
            open.push_back(std::move(front));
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
        uint32_t size;
        std::array<uint32_t, 4> sides;
    };

    // Of space, with what is in it.
    struct Part {
        uint32_t parent;
        int side;  // of the parent: 0 in front, 1 behind
        unsigned depth;
        std::vector<Group> groups = {};
        std::vector<uint32_t> polygons = {};  // group by group

        void add(uint32_t polygon) {
            polygons.push_back(polygon);
            ++groups.back().size;
        }
    };

    struct Node {
        CPlane3D plane;
        int32_t children[2];
    };

    void addFaces(std::span<const CVector3> vertices, std::span<const std::span<const uint32_t>> faces);
    uint32_t addPolygon(uint32_t plane, std::vector<uint32_t> corners);
    Part wholeSpace() const;
    std::array<Part, 2> cut(const Part& part);
    const Group& chooseGroup(const Part& part) const;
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

    void place(const Part& part, int32_t node) {
        (part.parent == noParent ? root_ : nodes_[part.parent].children[part.side]) = node;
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
    constexpr size_t mostCutCorners = 500;  // to cut a face can take the cube of that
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
        // Most faces stay as they are. What is concave, or no longer flat on the grid, is cut into triangles.
        const bool isOnPlane =
            std::ranges::all_of(corners, [&](uint32_t corner) { return space_.side(*plane, corner) == 0; });
        if (!isOnPlane && !isFlat(vertices, faces[i])) fail(" is not planar");
        std::vector<Corner> outline = lookAtFace(space_, corners, normalOf(vertices, faces[i]));
        if (isOnPlane && isConvex(outline)) {
            addPolygon(*plane, std::move(corners));
            continue;
        }
        if (outline.size() > mostCutCorners) fail(" is concave and has too many corners");
        for (std::vector<uint32_t>& triangle : cutIntoTriangles(std::move(outline)))
            if (const auto own = space_.addPlane(triangle)) addPolygon(*own, std::move(triangle));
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

// The largest group comes first.
CBSPTreeBuilder::Part CBSPTreeBuilder::wholeSpace() const {
    std::vector<std::vector<uint32_t>> groups;  // planes are numbered in the order in which faces need them
    for (uint32_t i = 0; i < polygons_.size(); ++i) {
        groups.resize(std::max<size_t>(groups.size(), polygons_[i].plane + 1));
        groups[polygons_[i].plane].push_back(i);
    }
    std::erase_if(groups, [](const std::vector<uint32_t>& group) { return group.empty(); });  // of faces that were cut
    std::ranges::stable_sort(groups, std::greater(), &std::vector<uint32_t>::size);

    Part space = {noParent, 0, 0};
    for (const std::vector<uint32_t>& group : groups) {
        space.groups.push_back({polygons_[group.front()].plane, 0, {}});
        for (const uint32_t polygon : group) space.add(polygon);
    }
    for (Group& group : space.groups) countSides(group, space.polygons, 1);
    return space;
}

// Near the root halves of equal size count most, further down it matters more to leave polygons whole.
const CBSPTreeBuilder::Group& CBSPTreeBuilder::chooseGroup(const Part& part) const {
    constexpr float weightPerLevel = 0.8f;
    const long double weight = std::pow(static_cast<long double>(weightPerLevel), part.depth);
    const auto cost = [weight](const Group& group) {
        const auto& [flat, front, behind, crossed] = group.sides;
        const uint32_t unevenness = std::max(front, behind) - std::min(front, behind) + (flat - group.size) % 2;
        return static_cast<float>(weight * unevenness + (1 - weight) * crossed);
    };
    return *std::ranges::min_element(part.groups, {}, cost);
}

std::array<CBSPTreeBuilder::Part, 2> CBSPTreeBuilder::cut(const Part& part) {
    const Group& chosen = chooseGroup(part);
    const auto node = static_cast<uint32_t>(nodes_.size());
    nodes_.push_back({nodePlane(chosen.plane), {}});
    place(part, static_cast<int32_t>(node));

    std::array<Part, 2> halves = {{{node, 0, part.depth + 1}, {node, 1, part.depth + 1}}};
    std::vector<uint32_t> missing[2], pieces[2];  // what a half does not have of the part, and what it has instead
    const uint32_t* next = part.polygons.data();
    for (const Group& group : part.groups) {
        const std::span polygons(next, group.size);
        next += group.size;
        if (&group == &chosen) {
            for (std::vector<uint32_t>& half : missing) half.insert(half.end(), polygons.begin(), polygons.end());
            continue;
        }
        for (Part& half : halves) half.groups.push_back({group.plane, 0, group.sides});
        for (const uint32_t polygon : polygons) {
            const unsigned sides = sidesOf(chosen.plane, polygons_[polygon]);
            if (sides == 3) {
                const auto corners = splitCorners(chosen.plane, polygons_[polygon].corners);
                for (int side = 0; side < 2; ++side) {
                    missing[side].push_back(polygon);
                    pieces[side].push_back(addPolygon(group.plane, corners[side]));
                    halves[side].add(pieces[side].back());
                }
                continue;
            }
            // What lies in the plane bounds the volume behind it, if it faces the same way.
            const bool behind = sides == 2 || (sides == 0 && space_.sameDirection(group.plane, chosen.plane));
            halves[behind].add(polygon);
            missing[!behind].push_back(polygon);
        }
        for (Part& half : halves) {
            if (half.groups.back().size == 0) half.groups.pop_back();
        }
    }

    for (int side = 0; side < 2; ++side) {
        const bool countAll = halves[side].polygons.size() < missing[side].size() + pieces[side].size();
        for (Group& group : halves[side].groups) {
            if (countAll) {
                group.sides = {};
                countSides(group, halves[side].polygons, 1);
            } else {
                countSides(group, missing[side], -1);
                countSides(group, pieces[side], 1);
            }
        }
    }
    return halves;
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
    // One convex cell: planes with nothing but outside in front of them, down to the inside.
    std::vector<bool> isCell(nodes_.size());
    for (size_t i = nodes_.size(); i-- > 0;) {
        const auto& [front, behind] = nodes_[i].children;
        isCell[i] = front < 0 && (behind < 0 || isCell[behind]);
    }

    CBSPTree tree;
    std::vector<Open> open = {{root_, noParent, nullptr, 0}};
    while (!open.empty()) {
        const auto [node, parent, place, depth] = open.back();
        open.pop_back();
        if (depth > CBSPTree::maxDepth) throw std::runtime_error("the volume has too many faces");

        int32_t child = outside;
        if (node >= 0 && !isCell[node]) {
            const auto compiled = static_cast<uint32_t>(tree.nodes.size());
            child = static_cast<int32_t>(compiled);
            tree.nodes.push_back({nodes_[node].plane, 0, 0});
            open.push_back({nodes_[node].children[1], compiled, &CBSPTree::Node::back, depth + 1});
            open.push_back({nodes_[node].children[0], compiled, &CBSPTree::Node::front, depth + 1});
        } else if (node != outside) {
            child = inside - static_cast<int32_t>(tree.leaves.size());  // until the number of nodes is known
            CBSPTree::Leaf& planes = tree.leaves.emplace_back();
            for (int32_t cut = node; cut >= 0; cut = nodes_[cut].children[1]) planes.push_back(nodes_[cut].plane);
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
