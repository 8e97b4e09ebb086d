/*
 * Times building a tree over the bounds of nearly a million triangles against sorting the same
 * triangles by x. The hill mesh is made once with its triangles shuffled, and both sides work on
 * it without changing it; working out the bounds counts as part of the tree's time. The figure
 * also remarks how long convex hulls take for points in a ball and on a sphere.
 */
#include "figure.h"
#include "geomath/abtree.h"
#include "geomath/convexhull.h"

#include <algorithm>
#include <numeric>
#include <random>

namespace {

struct Mesh {
    std::vector<CVector3> vertices;
    std::vector<uint32_t> indices;
};

// Hills, their triangles in random order.
Mesh hills(uint32_t side) {
    Mesh mesh;
    for (uint32_t y = 0; y <= side; ++y) {
        for (uint32_t x = 0; x <= side; ++x) {
            const auto u = static_cast<float>(x), v = static_cast<float>(y);
            // Row by row with side + 1 vertices each, so the vertex at (x, y) has index y * (side
            // + 1) + x.
            mesh.vertices.push_back({u, v, 10 * std::sin(u * 0.05f) * std::cos(v * 0.07f)});
        }
    }
    std::vector<uint32_t> order(side * side * 2);
    std::iota(order.begin(), order.end(), 0);
    std::ranges::shuffle(order, std::mt19937(1));
    for (const uint32_t triangle : order) {
        // Triangles 2n and 2n + 1 share cell n. With side 707, triangle 1417 lies in cell 708,
        // which is row 1, column 1, so its corner is 708 + 1 = 709.
        const uint32_t cell = triangle / 2, corner = cell / side * (side + 1) + cell % side;
        const uint32_t row = side + 1;
        if (triangle % 2 == 0) {
            mesh.indices.insert(mesh.indices.end(), {corner, corner + 1, corner + row});
        } else {
            mesh.indices.insert(mesh.indices.end(), {corner + 1, corner + row + 1, corner + row});
        }
    }
    return mesh;
}

// Points on a sphere, all of them corners, and points in a ball, most of them inside.
std::vector<CVector3> ball(size_t count, bool surface) {
    std::mt19937 random(1);
    // Maps 0 to 2^32 - 1 onto -1 to 1; 2^31 becomes 0.
    const auto coordinate = [&] { return static_cast<float>(random()) * 0x1p-31f - 1; };
    std::vector<CVector3> points;
    while (points.size() < count) {
        const CVector3 point = {coordinate(), coordinate(), coordinate()};
        // Points of the cube outside the unit ball are thrown away, which keeps the spread even in
        // all directions.
        if (length(point) <= 1) points.push_back(surface ? normalizeVector3(point) : point);
    }
    return points;
}

double hullMilliseconds(bool surface) {
    const std::vector<CVector3> points = ball(100'000, surface);
    return bench::milliseconds([&] { buildConvexHull3D(points); }, 3);
}

}  // namespace

// A tree over a million triangles, against sorting them along one axis.
FIGURE("geomath.abtree", 15) {
    bench::remark("geomath.abtree: exact hull of 100,000 points: " + std::to_string(hullMilliseconds(false)) +
                  " ms in a ball, " + std::to_string(hullMilliseconds(true)) + " ms on a sphere");
    // 707 * 707 * 2 = 999,698 triangles.
    const Mesh mesh = hills(707);
    const size_t count = mesh.indices.size() / 3;
    const auto corner = [&](size_t triangle, int i) { return mesh.vertices[mesh.indices[triangle * 3 + i]]; };
    return bench::ratio(
        [&] {
            std::vector<CBounds3D> bounds(count);
            for (size_t i = 0; i < count; ++i) {
                bounds[i] = boundsFromPoints(std::array{corner(i, 0), corner(i, 1), corner(i, 2)});
            }
            buildTriangleTree(bounds);
        },
        [&] {
            std::vector<uint32_t> order(count);
            std::iota(order.begin(), order.end(), 0);
            std::ranges::sort(order, {}, [&](uint32_t triangle) { return corner(triangle, 0).x; });
        },
        5);
}
