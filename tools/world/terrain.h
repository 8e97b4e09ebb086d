#pragma once

#include "image/png.h"
#include "mesh.h"

namespace shapes {

// Ground whose heights somebody has painted: black is the lowest, white the highest place in `space`, and north is
// above, as on a map.
struct Terrain {
    image::Picture heights;
    CBounds3D space;
    CBounds3D near;    // what people see from close by: there the ground has the finest `cell`
    CBounds3D hidden;  // what stands on the ground: below, there is none
    CBounds3D part;    // what there is of it; its textures cover this part
    float cell;        // in metres
};
void addTerrain(MeshBuilder& builder, const Terrain& terrain);

}  // namespace shapes
