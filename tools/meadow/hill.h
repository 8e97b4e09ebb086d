#pragma once

#include "image/png.h"
#include "mesh.h"
#include "samples/surfaces.h"

// The sample meadow: a hollow in front of a hill, and a path that leads up. All three cover the same square of ground.

MeshSource shapeHill();

// How the ground is tinted; the alpha is where the path has worn it down.
Texel hillSurface(const CVector2& at);

// What grows where: each pixel that is not black is a plant, and its colour says which. There is one in each small
// square, anywhere in it, so that the ground is covered and no rows are seen.
image::Picture sowHill();
