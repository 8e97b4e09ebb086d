#pragma once

#include "norvane/base.h"

#include <functional>
#include <span>
#include <vector>

namespace renderer {

// How the meshes of all shapes look: the vertices of D3DFVF_XYZ | D3DFVF_NORMAL.
struct ShapeVertex {
    CVector3 position, normal;
};

struct ShapeGeometry {
    std::vector<ShapeVertex> vertices;
    std::vector<uint32_t> indices;
};

// Pulls the halves of a sphere apart along y and closes the gap. The sphere must have a closed ring of edges on the
// plane y = 0.
ShapeGeometry makeCapsule(const ShapeGeometry& sphere, float length);

// Triangles that share no corners, so that each is lit as the flat face it is.
ShapeGeometry makeFlatMesh(std::span<const CVector3> corners);

// The corners of the triangles of a sphere around the origin, with each point as far out as it is bright in its
// direction. Triangles without extent are left out.
std::vector<CVector3> displaceByBrightness(const ShapeGeometry& sphere,
                                           const std::function<ColorRGB(const CVector3& direction)>& colorAt);

}  // namespace renderer
