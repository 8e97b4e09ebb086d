/*
 * Presents two lists, which the owner fills directly, as a mesh of lines; a pointer handed out
 * holds only until its list grows.
 */
#pragma once

#include "norvane/mesh.h"

#include <vector>

// Lines between points, under construction: fill the two lists.
class CEdgeMeshBuilder final : public IEdgeMesh {
public:
    std::vector<CVector3> points;
    std::vector<uint32_t> edges;  // two points each

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    // A single point left at the end does not count: five entries make two edges.
    uint32_t getEdgeCount() override { return static_cast<uint32_t>(edges.size() / 2); }
    const uint32_t* getEdges() override { return edges.empty() ? nullptr : edges.data(); }
    uint32_t getPointCount() override { return static_cast<uint32_t>(points.size()); }
    const CVector3* getPoints() override { return points.empty() ? nullptr : points.data(); }
};
