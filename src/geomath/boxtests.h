#pragma once

#include "geomath/boxes.h"

// How boxes lie to each other and to points.

// Whether they overlap or touch. Boxes with a common axis, or nearly so, may be taken to overlap when only their edges
// keep them apart.
bool testObbObb(const CObb3D& a, const CObb3D& b);
bool testAabbObb(const CAabb3D& a, const CObb3D& b);

struct BoxSeparation {
    float depth;     // of the overlap along the plane's normal; 0 for boxes that lie apart
    CPlane3D plane;  // halfway between them. Either of the two may lie in front
};
BoxSeparation findObbObbSeparation(const CObb3D& a, const CObb3D& b);

// The unit vector perpendicular to `direction` along which the box is thinnest, of those that touch its corners.
CVector3 findMinWidthAxis(const CObb3D& box, const CVector3& direction);

bool isObbInsideAabb(const CObb3D& inner, const CAabb3D& outer);  // touching it is fine

// Squared, and 0 inside.
float sqDistPointObb(const CObb3D& box, const CVector3& point);
float sqDistPointAabb(const CVector3& point, const CAabb3D& box);
