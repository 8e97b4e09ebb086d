#pragma once

#include "norvane/mesh.h"

#include <map>
#include <span>
#include <string>
#include <vector>

namespace renderer {

class CImportSystem;

// Positions and triangles, and nothing else: what the host gets of a geometry, and how a geometry is checked.
class CSimpleMesh final : public ISimpleMesh {
public:
    CSimpleMesh() = default;
    CSimpleMesh(std::vector<CVector3> positions, std::vector<uint32_t> indices, std::vector<uint32_t> groupFaceCounts);

    std::span<const CVector3> positions() const { return positions_; }
    std::span<const uint32_t> indices() const { return indices_; }

    void append(std::span<const CVector3> positions, std::span<const uint32_t> indices);  // as one group
    void weld();  // vertices in the same place become one

    // What is wrong with it, a line for each face, or an empty text. Throws std::runtime_error when faces do not fit
    // together at an edge.
    std::string validate(const CImportSystem& limits) const;

    // ISimpleMesh
    void* query(uint32_t wanted) override;
    uint32_t getFaceCount() override { return static_cast<uint32_t>(indices_.size() / 3); }
    const uint32_t* getFaces() override { return indices_.data(); }
    uint32_t getVertexCount() override { return static_cast<uint32_t>(positions_.size()); }
    const CVector3* getVertices() override { return positions_.data(); }
    uint32_t getGroupCount() override { return static_cast<uint32_t>(groupFaceCounts_.size()); }
    const uint32_t* getGroupFaceCounts() override { return groupFaceCounts_.data(); }
    uint32_t getGroupOfFace(uint32_t face) override;

private:
    std::vector<CVector3> positions_;
    std::vector<uint32_t> indices_;
    std::vector<uint32_t> groupFaceCounts_;
};

// A mesh whose vertices have keys: two of them become one by what they share.
class CMergeableMesh final : public IBaseMesh {
public:
    void append(const CMergeableMesh& other);
    uint32_t addVertex(uint32_t key, const CVector3& position);  // the one that has the key already, if there is one
    void addIndex(uint32_t vertex) { indices_.push_back(vertex); }

    // IBaseMesh
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    uint32_t getFaceCount() override { return static_cast<uint32_t>(indices_.size() / 3); }
    const uint32_t* getFaces() override { return indices_.data(); }
    uint32_t getVertexCount() override { return static_cast<uint32_t>(positions_.size()); }
    const CVector3* getVertices() override { return positions_.data(); }

private:
    std::map<uint32_t, uint32_t> vertices_;  // by their keys
    std::vector<CVector3> positions_;
    std::vector<uint32_t> indices_;
};

}  // namespace renderer
