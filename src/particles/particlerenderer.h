#pragma once

#include "effects/scenepassqueue.h"
#include "particles/shaderdata.h"
#include "textures/texturebase.h"

namespace renderer {

// Draws the particles of one state in one pass, with one shader. It has their buffers, which are filled after the
// particles have moved.
class CPSysEmmiterRenderer final : public IDiscardable, private ISortedCallback {
public:
    enum class Kind : uint8_t { plain, sorted, rBuffer };

    // Everything is borrowed. The textures are the state's own, in the order of the emitter's list.
    CPSysEmmiterRenderer(Core& core, const ShaderData& data, CParticlesStateBase& state,
                         std::span<const TextureSourcePtr> textures, Kind kind);

    // False when there is nothing to draw, or no buffer to draw it from: the next frame tries again.
    bool prepare();
    // Once `prepare` went well. Sorted ones have a number in the list, for `draw`.
    std::optional<uint32_t> addSorted(IRenderChunkView& chunk, CSortedRenderList& list);
    void draw(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, CSortedRenderList& list,
              std::optional<uint32_t> sortedChunk = std::nullopt);

    void* query(uint32_t wanted) override { return wanted == id ? static_cast<IDiscardable*>(this) : nullptr; }
    void discard() override;
    void restore() override {}  // with the next frame

private:
    size_t pass() const { return kind_ == Kind::rBuffer; }
    bool fill();
    bool fillQuadIndices();
    void collectFaces();
    void enumFaces(IRenderChunkView& chunk, IFacesCallback& callback) override;
    void setShader(IMaterialRenderChunkView& chunk, const CViewRenderInfo& view);
    void drawTriangles(CViewRenderInfo& view, uint32_t firstParticle, uint32_t particleCount, uint32_t firstIndex,
                       uint32_t triangleCount) const;

    Core& core_;
    const ShaderData& data_;
    CParticlesStateBase& state_;
    const std::span<const TextureSourcePtr> textures_;
    const Kind kind_;
    std::shared_ptr<CVertexBufferDynamic> vertices_;
    std::shared_ptr<CIndexBufferDynamic> indices_;  // of quads, one behind the other; not for sorted ones
    uint32_t indexedQuads_ = 0;
    uint32_t particleCount_ = 0;  // in the buffer
    std::vector<float> vertexConstants_, pixelConstants_;
    std::vector<uint16_t> faceCorners_;
    std::vector<CVector3> faceCenters_;
    DiscardableRegistration registration_;
};

}  // namespace renderer
