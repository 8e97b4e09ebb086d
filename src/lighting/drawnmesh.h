#pragma once

#include "core/indexbuffers.h"
#include "core/vertexbuffers.h"
#include "geomath/boxes.h"

namespace renderer {

class Core;

// A mesh of a bake scene as the device draws it: it hides the sky from what lies behind it.
class CDrawnMesh {
public:
    // Three indices for each face. Faces that `leftOut` marks are never drawn; it may be null. Throws
    // std::runtime_error for indices beyond the positions, and BufferError.
    CDrawnMesh(Core& core, uint32_t vertexCount, const CVector3* positions, uint32_t faceCount, const uint32_t* indices,
               const CMatrix& placement, const uint8_t* leftOut);

    // With whatever pixel shader is set. False, without a draw, for a mesh that lies in front of one of the planes:
    // those of a view look outwards.
    bool draw(const std::array<CPlane3D, 6>& planes, const CMatrix4& viewProjection) const;

private:
    Core& core_;
    CMatrix placement_;
    CObb3D box_;
    uint32_t drawnCount_ = 0, vertexCount_ = 0;
    // They come back by themselves after the loss of the device. Null without a face to draw.
    std::shared_ptr<CVertexBuffer> vertices_;
    std::shared_ptr<CIndexBuffer> indices_;
};

}  // namespace renderer
