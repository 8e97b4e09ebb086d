/*
 * Draws in pixels on the current render target. Rectangles are filled directly on the target's
 * surface, images become textured quads in drawPart, and lines go through a D3DX line object that
 * is made once and kept. The four image methods differ only in what they leave for drawPart to
 * fill in. States changed for an image are put back when drawPart returns, but its pixel shader
 * and texture stay set.
 */
#include "overlay/drawing2d.h"

#include "core/defaultstates.h"
#include "core/scopedrenderstate.h"
#include "foundation/colors.h"
#include "textures/renderimage.h"

#include <algorithm>

namespace renderer {

namespace {

// How the texture of stage 0 is read while an image is drawn. Smaller levels are filtered over whole texels of theirs,
// so without `clamped` the colours of the opposite border show at the edges of an image that is drawn smaller.
class ScopedSampling {
public:
    ScopedSampling(const RendererDevice& device, bool clamped) : device_(device) {
        set(D3DSAMP_MINFILTER, D3DTEXF_LINEAR);
        set(D3DSAMP_MAGFILTER, D3DTEXF_LINEAR);
        // The address modes are then left as they are, which a source that repeats the image
        // depends on.
        if (!clamped) return;
        set(D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP);
        set(D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP);
    }
    // All four states go to their defaults, not to what they were before, and that includes
    // address modes that were never set. A caller's own sampler settings for stage 0 are therefore
    // lost.
    ~ScopedSampling() {
        for (const auto state : {D3DSAMP_MINFILTER, D3DSAMP_MAGFILTER, D3DSAMP_ADDRESSU, D3DSAMP_ADDRESSV})
            set(state, getDefaultSamplerState(device_, state));
    }
    ScopedSampling(const ScopedSampling&) = delete;
    ScopedSampling& operator=(const ScopedSampling&) = delete;

private:
    void set(D3DSAMPLERSTATETYPE state, DWORD value) { device_.device()->SetSamplerState(0, state, value); }

    const RendererDevice& device_;
};

// Passes its calls on at once and collects nothing, which is why flush has nothing to do. It only
// refers to the drawing and must not outlive it.
class CBatchRender2D final : public IBatchRender2D {
public:
    explicit CBatchRender2D(CDrawing2D& drawing) : drawing_(drawing) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    IDrawing2D* getDrawing2D() override { return &drawing_; }
    void fillRect(const Rect& rect, const ColorRGB& color) override { drawing_.fillRect(rect, color); }
    // The item takes the second value before the first, and the others in their order: 1, 2, 3
    // arrive as 2, 1, 3. drawItemSecond does the same.
    void drawItemFirst(IBatchItem* item, uintptr_t a, uintptr_t b, uintptr_t c, uintptr_t d, uintptr_t e,
                       uintptr_t f) override {
        item->drawFirst(b, a, c, d, e, f);
    }
    void drawItemSecond(IBatchItem* item, uintptr_t a, uintptr_t b, uintptr_t c, uintptr_t d, uintptr_t e,
                        uintptr_t f) override {
        item->drawSecond(b, a, c, d, e, f);
    }
    void drawImageF(IImage* image, const RectFloat& destination, const RectFloat& source) override {
        drawing_.drawImageF(image, destination, source);
    }
    void drawImage(IImage* image, const Rect& destination, const Rect& source) override {
        drawing_.drawImage(image, destination, source);
    }
    void drawImageIn(IImage* image, const Rect& destination) override { drawing_.drawImageIn(image, destination); }
    void drawImageAt(IImage* image, const Point& position) override { drawing_.drawImageAt(image, position); }
    void flush() override {}

private:
    CDrawing2D& drawing_;
};

ComPtr<ID3DXLine> createLine(RendererDevice& device) {
    ComPtr<ID3DXLine> line;
    // The creation is passed as a function so that it can be run again after a failure. Only the
    // final result is tested below.
    const HRESULT result = device.createWithRecovery(RendererDevice::Recovery::retry, {"drawing2d", 14},
                                                     [&] { return D3DXCreateLine(device.device(), line.put()); });
    if (FAILED(result)) throw std::runtime_error("can't create line");
    return line;
}

RectF toRectF(const RectFloat& rect) {
    return {rect.left, rect.top, rect.right, rect.bottom};
}

}  // namespace

// The line is made before the registration, so when createLine throws, nothing has been registered
// yet.
CDrawing2D::CDrawing2D(Core& core) : core_(core), line_(createLine(core)), registration_(core, this) {}

// The casts matter because the class has two bases at different addresses. The caller gets a bare
// void pointer and could not correct it later.
void* CDrawing2D::query(uint32_t wanted) {
    if (wanted == IDrawing2D::id) return static_cast<IDrawing2D*>(this);
    if (wanted == IDiscardable::id) return static_cast<IDiscardable*>(this);
    return nullptr;
}

void CDrawing2D::clear(const ColorRGB& color) {
    // Larger than a render target can be; fillRect cuts it down to the real size.
    constexpr int32_t everywhere = 1 << 30;
    fillRect({0, 0, everywhere, everywhere}, color);
}

// ColorFill does not accept an area that reaches past the surface, so the rectangle is cut first.
// On a target of 800 by 600, (-10, 20, 100, 700) becomes (0, 20, 100, 600).
void CDrawing2D::fillRect(const Rect& rect, const ColorRGB& color) {
    const Rect all = core_.getTargetArea();
    const RECT area = {std::max(rect.left, 0), std::max(rect.top, 0), std::min(rect.right, all.right),
                       std::min(rect.bottom, all.bottom)};
    // Right and bottom are exclusive, so equal sides mean an empty area. Rectangles outside the
    // target and those with swapped sides end here too.
    if (area.left >= area.right || area.top >= area.bottom) return;
    // GetRenderTarget adds a reference, which the smart pointer gives back.
    ComPtr<IDirect3DSurface9> target;
    core_.device()->GetRenderTarget(0, target.put());
    core_.device()->ColorFill(target.get(), &area, toARGB(color));
}

void CDrawing2D::drawImageF(IImage* image, const RectFloat& destination, const RectFloat& source) {
    const RectF to = toRectF(destination), from = toRectF(source);
    drawPart(image, &to, &from);
}

void CDrawing2D::drawImage(IImage* image, const Rect& destination, const Rect& source) {
    const RectF to(destination), from(source);
    drawPart(image, &to, &from);
}

void CDrawing2D::drawImageIn(IImage* image, const Rect& destination) {
    const RectF to(destination);
    drawPart(image, &to, nullptr);
}

void CDrawing2D::drawImageAt(IImage* image, const Point& position) {
    drawPart(image, nullptr, nullptr, position);
}

// An image of another implementation, or one without a texture, is skipped silently.
void CDrawing2D::drawPart(IImage* image, const RectF* destination, const RectF* source, const Point& position) {
    auto* content = queryInterface<CRImageImpl>(image);
    if (!content) return;
    content->prepare();
    const ComPtr<IDirect3DTexture9> texture = content->getD3DTexture();
    D3DSURFACE_DESC desc;
    if (!texture || FAILED(texture->GetLevelDesc(0, &desc))) return;
    // Sizes come from level 0 of the texture, so the source is counted in its texels.
    const RectF whole(desc.Width, desc.Height);
    const auto x = static_cast<float>(position.x), y = static_cast<float>(position.y);
    const RectF ownSize(x, y, x + whole.right, y + whole.bottom);

    IDirect3DDevice9& device = *core_.device();
    // Without culling the quad shows whichever way its corners run, as when a destination has
    // swapped sides.
    const ScopedRenderState culling(device, D3DRS_CULLMODE, D3DCULL_NONE, D3DCULL_CCW);
    // Images ignore depth, so the later one covers the earlier.
    const ScopedRenderState depth(device, D3DRS_ZENABLE, FALSE, TRUE);
    const bool blended = image->hasAlpha();
    const ScopedRenderState blending(device, D3DRS_ALPHABLENDENABLE, TRUE, FALSE, blended);
    // The image counts by its alpha and the target by the rest: an alpha of 0.25 gives a quarter
    // image and three quarters target.
    const ScopedRenderState sourceFactor(device, D3DRS_SRCBLEND, D3DBLEND_SRCALPHA, D3DBLEND_ONE, blended);
    const ScopedRenderState targetFactor(device, D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA, D3DBLEND_ONE, blended);
    const RectF part = source ? *source : whole;
    // Taking the smaller and the larger end lets a mirrored range such as 64 to 0 count as within.
    const auto within = [](float a, float b, float size) { return std::min(a, b) >= 0 && std::max(a, b) <= size; };
    // A source that leaves the texture asks for repetition: 0 to 128 on a width of 64 shows the
    // image twice. Clamping would smear the border texels instead, so it is used only when the
    // source stays inside.
    const bool repeats = !within(part.left, part.right, whole.right) || !within(part.top, part.bottom, whole.bottom);
    const ScopedSampling sampling(core_, !repeats);
    device.SetPixelShader(core_.internals().textureColor());
    device.SetTexture(0, texture.get());
    if (core_.quads().fillTexturedQuad({destination ? *destination : ownSize, part, {desc.Width, desc.Height}})) {
        core_.quads().draw();
    }
}

void CDrawing2D::drawPolylineWide(uint32_t count, const Point* points, const ColorRGB& color, float width) {
    line_->SetWidth(width);
    drawPolyline(count, points, color);
    // The line object is shared, and drawPolyline sets no width of its own but relies on finding 1
    // here.
    line_->SetWidth(1);
}

void CDrawing2D::drawLineWide(const Point& start, const Point& end, const ColorRGB& color, float width) {
    const Point points[] = {start, end};
    drawPolylineWide(2, points, color, width);
}

void CDrawing2D::drawPolyline(uint32_t count, const Point* points, const ColorRGB& color) {
    // The points are converted to floats in a member whose memory is reused. The count is of
    // points, so n of them give n - 1 lines.
    points_.clear();
    for (uint32_t i = 0; i < count; ++i) {
        points_.push_back({static_cast<float>(points[i].x), static_cast<float>(points[i].y)});
    }
    line_->Begin();
    line_->Draw(points_.data(), count, toARGB(color));
    line_->End();
}

void CDrawing2D::drawLine(const Point& start, const Point& end, const ColorRGB& color) {
    const Point points[] = {start, end};
    drawPolyline(2, points, color);
}

// The batch refers back to this drawing, which has to outlive it.
IBatchRender2D* CDrawing2D::createBatch() {
    return new CBatchRender2D(*this);
}

}  // namespace renderer
