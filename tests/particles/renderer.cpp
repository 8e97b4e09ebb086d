/*
 * Tests the particle renderer on a real Direct3D 9 device. One test compares a second of fire with
 * stored pictures; the others count draw calls and triangles, take the device away and bring it
 * back, and watch when vertices are filled anew. They all use DrawnEmitter, whose camera view adds
 * up the calls and triangles drawn through it.
 */
#include "drawnemitter.h"
#include "effects/smalltarget.h"
#include "picture.h"
#include "testrooms.h"

using namespace renderer;

namespace {

using Kind = CPSysEmmiterRenderer::Kind;

}  // namespace

TEST(ParticleRenderer, ShowsASecondOfFire) {
    const struct {
        const char* picture;
        Kind kind;
        bool mirrored;
    } cases[] = {{"fire", Kind::plain, false}, {"firesorted", Kind::sorted, false}, {"fire", Kind::plain, true}};
    TestRooms rooms({.configuration = TestRooms::drawing});
    IDirect3DDevice9& device = *rooms.core.device();
    particleRandom();  // is there from now on: generators are seeded by the order in which they were made
    for (const auto& [picture, kind, mirrored] : cases) {
        SCOPED_TRACE(picture);
        // Each case starts from the same random numbers, so that the particles are the same ones
        // as when the picture was stored. The mirrored case expects the very picture of the first.
        seedAllGenerators(7);
        DrawnEmitter fire(rooms.core, Fire(), kind);
        fire.emitter.advance(1'000'000);
        fire.camera.view.isMirrored = mirrored;

        const ComPtr<IDirect3DSurface9> target = setSmallTarget(device);
        device.SetRenderState(D3DRS_CULLMODE, mirrored ? D3DCULL_CW : D3DCULL_CCW);
        device.SetRenderState(D3DRS_ALPHABLENDENABLE, TRUE);
        device.SetRenderState(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA);
        device.SetRenderState(D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA);
        device.Clear(0, nullptr, D3DCLEAR_TARGET, 0xFF102040, 1, 0);
        device.BeginScene();
        fire.draw();
        device.EndScene();
        EXPECT_TRUE(matchesStored(takePicture(target.get()), picture, {.difference = 3, .outliers = 0.01}));
        // The renderer may change these states while it draws, but has to leave them as they were
        // set above.
        DWORD culling = 0, blending = 0;
        device.GetRenderState(D3DRS_CULLMODE, &culling);
        device.GetRenderState(D3DRS_SRCBLEND, &blending);
        EXPECT_EQ(culling, DWORD{mirrored ? D3DCULL_CW : D3DCULL_CCW});
        EXPECT_EQ(blending, DWORD{D3DBLEND_SRCALPHA});
    }
}

TEST(ParticleRenderer, DrawsMoreThanIndicesReach) {
    TestRooms rooms;
    Fire description;
    description.setPeriod("0.1");
    description.setLifetime("9000");
    for (const Kind kind : {Kind::plain, Kind::rBuffer, Kind::sorted}) {
        DrawnEmitter fire(rooms.core, description, kind);
        // 19,999 periods of 0.1 milliseconds and the birth at time 0 make 20,000 particles.
        fire.emitter.advance(1'999'900);
        ASSERT_EQ(fire.emitter.state->count(), 20'000u);
        fire.draw();
        // Four corners each are 80,000 vertices, more than the 65,536 that 16-bit indices can
        // name. Plain and R-buffer drawing go on in a second call; the sorted kind stays with one
        // call and 16,383 particles.
        EXPECT_EQ(fire.camera.view.draws, kind == Kind::sorted ? 1u : 2u);
        EXPECT_EQ(fire.camera.view.triangles, 2 * (kind == Kind::sorted ? 16'383u : 20'000u));
    }
}

TEST(ParticleRenderer, TriesAgainWhenItGetsNoBuffer) {
    TestRooms rooms;
    DrawnEmitter fire(rooms.core, Fire(), Kind::plain);
    EXPECT_FALSE(fire.renderer.prepare());  // nothing lives
    fire.emitter.advance(100'000);
    fire.draw();
    EXPECT_EQ(fire.camera.view.draws, 1u);

    devicehooks::loseDevice(rooms.core.device());
    rooms.core.discardDeviceObjects();
    // A lost device is reported by false, not by an exception. Once it is back, the next draw
    // fills a new buffer, although the particles have not moved since.
    EXPECT_FALSE(fire.renderer.prepare());
    ASSERT_TRUE(rooms.core.tryRestoreDevice());
    fire.draw();
    EXPECT_EQ(fire.camera.view.draws, 2u);
}

TEST(ParticleRenderer, FillsOnlyWhatHasChanged) {
    TestRooms rooms;
    DrawnEmitter fire(rooms.core, Fire(), Kind::plain);
    fire.emitter.advance(100'000);
    fire.draw();
    EXPECT_FALSE(fire.emitter.state->verticesPending[0]);
    EXPECT_TRUE(fire.emitter.state->verticesPending[1]) << "of the other pass";
    // Even a step of no time marks the vertices as out of date.
    fire.emitter.advance(0);
    EXPECT_TRUE(fire.emitter.state->verticesPending[0]);
}
