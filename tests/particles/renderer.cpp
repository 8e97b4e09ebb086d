#include "particles/particlerenderer.h"

#include "effects/smalltarget.h"
#include "foundation/math.h"
#include "picture.h"
#include "runningemitter.h"
#include "testrooms.h"

using namespace renderer;

namespace {

// Round flames, brightest in the middle, whose colour and size are parameters.
constexpr const char* flameShader = R"(#param Corner@2:TEXCOORD0
#param size@1:TEXCOORD1
#param tint@3:COLOR0
#aux half3 Tint: COLOR0
#aux half2 Place: TEXCOORD0
VS_OUTPUT main(const VS_INPUT inp) {
VS_OUTPUT r;
float3 p = inp.Position.xyz + (RightVector * inp.Corner.x + UpVector * inp.Corner.y) * inp.size;
r.Position = mul(float4(p, 1), FullTransform);
r.Tint = inp.tint; r.Place = inp.Corner;
return r;
}
#
half4 calcColor(const PS_INPUT inp) {
half a = saturate(1 - dot(inp.Place, inp.Place));
return half4(inp.Tint * a, a * 0.5);
}
)";

struct Fire : CPSBEmmiterSimple {
    Fire() {
        setPeriod("15");
        setLifetime("rand 500 900");
        setSpeed("rcone (0 1 0) 0.3 (rand 1.5 2.5)");
        addOBBSource({{0, -1, 0}, {0.3f, 0.05f, 0.3f}});
        addParticleParameter("size", ParticleValueType::number)->addAction(0, "linear 0.35 0.05 1");
        addParticleParameter("tint", ParticleValueType::vector3)->addAction(0, "linear (1 0.9 0.4) (0.7 0.1 0) 1");
    }
};

// Looks along z at a square of 3 by 3 around the origin.
struct Camera final : IRenderedScene, IMaterialRenderChunkView {
    ColorRGB getAmbientColor() const override { return {}; }
    ColorRGB getChannelColor(uint32_t) const override { return {}; }
    IEffectSceneView& getSceneView() override { throw std::logic_error("particles ask no scene"); }
    bool getWorldMatrix(CMatrix*) override { return false; }
    const CMatrix4& getWorldViewProjection() override { return projection; }
    ColorRGB getLightingColor() override { return {}; }
    IDirect3DBaseTexture9* getSceneImage() override { return nullptr; }
    Fog getFog() override { return {0, nullptr}; }

    const CMatrix4 projection{{{0.5f, 0, 0, 0}, {0, 0.66f, 0, 0}, {0, 0, 0.1f, 0}, {0, 0, 0.5f, 1}}};
    CViewRenderInfo view{*this, CMatrix{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 5}}}, projection, {}, 64, 48};
};

// One emitter with its shader, as an entry of the list of what is seen through.
struct Drawn final : IRenderNormalCallback {
    Drawn(Core& core, const CPSBEmmiterSimple& description, CPSysEmmiterRenderer::Kind kind)
        : shader(core, flameShader),
          emitter(description),
          data(shader, *emitter.simulation, description.textures),
          renderer(core, data, *emitter.state, {}, kind),
          list(core) {}

    void draw() {
        ASSERT_TRUE(renderer.prepare());
        list.clear();
        sortedChunk = renderer.addSorted(camera, list);
        list.addEntry({}, camera, *this);
        list.render(camera.view, nullptr);
    }
    void draw(IRenderChunkView&, CViewRenderInfo& view, const void*, SCENE_RENDER_STAT*) override {
        renderer.draw(camera, view, list, sortedChunk);
    }

    CPSysShader shader;
    RunningEmitter emitter;
    ShaderData data;
    CPSysEmmiterRenderer renderer;
    CSortedRenderList list;
    std::optional<uint32_t> sortedChunk;
    Camera camera;
};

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
        seedAllGenerators(7);
        Drawn fire(rooms.core, Fire(), kind);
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
        Drawn fire(rooms.core, description, kind);
        fire.emitter.advance(1'999'900);
        ASSERT_EQ(fire.emitter.state->count(), 20'000u);
        fire.draw();
        EXPECT_EQ(fire.camera.view.draws, kind == Kind::sorted ? 1u : 2u);
        EXPECT_EQ(fire.camera.view.triangles, 2 * (kind == Kind::sorted ? 16'383u : 20'000u));
    }
}

TEST(ParticleRenderer, TriesAgainWhenItGetsNoBuffer) {
    TestRooms rooms;
    Drawn fire(rooms.core, Fire(), Kind::plain);
    EXPECT_FALSE(fire.renderer.prepare());  // nothing lives
    fire.emitter.advance(100'000);
    fire.draw();
    EXPECT_EQ(fire.camera.view.draws, 1u);

    devicehooks::loseDevice(rooms.core.device());
    rooms.core.discardDeviceObjects();
    EXPECT_FALSE(fire.renderer.prepare());
    ASSERT_TRUE(rooms.core.tryRestoreDevice());
    fire.draw();
    EXPECT_EQ(fire.camera.view.draws, 2u);
}

TEST(ParticleRenderer, FillsOnlyWhatHasChanged) {
    TestRooms rooms;
    Drawn fire(rooms.core, Fire(), Kind::plain);
    fire.emitter.advance(100'000);
    fire.draw();
    EXPECT_FALSE(fire.emitter.state->verticesPending[0]);
    EXPECT_TRUE(fire.emitter.state->verticesPending[1]) << "of the other pass";
    fire.emitter.advance(0);
    EXPECT_TRUE(fire.emitter.state->verticesPending[0]);
}
