#pragma once

#include "core/vertexbuffers.h"
#include "core/vertexdeclaration.h"
#include "norvane/surface.h"

#include <span>

namespace renderer {

class InternalResources;

struct RectF {
    float left = 0, top = 0, right = 0, bottom = 0;

    RectF() = default;
    RectF(float left, float top, float right, float bottom) : left(left), top(top), right(right), bottom(bottom) {}
    explicit RectF(const Rect& rect);
    // All of a target or texture.
    RectF(uint32_t width, uint32_t height);
};

struct TextureSize {
    uint32_t width = 0, height = 0;
};

// A vertex in pixels of the target. Pixel centres lie on whole numbers there, so the corners of pixels lie half a pixel
// before them.
struct QuadVertex {
    float x, y, z, rhw;
    D3DCOLOR color;
    CVector2 texCoords[2];
};
static_assert(sizeof(QuadVertex) == 36);

// Top left, bottom left, bottom right, top right.
struct QuadCorners {
    CVector2 points[4];
};
using QuadTexCoords = QuadCorners;

QuadCorners makeQuadFromRect(const RectF& screen);
QuadCorners makeQuadFromCorners(const CVector2& topLeft, const CVector2& bottomLeft, const CVector2& bottomRight,
                                const CVector2& topRight);

// Where a quad reads its texture: `source` in texels is drawn over `screen` in pixels.
struct QuadMapping {
    RectF screen;
    RectF source;
    TextureSize texture;
};

// Edge to edge: what scaling means as a rule.
QuadTexCoords computeQuadTexCoords(const QuadMapping& mapping);
// The first and the last pixel read exactly the centres of the first and the last texel.
QuadTexCoords mapRectToTexCoords(const QuadMapping& mapping);

// Quads that are drawn in pixels, with whatever shaders and textures their users set: all passes over a whole target
// start here. One small buffer serves them all.
class ScreenQuads final : public IDiscardable {
public:
    ScreenQuads(RendererDevice& device, CVBManager& buffers, VDeclManager& declarations, InternalResources& internals);

    // Fill the buffer with one quad; then `draw`. False when the buffer cannot be had.
    bool fillScreenQuad(const QuadMapping& mapping);    // edge to edge
    bool fillTexturedQuad(const QuadMapping& mapping);  // centre to centre
    bool fillFullTargetQuad(TextureSize target, TextureSize texture);
    bool fillDualTexturedQuad(TextureSize target, TextureSize first, TextureSize second);
    bool fill(const QuadCorners& corners, const QuadTexCoords& first, const QuadTexCoords* second = nullptr);

    // Draws what was filled last: sets buffer and vertex declaration, nothing else.
    void draw();

    // For other shapes of the same vertices. Null when the buffer cannot be had.
    QuadVertex* lockQuadVertices(uint32_t count);
    void unlockQuadBuffer() { buffer_->unlock(); }
    void bindQuadBuffer();
    IDirect3DVertexDeclaration9* declaration() const { return declaration_.get(); }

    // One plain colour, which may be brighter than white where the target can hold it. No rectangles mean all.
    void fillRects(std::span<const Rect> rects, const ColorRGBA& color);
    void fillRect(const Rect& rect, float value) { fillRects({&rect, 1}, {value, value, value, value}); }

    void* query(uint32_t wanted) override { return wanted == id ? static_cast<IDiscardable*>(this) : nullptr; }
    void discard() override { buffer_.reset(); }
    void restore() override {}  // the next quad brings the buffer back

private:
    RendererDevice& device_;
    CVBManager& buffers_;
    InternalResources& internals_;
    VDeclManager::Reference declaration_;
    std::shared_ptr<CVertexBufferDynamic> buffer_;
    DiscardableRegistration registration_;
};

}  // namespace renderer
