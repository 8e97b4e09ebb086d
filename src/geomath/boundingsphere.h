#pragma once

#include "geomath/boxes.h"

// The smallest sphere that holds all points. Those that are not finite count for nothing.
CSphere3D computeMinimalBoundingSphere(std::span<const CVector3> points);
