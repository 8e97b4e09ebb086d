#pragma once

#include "geomath/boxes.h"

// What rays meet. Distances are in lengths of the ray's direction. Out-parameters change only on a hit.

// A ray within the plane meets it at once.
bool intersectRayPlane(const CPlane3D& plane, const CRay3D& ray, float& distance);

struct TriangleHit {
    float distance;
    float u, v;  // the weights of p1 and p2
};
// Only from the side that (p1 - p0) x (p2 - p0) points to. Edges and corners count.
bool intersectRayTriangle(const CRay3D& ray, const CVector3& p0, const CVector3& p1, const CVector3& p2,
                          TriangleHit& hit);
bool intersectRayTriangleDist(const CRay3D& ray, const CVector3 triangle[3], float& distance);

bool testRayObb(const CRay3D& ray, const CObb3D& box);
bool testRayAabb(const CRay3D& ray, const CAabb3D& box);

// The squared distance between a ray with a unit direction and a segment. `rayDistance`, which may be null, receives
// how far along the ray it is nearest.
float sqDistRaySegment(const CRay3D& ray, const CSegment3D& segment, float* rayDistance = nullptr);

// A triangle of a mesh as people pick it: the face from its front, or with `edges` those of its edges that the ray
// passes closely, for meshes that are drawn as wires.
bool intersectRayMeshFirst(const CRay3D& ray, const CVector3 triangle[3], bool edges, float& distance);
