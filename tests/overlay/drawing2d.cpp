/*
 * Draws images, rectangles and lines through CDrawing2D and compares the surface, pixel by pixel,
 * with pictures computed from the same formulas. The fixture clears the surface to a ground colour
 * first, so pixels that a drawing should have left alone show up too. The images are textures
 * filled by a function of column and row, which lets a test work out which texel belongs at which
 * pixel.
 */
#include "overlay/drawing2d.h"
#include "overlay/overlaykit.h"
#include "textures/renderimage.h"

using namespace renderer;

namespace {

// A picture of the test's own.
class TestImage final : public IImage, public CRImageImpl {
public:
    TestImage(IDirect3DDevice9& device, uint32_t width, uint32_t height, bool alpha,
              const std::function<D3DCOLOR(int x, int y)>& color)
        : alpha_(alpha) {
        // Zero levels ask for the whole chain of mipmaps. Only the first is written here;
        // D3DXFilterTexture derives the others from it, after the unlock.
        device.CreateTexture(width, height, 0, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, texture_.put(), nullptr);
        D3DLOCKED_RECT locked;
        texture_->LockRect(0, &locked, nullptr, 0);
        for (uint32_t y = 0; y < height; ++y) {
            for (uint32_t x = 0; x < width; ++x) {
                // Rows are Pitch bytes apart, which may be more than four bytes a texel, so the
                // row is found in bytes before the cast.
                reinterpret_cast<D3DCOLOR*>(static_cast<std::byte*>(locked.pBits) + y * locked.Pitch)[x] =
                    color(static_cast<int>(x), static_cast<int>(y));
            }
        }
        texture_->UnlockRect(0);
        D3DXFilterTexture(texture_.get(), nullptr, 0, D3DX_DEFAULT);
    }

    // The caller gets a bare void pointer, so each base must be cast to before it is returned; the
    // two lie at different places in the object.
    void* query(uint32_t wanted) override {
        if (wanted == IImage::id) return static_cast<IImage*>(this);
        return wanted == CRImageImpl::id ? static_cast<CRImageImpl*>(this) : nullptr;
    }
    // The images live in the test's own scope, so references are not counted.
    void addRef() override {}
    void getSize(uint32_t*, uint32_t*) override {}
    bool hasAlpha() override { return alpha_; }
    void update(uint32_t) override {}
    void readAlpha(uint8_t*, const Rect*) override {}
    void prepare() override { ++prepared; }
    ComPtr<IDirect3DTexture9> getD3DTexture() override { return texture_; }
    CTextureBase& getTextureBase() override { throw std::logic_error("only materials ask for it"); }

    int prepared = 0;

private:
    bool alpha_;
    ComPtr<IDirect3DTexture9> texture_;
};

constexpr D3DCOLOR ground = 0xFF102030;

D3DCOLOR texel(int x, int y) {
    // Each channel stays within its byte for 16 by 9 texels: red reaches 247, green 224 and blue
    // 225.
    return 0xFF000000 | (x * 16 + 7) << 16 | (y * 28) << 8 | (x ^ y) * 15;
}

class Drawing2D : public testing::Test {
protected:
    Drawing2D() { kit.clear(ground); }

    OverlayKit kit;
    // Refers into the kit, which must therefore be declared before it.
    CDrawing2D& drawing = kit.overlay.drawing2D();
};

}  // namespace

TEST_F(Drawing2D, CopiesImagesPixelByPixel) {
    TestImage image(*kit.core.device(), 16, 9, false, texel);
    drawing.drawImageAt(&image, {10, 20});
    // Source and target are both 5 by 6, so nothing is scaled: column 30 shows texel 3, hence x -
    // 27 below, and row 4 shows row 2.
    drawing.drawImage(&image, {30, 4, 35, 10}, {3, 2, 8, 8});
    EXPECT_EQ(image.prepared, 2);
    const Picture expected = computePicture(64, 48, [](int x, int y) {
        if (x >= 10 && x < 26 && y >= 20 && y < 29) return texel(x - 10, y - 20);
        if (x >= 30 && x < 35 && y >= 4 && y < 10) return texel(x - 27, y - 2);
        return ground;
    });
    EXPECT_TRUE(matches(kit.picture(), expected));
}

TEST_F(Drawing2D, ScalesFromTheFirstToTheLastTexel) {
    // The blue values are 0, 60, 120 and 180. Across 13 pixels that makes 12 steps of 15, so the
    // first pixel shows the first texel exactly and the last one the last.
    TestImage image(*kit.core.device(), 4, 1, false, [](int x, int) { return 0xFF000000 | x * 0x3C; });
    drawing.drawImageIn(&image, {5, 5, 18, 6});  // four pixels a texel
    const Picture picture = kit.picture();
    for (uint32_t x = 0; x < 13; ++x) {
        EXPECT_NEAR(static_cast<int>(colorAt(picture, 5 + x, 5) & 0xFF), static_cast<int>(x * 15), 1);
    }
}

TEST_F(Drawing2D, ReadsBeyondAnImageOnlyWhenItIsAskedTo) {
    TestImage image(*kit.core.device(), 32, 32, false, [](int x, int y) { return x < 16 && y < 16 ? 0u : ~0u; });
    // Smaller mipmaps reach further across the image, so a texture that repeats would mix white
    // from the opposite borders into the black corner.
    kit.core.device()->SetSamplerState(0, D3DSAMP_MIPFILTER, D3DTEXF_LINEAR);
    drawing.drawImageIn(&image, {0, 0, 6, 6});
    // The source lies wholly outside. Where the image repeats, texel -8 is texel 24, which is
    // white; held at the border it would be texel 0, which is black.
    drawing.drawImage(&image, {0, 10, 8, 18}, {-8, -8, 0, 0});
    const Picture picture = kit.picture();
    EXPECT_EQ(colorAt(picture, 0, 0), 0xFF000000) << "the opposite borders show at the edges";
    EXPECT_EQ(colorAt(picture, 0, 10), 0xFFFFFFFF) << "the image does not repeat";
}

TEST_F(Drawing2D, BlendsImagesWithAlphaAndPutsStatesBack) {
    IDirect3DDevice9& device = *kit.core.device();
    TestImage image(device, 8, 8, true, [](int x, int) { return x < 4 ? 0x80FFFFFF : 0x00FFFFFF; });
    // Depth testing is off before the drawing, yet TRUE is expected after it: the states go to
    // fixed values, not back to those that were found.
    device.SetRenderState(D3DRS_ZENABLE, FALSE);
    // Half of the image is off the surface, so pixel 3 shows column 7.
    drawing.drawImageAt(&image, {-4, 0});
    drawing.drawImageAt(&image, {20, 0});
    const Picture picture = kit.picture();
    EXPECT_EQ(colorAt(picture, 3, 3), ground) << "the transparent half";
    // Half white over the ground's blue of 0x30: 255 * 128 / 255 + 48 * 127 / 255 is about 152, or
    // 0x98.
    EXPECT_NEAR(static_cast<int>(colorAt(picture, 21, 3) & 0xFF), 0x98, 1);
    const struct {
        D3DRENDERSTATETYPE state;
        DWORD value;
    } states[] = {{D3DRS_ZENABLE, TRUE}, {D3DRS_CULLMODE, D3DCULL_CCW}, {D3DRS_ALPHABLENDENABLE, FALSE}};
    for (const auto& [state, value] : states) {
        DWORD now = 0;
        device.GetRenderState(state, &now);
        EXPECT_EQ(now, value) << "render state " << state;
    }
}

TEST_F(Drawing2D, FillsExactlyTheRectangle) {
    drawing.fillRect({3, 4, 10, 6}, {1, 0, 0});
    drawing.fillRect({60, -5, 100, 2}, {0, 1, 0});  // partly outside
    // Left and right are equal, so this covers no pixel; right and bottom edges are not part of a
    // rectangle.
    drawing.fillRect({20, 20, 20, 30}, {0, 0, 1});
    const Picture expected = computePicture(64, 48, [](int x, int y) {
        if (x >= 3 && x < 10 && y >= 4 && y < 6) return 0xFFFF0000;
        return x >= 60 && y < 2 ? 0xFF00FF00 : ground;
    });
    EXPECT_TRUE(matches(kit.picture(), expected));

    drawing.clear({1, 1, 0});
    EXPECT_TRUE(matches(kit.picture(), computePicture(64, 48, [](int, int) { return 0xFFFFFF00; })));
}

TEST_F(Drawing2D, WideLinesDoNotWidenTheNext) {
    drawing.drawLineWide({5, 10}, {50, 10}, {1, 1, 1}, 5);
    drawing.drawLine({5, 30}, {50, 30}, {1, 1, 1});
    const Picture expected = computePicture(64, 48, [](int x, int y) {
        // Both ends of a line are drawn, and a width of 5 reaches two rows to either side of row
        // 10. Had the width stayed, the second line would cover rows 28 to 32.
        const bool covered = x >= 5 && x <= 50 && ((y >= 8 && y <= 12) || y == 30);
        return covered ? 0xFFFFFFFF : ground;
    });
    EXPECT_TRUE(matches(kit.picture(), expected));
}
