/*
 * Draws small scenes with effects into a picture of 128 by 128 pixels and compares the colours
 * read back with numbers worked out by hand, with each other or with stored pictures. Graph writes
 * a node graph, Thing joins an effect to a mesh and makes the instance under test, and Stage draws
 * a list of things: it places each surface, has it submitted to a queue, renders the queue and
 * takes the picture. For fog volumes Stage is called back during the draw to submit the depths of
 * the same things. The last tests check fixed shaders without drawing.
 */
#include "core/scopedrenderstate.h"
#include "effects/fogproviders.h"
#include "effects/scenepassqueue.h"
#include "effects/smalleffect.h"
#include "effects/surfacekit.h"
#include "effects/transformprovider.h"
#include "folders.h"
#include "foundation/values.h"
#include "foundation/variant.h"
#include "geomath/viewfrustum.h"
#include "picture.h"
#include "testrooms.h"
#include "textures/renderimages.h"

using namespace renderer;

namespace {

// The fixed places in the tests, such as 44, 84 and 64 + 17, are counted for this size, with the
// middle at 64. Another size moves them all.
constexpr uint32_t size = 128;
// A quarter in each channel and not black, so that a blend shows how much of the background is
// left: half of it adds 0x20.
constexpr D3DCOLOR background = 0xFF404040;

// Writes the graphs of small effects.
struct Graph : SmallEffect {
    Graph() : SmallEffect(false) {}

    // The value goes to `nodes.back()`, so it has to be set right after the node is added. In
    // `add(202, {color(...)})` the arguments run first: the colour is in the list before the node
    // that reads it, and after the call `back()` is the outer node.
    EffectLink color(const CVector3& value) {
        const EffectLink link = {add(2)};
        nodes.back().instance->getVectorParameters()->setValue(0, value);
        return link;
    }
    EffectLink number(float value) {
        const EffectLink link = {add(4)};
        nodes.back().instance->getFloatParameters()->setValue(0, value);
        return link;
    }
    // Works on the node added last, so call it before adding the next one. ASSERT_TRUE needs a
    // function without a result, and on a refused setting it leaves this function, not the test. T
    // is also the type of the variant: callers with an enum or a bool for an integer setting write
    // `set<int32_t>`.
    template <typename T>
    void set(const char* setting, T value) {
        CStdVariantSmart<T> variant(value);
        CEffectNodeInstance& node = *nodes.back().instance;
        ASSERT_TRUE(node.setInternalParamValue(node.node().findInternalParam(setting), &variant)) << setting;
    }
};

EffectGraph plainColor(const CVector3& color) {
    Graph graph;
    graph.add(202, {graph.color(color)});
    return graph;
}

// An object with one material.
struct Thing {
    // The counter runs on through all tests of the process, so two graphs never share an
    // identifier here.
    Thing(Effects& effects, const EffectGraph& graph, const TestMesh& mesh, const CMatrix& world = {})
        : ownEffect(std::make_unique<GraphEffect>(effects, graph, ++effectCount)), surface(effects, *ownEffect, mesh) {
        finish(*ownEffect, mesh, world);
    }
    // Borrows an effect, and `ownEffect` stays null. The pointer found is dereferenced, so the
    // identifier must be one that exists. 0 does: it stands for a missing effect.
    Thing(Effects& effects, uint64_t effect, const TestMesh& mesh)
        : surface(effects, *effects.findEffect(effect), mesh) {
        finish(*effects.findEffect(effect), mesh, {});
    }
    void finish(CEffectImpl& effect, const TestMesh& mesh, const CMatrix& world) {
        std::vector<CVector3> points;
        for (const TestCorner& corner : mesh) points.push_back(corner.position);
        surface.world = world;
        // The bounds are taken in the mesh's own space and turned with `world` afterwards, so the
        // box fits a rotated mesh as closely as an unrotated one.
        box = transformAabbToObb(world, aabbFromBounds(boundsFromPoints(points)));
        instance = effect.createInstance(surface, surface);
    }

    static inline uint64_t effectCount = 0;
    // The order of these members matters: `surface` is built from `*ownEffect`, so the effect
    // comes first. `instance` is made from both, comes last, and is therefore destroyed before
    // them.
    std::unique_ptr<GraphEffect> ownEffect;
    TestSurface surface;
    CObb3D box;
    std::unique_ptr<CEffectInstance> instance;
};

// A scene of a few things, drawn by one camera.
struct Stage : TestRooms, IEffectSceneView {
    explicit Stage(const char* configuration = drawing)
        : TestRooms({.configuration = configuration, .content = sampleDataFolder}) {
        openCaches();
        IDirect3DDevice9& device = *core.device();
        device.CreateRenderTarget(size, size, D3DFMT_A8R8G8B8, D3DMULTISAMPLE_NONE, 0, FALSE, target.put(), nullptr);
        device.CreateDepthStencilSurface(size, size, D3DFMT_D24S8, D3DMULTISAMPLE_NONE, 0, FALSE, depth.put(), nullptr);
        fogShader = shaders.staticShaders().createPixelShader("VFog");
        // As large as the picture, so that one texel belongs to one pixel of the target.
        device.CreateTexture(size, size, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT, fogDepth.put(),
                             nullptr);
    }

    // Along the z axis, from this place on it.
    CViewRenderInfo lookFrom(float z) {
        // Vectors are rows, so the last row moves the world by -z. Seen from -4, a thing at 0 is 4
        // units ahead and a wall at 5 is 9 units ahead.
        const CMatrix view = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, -z}}};
        return makeView(view);
    }
    CViewRenderInfo makeView(const CMatrix& view) {
        // The angle is in radians. tan(0.4) is about 0.42, so at distance d the picture reaches
        // 0.42 d to each side of its middle, and one unit there takes about 151 / d pixels.
        const CMatrix4 projection = setPerspectiveFov(0.8f, 1, 0.1f, 100);
        return {scene, view, multiplyMatrix4(expandAffineMatrix(view), projection), {0.1f, 0.8f}, size, size};
    }

    // `submit` puts a thing into the queue.
    template <typename Queue>
    Picture draw(std::initializer_list<Thing*> things, CViewRenderInfo view, const auto& submit) {
        // renderFogVolume needs the same things again while the queue renders. The view comes by
        // value because `submit` gets it by a reference that can change it; the caller's own view
        // stays as it was for the next draw.
        drawnThings = things;
        IDirect3DDevice9& device = *core.device();
        // Bound and cleared anew in each draw, since a draw may follow one that broke off or
        // passes that used other targets.
        device.SetRenderTarget(0, target.get());
        device.SetDepthStencilSurface(depth.get());
        device.BeginScene();
        device.Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, background, 1, 0);
        Queue queue(core);
        for (Thing* thing : things) {
            // The surface has to know its place in this view, and the scene that answers for fog,
            // before the instance is submitted with it.
            thing->surface.place(view);
            thing->surface.scene = this;
            submit(*thing, view, queue);
        }
        // A mirrored view reverses the winding of the triangles, so the opposite winding is culled
        // there. Otherwise the front sides would vanish from mirrors.
        const ScopedRenderState cull(device, D3DRS_CULLMODE, view.isMirrored ? D3DCULL_CW : D3DCULL_CCW, D3DCULL_CCW);
        queue.render(view, nullptr);
        device.EndScene();
        return takePicture(target.get());
    }
    Picture draw(std::initializer_list<Thing*> things, const CViewRenderInfo& view) {
        return draw<CScenePassQueue>(things, view, [](Thing& thing, CViewRenderInfo& seen, CScenePassQueue& queue) {
            thing.instance->submit(seen, thing.box, thing.surface, queue);
        });
    }
    // One pixel is enough where a thing covers the middle evenly. It is 64, 64, on the axis of the
    // view.
    D3DCOLOR drawMiddle(std::initializer_list<Thing*> things, const CViewRenderInfo& view) {
        return colorAt(draw(things, view), size / 2, size / 2);
    }

    // IEffectSceneView
    FogDepthTarget getFogDepthTarget() override { return {fogDepth.get(), nullptr}; }
    // Submits the depths of all things of the current draw, the fog's own mesh among them. With
    // `failsInFog` it throws after that, so the frame breaks off with work already in the queue.
    void renderFogVolume(const FogVolume& fog, CRenderQueueSimple& queue, CViewRenderInfo& view) override {
        for (Thing* thing : drawnThings) thing->instance->submitFogDepth(view, fog, thing->box, thing->surface, queue);
        if (failsInFog) throw std::runtime_error("a thing that cannot be queued");
    }
    IDirect3DPixelShader9* getFogShader() override { return fogShader->shader.get(); }

    TestScene scene;
    ComPtr<IDirect3DSurface9> target, depth;
    ComPtr<IDirect3DTexture9> fogDepth;
    std::shared_ptr<const CStaticPixelShader> fogShader;
    // Replaced at the start of each draw and not owned: the things must live until that draw is
    // over.
    std::vector<Thing*> drawnThings;
    bool failsInFog = false;
};

// GoogleTest makes a new fixture for each test, so a changed `scene` or `failsInFog` does not
// reach the next one.
struct DrawnInstances : testing::Test, Stage {};

constexpr CVector3 red = {1, 0, 0}, green = {0, 1, 0}, blue = {0, 0, 1};

}  // namespace

// Nobody overlooks a material whose effect is missing.
TEST_F(DrawnInstances, FlickerWithoutTheirEffect) {
    // Identifier 0 has no material of its own. From one unit away the picture reaches only 0.42 to
    // each side, so the wall fills it, and the first picture must be one even colour: it is
    // compared with a picture made of its own corner pixel. The second draw must have another
    // colour.
    Thing wall(effects, uint64_t{0}, makeQuad());
    const Picture first = draw({&wall}, lookFrom(-1)), second = draw({&wall}, lookFrom(-1));
    EXPECT_TRUE(matches(first, computePicture(size, size, [&](int, int) { return colorAt(first, 0, 0); })));
    EXPECT_NE(colorAt(first, 0, 0), colorAt(second, 0, 0));
}

TEST_F(DrawnInstances, ShowTheirColor) {
    Thing wall(effects, plainColor({1, 0.5f, 0}), makeQuad());
    const Picture picture = draw({&wall}, lookFrom(-4));
    // 0.5 * 255 is 127.5, which is rounded up to 0x80. The corner below shows that the wall is not
    // simply everywhere.
    EXPECT_EQ(colorAt(picture, size / 2, size / 2), 0xFFFF8000);
    EXPECT_EQ(colorAt(picture, 2, 2), background);
}

// What every new material looks like.
TEST_F(DrawnInstances, ShowATextureWithoutLamps) {
    constexpr D3DCOLOR quarters[2][2] = {{0xFFFF0000, 0xFF00FF00}, {0xFF0000FF, 0xFFFFFFFF}};
    // ColorFill works on render targets in the default pool, not on textures in managed memory, so
    // the flag is an image that can be rendered to.
    const ComPtr<CRImageRT> flag(new CRImageRT(textures.manager(), 64, 64, false));
    for (const LONG row : {0, 1})
        for (const LONG column : {0, 1}) {
            const RECT quarter = {32 * column, 32 * row, 32 * column + 32, 32 * row + 32};
            core.device()->ColorFill(queryInterface<ID3DSurface>(flag->getTargetSurface())->getSurface(), &quarter,
                                     quarters[row][column]);
        }
    Thing wall(effects, CEffectDiffuse::identifier, makeQuad());
    ASSERT_TRUE(wall.surface.setTexture(0, flag.get()));
    scene.ambient = {0.25f, 0.25f, 0.25f};
    wall.surface.lighting = {0.25f, 0.25f, 0};

    const Picture picture = draw({&wall}, lookFrom(-3));
    // Ambient and the surface's own lighting add up to 0.5 in red and green, but to 0.25 in blue,
    // where the lighting is 0. White therefore becomes 0x80, 0x80, 0x40, and the blue quarter
    // 0x40. The places read, 44 and 84, lie 20 pixels to either side of the middle, well inside
    // the quarters.
    constexpr D3DCOLOR lit[2][2] = {{0xFF800000, 0xFF008000}, {0xFF000040, 0xFF808040}};
    for (const uint32_t row : {0, 1})
        for (const uint32_t column : {0, 1})
            EXPECT_EQ(colorAt(picture, 44 + 40 * column, 44 + 40 * row), lit[row][column]) << column << " " << row;
    EXPECT_EQ(colorAt(picture, 2, 2), background);
}

// Also where triangles turn the other way round.
TEST_F(DrawnInstances, HaveTwoSides) {
    for (const bool choosesInShader : {true, false}) {
        Graph graph;
        const EffectLink front = graph.color(red), back = graph.color(green);
        // Both outputs take the same front and back colours, so one graph covers the two of them.
        for (const uint32_t output : {208, 210}) {
            graph.add(output, {front, back});
            graph.set("VFace", choosesInShader);
        }
        Thing sheet(effects, graph, makeQuad());
        for (const float side : {-1.0f, 1.0f}) {
            for (const bool isMirrored : {false, true}) {
                // The picture in a mirror is a view with one axis turned.
                CViewRenderInfo view =
                    makeView({{{isMirrored ? side : -side, 0, 0}, {0, 1, 0}, {0, 0, -side}, {0, 0, 4}}});
                // With side -1 and no mirror the matrix is that of `lookFrom(-4)`; with side 1 it
                // is half a turn about y, which shows the back. Mirroring changes the sign of x
                // alone: the determinant becomes -1 and the winding turns, yet the same side of
                // the sheet faces the eye. The expected colour depends on `side` only.
                view.isPlanar = view.isMirrored = isMirrored;
                EXPECT_EQ(drawMiddle({&sheet}, view), side < 0 ? 0xFFFF0000 : 0xFF00FF00)
                    << "chosen in the shader: " << choosesInShader << ", mirrored: " << isMirrored;
            }
        }
    }
}

TEST_F(DrawnInstances, AreSeenThroughAsTheirOutputSays) {
    enum Blending : int32_t { test, blending, premultiplied };
    // Worked out for red of 0.5 over the background of 0x40. Blending gives 0x80 / 2 + 0x40 / 2 =
    // 0x60 in red and 0x20 elsewhere. Premultiplied colour is not scaled by alpha again: 0x80 +
    // 0x20 = 0xA0.
    const struct {
        Blending blending;
        float alpha;
        D3DCOLOR seen;
    } cases[] = {
        {test, 1, 0xFF800000},         // as it is
        {test, 0.5f, background},      // not at all
        {blending, 0.5f, 0xFF602020},  // half of each
        {premultiplied, 0.5f, 0xFFA02020},
    };
    for (const auto& [blending, alpha, seen] : cases) {
        Graph graph;
        graph.add(201, {graph.color({0.5f, 0, 0}), graph.number(alpha)});
        graph.set<int32_t>("Blending", blending);
        Thing glass(effects, graph, makeQuad());
        EXPECT_EQ(drawMiddle({&glass}, lookFrom(-4)), seen) << blending << " " << alpha;
    }
}

// At the rims of round things normals are extrapolated, and longer than 1: raised to a power, that glares.
TEST_F(DrawnInstances, ShineNoBrighterWithLongNormals) {
    // In the middle of the quad the lamp lies along +x and the eye along -z, so the half vector is
    // (1, 0, -1) / sqrt(2), just the direction of the normals below. With a normal of length 1 the
    // base of the power is 1, and the highlight is at its peak.
    const EffectPointLight lamp = {{1, 0, 0}, {1, 1, 1}, 2};
    CReceiverLightSet lights;
    // The set keeps the address of the lamp, so the lamp has to outlive the draws.
    lights.dynamicPoints.push_back(&lamp);
    for (const bool hasFormula : {false, true}) {
        Graph graph;
        const EffectLink dark = graph.color({}), grey = graph.color({0.5f, 0.5f, 0.5f});
        std::vector<EffectLink> colors = {dark, grey};
        // With a formula the grey moves from the second input to the fourth, and the third stays
        // unlinked. The exponent is 60 either way, so both forms must shine alike.
        if (hasFormula) colors = {dark, dark, {}, grey};
        const EffectLink shine = {graph.add(154, colors)};
        graph.nodes.back().instance->getFloatParameters()->setValue(0, 60);
        if (hasFormula) graph.set<std::string>("(N; H)", "pow(val, 60)");
        graph.add(202, {shine});
        // `size` hides the constant of that name here. The normals are 1 long for sqrt(0.5) and
        // about 1.27 long for 0.9. Without normalizing, 1.27 to the power of 60 would be over a
        // million; both must give about 96.
        for (const float size : {std::sqrt(0.5f), 0.9f}) {
            TestMesh mesh = makeQuad();
            for (TestCorner& corner : mesh) corner.normal = {size, 0, -size};
            Thing wall(effects, graph, mesh);
            wall.instance->setLights(lights, false);
            EXPECT_NEAR(drawMiddle({&wall}, lookFrom(-4)) & 0xFF, 96, 3) << hasFormula << " " << size;
        }
    }
}

// Shadows on the screen lie on what has a depth, and on what is painted on that.
TEST_F(DrawnInstances, ShowNoShadowsWhereTheyAreSeenThrough) {
    // The light comes from the side of the eye and meets the quad head on, so the red is lit in
    // full, at 0xFF.
    const TestLight sun({0, 0, -1, 0}, {1, 1, 1, 0});
    CReceiverLightSet lights;
    lights.directional.push_back({&sun, {1, 1, 1}});
    for (const bool isBlended : {false, true}) {
        Graph graph;
        const EffectLink lit = {graph.add(150, {graph.color(red)})};
        graph.add(201, {lit, graph.number(1)});
        graph.set<int32_t>("Blending", isBlended);
        Thing wall(effects, graph, makeQuad());
        wall.instance->setLights(lights, false);
        EXPECT_EQ(drawMiddle({&wall}, lookFrom(-4)), 0xFFFF0000);
        // Black in this image means shadow everywhere. The wall with Blending 0 turns black. The
        // blended one, with nothing behind it that it could lie on, keeps its light even with an
        // alpha of 1.
        wall.surface.sceneImage = core.internals().black();
        EXPECT_EQ(drawMiddle({&wall}, lookFrom(-4)), isBlended ? 0xFFFF0000 : 0xFF000000);
    }
}

// Panes may stand close to a wall, and the eye far away. One mesh may have both decals and panes before them, and reach
// behind the eye. The smallest decals are marks of bullets.
TEST_F(DrawnInstances, ShareTheShadowsOfWhatTheyLieOn) {
    const TestLight sun({0, 0, -1, 0}, {1, 1, 1, 0});
    CReceiverLightSet lights;
    lights.directional.push_back({&sun, {1, 1, 1}});
    Thing wall(effects, plainColor(green), makeQuad(), {{{4, 0, 0}, {0, 4, 0}, {0, 0, 1}, {0, 0, 5}}});
    // The shadow image is black throughout, so red tells whether the paint shares it. At 4.98,
    // close to the wall at 5, the red is gone and half the green is left. At 4.65 the paint keeps
    // its light: 0x80 of red. With quads at 4.98 and 0 in one mesh both stay lit: 0.5 * 0.5 + 0.5
    // = 0.75, or 0xC0, where a shadowed decal would leave 0x80. In the fourth case the quad at -5
    // is behind the eye at -4.
    const struct {
        std::vector<float> places;
        D3DCOLOR seen;
        float eye = -4, halfSize = 1;
    } cases[] = {{{4.98f}, 0xFF007F00},
                 {{4.65f}, 0xFF807F00},
                 {{4.98f, 0}, 0xFFC03F00},
                 {{3.5f, -5}, 0xFF807F00},
                 {{4.97f}, 0xFF007F00, 3.5f, 0.02f}};
    for (const auto& [places, seen, eye, halfSize] : cases) {
        TestMesh mesh;
        for (const float place : places) {
            // Each corner is a copy, so its position can be replaced. All quads go into one mesh,
            // with one box around them, and are submitted together.
            for (TestCorner corner : makeQuad()) {
                corner.position = {halfSize * corner.position.x, halfSize * corner.position.y, place};
                mesh.push_back(corner);
            }
        }
        Graph graph;
        graph.add(201, {{graph.add(150, {graph.color(red)})}, graph.number(0.5f)});
        graph.set<int32_t>("Blending", 1);
        Thing paint(effects, graph, mesh);
        paint.instance->setLights(lights, false);
        paint.surface.sceneImage = core.internals().black();
        EXPECT_EQ(drawMiddle({&wall, &paint}, lookFrom(eye)), seen) << places.size() << " " << places[0];
    }
}

TEST_F(DrawnInstances, ShowTheirInsideThroughTheirOutside) {
    for (const bool choosesInShader : {true, false}) {
        Graph graph;
        const EffectLink half = graph.number(0.5f);
        graph.add(207, {graph.color(red), half, graph.color(green), half});
        graph.set("VFace", choosesInShader);
        graph.set<int32_t>("Blending", 1);
        Thing lantern(effects, graph, makeBox());
        for (const float side : {-1.0f, 1.0f}) {
            // The far side has to be blended first. Green over the background gives 0x20, 0xA0,
            // 0x20; red over that gives 0x90, 0x50, 0x10. In the other order red and green would
            // change places. The box looks the same from both directions, so `side` must not
            // matter.
            const CViewRenderInfo view = makeView({{{-side, 0, 0}, {0, 1, 0}, {0, 0, -side}, {0, 0, 4}}});
            EXPECT_EQ(drawMiddle({&lantern}, view), 0xFF905010) << choosesInShader << " " << side;
        }
    }
}

// Scenes ask for more than the picture: what lies where, and what bends the light.
TEST_F(DrawnInstances, TakePartInOtherPasses) {
    // `grid` is tested by its alpha and has no output 211, while `bend` has one beside its colour.
    // The queue type is different for each of the three passes, so it is given to `draw`, and the
    // functions take it as `auto`.
    Graph grid, bend;
    grid.add(201, {grid.color(red), grid.number(0.95f)});
    grid.set<int32_t>("Blending", 0);
    bend.add(202, {bend.color(red)});
    bend.add(211, {bend.color({0.25f, 0.5f, 0}), bend.number(1)});
    Thing tested(effects, grid, makeQuad()), bending(effects, bend, makeQuad());

    const Picture alpha = draw<CScenePassQueue>({&tested}, lookFrom(-0.5f), [](Thing& thing, auto& view, auto& queue) {
        thing.instance->submitAlphaOnly(view, thing.box, thing.surface, queue);
    });
    // An alpha of 0.95 would be written as 0xF2. The 0xFF is that of the clear.
    EXPECT_EQ(colorAt(alpha, 64, 64), 0xFF000000) << "the target keeps its alpha";
    const Picture depths =
        draw<CRenderQueueSimple2>({&bending}, lookFrom(-0.5f), [](Thing& thing, auto& view, auto& queue) {
            thing.instance->submitDepth(view, thing.box, thing.surface, queue);
        });
    // The depth is written as a plain distance: 0.5 * 255 is rounded to 0x80, the same in all four
    // channels.
    EXPECT_EQ(colorAt(depths, 64, 64), 0x80808080) << "half a unit away";
    const Picture bent = draw<CRenderQueueSimple>(
        {&bending, &tested}, lookFrom(-4),
        [](Thing& thing, auto&, auto& queue) { thing.instance->submitRBuffer(thing.box, thing.surface, 1, queue); });
    // This is the colour linked to output 211, not the red of 202. `tested` stands at the same
    // place and is submitted after it, but must leave no mark.
    EXPECT_EQ(colorAt(bent, 64, 64), 0xFF408000);
}

// A fog depends on where a thing is, not on how it came there.
TEST_F(DrawnInstances, StandInFogWhereverTheyAreMoved) {
    const CMatrix place = {{{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}, {1, 2, 3}}};
    TestMesh placed = makeBox();
    // `still` has the placement in its corners and no world matrix; `moved` has it the other way
    // round. The normals are not turned along, which plain colours do not show.
    for (TestCorner& corner : placed) corner.position = transformPoint(corner.position, place);
    Thing moved(effects, plainColor(red), makeBox(), place), still(effects, plainColor(red), placed);

    // Moves the centre of the box from (1, 2, 3) to (0, 0, 5), the middle of the picture.
    const CViewRenderInfo view = makeView({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-1, -2, 2}}});
    const Picture clear = draw({&moved}, view);
    for (const FogType type :
         {FogType::linear, FogType::exponential, FogType::heightLinear, FogType::heightExponential}) {
        for (const bool isRelative : {true, false}) {
            // The surfaces get the address of these parameters, so `values` must live until the
            // draws of this round are done. Both surfaces share it, and can differ only in how
            // they are placed.
            const auto values = effects.fogProvider(static_cast<uint32_t>(type)).createParameters();
            CFogParametersImpl& fog = *values;
            fog.color = {0.5f, 0.5f, 1};
            fog.begin = -1;
            fog.end = 5;
            fog.density = 0.2f;
            fog.relative = isRelative;
            moved.surface.fog = still.surface.fog = {static_cast<uint32_t>(type), &fog};
            const Picture picture = draw({&moved}, view);
            EXPECT_TRUE(matches(picture, draw({&still}, view), {.difference = 1}));
            // Without this, two pictures with no fog in them would match and the test would prove
            // nothing.
            EXPECT_NE(colorAt(picture, size / 2, size / 2), colorAt(clear, size / 2, size / 2));
        }
    }
}

// One bone that does not move is as good as none.
TEST_F(DrawnInstances, LookTheSameWithBones) {
    struct OneBone final : IBones {
        void setBoneConstants(IDirect3DDevice9& device, uint32_t bonesRegister, uint32_t scaleRegister,
                              CEffectRenderData&) override {
            constexpr float bone[] = {0, 0, 0, 1, 0, 0, 0, 0}, scale[] = {1, 1, 1, 1};
            // The device counts constants in vectors of four floats, so these eight numbers fill
            // two registers and the scale fills one.
            device.SetVertexShaderConstantF(bonesRegister, bone, 2);
            device.SetVertexShaderConstantF(scaleRegister, scale, 1);
        }
    } bone;
    const TestLight sun({0.5f, 0.7f, -0.5f, 0}, {0.8f, 0.8f, 0.7f, 0});
    const EffectPointLight lamp = {{-1.5f, 0, -1.5f}, {1, 0.3f, 0.2f}, 2};
    scene.ambient = {0.2f, 0.2f, 0.3f};

    uint64_t marble;
    parseBase36(u"MARBLE", marble);
    Picture pictures[2];
    for (uint32_t provider = 0; provider < 2; ++provider) {
        Thing ball(effects, CEffectDiffuse::identifier, makeSphere());
        ball.surface.setTextureID(0, marble);
        // Provider 0 draws without bones, provider 1 with them. Everything else is equal, so the
        // pictures may differ by rounding only.
        ball.surface.transform = {provider, &bone};
        CReceiverLightSet lights;
        lights.directional.push_back({&sun, {1, 1, 1}});
        lights.dynamicPoints.push_back(&lamp);
        ball.instance->setLights(lights, false);
        pictures[provider] = draw({&ball}, lookFrom(-3));
    }
    EXPECT_TRUE(matches(pictures[1], pictures[0], {.difference = 2}));
    // The picture with bones was compared with this one, so a single stored picture serves for
    // both.
    EXPECT_TRUE(matchesStored(pictures[0], "litball", {.difference = 3}));
}

// Games start fast: they find all shaders in their caches.
TEST_F(DrawnInstances, NeedNoCompilerInTheNextGame) {
    const TestLight sun({0, 0, -1, 0}, {0.8f, 0.8f, 0.7f, 0});
    const EffectPointLight lamp = {{-1, 0, -1.5f}, {1, 0.3f, 0.2f}, 2};
    // Draws depth and colour, so shaders of both kinds must be in the caches. The ball belongs to
    // the call and is gone before the next game starts.
    const auto drawBall = [&](Effects& game) {
        Thing ball(game, CEffectDiffuse::identifier, makeSphere());
        CReceiverLightSet lights;
        lights.directional.push_back({&sun, {1, 1, 1}});
        lights.dynamicPoints.push_back(&lamp);
        ball.instance->setLights(lights, false);
        draw<CRenderQueueSimple2>({&ball}, lookFrom(-3), [](Thing& thing, auto& view, auto& queue) {
            thing.instance->submitDepth(view, thing.box, thing.surface, queue);
        });
        return draw({&ball}, lookFrom(-3));
    };
    // Taking the count also resets it: what was compiled while the Stage was set up must not be
    // mistaken for the work of the ball.
    devicehooks::takeCompilations();
    const Picture first = drawBall(effects);
    EXPECT_GT(devicehooks::takeCompilations(), 0u);

    // New objects have no shaders in memory, so a picture without a compilation must come from the
    // caches the first draw filled. `next` refers to `nextShaders` and has to be destroyed before
    // it, as the order here ensures.
    Shaders nextShaders(core);
    nextShaders.openCaches([] {});
    Effects next(core, nextShaders, textures);
    EXPECT_TRUE(matches(drawBall(next), first));
    EXPECT_EQ(devicehooks::takeCompilations(), 0u);
}

// Each unit of the way through it adds a tenth of blue. Old cards draw one side of the mesh after the other.
TEST(FogVolumes, GrowDenserWithTheWayThroughThem) {
    Graph graph;
    graph.add(205);
    graph.nodes.back().instance->getFloatParameters()->setValue(1, 0.1f);
    graph.nodes.back().instance->getVectorParameters()->setValue(0, blue);
    // The configuration is fixed when a Stage is built, so each round makes its own and the tests
    // are not of the fixture.
    for (const char* configuration : {TestRooms::drawing, "<renderer><NoTwoSidedStencil/></renderer>"}) {
        Stage stage(configuration);
        // Turns the long x axis of the box to z, so the fog reaches from -2 to 2 along the view.
        const CMatrix turned = {{{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}, {0, 0, 0}}};
        Thing fog(stage.effects, graph, makeBox({2, 1, 1}), turned);  // 4 units along the view
        Thing ball(stage.effects, plainColor(red), makeSphere());
        Thing wall(stage.effects, plainColor(green), makeQuad(), {{{4, 0, 0}, {0, 4, 0}, {0, 0, 1}, {0, 0, 5}}});
        // Its alpha is tested, so it reaches the fog depth with another kind of material than the
        // ball.
        Graph leafGraph;
        leafGraph.add(201, {leafGraph.color(red), leafGraph.number(1)});
        leafGraph.set<int32_t>("Blending", 0);
        Thing leaf(stage.effects, leafGraph, makeQuad());
        const struct {
            const char* what;
            std::initializer_list<Thing*> things;
            float eye;
            ColorRGB expected;
        } cases[] = {
            {"nothing behind it", {&fog}, -4, {0.25f, 0.25f, 0.65f}},
            {"a wall behind it", {&fog, &wall}, -4, {0, 1, 0.4f}},
            {"a ball in it", {&ball, &fog, &wall}, -4, {1, 0, 0.1f}},
            {"a leaf in it", {&leaf, &fog, &wall}, -4, {1, 0, 0.2f}},
            {"the eye in it", {&fog, &wall}, -1, {0, 1, 0.3f}},
            {"the eye and the ball", {&ball, &fog, &wall}, -1.5f, {1, 0, 0.05f}},
            {"the eye behind it", {&fog, &wall}, 3, {0, 1, 0}},
        };
        // Blue is 0.1 for each unit between the eye or the front of the fog at -2 and whatever
        // ends the way. Nothing behind: 0.25 + 4 * 0.1 = 0.65. The ball begins at -1, after 1
        // unit; the leaf stands at 0, after 2. From -1.5 it is half a unit to the ball, so 0.05.
        // From 3 the fog is behind the eye and adds nothing.
        for (const auto& [what, things, eye, expected] : cases) {
            const Picture picture = stage.draw(things, stage.lookFrom(eye));
            const D3DCOLOR color = colorAt(picture, size / 2, size / 2);
            EXPECT_NEAR((color >> 16 & 0xFF) / 255.0f, expected.r, 0.01f) << what;
            EXPECT_NEAR((color >> 8 & 0xFF) / 255.0f, expected.g, 0.01f) << what;
            EXPECT_NEAR((color & 0xFF) / 255.0f, expected.b, 0.01f) << what;
        }
        EXPECT_TRUE(
            matchesStored(stage.draw({&ball, &fog, &wall},
                                     stage.makeView({{{0.8f, 0, 0.6f}, {0, 1, 0}, {-0.6f, 0, 0.8f}, {0, 0, 4.5f}}})),
                          "fogvolume", {.difference = 3}));
    }
}

// They may end before the next one.
TEST_F(DrawnInstances, StandInNoFogAfterAFrameThatFailed) {
    Graph graph;
    graph.add(205);
    graph.nodes.back().instance->getFloatParameters()->setValue(1, 0.1f);
    graph.nodes.back().instance->getVectorParameters()->setValue(0, blue);
    Thing fog(effects, graph, makeBox({1, 1, 2})), ball(effects, plainColor(red), makeSphere());
    // The wall stands at 1.5, inside the fog that ends at 2, so the picture depends on the depths
    // written for the fog in this very frame.
    Thing wall(effects, plainColor(green), makeQuad(), {{{4, 0, 0}, {0, 4, 0}, {0, 0, 1}, {0, 0, 1.5f}}});
    const Picture expected = draw({&fog, &wall}, lookFrom(-4));
    failsInFog = true;
    // The ball is in this frame only. Should its depth, or anything queued for it, survive the
    // failure, the last picture would show it.
    EXPECT_THROW(draw({&ball, &fog, &wall}, lookFrom(-4)), std::runtime_error);
    // The exception left `draw` before its own EndScene. The scene has to be closed here, or the
    // next BeginScene fails.
    core.device()->EndScene();
    failsInFog = false;
    EXPECT_TRUE(matches(draw({&fog, &wall}, lookFrom(-4)), expected));
}

// A box hangs over a floor, and the light comes straight from above. What lies below the floor gets no shadow of it.
TEST_F(DrawnInstances, ThrowShadowsOnWhatLiesBehindThem) {
    // Lays the quad down with its front upwards and doubles its width, at the height y.
    const auto flatAt = [](float y) { return CMatrix{{{2, 0, 0}, {0, 0, 2}, {0, -1, 0}, {0, y, 0}}}; };
    Thing crate(effects, plainColor(red), makeBox({0.5f, 0.25f, 0.5f}), {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 2, 0}}});
    Thing floor(effects, plainColor(red), makeQuad(), flatAt(0)),
        cellar(effects, plainColor(red), makeQuad(), flatAt(-1));

    constexpr float depth = 5;
    constexpr uint32_t mapSize = 64;
    // Depth runs downwards from 2.3, just above the top of the crate at 2.25, and reaches 1 after
    // 5 units: the floor at 0 has 2.3 / 5 = 0.46, the cellar at -1 has 0.66. Sideways the frame
    // reaches 0.51, a little more than the crate's 0.5.
    const ShadowFrame frame = {.origin = {0, 2.3f, 0},
                               .xAxis = {1 / 0.51f, 0, 0},
                               .yAxis = {0, 0, 1 / 0.51f},
                               .depthAxis = {0, -1 / depth, 0},
                               .volume = {{0, 0, 0}, {0.5f, 2.3f, 0.5f}}};
    const ShadowRegion region = {1.5f / mapSize, 1.5f / mapSize, 1 - 0.5f / mapSize, 1 - 0.5f / mapSize};

    IDirect3DDevice9& device = *core.device();
    CViewRenderInfo view = makeView({{{1, 0, 0}, {0, 0, -1}, {0, 1, 0}, {0, 0, 5}}});
    ComPtr<IDirect3DTexture9> maps[2];
    device.BeginScene();
    for (ComPtr<IDirect3DTexture9>& map : maps) {
        device.CreateTexture(mapSize, mapSize, 1, D3DUSAGE_RENDERTARGET, core.capabilities().shadowFormat,
                             D3DPOOL_DEFAULT, map.put(), nullptr);
        ComPtr<IDirect3DSurface9> surface;
        map->GetSurfaceLevel(0, surface.put());
        device.SetRenderTarget(0, surface.get());
        // The local `depth` is a length and hides the surface, hence `this->`. The buffer is
        // larger than the map, which Direct3D 9 allows; a smaller one would not do.
        device.SetDepthStencilSurface(this->depth.get());
        device.Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0xFFFFFFFF, 1, 0);
        const D3DVIEWPORT9 inside = {1, 1, mapSize - 2, mapSize - 2, 0, 1};
        // Set after the clear, because a clear stops at the viewport, and after the target,
        // because binding one resets the viewport. So the outermost texels stay white, at the
        // farthest depth.
        device.SetViewport(&inside);
        // The first map holds the crate that throws the shadow. The second is drawn with the first
        // as its input and holds what the shadow falls on first, so the maps must be made in this
        // order. The floor is nearer to the light than the cellar and must win although it is
        // drawn later.
        if (&map == &maps[0]) {
            crate.instance->submitShadowDepth(view, {frame, region, depth, nullptr}, crate.surface.world);
        } else {
            for (Thing* thing : {&cellar, &floor})
                thing->instance->submitSecondDepth(view, {frame, region, depth, maps[0].get()}, thing->surface.world);
        }
    }

    // One in each batch: the second batch adds.
    const ShadowGroup shadow = {.frame = frame,
                                .firstRegion = region,
                                .secondRegion = region,
                                .solidLength = 4,
                                .fadeLength = 1,
                                .intensity = 0.1f,
                                .depthBias = 0.005f};
    const auto drawShadows = [&](Thing& thing, std::initializer_list<size_t> batches) {
        device.SetRenderTarget(0, target.get());
        device.SetDepthStencilSurface(nullptr);
        device.Clear(0, nullptr, D3DCLEAR_TARGET, 0, 1, 0);
        thing.surface.place(view);
        for (const size_t count : batches) {
            CShadowReceiverGroup shadows;
            for (size_t i = 0; i < count; ++i) shadows.addGroup({maps[0].get(), maps[1].get()}, shadow);
            // The first batch replaces and the later ones add. A batch is known as the first by
            // its count, so later counts must differ from it, as in {9, 1}.
            thing.instance->submitShadowReceiver(view, thing.surface, shadows, count != *batches.begin());
        }
        return takePicture(target.get());
    };
    const Picture one = drawShadows(floor, {1}), ten = drawShadows(floor, {9, 1}), below = drawShadows(cellar, {1});
    device.EndScene();
    const auto shadeAt = [](const Picture& picture, uint32_t x) { return colorAt(picture, x, size / 2) & 0xFF; };
    // One shadow has an intensity of 0.1, and 0.1 * 255 is 25.5. Ten of them reach 255. The edge
    // of the crate, 0.5 from the axis and seen on the floor 5 units away, is 0.5 * 151 / 5, about
    // 15 pixels, from the middle: 13 is inside it and 17 outside.
    EXPECT_NEAR(shadeAt(one, 64), 26, 1);
    EXPECT_NEAR(shadeAt(one, 64 + 13), 26, 1) << "the crate ends 15 pixels from the middle";
    EXPECT_EQ(shadeAt(one, 64 + 17), 0u);
    EXPECT_NEAR(shadeAt(ten, 64), 255, 3) << "shadows add up, in as many passes as they take";
    EXPECT_EQ(shadeAt(below, 64), 0u);
}

// Also for cards that are not here: what does not compile throws.
TEST(FixedShaders, CanAllBeMadeAhead) {
    TestRooms rooms;
    rooms.openCaches();
    rooms.effects.fixedShaders().pregenerate();
    CShadowReceiverGroup shadows;
    // Nothing is drawn here, so empty groups will do. All eight must fit into a single pass.
    for (int i = 0; i < 8; ++i) shadows.addGroup({}, {});
    for (const uint32_t provider : {0, 1}) {
        EXPECT_EQ(rooms.effects.fixedShaders().getShadowPasses(shadows, provider).size(), 1u);
        EXPECT_TRUE(rooms.effects.fixedShaders().get(FixedPass::secondShadowDepth, provider).key);
    }
}

// A power failure can take the newest shaders out of the databases, and leave the records that name them.
TEST(FixedShaders, AreMadeAgainWhenTheyAreLost) {
    TestRooms rooms;
    rooms.openCaches();
    rooms.effects.fixedShaders().get(FixedPass::fogDepth, 0);
    // The loop goes through vertex and pixel shaders of several versions, so the test does not
    // depend on which of them this card uses. Each database is released at the end of its
    // statement.
    for (const char* const file :
         {"cache/vs1_1.db", "cache/vs2_0.db", "cache/vs3_0.db", "cache/ps2_0.db", "cache/ps3_0.db"})
        ReleasePtr<IDatabase>(rooms.host.services.openDatabase((rooms.host.folder / file).u16string().c_str()))
            ->execute("DELETE FROM data; DELETE FROM sqlite_sequence");

    Shaders nextShaders(rooms.core);
    nextShaders.openCaches([] {});
    Effects next(rooms.core, nextShaders, rooms.textures);
    EXPECT_TRUE(next.fixedShaders().get(FixedPass::fogDepth, 0).key);
    // SQLite keeps its row counters in `sqlite_sequence`. With those deleted too, new shaders can
    // get the numbers of lost ones, so a second pass is asked for after the first has been made
    // again.
    EXPECT_TRUE(next.fixedShaders().get(FixedPass::shadowDepth, 0).key);
}
