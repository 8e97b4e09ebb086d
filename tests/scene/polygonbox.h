/*
 * Serves the eight corners and six faces of a box through the polygon interface, from two vectors
 * that stay open to change. Pointers handed out hold until the vectors change.
 */
#pragma once

#include "norvane/host.h"

#include <vector>

// A box as a host's modeller gives it. Its faces look outwards.
class PolygonBox final : public IPolygonSource {
public:
    explicit PolygonBox(const CBounds3D& bounds) {
        for (int i = 0; i < 8; ++i) {
            // Bits 0, 1 and 2 of the index choose max over min in x, y and z: corner 5 is max x,
            // min y, max z.
            vertices.push_back({i & 1 ? bounds.max.x : bounds.min.x, i & 2 ? bounds.max.y : bounds.min.y,
                                i & 4 ? bounds.max.z : bounds.min.z});
        }
    }
    void* query(uint32_t) override { return nullptr; }
    // Whoever declares the box owns it, so this frees nothing.
    void release() override {}
    uint32_t getFaceCount() override { return static_cast<uint32_t>(faces.size()); }
    const uint32_t* getFace(uint32_t face) override { return faces[face].data(); }
    uint32_t getCornerCount(uint32_t face) override { return static_cast<uint32_t>(faces[face].size()); }
    uint32_t getVertexCount() override { return static_cast<uint32_t>(vertices.size()); }
    const CVector3* getVertices() override { return vertices.data(); }

    std::vector<CVector3> vertices;
    // In the order min x, max x, min y, max y, min z, max z. The cross product of a face's first
    // two edges points outwards.
    std::vector<std::vector<uint32_t>> faces = {{0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4},
                                                {2, 6, 7, 3}, {0, 2, 3, 1}, {4, 5, 7, 6}};
};
