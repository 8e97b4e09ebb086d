/*
 * Puts a fixed mesh into static buffers and draws it with positions only, unless its box lies
 * outside the view. The constructor drops the faces that are left out, orders the rest for the
 * vertex cache, packs the vertices to match and then fills the buffers. Drawing tests the placed
 * box against six planes before it touches the device. A mesh without any faces left has no
 * buffers and is never drawn.
 */
#include "lighting/drawnmesh.h"

#include "core/core.h"
#include "foundation/math.h"

#include <d3dx9.h>

namespace renderer {

namespace {

template <typename Buffer, typename Element>
void fillBuffer(Buffer& buffer, const std::vector<Element>& elements) {
    void* const data = buffer.lock();
    // Checked before the copy, which would otherwise write through null. The buffer must have been
    // made large enough for all elements.
    if (!data) throw BufferError("can't write a mesh into its buffer");
    std::ranges::copy(elements, static_cast<Element*>(data));
    buffer.unlock();
}

std::shared_ptr<CIndexBuffer> createIndices(CIBManager& buffers, const std::vector<uint32_t>& indices,
                                            size_t vertexCount) {
    // 16 bits reach index 65535, so 65536 vertices still fit and no index is cut off below; one
    // vertex more needs 32 bits.
    constexpr size_t reachOf16Bits = 65536;
    std::shared_ptr<CIndexBuffer> buffer;
    if (vertexCount > reachOf16Bits) {
        buffer = buffers.createStatic32OrThrow(static_cast<uint32_t>(indices.size() * sizeof(uint32_t)));
        fillBuffer(*buffer, indices);
    } else {
        buffer = buffers.createStaticOrThrow(static_cast<uint32_t>(indices.size() * sizeof(uint16_t)), false);
        fillBuffer(*buffer, std::vector<uint16_t>(indices.begin(), indices.end()));
    }
    return buffer;
}

// Moves the faces to where the vertex cache likes them.
std::vector<uint32_t> orderFaces(const std::vector<uint32_t>& indices, uint32_t vertexCount) {
    // Holds the new place of each face: with {1, 0}, the indices of face 0 go to 3 to 5 and those
    // of face 1 to 0 to 2. The vertices keep their numbers.
    std::vector<uint32_t> places(indices.size() / 3);
    if (!optimizeFaces32(indices, vertexCount, places)) throw std::runtime_error("a mesh has wrong indices");
    std::vector<uint32_t> ordered(indices.size());
    for (size_t face = 0; face < places.size(); ++face)
        std::copy_n(&indices[3 * face], 3, &ordered[size_t{3} * places[face]]);
    return ordered;
}

// The vertices that are used, in the order in which the faces need them; the indices follow them.
std::vector<CVector3> packVertices(std::vector<uint32_t>& indices, const CVector3* positions, uint32_t vertexCount) {
    std::vector<DWORD> moves(vertexCount);
    if (FAILED(D3DXOptimizeVertices(indices.data(), static_cast<UINT>(indices.size() / 3), vertexCount, TRUE,
                                    moves.data())))
        throw std::runtime_error("a mesh has wrong indices");
    std::vector<CVector3> packed;
    for (uint32_t& index : indices) {
        // Read before the index is replaced, as positions still go by the old numbers. If 7, 2, 9
        // move to 0, 1, 2, the positions of these three fill packed from the front; vertices that
        // no face uses are never reached and drop out.
        const CVector3& position = positions[index];
        index = moves[index];
        if (index >= packed.size()) packed.resize(index + 1);
        packed[index] = position;
    }
    return packed;
}

}  // namespace

CDrawnMesh::CDrawnMesh(Core& core, uint32_t vertexCount, const CVector3* positions, uint32_t faceCount,
                       const uint32_t* indices, const CMatrix& placement, const uint8_t* leftOut)
    : core_(core), placement_(placement) {
    std::vector<uint32_t> drawn;
    for (uint32_t face = 0; face < faceCount; ++face) {
        // Without a list of left out faces all are drawn.
        if (leftOut && leftOut[face]) continue;
        ++drawnCount_;
        drawn.insert(drawn.end(), indices + size_t{3} * face, indices + size_t{3} * face + 3);
    }
    // Leaves the buffers null, by which draw knows that there is nothing to do.
    if (drawn.empty()) return;

    // Faces come first, since the order of the vertices follows theirs. packVertices also rewrites
    // drawn, so the index buffer may only be made afterwards.
    drawn = orderFaces(drawn, vertexCount);
    const std::vector<CVector3> vertices = packVertices(drawn, positions, vertexCount);
    vertexCount_ = static_cast<uint32_t>(vertices.size());
    // Goes around the used vertices only, in the mesh's own space, and is then placed; left out
    // faces don't widen it.
    box_ = transformAabbToObb(placement, aabbFromBounds(boundsFromPoints(vertices)));

    vertices_ = core.vertexBuffers().createStaticOrThrow(vertexCount_ * sizeof(CVector3), false);
    fillBuffer(*vertices_, vertices);
    indices_ = createIndices(core.indexBuffers(), drawn, vertices.size());
}

bool CDrawnMesh::draw(const std::array<CPlane3D, 6>& planes, const CMatrix4& viewProjection) const {
    // One plane that has the whole box on its positive side is enough to hide the mesh. The planes
    // must be in the space that the placement leads to.
    const auto hides = [&](const CPlane3D& plane) { return classifyObbPlane(box_, plane) > 0; };
    if (!indices_ || std::ranges::any_of(planes, hides)) return false;

    IDirect3DDevice9& device = *core_.device();
    device.SetFVF(D3DFVF_XYZ);
    device.SetStreamSource(0, vertices_->get(), 0, sizeof(CVector3));
    device.SetIndices(indices_->get());
    device.SetVertexShader(core_.internals().simpleTransform());
    // The buffer holds unplaced positions, so the placement is applied first and the view after
    // it.
    setVertexShaderMatrix(device, multiplyMatrix4(expandAffineMatrix(placement_), viewProjection));
    device.DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, vertexCount_, 0, drawnCount_);
    return true;
}

}  // namespace renderer
