/*
 * Checks that an effect's graph becomes passes for the lights, fog, profile and side that are
 * asked for, and that generated programs are kept and found again. litTexture builds small graphs,
 * Material puts one on a surface, and findPasses, findSinglePass or findRecords turn it into
 * passes or records. Two tests render with DrawnEffectPasses and look at pixels, the others look
 * at records, passes and the log. takeNewEffects reads the log from where its last call stopped,
 * so the order of these calls matters.
 */
#include "effects/passes/effectpass.h"

#include "core/scopedrenderstate.h"
#include "damage.h"
#include "effects/effectlibrary.h"
#include "effects/fogproviders.h"
#include "effects/passes/materialpasses.h"
#include "effects/passes/passcache.h"
#include "effects/passes/pregeneration.h"
#include "effects/scenepassqueue.h"
#include "effects/smalleffect.h"
#include "effects/surfacekit.h"
#include "folders.h"
#include "foundation/variant.h"
#include "picture.h"
#include "shaders/effectscache.h"
#include "shaders/shaderinspection.h"
#include "testrooms.h"

using namespace renderer;

namespace {

// The kind of lighting, from 150 on, of a texture.
EffectGraph litTexture(uint32_t lighting, uint32_t output = 202) {
    SmallEffect effect(false);
    const EffectLink texture = {effect.add(1, {{effect.add(14)}})};
    std::vector<EffectLink> colors = {texture};
    if (findEffectNode(lighting)->inputCount() == 4) colors.push_back(texture);  // highlights
    const EffectLink lit = {effect.add(lighting, colors)};
    effect.add(output, std::vector(findEffectNode(output)->inputCount(), lit));
    return effect;
}

// An effect on a surface, in reach of some lights.
struct Material {
    // The order of the members matters, as surface needs effect and drawn needs both. The lights
    // made here point to the one member light, so a test varies just their number. As drawn holds
    // that address, a Material with lights must stay where it is.
    Material(Effects& effects, EffectGraph graph, const TestMesh& mesh = makeQuad(), uint32_t lightCount = 0)
        : effect(effects, std::move(graph)), surface(effects, effect, mesh) {
        drawn.lights.lights.resize(lightCount, {&light, {1, 1, 1}});
    }

    // Goes past findPasses, so that a test can pick the profile itself. The size is read before
    // the new pass is added, which gives the first record shape 0 and the second shape 1.
    std::vector<CEffectPass> makePasses(const PassVariant& variant) {
        std::vector<CEffectPass> passes;
        for (const auto& record : findRecords(variant))
            passes.emplace_back(drawn, record, variant.shapeOf(passes.size()));
        return passes;
    }

    GraphEffect effect;
    TestSurface surface;
    TestLight light{{0, 0, -1, 0}, {0.1f, 0.1f, 0.1f, 0}};
    DrawnMaterial drawn{.effect = effect, .material = surface, .object = surface};
};

struct EffectPasses : testing::Test, TestRooms {
    explicit EffectPasses(const char* configuration = recording, const char* content = "")
        : TestRooms({.configuration = configuration, .content = content}) {
        openCaches();
    }

    // The keys of what was generated since the last call.
    std::vector<std::string> takeNewEffects() {
        std::vector<std::string> keys;
        for (; seen_ < logger.lines().size(); ++seen_) {
            constexpr std::string_view start = "New effect: ";
            const std::string& line = logger.lines()[seen_].text;
            if (line.starts_with(start)) keys.push_back(line.substr(start.size()));
        }
        return keys;
    }

    TestScene scene;

private:
    size_t seen_ = 0;
};

struct SampleEffectPasses : EffectPasses {
    SampleEffectPasses() : EffectPasses(recording, sampleDataFolder) {}
};

struct DrawnEffectPasses : EffectPasses, IRenderNormalCallback {
    static constexpr uint32_t size = 256;

    DrawnEffectPasses() : EffectPasses(drawing) {}

    // Puts the origin straight ahead at the given distance. A mirrored view negates x, so from 3
    // the point (1, 0, 0) goes to (-1, 0, 3) instead of (1, 0, 3). isMirrored has to be set along
    // with it, because draw() picks the cull mode by it.
    CViewRenderInfo lookFrom(float distance, bool isMirrored = false) {
        const CMatrix matrix = {{{isMirrored ? -1.0f : 1.0f, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, distance}}};
        const CMatrix4 projection = setPerspectiveFov(0.8f, 1, 0.1f, 100);
        const CMatrix4 all = multiplyMatrix4(expandAffineMatrix(matrix), projection);
        CViewRenderInfo view(scene, matrix, all, {0.1f, 0.8f}, size, size);
        view.isMirrored = isMirrored;
        return view;
    }

    Picture draw(TestSurface& surface, std::vector<CEffectPass>& passes, CViewRenderInfo& view) {
        IDirect3DDevice9& device = *core.device();
        ComPtr<IDirect3DSurface9> target, depth;
        device.CreateRenderTarget(size, size, D3DFMT_A8R8G8B8, D3DMULTISAMPLE_NONE, 0, FALSE, target.put(), nullptr);
        device.CreateDepthStencilSurface(size, size, D3DFMT_D24S8, D3DMULTISAMPLE_NONE, 0, FALSE, depth.put(), nullptr);
        device.SetRenderTarget(0, target.get());
        device.SetDepthStencilSurface(depth.get());
        device.BeginScene();
        device.Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0xFF404040, 1, 0);
        surface.place(view);
        // A mirror reverses the winding of the triangles, so the cull mode has to follow
        // isMirrored, or the wrong side would be drawn.
        const ScopedRenderState side(device, D3DRS_CULLMODE, D3DCULL_CW, D3DCULL_CCW, view.isMirrored);
        CScenePassQueue queue(core);
        for (CEffectPass& pass : passes) {
            // The queue gets the address of the pass and hands it back in render(), so passes must
            // not grow or move in between.
            pass.prepareTextures();
            queue.bucket(static_cast<CScenePassQueue::Bucket>(pass.record().record.blendKind))
                .addItem(pass.renderKey(surface.getSceneImage()), {}, surface, *this, &pass);
        }
        queue.render(view, nullptr);
        device.EndScene();
        return takePicture(target.get());
    }

    // The queue calls this with the surface and the pass that were added above, which is why both
    // casts hold. Items of another kind must not go into this queue. The upload comes first, as
    // the surface is drawn with what it sets.
    void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* pass, SCENE_RENDER_STAT*) override {
        auto& surface = static_cast<TestSurface&>(chunk);
        static_cast<const CEffectPass*>(pass)->upload(surface, view, {});
        surface.draw(surface, view, nullptr);
    }
};

}  // namespace

// The keys in the caches can be read by people, and by tools.
TEST_F(EffectPasses, AreNamedForWhatTheyDraw) {
    // Lights are named when there are some: 2 of them add a line, 0 add none. There is one
    // description for each generated effect.
    const struct {
        PassRequest request;
        uint32_t lights;
        std::vector<const char*> descriptions;  // behind the effect's name
    } cases[] = {
        {{}, 0, {"Fog: none\nTransformation: biased\nRender type: normal\n"}},
        {{.fogType = 1},
         2,
         {"Fog: ranged linear\nTransformation: biased\nRender type: normal\nDirectional/Point lights: 2\n"}},
        {{.isPlanar = true, .hasDistancePlane = true},
         0,
         {"Fog: none\nTransformation: biased\nRender type: projection\nLow quality rendering\nDistance to alpha\n"}},
    };
    for (const auto& test : cases) {
        Material material(effects, litTexture(150, test.request.isPlanar ? 204 : 202), makeQuad(), test.lights);
        EXPECT_EQ(findPasses(material.drawn, test.request).passes.size(), 1u);
        const std::vector<std::string> keys = takeNewEffects();
        ASSERT_EQ(keys.size(), test.descriptions.size());
        for (size_t i = 0; i < keys.size(); ++i)
            EXPECT_EQ(describeEffectKey(keys[i], nullptr), std::string("Effect: unknown\n") + test.descriptions[i]);
    }
}

TEST_F(EffectPasses, AreGeneratedOnce) {
    Material material(effects, litTexture(154), makeQuad(), 3);
    EXPECT_EQ(findPasses(material.drawn, {}).passes.size(), 1u);
    EXPECT_EQ(takeNewEffects().size(), 1u);
    EXPECT_EQ(findPasses(material.drawn, {}).passes.size(), 1u);

    // The next start finds them in the files.
    Shaders nextShaders(core);
    // These caches read what the first ones have written, and an equal graph with 3 lights has to
    // lead to the same key. The last check covers this start and the repeated findPasses above.
    nextShaders.openCaches([] {});
    Effects nextEffects(core, nextShaders, textures);
    Material next(nextEffects, litTexture(154), makeQuad(), 3);
    EXPECT_EQ(findPasses(next.drawn, {}).passes.size(), 1u);
    EXPECT_TRUE(takeNewEffects().empty());
}

// A moving light gets a pass of its own, but not on surfaces that no light reaches.
TEST_F(EffectPasses, TakeOnlyTheLightsThatTheyShow) {
    const EffectPointLight point{{}, {1, 1, 1}, 1};
    Material lit(effects, litTexture(150), makeQuad(), 1);
    SmallEffect picture(false);
    // This graph has no lighting node, its texture goes straight to the output. The same lights
    // are in reach as for the other material, so it is the graph that makes the pass for the
    // moving light needless.
    picture.add(202, {{picture.add(1, {{picture.add(14)}})}});
    Material unlit(effects, picture, makeQuad(), 1);
    lit.drawn.lights.points = unlit.drawn.lights.points = {&point};
    EXPECT_TRUE(findPasses(lit.drawn, {}).pointPass);
    EXPECT_FALSE(findPasses(unlit.drawn, {}).pointPass);
    EXPECT_EQ(findPasses(unlit.drawn, {}).passes.size(), 1u);
}

TEST_F(EffectPasses, AreNotMoreThanEight) {
    Material material(effects, litTexture(156), makeQuad(), 40);
    // 40 lights would need more than 8 passes. What is beyond the limit is left out with a line in
    // the log, and the shortened list is remembered like a full one, so the second call generates
    // nothing.
    EXPECT_EQ(findPasses(material.drawn, {}).passes.size(), 8u);
    EXPECT_TRUE(logger.contains(": too many passes"));
    EXPECT_EQ(takeNewEffects().size(), 8u);
    EXPECT_EQ(findPasses(material.drawn, {}).passes.size(), 8u);
    EXPECT_TRUE(takeNewEffects().empty());
}

// What an artist has mistyped is said once, not in each frame.
TEST_F(EffectPasses, AreGivenUpWhenTheyCannotBeCompiled) {
    SmallEffect effect(false);
    const EffectLink scalar = {effect.add(149, {effect.scalar()})};
    // The node has to be fetched right here, while it is still the last one.
    CEffectNodeInstance& node = *effect.nodes.back().instance;
    CStdVariantSmart<std::string> formula("val +");
    node.setInternalParamValue(node.node().findInternalParam("Function"), &formula);
    effect.add(202, {{effect.add(118, {scalar})}});
    Material material(effects, effect);
    const auto countErrors = [&] {
        return std::ranges::count(logger.lines(), LogLevel::shaderError, &host::Logger::Line::level);
    };
    EXPECT_TRUE(findPasses(material.drawn, {}).passes.empty());
    const auto errors = countErrors();
    EXPECT_GT(errors, 0);
    // The failure has to be remembered, as a second attempt at compiling would add more lines of
    // the level shaderError.
    EXPECT_TRUE(findPasses(material.drawn, {}).passes.empty());
    EXPECT_EQ(countErrors(), errors);
}

// The profile "20h" and the effect "1" read like "20" and "h1".
TEST_F(EffectPasses, AreMadeForEachProfileOfEachEffect) {
    const auto isDrawn = [](const Material& material, const CProfile& profile) {
        const EffectSummary summary(material.effect.graph(), profile);
        return !findRecords({.effect = material.effect,
                             .profile = profile,
                             .summary = summary,
                             .request = {},
                             .material = material.surface})
                    .empty();
    };
    const CProfile &plain = getAllProfiles()[0], &hdr = getAllProfiles()[1];
    const Material first(effects, litTexture(150)), second(effects, litTexture(154));
    EXPECT_TRUE(isDrawn(first, hdr));
    // In base 36 the digit h is 17. If the first effect has the identifier 1, "h1" is 17 * 36 + 1
    // = 613.
    const uint32_t alike = 17 * 36 + first.effect.shortIdentifier();
    // Identifiers are given out in order on first request. Made-up versions use them up to 612 in
    // this example, and the second effect then gets 613. Asking for its identifier earlier would
    // spoil this.
    for (uint64_t version = 1; shaders.customCache().getShortIdentifier(version) + 1 < alike;) ++version;
    ASSERT_EQ(second.effect.shortIdentifier(), alike);
    EXPECT_TRUE(isDrawn(second, plain));
}

// Files may be damaged in any way. Whatever is still taken for a program does no harm.
TEST_F(EffectPasses, SurviveDamagedPrograms) {
    Material material(effects, litTexture(156), makeQuad(), 2);
    const PassVariant variant = {.effect = material.effect,
                                 .profile = core.getProfile(),
                                 .summary = material.effect.summary(),
                                 .request = {},
                                 .lights = {.lights = 2},
                                 .material = material.surface};
    const auto records = findRecords(variant);
    ASSERT_EQ(records.size(), 1u);
    const CViewRenderInfo view(scene, {}, {}, {}, 64, 64);
    int accepted = 0;
    forEachDamagedCopy(records[0]->record.program, 20000, [&](const std::string& program) {
        if (!checkProgram(program, variant.shapeOf(0), variant.lights)) return;
        // The record is copied, since its own program is the source of the damaged copies still to
        // come.
        EffectRecord record = records[0]->record;
        record.program = program;
        CEffectPass(material.drawn, std::make_shared<DBEffectData>(core, record), variant.shapeOf(0))
            .upload(material.surface, view, {.isSeenThrough = true});
        ++accepted;
    });
    // With no accepted copy the upload would not have been tried at all. With too many, the check
    // would be letting nearly everything through.
    EXPECT_GT(accepted, 0);
    EXPECT_LT(accepted, 10000);
}

namespace {

// On all cards, rigid or skinned, in any light.
void expectPasses(CEffectCustomBase& effect) {
    CEffectStatParameters values;
    effect.initParameterValues(values, nullptr, effect.effects().textures());
    const std::string switches = describeSwitches(effect.values(), values, nullptr);
    const auto expectRecords = [&](const PassVariant& variant) {
        // A negative output means that the graph has nothing to draw for this request, which is no
        // failure.
        if (variant.output() < 0) return;
        EXPECT_FALSE(findRecords(variant).empty())
            << effect.graph().name.c_str() << effect.graph().nodes.back().instance->node().getTypeID() << " on "
            << variant.profile.name();
    };
    // Up to 4 profiles * 2 transform providers * (1 + 2 * 4) = 72 variants for one effect: the
    // rBuffer pass first, then planar or not with four sets of lights.
    for (const size_t profile : {0, 4, 6, 8}) {
        const EffectSummary summary(effect.graph(), getAllProfiles()[profile]);
        for (const uint32_t transformProvider : {0, 1}) {
            PassVariant variant = {.effect = effect,
                                   .profile = getAllProfiles()[profile],
                                   .summary = summary,
                                   .request = {},
                                   .transformProvider = transformProvider,
                                   .singlePass = SinglePass::rBuffer,
                                   .material = values,
                                   .switches = switches};
            expectRecords(variant);
            variant.singlePass.reset();
            for (const bool isPlanar : {false, true}) {
                variant.request.isPlanar = isPlanar;
                for (const LightCounts& lights : {LightCounts(), {1, 0, 0, 0}, {4, 0, 0, 0}, {0, 0, 1, 0}}) {
                    variant.lights = variant.colorOutput().usesLighting ? lights : LightCounts();
                    expectRecords(variant);
                }
            }
        }
    }
}

}  // namespace

// Whatever an artist links can be drawn.
TEST_F(EffectPasses, AreThereForAllKindsOfNodes) {
    for (const auto& kind : effectNodes()) {
        SmallEffect graph(false);
        graph.use(*kind, 0);
        GraphEffect effect(effects, graph);
        expectPasses(effect);
    }
    EXPECT_FALSE(logger.contains("Error generating"));
}

TEST_F(SampleEffectPasses, AreThereForAllEffects) {
    const ReleasePtr<ILibEffectEnum> list(effects.library().createEnumerator());
    size_t count = 0;
    // next() returns null at the end, which stops the loop. The cast holds as long as the
    // library's effects are derived from CEffectCustomBase.
    for (; IEffectCustom* const effect = list->next(); ++count)
        expectPasses(*static_cast<CEffectCustomBase*>(queryInterface<CEffectImpl>(effect)));
    // With an empty library the loop would check nothing and still pass, so the count is tested,
    // too.
    EXPECT_GE(count, 8u);
    EXPECT_FALSE(logger.contains("error in effect")) << "the library leaves it out";
    EXPECT_FALSE(logger.contains("Error generating"));
}

TEST_F(EffectPasses, CanAllBeGeneratedAhead) {
    Material material(effects, litTexture(150, 208), makeQuad(), 1);
    PregenOptions& options = material.effect.options;
    // These limits bound what is generated ahead. The material has one light and no moving ones,
    // so the requests below stay within them.
    options.dirLights = 1;
    options.pointLights = options.lightmaps = 0;
    EXPECT_TRUE(pregenerateShaders(material.effect));
    // Taking the keys here sets the starting point for the last check: neither the requests below
    // nor the second run may generate anything more.
    const size_t count = takeNewEffects().size();
    EXPECT_GT(count, 0u);
    for (const bool isMirrored : {false, true})
        for (const uint32_t fogType : {0, 4})
            forEachSide(Sides::onePass, {.isMirrored = isMirrored, .fogType = fogType},
                        [&](const PassRequest& request) {
                            EXPECT_EQ(findPasses(material.drawn, request).passes.size(), 1u);
                            EXPECT_TRUE(findSinglePass(material.drawn, SinglePass::alphaOnly, request));
                        });
    const PassRequest planar = {.isPlanar = true, .hasDistancePlane = true, .isTwoSided = true};
    EXPECT_TRUE(findSinglePass(material.drawn, SinglePass::alphaOnly, planar));
    EXPECT_TRUE(pregenerateShaders(material.effect));
    EXPECT_TRUE(takeNewEffects().empty());
}

// Weak cards need several passes for what strong ones do at once. Nobody sees which card it was: all passes lie in one
// place, and only the first one has the ambient light and the fog's colour.
TEST_F(DrawnEffectPasses, LookAlikeWhetherOneOrSeveral) {
    const TestLight lights[] = {{{0.6f, 0.8f, 0, 0}, {0.3f, 0.2f, 0.1f, 0}},
                                {{-0.6f, 0, -0.8f, 0}, {0.1f, 0.3f, 0.1f, 0}},
                                {{0, -1, 0, 0}, {0, 0.1f, 0.3f, 0}},
                                {{0, 0, -1, 0}, {0.2f, 0.2f, 0.2f, 0}}};
    // Ambient and the four lights add up to (0.7, 0.9, 0.8), which stays below the 1 at which the
    // target would cut colours off.
    scene.ambient = {0.1f, 0.1f, 0.1f};
    const auto fog = CFogProvider(FogType::linear).createParameters();
    fog->color = {0.5f, 0.5f, 0.8f};
    // At the distance 3, where lookFrom(3) puts the origin, linear fog leaves (5 - 3) / (5 - 1) =
    // 0.5 of the surface's colour.
    fog->begin = 1;
    fog->end = 5;

    for (const uint32_t lighting : {150, 154, 155, 156}) {
        Material material(effects, litTexture(lighting), makeSphere());
        material.surface.fog = {static_cast<uint32_t>(fog->type), fog.get()};
        for (const TestLight& light : lights) material.drawn.lights.lights.push_back({&light, {1, 1, 1}});

        std::vector<Picture> pictures;
        // For four lights fx_2_0 needs two passes, except with the lighting 150, where one is
        // enough. fx_3_0 does it in one.
        for (const auto& [name, passCount] : {std::pair("fx_2_0", lighting == 150 ? 1u : 2u), {"fx_3_0", 1u}}) {
            const CProfile& profile = *std::ranges::find(getAllProfiles(), std::string_view(name), &CProfile::name);
            const EffectSummary summary(material.effect.graph(), profile);
            std::vector<CEffectPass> passes = material.makePasses({.effect = material.effect,
                                                                   .profile = profile,
                                                                   .summary = summary,
                                                                   .request = {.fogType = material.surface.fog.type},
                                                                   .lights = {.lights = 4},
                                                                   .material = material.surface});
            EXPECT_EQ(passes.size(), passCount);
            CViewRenderInfo view = lookFrom(3);
            pictures.push_back(draw(material.surface, passes, view));
        }
        // The target rounds the result of each pass to 8 bits, so one pass and two can differ a
        // little. The tolerance of 4 allows for that.
        EXPECT_TRUE(matches(pictures[0], pictures[1], {.difference = 4}));
    }
}

// The front is red and the back is blue, also in a mirror, where triangles turn the other way round.
TEST_F(DrawnEffectPasses, ShowBothSides) {
    for (const bool inOnePass : {false, true}) {
        SmallEffect graph(false);
        const auto addColor = [&](const CVector3& color) {
            const EffectLink node = {graph.add(2)};
            graph.nodes[node.node].instance->getVectorParameters()->setValue(0, color);
            graph.nodes[node.node].instance->getVectorParameters()->setDisplayName(0, "");
            return node;
        };
        const EffectLink front = addColor({1, 0, 0}), back = addColor({0, 0, 1});
        CEffectNodeInstance& output = *graph.nodes[graph.add(208, {front, back})].instance;
        // VFace decides how the sides are told apart: with it one pass shows both, without it
        // there is a pass for each side.
        CStdVariantSmart<bool> choice(inOnePass);
        output.setInternalParamValue(output.node().findInternalParam("VFace"), &choice);
        Material material(effects, graph);
        const Sides sides = getSides(output, core.getProfile());
        EXPECT_EQ(sides, inOnePass ? Sides::onePass : Sides::twoPasses);

        for (const bool isTurned : {false, true})
            for (const bool isMirrored : {false, true}) {
                CViewRenderInfo view = lookFrom(3, isMirrored);
                // Negating x and z turns the surface by 180 degrees about y, so this is no
                // mirroring and keeps the winding. The change is not undone: the turned views come
                // last, and the next inOnePass has a new material.
                if (isTurned) material.surface.world.rows[0].x = material.surface.world.rows[2].z = -1;
                std::vector<CEffectPass> passes;
                forEachSide(sides, {.isMirrored = isMirrored}, [&](const PassRequest& request) {
                    passes.push_back(findPasses(material.drawn, request).passes.at(0));
                });
                const Picture picture = draw(material.surface, passes, view);
                // Turning may change the colour at the centre, mirroring may not. 0xFF0000FF is
                // blue and 0xFFFF0000 is red, with alpha in the highest byte.
                EXPECT_EQ(colorAt(picture, size / 2, size / 2), isTurned ? 0xFF0000FF : 0xFFFF0000);
            }
    }
}
