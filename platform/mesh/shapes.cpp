/*
 * Builds vertices with normals and triangle indices for three solids. Spheres and cylinders are
 * stacked rings of `slices` vertices, placed by meridian and joined by addBand; a box is six
 * separate sides. Faces name vertices by their place in the shape's list, so the order in which
 * vertices are added fixes the index arithmetic. Where surfaces meet at an edge, each has its own
 * vertices because the normals differ.
 */
#include "mesh/shapes.h"

#include <cmath>
#include <numbers>

namespace mesh {
namespace {

struct Direction {
    double x, y;
};

Direction meridian(uint32_t slice, uint32_t slices) {
    if (slice * 2 == slices) return {-1, 0};  // exactly opposite the first one, which the sine of pi is not
    const double angle = 2 * std::numbers::pi * slice / slices;
    return {std::cos(angle), std::sin(angle)};
}

D3DXVECTOR3 vector(double x, double y, double z) {
    return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)};
}

void addFace(Shape& shape, uint32_t a, uint32_t b, uint32_t c) {
    shape.indices.insert(shape.indices.end(), {a, b, c});
}

// The faces between two rings of `slices` vertices, the second above the first.
void addBand(Shape& shape, uint32_t lower, uint32_t upper, uint32_t slices, bool lowerIsPoint, bool upperIsPoint) {
    // Each slice has two triangles, one with its edge on the lower ring and one on the upper. When
    // a ring shrinks to a point, the triangle with its edge there has no area and is left out.
    // With 4 slices, slice 3 joins back to slice 0.
    for (uint32_t slice = 0; slice < slices; ++slice) {
        const uint32_t next = (slice + 1) % slices;
        if (!lowerIsPoint) addFace(shape, lower + slice, lower + next, upper + slice);
        if (!upperIsPoint) addFace(shape, upper + slice, lower + next, upper + next);
    }
}

// One end of a cylinder, closed by a flat disc that looks up or down.
void addDisc(Shape& shape, double radius, double z, uint32_t slices, bool up) {
    if (radius == 0) return;
    const auto center = static_cast<uint32_t>(shape.vertices.size());
    const D3DXVECTOR3 normal = vector(0, 0, up ? 1 : -1);
    shape.vertices.push_back({vector(0, 0, z), normal});
    for (uint32_t slice = 0; slice < slices; ++slice) {
        const Direction out = meridian(slice, slices);
        shape.vertices.push_back({vector(out.x * radius, out.y * radius, z), normal});
        // `next` may name a vertex that the following round adds. The last slice wraps to the
        // first rim vertex, center + 1.
        const uint32_t corner = center + 1 + slice, next = center + 1 + (slice + 1) % slices;
        // Swapping the two rim corners turns the face over, so that both discs show their front
        // outwards.
        addFace(shape, center, up ? corner : next, up ? next : corner);
    }
}

}  // namespace

Shape makeSphere(float radius, uint32_t slices, uint32_t stacks) {
    Shape shape;
    const auto add = [&](double x, double y, double z) {
        shape.vertices.push_back({vector(x * radius, y * radius, z * radius), vector(x, y, z)});
    };
    // Only the rings between the poles, from the lowest up: 4 stacks give rings at 45, 90 and 135
    // degrees from the south pole. `stacks` must be at least 2, or there is no ring for the poles
    // to join.
    for (uint32_t stack = 1; stack < stacks; ++stack) {
        const double angle = std::numbers::pi * stack / stacks;
        for (uint32_t slice = 0; slice < slices; ++slice) {
            const Direction out = meridian(slice, slices);
            add(out.x * std::sin(angle), out.y * std::sin(angle), -std::cos(angle));
        }
        if (stack > 1) addBand(shape, (stack - 2) * slices, (stack - 1) * slices, slices, false, false);
    }
    const auto south = static_cast<uint32_t>(shape.vertices.size());
    // `last` is the first vertex of the top ring. With 8 slices and 4 stacks the rings take
    // vertices 0 to 23, `last` is 16, and the poles are 24 and 25.
    const uint32_t north = south + 1, last = (stacks - 2) * slices;
    add(0, 0, -1);
    add(0, 0, 1);
    for (uint32_t slice = 0; slice < slices; ++slice) {
        const uint32_t next = (slice + 1) % slices;
        addFace(shape, south, next, slice);
        addFace(shape, north, last + slice, last + next);
    }
    return shape;
}

Shape makeBox(float width, float height, float depth) {
    // Two directions along each side; their cross product points outwards.
    static constexpr D3DXVECTOR3 sides[6][2] = {
        {{0, 1, 0}, {0, 0, 1}}, {{0, 0, 1}, {0, 1, 0}}, {{0, 0, 1}, {1, 0, 0}},
        {{1, 0, 0}, {0, 0, 1}}, {{1, 0, 0}, {0, 1, 0}}, {{0, 1, 0}, {1, 0, 0}},
    };
    Shape shape;
    for (const auto& [u, v] : sides) {
        // The cross product of two unit axes is itself a unit axis: (0, 1, 0) and (0, 0, 1) give
        // (1, 0, 0). It serves both as normal and as the step from the centre to the side.
        const D3DXVECTOR3 normal = {u.y * v.z - u.z * v.y, u.z * v.x - u.x * v.z, u.x * v.y - u.y * v.x};
        const auto corner = [&](float alongU, float alongV) {
            const D3DXVECTOR3 position = {(normal.x + alongU * u.x + alongV * v.x) * width / 2,
                                          (normal.y + alongU * u.y + alongV * v.y) * height / 2,
                                          (normal.z + alongU * u.z + alongV * v.z) * depth / 2};
            shape.vertices.push_back({position, normal});
        };
        const auto first = static_cast<uint32_t>(shape.vertices.size());
        // The corners go round the side, so that the two faces share the diagonal from the first
        // to the third.
        corner(-1, -1);
        corner(1, -1);
        corner(1, 1);
        corner(-1, 1);
        addFace(shape, first, first + 1, first + 2);
        addFace(shape, first, first + 2, first + 3);
    }
    return shape;
}

Shape makeCylinder(float radius1, float radius2, float length, uint32_t slices, uint32_t stacks) {
    Shape shape;
    const double slant = std::hypot(length, radius1 - radius2);
    // The normal stands at right angles to the slanted side. Radii 3 and 0 with length 4 give a
    // slant of 5, so 0.8 outwards and 0.6 upwards. If length and difference are both 0, it points
    // straight out instead of dividing by 0.
    const double outwards = slant > 0 ? length / slant : 1, upwards = slant > 0 ? (radius1 - radius2) / slant : 0;
    for (uint32_t stack = 0; stack <= stacks; ++stack) {
        const double part = static_cast<double>(stack) / stacks;
        // `stacks` must be at least 1. The height runs from -length / 2 to length / 2, which is
        // where the discs go.
        const double radius = std::lerp(double{radius1}, radius2, part), z = length * (part - 0.5);
        for (uint32_t slice = 0; slice < slices; ++slice) {
            const Direction out = meridian(slice, slices);
            shape.vertices.push_back(
                {vector(out.x * radius, out.y * radius, z), vector(out.x * outwards, out.y * outwards, upwards)});
        }
        if (stack == 0) continue;
        // A tip still has a full ring of vertices at one point, each with the normal of its own
        // slice.
        addBand(shape, (stack - 1) * slices, stack * slices, slices, stack == 1 && radius1 == 0,
                stack == stacks && radius2 == 0);
    }
    addDisc(shape, radius1, -length / 2, slices, false);
    addDisc(shape, radius2, length / 2, slices, true);
    return shape;
}

}  // namespace mesh
