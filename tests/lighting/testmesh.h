#pragma once

#include "foundation/math.h"
#include "norvane/mesh.h"

#include <vector>

// A mesh of rectangles, as hosts hand it over.
struct TestMesh final : IBaseMesh {
    void* query(uint32_t) override { return nullptr; }
    uint32_t getFaceCount() override { return static_cast<uint32_t>(faces.size() / 3); }
    const uint32_t* getFaces() override { return faces.data(); }
    uint32_t getVertexCount() override { return static_cast<uint32_t>(vertices.size()); }
    const CVector3* getVertices() override { return vertices.data(); }

    // Two faces, with vertices of their own. Their normal is right x up.
    void addRectangle(const CVector3& at, const CVector3& right, const CVector3& up) {
        const uint32_t first = getVertexCount();
        vertices.insert(vertices.end(), {at, at + right, at + right + up, at + up});
        for (const uint32_t corner : {0, 1, 2, 0, 2, 3}) faces.push_back(first + corner);
    }

    std::vector<uint32_t> faces;
    std::vector<CVector3> vertices;
};
