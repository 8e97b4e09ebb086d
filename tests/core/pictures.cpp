// What the core draws, as people see it.

#include "core/internalresources.h"
#include "core/rendertargetstate.h"
#include "core/screenquads.h"
#include "core/surface.h"
#include "picture.h"
#include "testhost.h"

#include <sys/wait.h>
#include <unistd.h>

using namespace renderer;

namespace {

constexpr uint32_t edge = 16;

D3DCOLOR noise(int x, int y) {
    uint32_t value = static_cast<uint32_t>(x * 73856093 ^ y * 19349663);
    value = (value ^ value >> 13) * 1274126177;
    return value | 0xFF000000;
}

class DrawnByTheCore : public testing::Test {
protected:
    void SetUp() override {
        opened_ = host_.createRenderer({.width = 2 * edge, .height = 2 * edge});
        ASSERT_TRUE(opened_) << host_.failure();
        device().CreateTexture(edge, edge, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, noise_.put(), nullptr);
        D3DLOCKED_RECT locked;
        ASSERT_EQ(noise_->LockRect(0, &locked, nullptr, 0), D3D_OK);
        for (int y = 0; y < static_cast<int>(edge); ++y)
            for (int x = 0; x < static_cast<int>(edge); ++x)
                reinterpret_cast<D3DCOLOR*>(static_cast<char*>(locked.pBits) + y * locked.Pitch)[x] = noise(x, y);
        noise_->UnlockRect(0);
    }
    CRenderer& renderer() { return static_cast<CRenderer&>(*opened_); }
    IDirect3DDevice9& device() { return *renderer().device(); }

    // The noise, a texel a pixel.
    void drawNoise(float left, float top) {
        renderer().quads().fillTexturedQuad({{left, top, left + edge, top + edge}, {edge, edge}, {edge, edge}});
        device().SetTexture(0, noise_.get());
        device().SetPixelShader(renderer().internals().textureColor());
        device().SetSamplerState(0, D3DSAMP_MINFILTER, D3DTEXF_POINT);
        device().SetSamplerState(0, D3DSAMP_MAGFILTER, D3DTEXF_POINT);
        const ScopedStateGroup flat(renderer().stateBlocks(), StateGroup::overlay);
        device().SetRenderState(D3DRS_DESTBLEND, D3DBLEND_ZERO);
        renderer().quads().draw();
        device().SetRenderState(D3DRS_DESTBLEND, D3DBLEND_ONE);
    }

    void drawNoiseInto(ITargetSurface& target) {
        opened_->beginScene();
        opened_->pushTarget(&target);
        drawNoise(0, 0);
        opened_->popTarget(&target);
        opened_->endScene();
    }

    static void expectNoise(ITargetSurface& target) {
        uint32_t pixels[edge * edge];
        ASSERT_TRUE(target.readPixels(pixels));
        for (int i = 0; i < static_cast<int>(edge * edge); ++i) ASSERT_EQ(pixels[i], noise(i % edge, i / edge)) << i;
    }

    Picture frame() {
        ITargetSurface* surface = opened_->getPrimarySurface();
        opened_->beginScene();
        surface->clear({0.25f, 0.5f, 0.75f, 1});
        drawNoise(3, 5);
        const Rect squares[] = {{0, 0, 2, 3}, {30, 30, 32, 32}};
        renderer().quads().fillRects(squares, {1, 0, 0, 1});
        opened_->endScene();
        return takePicture(renderer().primarySurface().getSurface());
    }

    TestHost host_{u"<renderer/>"};
    TestRendererPtr opened_;
    ComPtr<IDirect3DTexture9> noise_;
};

}  // namespace

TEST_F(DrawnByTheCore, QuadsMeetPixelsExactly) {
    const Picture expected = computePicture(2 * edge, 2 * edge, [](int x, int y) {
        const bool square = (x < 2 && y < 3) || (x >= 30 && y >= 30);
        const bool inside = x >= 3 && x < 19 && y >= 5 && y < 21;
        return square ? 0xFFFF0000 : inside ? noise(x - 3, y - 5) : 0xFF4080BF;
    });
    EXPECT_TRUE(matches(frame(), expected, {.difference = 1})) << "the clear colour may be rounded";
}

TEST_F(DrawnByTheCore, TheFrameIsTheSameAfterTheLossOfTheDevice) {
    const Picture before = frame();
    devicehooks::loseDevice(&device());
    EXPECT_TRUE(opened_->getPrimarySurface()->present(nullptr, 0));
    ASSERT_TRUE(opened_->tryRestoreDevice())
        << devicehooks::defaultPoolObjects(&device()) << " objects keep the device from being reset";
    EXPECT_TRUE(matches(frame(), before));
}

TEST_F(DrawnByTheCore, TargetsComeBackAfterAnOffScreenPass) {
    const ReleasePtr<ITargetSurface> target(opened_->createTargetSurface(edge, edge, 0));
    {
        const CRenderTargetState state(device());
        drawNoiseInto(*target);
    }
    expectNoise(*target);

    D3DVIEWPORT9 viewport;
    device().GetViewport(&viewport);
    EXPECT_EQ(viewport.Width, 2 * edge);
    ASSERT_TRUE(target->copyTo(opened_->getPrimarySurface(), nullptr, nullptr)) << "scaled";
    EXPECT_EQ(colorAt(takePicture(renderer().primarySurface().getSurface()), 31, 31), noise(15, 15));
}

TEST_F(DrawnByTheCore, AntialiasedTargetsCanBeReadAndSaved) {
    const ReleasePtr<ITargetSurface> target(opened_->createTargetSurface(edge, edge, 2));
    ASSERT_TRUE(target);
    drawNoiseInto(*target);
    expectNoise(*target);

    WText path;
    CSafeStringW holder(path);
    ASSERT_TRUE(host_.files.getNativePath(u"cache/target.dds", &holder));
    EXPECT_TRUE(target->saveToFile(path.c_str()));
}

// At whatever creation of the start video memory runs out: the renderer opens all the same, or the process ends in the
// way that hosts know.
TEST(OutOfVideoMemory, AtAnyPointOfTheStartIsSurvivedOrReported) {
    enum Outcome { survived, ended, wrong, enough };  // `ended` is what the renderer itself exits with
    int outcomes[4] = {};
    for (unsigned creation = 0; outcomes[enough] == 0; ++creation) {
        const pid_t child = fork();
        if (child == 0) {
            std::freopen("/dev/null", "w", stderr);
            TestHost host;
            devicehooks::failCreations(devicehooks::Kind::any, 1, creation);
            const TestRendererPtr renderer = host.createRenderer();
            if (!renderer) _exit(wrong);
            // Once the failure still waits, the start has no more creations to fail.
            ComPtr<IDirect3DQuery9> query;
            const HRESULT next = TestHost::device(*renderer)->CreateQuery(D3DQUERYTYPE_EVENT, query.put());
            _exit(next == D3DERR_OUTOFVIDEOMEMORY ? enough : survived);
        }
        int status = 0;
        waitpid(child, &status, 0);
        ASSERT_TRUE(WIFEXITED(status)) << "creation " << creation << " ended in signal " << WTERMSIG(status);
        ASSERT_NE(WEXITSTATUS(status), wrong) << "creation " << creation;
        ++outcomes[WEXITSTATUS(status)];
    }
    EXPECT_GT(outcomes[survived], 0);
    EXPECT_GT(outcomes[ended], 0);
}
