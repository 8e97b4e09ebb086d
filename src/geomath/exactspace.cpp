/*
 * Finds out on which side of a plane a point lies without rounding errors. Points and planes have
 * a form in doubles and one in big integers, and one number leads to both. Coordinates from the
 * caller become integers when they are needed, which drops any fraction, while the crossing of an
 * edge and a plane is stored as three integers over a common divisor. Points must be added before
 * the planes and crossings that name them.
 */
#include "geomath/exactspace.h"

#include <boost/multiprecision/cpp_int.hpp>

#include <array>
#include <map>
#include <unordered_map>

namespace {

namespace mp = boost::multiprecision;

// Takes memory of its own beyond 512 bits, which crossings in a world of some kilometres do not need.
using Integer = mp::number<mp::cpp_int_backend<512, 0>, mp::et_off>;

using Coefficients = std::array<Integer, 4>;  // x, y, z, d of a plane
using Position = std::array<Integer, 4>;      // x, y, z of a point, and the positive number that divides them

// The result is multiplied by the divisor of the point; as that is positive, the sign still tells
// the side.
Integer evaluate(const Coefficients& plane, const Position& point) {
    return plane[0] * point[0] + plane[1] * point[1] + plane[2] * point[2] + plane[3] * point[3];
}

Coefficients planeThrough(const Position& a, const Position& b, const Position& c) {
    Integer u[3], v[3];
    for (int i = 0; i < 3; ++i) {
        u[i] = b[i] - a[i];
        v[i] = c[i] - a[i];
    }
    Coefficients plane = {u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0], 0};
    plane[3] = -(plane[0] * a[0] + plane[1] * a[1] + plane[2] * a[2]);
    return plane;
}

}  // namespace

struct ExactSpace::Numbers {
    // Entries of a map do not move when others are added, so the pointers below stay valid.
    std::map<Coefficients, uint32_t> numbersOfPlanes;
    std::vector<const Coefficients*> planes;  // in there
    std::unordered_map<uint32_t, Position> crossings;

    Position position(uint32_t number, const Point& point) const {
        if (point.rounded) return crossings.at(number);
        return {Integer(point.x), Integer(point.y), Integer(point.z), 1};
    }
};

ExactSpace::ExactSpace() : exact_(std::make_unique<Numbers>()) {}
ExactSpace::~ExactSpace() = default;

uint32_t ExactSpace::addPoint(double x, double y, double z) {
    points_.push_back({x, y, z, false});
    return static_cast<uint32_t>(points_.size() - 1);
}

std::optional<uint32_t> ExactSpace::addPlane(std::span<const uint32_t> points) {
    if (points.empty()) return {};
    const auto position = [&](uint32_t point) { return exact_->position(point, points_[point]); };
    const Position first = position(points.front());
    std::optional<Position> second;
    for (const uint32_t point : points.subspan(1)) {
        const Position next = position(point);
        if (!second) {
            if (next != first) second = next;
            continue;
        }
        const Coefficients plane = planeThrough(first, *second, next);
        // The three points lie on one line, so the next one is tried in place of the third.
        if (plane[0] == 0 && plane[1] == 0 && plane[2] == 0) continue;

        // An equal set of four coefficients gets the number it already has. A new one gets the
        // next place in both lists of planes, which must grow together.
        const auto [known, isNew] = exact_->numbersOfPlanes.emplace(plane, static_cast<uint32_t>(planes_.size()));
        if (isNew) {
            exact_->planes.push_back(&known->first);
            Plane rounded = {};
            double* const target[] = {&rounded.x, &rounded.y, &rounded.z, &rounded.d};
            for (int i = 0; i < 4; ++i) *target[i] = static_cast<double>(plane[i]);
            rounded.length = std::hypot(rounded.x, rounded.y, rounded.z);
            planes_.push_back(rounded);
        }
        return known->second;
    }
    return {};
}

uint32_t ExactSpace::addCrossing(uint32_t plane, uint32_t a, uint32_t b) {
    const Position from = exact_->position(a, points_[a]), to = exact_->position(b, points_[b]);
    const Integer fromSide = evaluate(*exact_->planes[plane], from), toSide = evaluate(*exact_->planes[plane], to);
    Position crossing;
    // The weights cancel out the plane. For x = 1, from x = 0 (side -1) to x = 4 (side 3), this
    // gives x = 0 * 3 - 4 * -1 = 4 and divisor 3 + 1 = 4, so 1. The ends must not lie on the same
    // side.
    for (int i = 0; i < 4; ++i) crossing[i] = from[i] * toSide - to[i] * fromSide;
    // Without what all have in common, the numbers stay small however often an edge is cut.
    Integer common = crossing[3];
    for (int i = 0; i < 3; ++i) common = mp::gcd(common, crossing[i]);
    // The divisor comes out negative when the edge starts on the positive side; dividing by a
    // negative number turns all four signs and makes it positive again.
    if (crossing[3] < 0) common = -common;
    for (Integer& number : crossing) number /= common;

    const auto coordinate = [&](int i) { return static_cast<double>(crossing[i]) / static_cast<double>(crossing[3]); };
    const auto number = static_cast<uint32_t>(points_.size());
    points_.push_back({coordinate(0), coordinate(1), coordinate(2), true});
    exact_->crossings.emplace(number, std::move(crossing));
    return number;
}

// Gives -1, 0 or 1, not a distance.
double ExactSpace::exactSide(uint32_t plane, uint32_t point) const {
    return evaluate(*exact_->planes[plane], exact_->position(point, points_[point])).sign();
}
