/*
 * Grows the convex hull of flat points outwards from a first triangle. Points are rounded to whole
 * numbers on a grid, and each edge keeps a list of the points outside it. While there are such
 * points, the farthest becomes a corner: the run of edges it lies outside of gives way to two new
 * ones, which inherit the points of the old. If the first step finds fewer than three corners, the
 * points form a line or a single place, and those corners are the answer.
 */
#include "geomath/convexhull.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <list>

namespace {

constexpr double gridRadius = 1 << 19;
// Keeps the scale finite when all points share a coordinate, and keeps tiny differences from being
// stretched over the whole grid.
constexpr double smallestHalfSize = 1e-4f;

struct GridPoint {
    int64_t x, y;
    uint32_t index;  // among the points given
};

// Twice the signed area of the triangle, positive when b lies to the left of the way from origin
// to a. Differences reach 2^20, so the result stays within 2^41.
int64_t cross(const GridPoint& origin, const GridPoint& a, const GridPoint& b) {
    return (a.x - origin.x) * (b.y - origin.y) - (a.y - origin.y) * (b.x - origin.x);
}

std::vector<GridPoint> moveToGrid(std::span<const PreciseVector2> points) {
    std::vector<GridPoint> result;
    PreciseVector2 min{}, max{};
    for (uint32_t i = 0; i < points.size(); ++i) {
        const auto& [x, y] = points[i];
        if (!std::isfinite(x) || !std::isfinite(y)) continue;
        if (result.empty()) min = max = points[i];
        min = {std::min(min.x, x), std::min(min.y, y)};
        max = {std::max(max.x, x), std::max(max.y, y)};
        result.push_back({0, 0, i});
    }
    const PreciseVector2 center = {(min.x + max.x) / 2, (min.y + max.y) / 2};
    const double scaleX = 1 / std::max((max.x - min.x) / 2, smallestHalfSize);
    const double scaleY = 1 / std::max((max.y - min.y) / 2, smallestHalfSize);
    for (GridPoint& point : result) {
        // The cast cuts towards zero. With x from 0 to 10 the center is 5 and the scale 0.2, so 10
        // lands on 524288 and 0 on -524288.
        point.x = static_cast<int64_t>(gridRadius * ((points[point.index].x - center.x) * scaleX));
        point.y = static_cast<int64_t>(gridRadius * ((points[point.index].y - center.y) * scaleY));
    }
    return result;
}

// From `start` to the start of the next edge in the list, with the inside on its left.
struct Edge {
    const GridPoint *start, *end;
    std::vector<const GridPoint*> outside = {};  // in the order of the points
    const GridPoint* farthest = nullptr;
    int64_t farthestDistance = 0;

    int64_t distance(const GridPoint& point) const { return -cross(*start, *end, point); }

    void addIfOutside(const GridPoint* point) {
        const int64_t distance = this->distance(*point);
        if (distance <= 0) return;
        outside.push_back(point);
        if (distance > farthestDistance) {
            farthestDistance = distance;
            farthest = point;
        }
    }

    // Outside an edge that replaces others lies only what lay outside the two whose common corner it starts or ends in.
    void takeFrom(const Edge& a, const Edge& b) {
        std::vector<const GridPoint*> candidates;
        // Both lists must be ascending by address, which is the order of the points; the union
        // then stays so and names a shared point once.
        std::ranges::set_union(a.outside, b.outside, std::back_inserter(candidates));
        for (const GridPoint* point : candidates) addIfOutside(point);
    }
};

// Three corners, or fewer when there are no three. Which of several equally far points is taken decides about points
// between two corners: the first.
std::vector<const GridPoint*> firstCorners(const std::vector<GridPoint>& points) {
    const auto [minX, maxX] = std::pair(std::ranges::min_element(points, {}, &GridPoint::x),
                                        std::ranges::max_element(points, {}, &GridPoint::x));
    const auto [minY, maxY] = std::pair(std::ranges::min_element(points, {}, &GridPoint::y),
                                        std::ranges::max_element(points, {}, &GridPoint::y));
    const int64_t width = maxX->x - minX->x, height = maxY->y - minY->y;
    const GridPoint *from = &*minX, *to = &*maxX;
    if (height > width) from = &*minY, to = &*maxY;
    if (width == 0 && height == 0) return {&points.front()};

    const auto distance = [&](const GridPoint& point) { return std::abs(cross(*from, point, *to)); };
    const GridPoint& top = *std::ranges::max_element(points, {}, distance);
    if (distance(top) == 0) return {from, to};
    // The corners must run counter-clockwise. With from (0, 0), top (0, 5) and to (10, 0) the
    // cross product is -50, so the ends are swapped and the result is (0, 0), (10, 0), (0, 5).
    if (cross(*from, top, *to) < 0) std::swap(from, to);
    return {to, from, &top};
}

}  // namespace

std::vector<uint32_t> convexHull2DOfPoints(std::span<const PreciseVector2> input) {
    const std::vector<GridPoint> points = moveToGrid(input);
    if (points.empty()) return {};
    const std::vector<const GridPoint*> corners = firstCorners(points);
    std::vector<uint32_t> hull;
    if (corners.size() < 3) {
        for (const GridPoint* corner : corners) hull.push_back(corner->index);
        return hull;
    }

    std::list<Edge> edges;  // a ring
    for (size_t i = 0; i < 3; ++i) {
        Edge& edge = edges.emplace_back(Edge{corners[i], corners[(i + 1) % 3]});
        for (const GridPoint& point : points) edge.addIfOutside(&point);
    }
    const auto next = [&](auto edge) { return ++edge == edges.end() ? edges.begin() : edge; };
    const auto previous = [&](auto edge) { return std::prev(edge == edges.begin() ? edges.end() : edge); };

    while (true) {
        const auto best = std::ranges::max_element(edges, {}, &Edge::farthestDistance);
        if (best->farthestDistance == 0) break;
        const GridPoint* corner = best->farthest;
        const auto seesCorner = [&](auto edge) { return edge->distance(*corner) > 0; };
        // The edges that see the corner lie side by side, so widening the run from the best edge
        // in both directions finds them all.
        auto first = best, last = best;
        while (seesCorner(previous(first))) first = previous(first);
        while (seesCorner(next(last))) last = next(last);

        const auto before = previous(first), after = next(last);
        Edge in{first->start, corner}, out{corner, after->start};
        // Must happen before the erasing below, as it reads the lists of edges that are about to
        // go.
        in.takeFrom(*before, *first);
        out.takeFrom(*last, *after);
        for (auto edge = first; edge != after;) {
            const auto removed = edge;
            edge = next(edge);
            edges.erase(removed);
        }
        // Both go in front of `after`, which keeps the ring in order even when the run passes the
        // end of the list.
        edges.insert(after, std::move(in));
        edges.insert(after, std::move(out));
    }
    for (const Edge& edge : edges) hull.push_back(edge.start->index);
    return hull;
}

std::vector<uint32_t> convexHull2DOfPoints(std::span<const CVector2> points) {
    std::vector<PreciseVector2> precise;
    precise.reserve(points.size());
    // The copy keeps the order and leaves nothing out, so the indices found there fit the caller's
    // points too.
    for (const CVector2& point : points) precise.push_back({point.x, point.y});
    return convexHull2DOfPoints(precise);
}
