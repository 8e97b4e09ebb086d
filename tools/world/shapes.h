#pragma once

#include "mesh.h"

// What models are made of. Lengths are in metres, y is up, angles are in degrees.

namespace shapes {

// With rounded edges where `soft` is the radius.
void addBox(MeshBuilder& builder, const CBounds3D& box, float soft);

// Turned around the y axis: the profile has the radius and the height of each place, from below.
void addTurned(MeshBuilder& builder, std::span<const CVector2> profile, uint32_t sides);

// A profile that is drawn along a path. Its x is to the right of the way, its y above it. Between its last point and
// its first one it lies against something else, unless it is `solid`.
struct Sweep {
    std::vector<CVector2> profile;
    std::vector<CVector3> path;
    bool isClosed = false;  // the path leads back to its beginning
    bool isSolid = false;
};
void addSwept(MeshBuilder& builder, const Sweep& sweep);

// A skin over rings along a path: bodies, boats, sleeves.
struct Loft {
    struct Ring {
        CVector3 at;
        CVector2 size;    // half of its width to the right of the way, and half of its height above it
        float depth = 0;  // of its folds, as a part of the size
    };
    std::vector<Ring> rings;
    uint32_t sides = 12;
    float from = 0, to = 360;  // the part of each ring that there is: 0 is above the way, 90 to the right
    uint32_t folds = 0;        // around each ring
    bool showsInside = false;
    bool showsEnds = false;
};
void addLofted(MeshBuilder& builder, const Loft& loft);

// A plate with these corners, whose front lies on them. Its thickness counts to the back.
void addSlab(MeshBuilder& builder, std::span<const CVector3> corners, float thickness);

// An arch from a place to another one: half of its width makes it round, less flat, more pointed. Its width and height
// are those of its inner edge.
std::vector<CVector2> makeArch(float width, float rise, uint32_t segments);

}  // namespace shapes
