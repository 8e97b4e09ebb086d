// What the core draws, as people see it.

#include "core/rendertargetstate.h"
#include "picture.h"
#include "testrooms.h"

using namespace renderer;

namespace {

// The side of the noise texture and of the targets. The frame is twice as wide and high, 32
// pixels.
constexpr uint32_t edge = 16;

// Gives neighbouring texels unlike colours, so that a picture shifted by one pixel does not match.
// The products are signed: x must stay below 30, as 30 * 73856093 exceeds an int. Alpha is always
// full.
D3DCOLOR noise(int x, int y) {
    uint32_t value = static_cast<uint32_t>(x * 73856093 ^ y * 19349663);
    value = (value ^ value >> 13) * 1274126177;
    return value | 0xFF000000;
}

class DrawnByTheCore : public testing::Test {
protected:
    void SetUp() override {
        // Direct3D keeps a copy of managed textures, so the noise outlives a reset of the device
        // without being filled again.
        device().CreateTexture(edge, edge, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, noise_.put(), nullptr);
        D3DLOCKED_RECT locked;
        ASSERT_EQ(noise_->LockRect(0, &locked, nullptr, 0), D3D_OK);
        for (int y = 0; y < static_cast<int>(edge); ++y)
            for (int x = 0; x < static_cast<int>(edge); ++x)
                reinterpret_cast<D3DCOLOR*>(static_cast<char*>(locked.pBits) + y * locked.Pitch)[x] = noise(x, y);
        noise_->UnlockRect(0);
    }
    IDirect3DDevice9& device() { return *core_.device(); }

    // The noise, a texel a pixel.
    void drawNoise(float left, float top) {
        core_.quads().fillTexturedQuad({{left, top, left + edge, top + edge}, {edge, edge}, {edge, edge}});
        device().SetTexture(0, noise_.get());
        device().SetPixelShader(core_.internals().textureColor());
        // Without point sampling neighbouring texels could blend, and no pixel would equal its
        // noise value exactly.
        device().SetSamplerState(0, D3DSAMP_MINFILTER, D3DTEXF_POINT);
        device().SetSamplerState(0, D3DSAMP_MAGFILTER, D3DTEXF_POINT);
        const ScopedStateGroup flat(core_.stateBlocks(), StateGroup::overlay);
        device().SetRenderState(D3DRS_DESTBLEND, D3DBLEND_ZERO);
        core_.quads().draw();
        // Set by hand after the group was switched on, so it is put back by hand to the ONE of the
        // base states.
        device().SetRenderState(D3DRS_DESTBLEND, D3DBLEND_ONE);
    }

    void drawNoiseInto(ITargetSurface& target) {
        core_.beginScene();
        core_.pushTarget(&target);
        drawNoise(0, 0);
        core_.popTarget(&target);
        core_.endScene();
    }

    // Row by row without gaps: pixel 17 is compared with noise(1, 1). A failed ASSERT leaves only
    // this function, and the test goes on.
    static void expectNoise(ITargetSurface& target) {
        uint32_t pixels[edge * edge];
        ASSERT_TRUE(target.readPixels(pixels));
        for (int i = 0; i < static_cast<int>(edge * edge); ++i) ASSERT_EQ(pixels[i], noise(i % edge, i / edge)) << i;
    }

    Picture frame() {
        ITargetSurface* surface = &core_.primarySurface();
        core_.beginScene();
        surface->clear({0.25f, 0.5f, 0.75f, 1});
        drawNoise(3, 5);
        const Rect squares[] = {{0, 0, 2, 3}, {30, 30, 32, 32}};
        core_.quads().fillRects(squares, {1, 0, 0, 1});
        core_.endScene();
        return takePicture(core_.primarySurface().getSurface());
    }

    // The order matters: `core_` refers into `rooms_`, and `noise_`, declared last, is released
    // while the device still exists.
    TestRooms rooms_{{.configuration = TestRooms::drawing, .display = {.width = 2 * edge, .height = 2 * edge}}};
    Core& core_ = rooms_.core;
    ComPtr<IDirect3DTexture9> noise_;
};

}  // namespace

TEST_F(DrawnByTheCore, QuadsMeetPixelsExactly) {
    const Picture expected = computePicture(2 * edge, 2 * edge, [](int x, int y) {
        // Rectangles leave out their right and bottom edges: {0, 0, 2, 3} covers x 0 to 1 and y 0
        // to 2. The squares are tested first because they are drawn last.
        const bool square = (x < 2 && y < 3) || (x >= 30 && y >= 30);
        const bool inside = x >= 3 && x < 19 && y >= 5 && y < 21;
        return square ? 0xFFFF0000 : inside ? noise(x - 3, y - 5) : 0xFF4080BF;
    });
    // 0.5 * 255 is 127.5, which may become 0x7F or 0x80.
    EXPECT_TRUE(matches(frame(), expected, {.difference = 1})) << "the clear colour may be rounded";
}

TEST_F(DrawnByTheCore, TheFrameIsTheSameAfterTheLossOfTheDevice) {
    const Picture before = frame();
    devicehooks::loseDevice(&device());
    EXPECT_TRUE(core_.primarySurface().present(nullptr, 0));
    ASSERT_TRUE(core_.tryRestoreDevice())
        << devicehooks::defaultPoolObjects(&device()) << " objects keep the device from being reset";
    EXPECT_TRUE(matches(frame(), before));
}

TEST_F(DrawnByTheCore, TargetsComeBackAfterAnOffScreenPass) {
    const ReleasePtr<ITargetSurface> target(core_.createTargetSurface(edge, edge, 0));
    {
        const CRenderTargetState state(device());
        drawNoiseInto(*target);
    }
    expectNoise(*target);

    D3DVIEWPORT9 viewport;
    device().GetViewport(&viewport);
    // Direct3D sets the viewport to the size of each new render target, so 16 here would mean that
    // the one of the frame was not brought back.
    EXPECT_EQ(viewport.Width, 2 * edge);
    ASSERT_TRUE(target->copyTo(static_cast<ITargetSurface*>(&core_.primarySurface()), nullptr, nullptr)) << "scaled";
    // The copy doubles both sides, so pixel 31 shows texel 31 / 2 = 15.
    EXPECT_EQ(colorAt(takePicture(core_.primarySurface().getSurface()), 31, 31), noise(15, 15));
}

TEST_F(DrawnByTheCore, AntialiasedTargetsCanBeReadAndSaved) {
    const ReleasePtr<ITargetSurface> target(core_.createTargetSurface(edge, edge, 2));
    ASSERT_TRUE(target);
    drawNoiseInto(*target);
    // The quad covers every pixel wholly, so all samples of a pixel agree and averaging them
    // changes nothing.
    expectNoise(*target);

    WText path;
    CSafeStringW holder(path);
    ASSERT_TRUE(rooms_.host.vfs.getNativePath(u"cache/target.dds", &holder));
    EXPECT_TRUE(target->saveToFile(path.c_str()));
}
