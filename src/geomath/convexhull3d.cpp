/*
 * Builds the hull of points in space, which may turn out to be a solid, a flat polygon, a segment
 * or a single point. The points are rounded to a grid, then up to four corners are picked that
 * span as many dimensions as the points do, and their number decides how to go on. Four start a
 * tetrahedron that SolidHull pushes outwards until no point lies above a face; three lead to the
 * hull in the plane. Corners are places in the list of grid points, and are turned back into
 * numbers of the input for the result.
 */
#include "geomath/convexhull.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <queue>

namespace {

constexpr double gridRadius = 1 << 19;
constexpr double smallestHalfSize = 1e-4f;

// Differences of grid points stay within 2^20, and so a product of three within 2^63.
struct GridVector {
    int64_t x, y, z;
};

struct GridPoint {
    int32_t x, y, z;
    uint32_t index;  // among the points given
};

GridVector operator-(const GridPoint& a, const GridPoint& b) {
    return {int64_t{a.x} - b.x, int64_t{a.y} - b.y, int64_t{a.z} - b.z};
}
int64_t dot(const GridVector& a, const GridVector& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
GridVector cross(const GridVector& a, const GridVector& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

struct PreciseVector3 {
    double x, y, z;

    explicit PreciseVector3(const CVector3& v) : x(v.x), y(v.y), z(v.z) {}
    PreciseVector3(double x, double y, double z) : x(x), y(y), z(z) {}
};
PreciseVector3 operator-(const PreciseVector3& a, const PreciseVector3& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
double dot(const PreciseVector3& a, const PreciseVector3& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
PreciseVector3 cross(const PreciseVector3& a, const PreciseVector3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
// A vector of length zero comes back as NaN in every part, because zero times infinity is NaN.
// flatHull builds on that: the hull in the plane skips points that are not finite, and so its
// outline is empty.
PreciseVector3 normalized(const PreciseVector3& v) {
    const double scale = 1 / std::sqrt(dot(v, v));
    return {v.x * scale, v.y * scale, v.z * scale};
}

std::vector<GridPoint> moveToGrid(std::span<const CVector3> points) {
    std::vector<GridPoint> result;
    for (uint32_t i = 0; i < points.size(); ++i) {
        const auto& [x, y, z] = points[i];
        if (std::isfinite(x) && std::isfinite(y) && std::isfinite(z)) result.push_back({0, 0, 0, i});
    }
    const auto moveAxis = [&](int32_t GridPoint::*target, float CVector3::*source) {
        const auto coordinate = [&](const GridPoint& point) -> double { return points[point.index].*source; };
        const auto [first, last] = std::ranges::minmax_element(result, {}, coordinate);
        const double min = coordinate(*first), max = coordinate(*last);
        // An axis from 2 to 6 has center 4 and half size 2, so 3 becomes 524288 * -1 / 2 =
        // -262144. The smallest half size prevents a division by zero when an axis has no extent.
        const double center = (min + max) / 2, halfSize = std::max((max - min) / 2, smallestHalfSize);
        for (GridPoint& point : result) {
            point.*target = static_cast<int32_t>(gridRadius * (coordinate(point) - center) / halfSize);
        }
    };
    if (result.empty()) return result;
    moveAxis(&GridPoint::x, &CVector3::x);
    moveAxis(&GridPoint::y, &CVector3::y);
    moveAxis(&GridPoint::z, &CVector3::z);
    return result;
}

// Up to four points that span as many dimensions as there are. Of equally good ones the first is taken: that decides
// which points on an edge or a face of the hull become corners.
std::vector<uint32_t> firstCorners(const std::vector<GridPoint>& points) {
    uint32_t min = 0, max = 0;
    int64_t extent = 0;
    for (const auto axis : {&GridPoint::x, &GridPoint::y, &GridPoint::z}) {
        const auto first = std::ranges::min_element(points, {}, axis),
                   last = std::ranges::max_element(points, {}, axis);
        const int64_t size = int64_t{(*last).*axis} - (*first).*axis;
        // Of axes with equal extents the last one wins: with 100, 100 and 40 it is y. Ties are
        // common, since the grid stretches every axis that is not tiny to about the same size.
        if (size < extent) continue;
        extent = size;
        min = static_cast<uint32_t>(first - points.begin());
        max = static_cast<uint32_t>(last - points.begin());
    }
    if (extent == 0) return {0};
    std::vector<uint32_t> corners = {min, max};

    const auto addFarthest = [&](auto distance) {
        const auto farthest = std::ranges::max_element(points, {}, distance);
        // When even the farthest point has distance zero, the points do not reach into a further
        // dimension.
        if (distance(*farthest) == 0) return false;
        corners.push_back(static_cast<uint32_t>(farthest - points.begin()));
        return true;
    };
    const GridPoint& origin = points[min];
    const GridVector side = points[max] - origin;
    const auto fromLine = [&](const GridPoint& point) {
        const GridVector area = cross(point - origin, side);
        // The sum of the parts stands in for the length: it needs no root, stays a whole number
        // and is zero just for points on the line.
        return std::abs(area.x) + std::abs(area.y) + std::abs(area.z);
    };
    if (!addFarthest(fromLine)) return corners;
    const GridVector normal = cross(side, points[corners[2]] - origin);
    // The answer is not needed: when all points lie in the plane, three corners come back and the
    // caller builds a flat hull.
    addFarthest([&](const GridPoint& point) { return std::abs(dot(normal, point - origin)); });
    return corners;
}

// Starts with a tetrahedron and moves out, each time to the point that lies farthest from any face.
class SolidHull {
public:
    SolidHull(const std::vector<GridPoint>& points, const std::vector<uint32_t>& corners) : points_(points) {
        auto [a, b, c, below] = std::array{corners[0], corners[1], corners[2], corners[3]};
        // The fourth corner has to lie under the face a, b, c, or all normals would point inwards.
        // Swapping a and c turns the normal of that face round.
        if (dot(cross(points[b] - points[a], points[c] - points[a]), points[below] - points[a]) >= 0) std::swap(a, c);

        std::vector<uint32_t> all(points.size());
        for (uint32_t i = 0; i < all.size(); ++i) all[i] = i;
        // The faces get the numbers 0 to 3 in the order of these calls, and the neighbours already
        // rely on it. The first edge here, a to below, also belongs to the third face (a, c,
        // below), hence the 2.
        addFace({a, below, b}, {2, 3, 1}, all);
        addFace({a, b, c}, {0, 3, 2}, all);
        addFace({a, c, below}, {1, 3, 0}, all);
        addFace({b, below, c}, {0, 2, 1}, all);

        while (!open_.empty()) {
            const uint32_t face = open_.top().face;
            open_.pop();
            // Entries stay in the queue when their faces go, so a removed face can still turn up
            // here; its points have passed to newer faces or lie inside by now.
            if (!faces_[face].removed) moveOut(face);
        }
    }

    std::vector<std::array<uint32_t, 3>> triangles() const {
        std::vector<std::array<uint32_t, 3>> result;
        for (const Face& face : faces_) {
            if (face.removed) continue;
            const auto& [a, b, c] = face.corners;
            result.push_back({points_[a].index, points_[b].index, points_[c].index});
        }
        return result;
    }

private:
    struct Face {
        std::array<uint32_t, 3> corners;
        std::array<uint32_t, 3> neighbours;  // across the edge from the corner of the same number to the next
        GridVector normal;                   // outwards
        std::vector<uint32_t> above = {};    // points, ascending
        uint32_t farthest = 0;               // of those
        bool removed = false;
    };

    // A face with points above it. The farthest comes first; of equal ones the oldest face.
    struct OpenFace {
        int64_t distance;
        uint32_t face;

        // The queue puts the greatest on top, so the lower face number has to count as the
        // greater: at equal distances face 3 comes before face 5.
        bool operator<(const OpenFace& other) const {
            return distance != other.distance ? distance < other.distance : face > other.face;
        }
    };

    // An edge between a face that sees the new corner and one that does not.
    struct HorizonEdge {
        uint32_t start, end;
        uint32_t inside, outside;  // faces: removed, kept
    };

    int64_t distance(const Face& face, uint32_t point) const {
        return dot(face.normal, points_[point] - points_[face.corners[0]]);
    }

    void addFace(const std::array<uint32_t, 3>& corners, const std::array<uint32_t, 3>& neighbours,
                 const std::vector<uint32_t>& candidates) {
        const GridPoint& origin = points_[corners[0]];
        Face face{corners, neighbours, cross(points_[corners[1]] - origin, points_[corners[2]] - origin)};
        int64_t farthest = 0;
        for (const uint32_t point : candidates) {
            const int64_t distance = this->distance(face, point);
            if (distance <= 0) continue;
            // The order of the candidates is kept, which leaves the list ascending, as the union
            // in moveOut requires.
            face.above.push_back(point);
            if (distance > farthest) {
                farthest = distance;
                face.farthest = point;
            }
        }
        if (farthest > 0) open_.push({farthest, static_cast<uint32_t>(faces_.size())});
        faces_.push_back(std::move(face));
    }

    // Removes the faces that see the corner. What is left of them is a ring of edges.
    std::vector<HorizonEdge> removeVisible(uint32_t firstFace, uint32_t corner) {
        std::vector<HorizonEdge> horizon;
        std::vector<uint32_t> visible = {firstFace};
        faces_[firstFace].removed = true;
        for (size_t i = 0; i < visible.size(); ++i) {
            const Face& face = faces_[visible[i]];
            for (int k = 0; k < 3; ++k) {
                Face& neighbour = faces_[face.neighbours[k]];
                if (neighbour.removed) continue;
                if (distance(neighbour, corner) > 0) {
                    // Marked as soon as it is found, so that another neighbour does not put it on
                    // the list a second time.
                    neighbour.removed = true;
                    visible.push_back(face.neighbours[k]);
                } else {
                    // The edge keeps the direction it had in the removed face, so a new face made
                    // of the corner, start and end faces outwards too. A face whose plane holds
                    // the corner is kept.
                    horizon.push_back({face.corners[k], face.corners[(k + 1) % 3], visible[i], face.neighbours[k]});
                }
            }
        }
        return horizon;
    }

    void moveOut(uint32_t visibleFace) {
        const uint32_t corner = faces_[visibleFace].farthest;
        std::vector<HorizonEdge> horizon = removeVisible(visibleFace, corner);
        // Each corner of the ring starts one edge, so after sorting the edge that follows can be
        // found by binary search.
        std::ranges::sort(horizon, {}, &HorizonEdge::start);

        const auto firstNew = static_cast<uint32_t>(faces_.size());
        const auto count = static_cast<uint32_t>(horizon.size());
        const HorizonEdge* edge = &horizon.front();
        for (uint32_t i = 0; i < count; ++i) {
            // Above a new face lies only what lay above one of the two that met in its edge.
            candidates_.clear();
            std::ranges::set_union(faces_[edge->inside].above, faces_[edge->outside].above,
                                   std::back_inserter(candidates_));
            // Fetched anew for each edge and used before addFace, which may move all faces in
            // memory and leave the reference dangling.
            Face& outside = faces_[edge->outside];
            // The kept face runs along the edge the other way: 5 to 8 in the removed face is 8 to
            // 5 here, so the place to change is that of the corner where the edge ends.
            outside.neighbours[std::ranges::find(outside.corners, edge->end) - outside.corners.begin()] = firstNew + i;
            // New faces are numbered along the ring, so the neighbours are known before they
            // exist. With firstNew 4 and three edges, face 4 gets 4 + (0 + 3 - 1) % 3 = 6 before
            // it and 5 after it.
            addFace({corner, edge->start, edge->end},
                    {firstNew + (i + count - 1) % count, edge->outside, firstNew + (i + 1) % count}, candidates_);
            edge = &*std::ranges::lower_bound(horizon, edge->end, {}, &HorizonEdge::start);
        }
        // A removed face can border several edges, so its list is let go only after the last of
        // them has been handled.
        for (const HorizonEdge& old : horizon) faces_[old.inside].above = {};
    }

    // Only a reference: the list has to outlive this object.
    const std::vector<GridPoint>& points_;
    std::vector<Face> faces_;  // in the order of their creation
    std::priority_queue<OpenFace> open_;
    std::vector<uint32_t> candidates_;
};

CConvexHull3D segmentHull(uint32_t from, uint32_t to) {
    return {CConvexHull3D::segment, {{from, to, from}}};
}

// The hull of points in one plane, as a fan.
CConvexHull3D flatHull(std::span<const CVector3> input, const std::vector<GridPoint>& points,
                       const std::vector<uint32_t>& corners) {
    const auto corner = [&](int i) { return PreciseVector3(input[points[corners[i]].index]); };
    const PreciseVector3 side = corner(1) - corner(0);
    const PreciseVector3 axis0 = normalized(side);
    // The double cross product leaves the part of the third corner's offset that is at right
    // angles to axis0. With axis0 (1, 0, 0) and offset (3, 4, 0) it gives (0, 4, 0), and so the
    // axis (0, 1, 0).
    const PreciseVector3 axis1 = normalized(cross(axis0, cross(corner(2) - corner(0), axis0)));
    std::vector<PreciseVector2> flat;
    flat.reserve(points.size());
    for (const GridPoint& point : points) {
        const PreciseVector3 position(input[point.index]);
        flat.push_back({dot(position, axis0), dot(position, axis1)});
    }

    std::vector<uint32_t> outline = convexHull2DOfPoints(flat);
    for (uint32_t& index : outline) index = points[index].index;
    switch (outline.size()) {
        // A line that only the grid has bent, as it does with less than its smallest size, has no second axis.
        case 0: return segmentHull(points[corners[0]].index, points[corners[1]].index);
        case 1: return {CConvexHull3D::point, {{outline[0], outline[0], outline[0]}}};
        case 2: return segmentHull(outline[0], outline[1]);
    }
    CConvexHull3D hull{CConvexHull3D::polygon, {}};
    // Five corners give three triangles: places 0, 1, 2, then 0, 2, 3, then 0, 3, 4.
    for (size_t i = 2; i < outline.size(); ++i) hull.triangles.push_back({outline[0], outline[i - 1], outline[i]});
    return hull;
}

}  // namespace

CConvexHull3D buildConvexHull3D(std::span<const CVector3> input) {
    const std::vector<GridPoint> points = moveToGrid(input);
    if (points.empty()) return {};
    const std::vector<uint32_t> corners = firstCorners(points);
    const auto index = [&](int corner) { return points[corners[corner]].index; };
    switch (corners.size()) {
        case 1: return {CConvexHull3D::point, {{index(0), index(0), index(0)}}};
        case 2: return segmentHull(index(0), index(1));
        case 3: return flatHull(input, points, corners);
    }
    return {CConvexHull3D::solid, SolidHull(points, corners).triangles()};
}

std::vector<uint32_t> collectHullVertexIndices(const CConvexHull3D& hull) {
    std::vector<uint32_t> indices;
    indices.reserve(hull.triangles.size() * 3);
    for (const auto& triangle : hull.triangles) indices.insert(indices.end(), triangle.begin(), triangle.end());
    // Only equal neighbours are dropped below, so the sort must come first: a segment (4, 9, 4)
    // turns into 4, 4, 9 and then 4, 9.
    std::ranges::sort(indices);
    const auto duplicates = std::ranges::unique(indices);
    indices.erase(duplicates.begin(), duplicates.end());
    return indices;
}
