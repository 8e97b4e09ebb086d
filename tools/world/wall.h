#pragma once

#include "mesh.h"

// Walls with doors, windows and arches.

struct Opening {
    float at, width;       // its middle along the wall
    float sill, height;    // from the wall's foot: of its lower edge, and up to where an arch begins
    float rise = 0;        // of the arch; half of the width makes it round
    std::string frame;     // the material of dressed stones around it; empty for none
    bool isPortal = true;  // whether there is another room behind it
};

struct Wall {
    CVector3 from, to;  // the middle of its foot
    float height, thickness;
    std::string material, inner;  // that on its left, as one walks along; empty for the same
    std::vector<Opening> openings;
};

void addWall(MeshBuilder& builder, const Wall& wall);
