#pragma once

#include "geomath/boxes.h"

// Boxes turned to fit the points that they hold. Points that are not finite count for nothing.

// Its axes are those along which the corners of the convex hull spread most and least.
CObb3D fitObbToPoints(std::span<const CVector3> points);

// The rectangle of least area.
CObb2D fitOrientedRect2D(std::span<const CVector2> points);
