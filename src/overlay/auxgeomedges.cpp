/*
 * Keeps a set of line segments in a static vertex and a static index buffer, draws all of them or
 * one group, and picks them with a ray. The constructor checks the indices, lays out the groups
 * and fills both buffers; the other methods only read them. Both draw methods end in drawEdges
 * with a range of edges.
 */
#include "overlay/auxgeomedges.h"

#include "overlay/drawing.h"
#include "overlay/edgepicker.h"

namespace renderer {

namespace {

// A missing buffer and a failed lock end the same way, in an exception, so that no half-filled
// object comes to exist.
template <typename Buffer, typename T>
void fill(const std::shared_ptr<Buffer>& buffer, std::span<const T> items) {
    void* data = buffer ? buffer->lock() : nullptr;
    if (!data) throw std::runtime_error("can't create edges");
    std::ranges::copy(items, static_cast<T*>(data));
    buffer->unlock();
}

}  // namespace

CAuxGeomEdges::CAuxGeomEdges(CVBManager& vertexBuffers, CIBManager& indexBuffers, std::span<const CVector3> points,
                             std::span<const uint32_t> edges, std::span<const uint32_t> groupSizes)
    : pointCount_(static_cast<uint32_t>(points.size())), edgeCount_(static_cast<uint32_t>(edges.size() / 2)) {
    // The test for empty comes first because the maximum of an empty range is undefined. It also
    // guarantees at least one point for the bounds.
    if (edges.empty() || std::ranges::max(edges) >= points.size()) throw std::runtime_error("edges without points");
    uint32_t first = 0;
    // Sizes of 12 and 4 give the groups {0, 12} and {12, 4}, counted in edges.
    for (const uint32_t size : groupSizes) {
        groups_.push_back({first, size});
        first += size;
    }
    vertexBuffer_ = vertexBuffers.createStatic(static_cast<uint32_t>(points.size_bytes()), false);
    fill(vertexBuffer_, points);
    indexBuffer_ = indexBuffers.createStatic32(static_cast<uint32_t>(edges.size_bytes()));
    fill(indexBuffer_, edges);
    bounds_ = aabbFromBounds(boundsFromPoints(points));
}

void CAuxGeomEdges::draw(IDrawing* drawing, const ColorRGB& color, const CMatrix& world) {
    drawEdges({0, edgeCount_}, drawing, color, world);
}

void CAuxGeomEdges::drawGroup(uint32_t group, IDrawing* drawing, const ColorRGB& color, const CMatrix& world) {
    // An unknown or empty group draws nothing; Direct3D does not accept a draw of zero primitives.
    if (group < groups_.size() && groups_[group].count > 0) drawEdges(groups_[group], drawing, color, world);
}

void CAuxGeomEdges::drawEdges(const EdgeGroup& edges, IDrawing* drawing, const ColorRGB& color, const CMatrix& world) {
    auto& context = static_cast<CDrawing&>(*drawing);
    IDirect3DDevice9& device = context.device();
    device.SetStreamSource(0, vertexBuffer_->get(), 0, sizeof(CVector3));
    device.SetFVF(D3DFVF_XYZ);
    device.SetIndices(indexBuffer_->get());
    context.useColor(world, color);
    // The start is counted in indices, the length in lines: group {12, 4} starts at index 24 and
    // draws 4 lines.
    device.DrawIndexedPrimitive(D3DPT_LINELIST, 0, 0, pointCount_, edges.first * 2, edges.count);
}

bool CAuxGeomEdges::pick(const CRay3D& ray, float* distance) {
    if (!testRayAabb(ray, bounds_)) return false;
    const auto* points = static_cast<const CVector3*>(vertexBuffer_->lock(D3DLOCK_READONLY));
    if (!points) return false;
    EdgePicker picker(ray);
    if (const auto* edges = static_cast<const uint32_t*>(indexBuffer_->lock(D3DLOCK_READONLY))) {
        for (uint32_t i = 0; i < edgeCount_; ++i) picker.test(points[edges[i * 2]], points[edges[i * 2 + 1]]);
        indexBuffer_->unlock();
    }
    // Reached even if the index buffer could not be locked, so that the vertex buffer does not
    // stay locked.
    vertexBuffer_->unlock();
    return picker.result(distance);
}

}  // namespace renderer
