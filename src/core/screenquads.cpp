/*
 * Builds screen quads for Direct3D 9 in one dynamic vertex buffer. The mapping functions turn
 * rectangles in pixels and texels into corners and texture coordinates, `fill` writes them as six
 * vertices, and `draw` submits what was filled last. Corners and coordinates are paired by index,
 * so both have to keep one order. Each fill discards the previous contents, so a quad has to be
 * drawn before the next one is filled.
 */
#include "core/screenquads.h"

#include "core/internalresources.h"
#include "core/scopedrenderstate.h"

namespace renderer {

namespace {

// How one axis of the screen maps to texture coordinates: pixel i reads the texel coordinate start + 0.5 + (i - first)
// * scale.
struct AxisMapping {
    float low, high;
};

// Pixel centres lie on whole numbers in Direct3D 9, so the quad spans screenLow - 0.5 to
// screenHigh - 0.5, and the result belongs to these two ends. Screen 0 to 4, source from 0,
// texture size 8 and scale 2 give low = -0.5 / 8 and high = 7.5 / 8; pixel 0 then reads texel
// coordinate 0.5.
AxisMapping mapAxis(float screenLow, float screenHigh, float sourceLow, uint32_t textureSize, float scale) {
    const float offset = sourceLow + 0.5f - screenLow * scale;
    const auto size = static_cast<float>(textureSize);
    return {((screenLow - 0.5f) * scale + offset) / size, ((screenHigh - 0.5f) * scale + offset) / size};
}

QuadTexCoords makeTexCoords(const AxisMapping& u, const AxisMapping& v) {
    return {{{u.low, v.low}, {u.low, v.high}, {u.high, v.high}, {u.high, v.low}}};
}

// The scale is the ratio of the two lengths, so the screen range must not be empty. With 8 texels
// on 4 pixels, the last pixel reads 0.5 + 3 * 2 = 6.5.
AxisMapping mapEdges(float screenLow, float screenHigh, float sourceLow, float sourceHigh, uint32_t textureSize) {
    return mapAxis(screenLow, screenHigh, sourceLow, textureSize, (sourceHigh - sourceLow) / (screenHigh - screenLow));
}

// Puts the first and last pixel on the centres of the first and last texel: 8 texels on 4 pixels
// give the scale 7 / 3, and the last pixel reads 0.5 + 7 = 7.5.
AxisMapping mapCenters(float screenLow, float screenHigh, float sourceLow, float sourceHigh, uint32_t textureSize) {
    const float steps = screenHigh - screenLow - 1;
    if (steps == 0) {
        // One pixel has no first and last centre: it reads the middle of the source.
        const auto size = static_cast<float>(textureSize);
        return {sourceLow / size, sourceHigh / size};
    }
    return mapAxis(screenLow, screenHigh, sourceLow, textureSize, (sourceHigh - sourceLow - 1) / steps);
}

}  // namespace

RectF::RectF(const Rect& rect)
    : left(static_cast<float>(rect.left)),
      top(static_cast<float>(rect.top)),
      right(static_cast<float>(rect.right)),
      bottom(static_cast<float>(rect.bottom)) {}

RectF::RectF(uint32_t width, uint32_t height) : right(static_cast<float>(width)), bottom(static_cast<float>(height)) {}

QuadCorners makeQuadFromRect(const RectF& screen) {
    return makeQuadFromCorners({screen.left, screen.top}, {screen.left, screen.bottom}, {screen.right, screen.bottom},
                               {screen.right, screen.top});
}

QuadCorners makeQuadFromCorners(const CVector2& topLeft, const CVector2& bottomLeft, const CVector2& bottomRight,
                                const CVector2& topRight) {
    QuadCorners corners{{topLeft, bottomLeft, bottomRight, topRight}};
    for (CVector2& point : corners.points) point = {point.x - 0.5f, point.y - 0.5f};
    return corners;
}

QuadTexCoords computeQuadTexCoords(const QuadMapping& m) {
    return makeTexCoords(mapEdges(m.screen.left, m.screen.right, m.source.left, m.source.right, m.texture.width),
                         mapEdges(m.screen.top, m.screen.bottom, m.source.top, m.source.bottom, m.texture.height));
}

QuadTexCoords mapRectToTexCoords(const QuadMapping& m) {
    return makeTexCoords(mapCenters(m.screen.left, m.screen.right, m.source.left, m.source.right, m.texture.width),
                         mapCenters(m.screen.top, m.screen.bottom, m.source.top, m.source.bottom, m.texture.height));
}

ScreenQuads::ScreenQuads(RendererDevice& device, CVBManager& buffers, VDeclManager& declarations,
                         InternalResources& internals)
    : device_(device), buffers_(buffers), internals_(internals), registration_(device, this) {
    CVertexDeclarationDesc desc;
    // The offsets have to match what `fill` writes: four floats, a colour, two pairs of floats.
    // POSITIONT marks positions that are in pixels already, so no vertex shader runs on them.
    desc.addElement(0, D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT, 0);
    desc.addElement(16, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR, 0);
    desc.addElement(20, D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD, 0);
    desc.addElement(28, D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD, 1);
    declaration_ = declarations.getDeclaration(desc);
}

// After a result that is not null, the caller has to unlock the buffer. The local pointer in the
// body keeps the old buffer alive while `resize` runs, even if `buffer_` is reset meanwhile.
QuadVertex* ScreenQuads::lockQuadVertices(uint32_t count) {
    const uint32_t size = count * sizeof(QuadVertex);
    // Growing may run out of video memory, which takes the buffer away: then a new one is made.
    if (const std::shared_ptr<CVertexBufferDynamic> buffer = buffer_) buffer->resize(size, true);
    if (!buffer_) buffer_ = buffers_.createDynamic(size);
    return buffer_ ? static_cast<QuadVertex*>(buffer_->lockDiscard()) : nullptr;
}

bool ScreenQuads::fill(const QuadCorners& corners, const QuadTexCoords& first, const QuadTexCoords* second) {
    static constexpr uint8_t triangles[] = {0, 1, 2, 0, 2, 3};
    QuadVertex* vertex = lockQuadVertices(std::size(triangles));
    if (!vertex) return false;
    for (const uint8_t corner : triangles) {
        const CVector2& point = corners.points[corner];
        *vertex++ = {point.x, point.y,    1,
                     1,       0xFFFFFFFF, {first.points[corner], second ? second->points[corner] : CVector2()}};
    }
    unlockQuadBuffer();
    return true;
}

bool ScreenQuads::fillScreenQuad(const QuadMapping& mapping) {
    return fill(makeQuadFromRect(mapping.screen), computeQuadTexCoords(mapping));
}

bool ScreenQuads::fillTexturedQuad(const QuadMapping& mapping) {
    return fill(makeQuadFromRect(mapping.screen), mapRectToTexCoords(mapping));
}

bool ScreenQuads::fillFullTargetQuad(TextureSize target, TextureSize texture) {
    return fillTexturedQuad({{target.width, target.height}, {texture.width, texture.height}, texture});
}

// Each texture is mapped by its own size, so both cover the whole target even when their sizes
// differ.
bool ScreenQuads::fillDualTexturedQuad(TextureSize target, TextureSize first, TextureSize second) {
    const RectF screen(target.width, target.height);
    const QuadTexCoords secondCoords = mapRectToTexCoords({screen, {second.width, second.height}, second});
    return fill(makeQuadFromRect(screen), mapRectToTexCoords({screen, {first.width, first.height}, first}),
                &secondCoords);
}

void ScreenQuads::bindQuadBuffer() {
    device_.device()->SetStreamSource(0, buffer_->get(), 0, sizeof(QuadVertex));
}

void ScreenQuads::draw() {
    if (!buffer_) return;
    bindQuadBuffer();
    device_.device()->SetVertexDeclaration(declaration_.get());
    device_.device()->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 2);
}

void ScreenQuads::fillRects(std::span<const Rect> rects, const ColorRGBA& color) {
    IDirect3DDevice9& device = *device_.device();
    const Rect all = device_.getTargetArea();
    // No rectangles mean the whole target area; the span then points at a local, which lives until
    // the call ends.
    if (rects.empty()) rects = {&all, 1};
    // Depth testing is on afterwards, even if it was off before; the pixel shader and its constant
    // 0 stay as set here.
    const ScopedRenderState noDepth(device, D3DRS_ZENABLE, FALSE, TRUE);
    device.SetPixelShader(internals_.simpleColor());
    device.SetPixelShaderConstantF(0, &color.r, 1);
    for (const Rect& rect : rects) {
        const RectF area(rect);
        // Clockwise, unlike other quads: culling may be on.
        const QuadCorners corners = makeQuadFromCorners({area.left, area.top}, {area.right, area.top},
                                                        {area.right, area.bottom}, {area.left, area.bottom});
        if (fill(corners, {})) draw();
    }
}

}  // namespace renderer
