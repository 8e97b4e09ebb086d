/*
 * Checks the geometry of spheres, boxes and cylinders: that they are closed, face outwards, have
 * sound normals and are centred on the origin with the right size. The first test runs these
 * checks on all its shapes with the help of faceNormal and extentOf. The other two fix details of
 * placement: where the sphere's meridians lie and which end of a cylinder gets the first radius.
 */
#include "mesh/shapes.h"
#include "mesh/adjacency.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace {

float dot(const D3DXVECTOR3& a, const D3DXVECTOR3& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

D3DXVECTOR3 faceNormal(const mesh::Shape& shape, size_t face) {
    const auto corner = [&](size_t i) { return shape.vertices[shape.indices[face * 3 + i]].position; };
    const D3DXVECTOR3 a = corner(0), b = corner(1), c = corner(2);
    const D3DXVECTOR3 u = {b.x - a.x, b.y - a.y, b.z - a.z}, v = {c.x - a.x, c.y - a.y, c.z - a.z};
    // The cross product is not normalised, so callers that compare angles must allow for its
    // length.
    return {u.y * v.z - u.z * v.y, u.z * v.x - u.x * v.z, u.x * v.y - u.y * v.x};
}

struct Extent {
    D3DXVECTOR3 low, high;
};

Extent extentOf(const mesh::Shape& shape) {
    // Starts from a vertex and not from zero, so the origin is not counted in. The shape needs at
    // least one vertex.
    Extent extent = {shape.vertices[0].position, shape.vertices[0].position};
    for (const auto& [p, normal] : shape.vertices) {
        extent.low = {std::min(extent.low.x, p.x), std::min(extent.low.y, p.y), std::min(extent.low.z, p.z)};
        extent.high = {std::max(extent.high.x, p.x), std::max(extent.high.y, p.y), std::max(extent.high.z, p.z)};
    }
    return extent;
}

}  // namespace

TEST(Shapes, AreClosedAndLookOutwards) {
    const struct {
        const char* name;
        mesh::Shape shape;
        D3DXVECTOR3 half;  // of its extent
    } cases[] = {
        {"sphere", mesh::makeSphere(2, 8, 8), {2, 2, 2}},
        {"coarse sphere", mesh::makeSphere(1, 4, 2), {1, 1, 1}},
        {"box", mesh::makeBox(2, 4, 6), {1, 2, 3}},
        {"cylinder", mesh::makeCylinder(1, 2, 6, 8, 3), {2, 2, 3}},
        {"cone", mesh::makeCylinder(1, 0, 4, 8, 1), {1, 1, 2}},
        {"hanging cone", mesh::makeCylinder(0, 1, 4, 8, 1), {1, 1, 2}},
    };
    for (const auto& [name, shape, half] : cases) {
        SCOPED_TRACE(name);
        std::vector<D3DXVECTOR3> positions;
        for (const mesh::ShapeVertex& vertex : shape.vertices) {
            positions.push_back(vertex.position);
            EXPECT_NEAR(dot(vertex.normal, vertex.normal), 1, 1e-5);
        }
        // Compares positions and not indices, so edges also meet where a corner is stored several
        // times with different normals.
        const auto neighbours = mesh::findAdjacency(positions, shape.indices, 1e-5f);
        EXPECT_EQ(std::ranges::count(neighbours, mesh::noFace), 0) << "open edges";

        for (size_t i = 0; i < shape.indices.size(); ++i) {
            const D3DXVECTOR3 normal = faceNormal(shape, i / 3);
            const mesh::ShapeVertex& vertex = shape.vertices[shape.indices[i]];
            // Works because the origin lies inside these shapes: an outward normal then points
            // away from it.
            EXPECT_GT(dot(normal, vertex.position), 0) << "face " << i / 3 << " looks inwards";
            // Dividing by the length of the face normal leaves a cosine above 0.5, so the two may
            // differ by less than 60 degrees.
            EXPECT_GT(dot(normal, vertex.normal), 0.5f * std::sqrt(dot(normal, normal))) << "normal of corner " << i;
        }
        const Extent extent = extentOf(shape);
        for (const auto axis : {&D3DXVECTOR3::x, &D3DXVECTOR3::y, &D3DXVECTOR3::z}) {
            EXPECT_FLOAT_EQ(extent.high.*axis, half.*axis);
            EXPECT_FLOAT_EQ(extent.low.*axis, -(half.*axis));
        }
    }
}

// Capsules are cut from spheres along the plane y = 0.
TEST(Shapes, SphereHasTwoMeridiansOnThePlaneOfItsPoles) {
    // At a radius of 1000 the sine of an angle must be below 1e-8 to pass, so a half turn rounded
    // to float would miss the plane.
    const mesh::Shape sphere = mesh::makeSphere(1000, 10, 7);
    const auto onPlane = [](const mesh::ShapeVertex& vertex) { return std::abs(vertex.position.y) < 1e-5f; };
    // Seven stacks have six rings between the poles; with two vertices on each ring and the two
    // poles that makes 14.
    EXPECT_EQ(std::ranges::count_if(sphere.vertices, onPlane), 2 * (7 - 1) + 2);
}

TEST(Shapes, CylinderStartsWithItsFirstRadius) {
    float start = 0, end = 0;
    for (const auto& [position, normal] : mesh::makeCylinder(1, 0, 4, 8, 1).vertices) {
        float& radius = position.z < 0 ? start : end;
        // Takes the largest distance from the axis, so a vertex in the middle of a cap does not
        // hide the radius.
        radius = std::max(radius, std::hypot(position.x, position.y));
    }
    EXPECT_FLOAT_EQ(start, 1);
    EXPECT_FLOAT_EQ(end, 0);
}
