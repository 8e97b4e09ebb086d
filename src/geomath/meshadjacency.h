#pragma once

#include <cstdint>
#include <span>
#include <vector>

// Which vertices, edges and triangles of a mesh touch each other. All refer to each other by number.

struct MeshAdjacencyVertex {
    std::vector<uint32_t> triangles, edges;  // ascending
};

struct MeshAdjacencyTriangle {
    uint32_t edges[3];  // from its first corner to its second, and so on
};

struct MeshAdjacencyEdge {
    static constexpr uint32_t none = ~0u;

    uint32_t minVertex, maxVertex;
    uint32_t forwardTriangle = none;   // runs from `minVertex` to `maxVertex`
    uint32_t backwardTriangle = none;  // runs the other way
};

struct CMeshAdjacency {
    std::vector<MeshAdjacencyVertex> vertices;  // up to the last that a triangle uses
    std::vector<MeshAdjacencyTriangle> triangles;
    std::vector<MeshAdjacencyEdge> edges;  // in the order of their vertices
};

// `indices` holds three a triangle. Throws std::runtime_error when two triangles run along an edge in the same
// direction: then more than two meet there, or neighbours face opposite ways.
CMeshAdjacency buildMeshAdjacency(std::span<const uint32_t> indices);

// Of some of the faces; they are the triangles, in the order given.
CMeshAdjacency buildMeshAdjacency(std::span<const uint32_t> indices, std::span<const uint32_t> faces);

// Throws as `buildMeshAdjacency` does, for whoever wants to know no more.
void requireTwoManifold(std::span<const uint32_t> indices);
