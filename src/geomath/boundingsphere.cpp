#include "geomath/boundingsphere.h"

#include <limits>
#include <random>
#include <vector>

namespace {

// In double precision: on flat meshes and small ones, floats lead to spheres a thousand times too large, or to none.
struct Point {
    double x = 0, y = 0, z = 0;

    Point operator+(const Point& p) const { return {x + p.x, y + p.y, z + p.z}; }
    Point operator-(const Point& p) const { return {x - p.x, y - p.y, z - p.z}; }
    Point operator*(double factor) const { return {x * factor, y * factor, z * factor}; }
};

double dot(const Point& a, const Point& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

struct Sphere {
    Point center;
    double squaredRadius = -1;  // holds nothing

    bool holds(const Point& p) const {
        constexpr double tolerance = 1 + 1e-10;
        return dot(p - center, p - center) <= squaredRadius * tolerance;
    }
};

struct Boundary {
    Point points[4];
    int count = 0;

    Boundary with(const Point& p) const {
        Boundary result = *this;
        result.points[result.count++] = p;
        return result;
    }
};

// The smallest sphere through the points. Its centre is as far from the first of them as from each other one; every
// direction that a point adds to those before it settles one more coordinate of the centre.
Sphere sphereThrough(const Boundary& boundary) {
    if (boundary.count == 0) return {};
    Point toCenter, directions[3];
    int dimensions = 0;
    for (int i = 1; i < boundary.count; ++i) {
        const Point side = boundary.points[i] - boundary.points[0];
        Point added = side;
        for (int d = 0; d < dimensions; ++d) {
            added = added - directions[d] * (dot(added, directions[d]) / dot(directions[d], directions[d]));
        }
        const double size = dot(added, added);
        if (size <= 1e-16 * dot(side, side)) continue;  // on the line or plane of the others
        toCenter = toCenter + added * ((dot(side, side) / 2 - dot(side, toCenter)) / size);
        directions[dimensions++] = added;
    }
    return {boundary.points[0] + toCenter, dot(toCenter, toCenter)};
}

// The smallest sphere around the points that has the boundary's points on its surface. Whatever does not fit into the
// sphere of those before it lies on the surface of the next one.
Sphere enclose(std::span<const Point> points, const Boundary& boundary) {
    Sphere sphere = sphereThrough(boundary);
    if (boundary.count == 4) return sphere;
    for (size_t i = 0; i < points.size(); ++i) {
        if (!sphere.holds(points[i])) sphere = enclose(points.first(i), boundary.with(points[i]));
    }
    return sphere;
}

}  // namespace

CSphere3D computeMinimalBoundingSphere(std::span<const CVector3> points) {
    std::vector<Point> finite;
    finite.reserve(points.size());
    for (const CVector3& p : points) {
        if (std::isfinite(p.x) && std::isfinite(p.y) && std::isfinite(p.z)) finite.push_back({p.x, p.y, p.z});
    }
    if (finite.empty()) return {};
    // In any other order than a random one, the time can grow with the square of the number and more.
    std::ranges::shuffle(finite, std::mt19937());

    const Point center = enclose(finite, {}).center;
    const CVector3 rounded = {static_cast<float>(center.x), static_cast<float>(center.y), static_cast<float>(center.z)};
    double farthest = 0;
    for (const Point& p : finite) {
        const Point way = p - Point{rounded.x, rounded.y, rounded.z};
        farthest = std::max(farthest, dot(way, way));
    }
    return {rounded, static_cast<float>(std::sqrt(farthest))};
}
