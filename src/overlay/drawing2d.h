/*
 * Declares the drawing for flat output, which is also told when the device is lost and when it is
 * back. The D3DX line object is the one resource here that needs this, so discard and restore only
 * pass the news on to it.
 */
#pragma once

#include "core/core.h"
#include "norvane/drawing2d.h"

#include <d3dx9.h>

namespace renderer {

class CDrawing2D final : public IDrawing2D, public IDiscardable {
public:
    // Throws std::runtime_error.
    explicit CDrawing2D(Core& core);

    void* query(uint32_t wanted) override;
    void clear(const ColorRGB& color) override;
    void fillRect(const Rect& rect, const ColorRGB& color) override;
    void drawImageF(IImage* image, const RectFloat& destination, const RectFloat& source) override;
    void drawImage(IImage* image, const Rect& destination, const Rect& source) override;
    void drawImageIn(IImage* image, const Rect& destination) override;
    void drawImageAt(IImage* image, const Point& position) override;
    void drawPolylineWide(uint32_t count, const Point* points, const ColorRGB& color, float width) override;
    void drawLineWide(const Point& start, const Point& end, const ColorRGB& color, float width) override;
    void drawPolyline(uint32_t count, const Point* points, const ColorRGB& color) override;
    void drawLine(const Point& start, const Point& end, const ColorRGB& color) override;
    IBatchRender2D* createBatch() override;

    // The line object holds device resources that have to be let go before the device can be
    // reset; restore follows once the reset has succeeded.
    void discard() override { line_->OnLostDevice(); }
    void restore() override { line_->OnResetDevice(); }

private:
    // `source` null means all of it; `destination` null means its size at `position`.
    void drawPart(IImage* image, const RectF* destination, const RectF* source, const Point& position = {});

    Core& core_;
    ComPtr<ID3DXLine> line_;
    // Scratch space of drawPolyline.
    std::vector<D3DXVECTOR2> points_;
    // Has to stay the last member: it is then made after the line and destroyed before it, and
    // discard and restore both use the line.
    DiscardableRegistration registration_;
};

}  // namespace renderer
