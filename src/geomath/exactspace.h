#pragma once

#include <cmath>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

// Points and planes whose sides never contradict each other: every point lies in front of a plane, behind it or exactly
// on it, also points where an edge crosses a plane. All are known by their numbers.
class ExactSpace {
public:
    // What comes near enough for most questions.
    struct Point {
        double x, y, z;
        bool rounded;
    };
    struct Plane {
        double x, y, z, d;
        double length;  // of the normal
    };

    ExactSpace();
    ~ExactSpace();

    uint32_t addPoint(double x, double y, double z);  // whole numbers
    // Through the first three points that are not on one line, with the normal (b - a) x (c - a); none without such
    // points. Planes with the same coefficients are one.
    std::optional<uint32_t> addPlane(std::span<const uint32_t> points);
    // Where the line from `a` to `b` crosses the plane. They must lie on different sides.
    uint32_t addCrossing(uint32_t plane, uint32_t a, uint32_t b);

    const Point& point(uint32_t point) const { return points_[point]; }
    const Plane& plane(uint32_t plane) const { return planes_[plane]; }

    // Positive in front, negative behind, 0 on the plane.
    double side(uint32_t plane, uint32_t point) const {
        const auto [sum, size] = estimate(planes_[plane], points_[point]);
        if (std::abs(sum) > size * rounding) return sum;
        // Whole numbers below 2^53 are added without an error.
        return !points_[point].rounded && size < 0x1p53 ? sum : exactSide(plane, point);
    }

    // The same for all points around a center, or 0 when some may lie on the other side.
    double sideOfSphere(uint32_t plane, const Point& center, double radius) const {
        const auto [sum, size] = estimate(planes_[plane], center);
        const double reach = radius * planes_[plane].length;
        return std::abs(sum) > reach + (reach + size) * rounding ? sum : 0;
    }

    // Whether two planes that are the same, but for their coefficients, face the same way.
    bool sameDirection(uint32_t a, uint32_t b) const {
        const Plane &p = planes_[a], &q = planes_[b];
        return p.x * q.x + p.y * q.y + p.z * q.z > 0;
    }

private:
    struct Numbers;

    // A sum of rounded products, and what bounds its error.
    struct Sum {
        double value, size;
    };
    static constexpr double rounding = 0x1p-46;

    static Sum estimate(const Plane& plane, const Point& point) {
        const double x = plane.x * point.x, y = plane.y * point.y, z = plane.z * point.z;
        return {x + y + z + plane.d, std::abs(x) + std::abs(y) + std::abs(z) + std::abs(plane.d)};
    }

    double exactSide(uint32_t plane, uint32_t point) const;

    std::vector<Point> points_;
    std::vector<Plane> planes_;
    std::unique_ptr<Numbers> exact_;
};
