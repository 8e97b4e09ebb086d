/*
 * Declares a set of edges that lives in two buffers and can be drawn whole, by group or picked.
 * Its content is fixed by the constructor, so counts, groups and bounds always fit the buffers.
 */
#pragma once

#include "core/indexbuffers.h"
#include "core/vertexbuffers.h"
#include "norvane/auxgeometry.h"

namespace renderer {

class CAuxGeomEdges final : public IAuxGeometryEdges {
public:
    // `edges` holds two points each, one group behind the other. Throws std::runtime_error.
    CAuxGeomEdges(CVBManager& vertexBuffers, CIBManager& indexBuffers, std::span<const CVector3> points,
                  std::span<const uint32_t> edges, std::span<const uint32_t> groupSizes);

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void draw(IDrawing* drawing, const ColorRGB& color, const CMatrix& world) override;
    void drawGroup(uint32_t group, IDrawing* drawing, const ColorRGB& color, const CMatrix& world) override;
    void getBounds(CAabb3D* bounds) override { *bounds = bounds_; }
    bool pick(const CRay3D& ray, float* distance) override;

private:
    // A range of edges, not of indices; each edge takes two indices.
    struct EdgeGroup {
        uint32_t first, count;
    };

    void drawEdges(const EdgeGroup& edges, IDrawing* drawing, const ColorRGB& color, const CMatrix& world);

    // Needed by each draw call as the range of vertices that the indices may name.
    uint32_t pointCount_;
    uint32_t edgeCount_;
    std::vector<EdgeGroup> groups_;
    std::shared_ptr<CVertexBuffer> vertexBuffer_;
    std::shared_ptr<CIndexBuffer> indexBuffer_;
    // Encloses all points, even those that no edge uses.
    CAabb3D bounds_;
};

}  // namespace renderer
