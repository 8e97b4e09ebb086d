#pragma once

#include <d3dx9.h>

#include <vector>

// The geometry of spheres, boxes and cylinders around the origin. Seen from outside, the corners of a face run
// clockwise: the side that Direct3D draws by default.
namespace mesh {

struct ShapeVertex {
    D3DXVECTOR3 position;
    D3DXVECTOR3 normal;
};

struct Shape {
    std::vector<ShapeVertex> vertices;
    std::vector<uint32_t> indices;  // three a face
};

// The poles lie on the z axis and the first meridian on +x, so that an even number of slices also has one on -x.
Shape makeSphere(float radius, uint32_t slices, uint32_t stacks);

Shape makeBox(float width, float height, float depth);

// Along z; `radius1` is the one at the lower end. A radius of 0 makes a cone, without faces where it has no surface.
Shape makeCylinder(float radius1, float radius2, float length, uint32_t slices, uint32_t stacks);

}  // namespace mesh
