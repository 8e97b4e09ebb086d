/*
 * Tests how a particle geometry behaves inside a scene: the light it gathers, its bounds, its
 * start-up time, its parameters and what it looks like directly, through the R-buffer and in
 * mirrors. Test emitters put a real simulation behind the interface that the geometry works with,
 * and keep the light they are given so that tests can compare it. The fixture owns the emitters
 * and a scene with its view. A test adds its emitters, calls show() to put one geometry over them
 * into the scene, advances it, then renders and looks at the result.
 */
#include "particles/geometryparticles.h"

#include "lighting/gridfile.h"
#include "particles/particlesimulation.h"
#include "scene/framekit.h"
#include "scene/mirrorviewer.h"

using namespace renderer;

namespace {

// Particles that stay where they are born: at the origin of their emitter, one each second.
struct Still : CPSBEmmiterSimple {
    // The first particle is born at time 0, so advance(0) is enough to get one. Each lives for 100
    // seconds, and in local space it follows the matrices of emitter and geometry even after its
    // birth.
    Still() {
        setPeriod("1000");
        setLifetime("100000");
        setSpeed("0 0 0");
        setLocalSpace(true);
    }
};

// An emitter whose particles can be lit, but have no shader.
struct TestEmitter : CPSysEmmiterData {
    explicit TestEmitter(const CPSBEmmiterSimple& description, bool isLit = true)
        : isLit(isLit), simulation(createSimulation(description, isLit)) {}

    const std::u16string& name() const override { return name_; }
    CMatrix placement() const override { return place; }
    uint32_t startupTime() const override { return startup; }
    int32_t findParameter(const std::string& name) const override { return entries().find(name); }
    std::optional<Parameter> parameter(int32_t index) const override {
        // The sign is tested before the cast, which would turn -1, the answer for an unknown name,
        // into a huge index.
        if (index < 0 || static_cast<size_t>(index) >= entries().size()) return std::nullopt;
        return Parameter{entries()[index].type, entries()[index].index};
    }
    std::unique_ptr<CParticlesStateBase> createState() const override { return simulation->createState(); }
    std::unique_ptr<CPSysEmmiterRenderer> createRenderer(CParticlesStateBase&) const override { return nullptr; }
    std::unique_ptr<CPSysEmmiterRenderer> createRBufferRenderer(CParticlesStateBase&) const override { return nullptr; }
    void update(CParticlesStateBase& state, uint32_t microseconds) const override {
        simulation->update(state, microseconds);
    }
    void restart(CParticlesStateBase& state) const override { simulation->restart(state); }
    // Grows the box by 0.5 around the particles' places, so that even a single point gets an
    // extent.
    std::optional<CAabb3D> getBounds(CParticlesStateBase& state) const override { return state.getBounds(0.5f); }
    std::optional<CAabb3D> getLightingBounds(CParticlesStateBase& state) const override {
        // Without bounds no light is gathered for the emitter, which is how unlit emitters stay
        // out of the lighting.
        return isLit ? state.getBounds(0) : std::nullopt;
    }
    void getLightingPoints(CParticlesStateBase& state, std::vector<CVector3>& points) const override {
        points.clear();
        // One point for each living particle, in the order of the state. An unlit emitter leaves
        // the list empty, not as the caller had filled it.
        for (uint32_t i = 0; isLit && i < state.count(); ++i) points.push_back(state.worldPosition(i));
    }
    void setLighting(CParticlesStateBase&, std::span<const ColorRGB> colors) const override {
        light.assign(colors.begin(), colors.end());
    }
    IParticlesCustomShapes* getCustomShapes(CParticlesStateBase& state) const override {
        return state.getCustomShapes();
    }
    IParticlesSpline* getSpline(CParticlesStateBase& state) const override { return state.getSpline(); }
    void validate(engine::IValidator*, IUsageCollector*) const override {}

    const NamedEntries<ParameterTable::Entry>& entries() const {
        return simulation->program().emitterParameters().entries;
    }

    bool isLit;
    std::unique_ptr<const ParticleSimulation> simulation;
    CMatrix place;
    uint32_t startup = 0;
    // Mutable because setLighting() is const. It keeps its colours until the next call, and stays
    // empty if no light was ever handed over.
    mutable std::vector<ColorRGB> light;  // of the particles, as it came last

private:
    std::u16string name_;
};

// Its particles are red squares, 2 wide. In the R-buffer they bend what is behind them as much as they can.
struct DrawnEmitter final : TestEmitter {
    using Kind = CPSysEmmiterRenderer::Kind;

    // Hands on false for isLit, as the shader has a fixed colour and asks for no light.
    DrawnEmitter(Core& core, const CPSBEmmiterSimple& description, Kind kind = Kind::sorted)
        : TestEmitter(description, false),
          core(core),
          kind(kind),
          shader(core, R"(#param Corner@2:TEXCOORD0
#aux half2 Place: TEXCOORD0
VS_OUTPUT main(const VS_INPUT inp) {
VS_OUTPUT r;
float3 p = inp.Position.xyz + RightVector * inp.Corner.x + UpVector * inp.Corner.y;
r.Position = mul(float4(p, 1), FullTransform);
r.Place = inp.Corner;
return r;
}
#
half4 calcColor(const PS_INPUT inp) { return half4(1, 0, 0, 1); }
)"),
          data(shader, *simulation, description.textures) {}

    std::unique_ptr<CPSysEmmiterRenderer> createRenderer(CParticlesStateBase& state) const override {
        // Exactly one of the two create methods gives a renderer, depending on kind, so the
        // emitter is drawn either among the ordinary particles or into the R-buffer, not in both.
        return kind == Kind::rBuffer ? nullptr : makeRenderer(state);
    }
    std::unique_ptr<CPSysEmmiterRenderer> createRBufferRenderer(CParticlesStateBase& state) const override {
        return kind == Kind::rBuffer ? makeRenderer(state) : nullptr;
    }
    std::unique_ptr<CPSysEmmiterRenderer> makeRenderer(CParticlesStateBase& state) const {
        return std::make_unique<CPSysEmmiterRenderer>(core, data, state, std::span<const TextureSourcePtr>(), kind);
    }

    Core& core;
    const Kind kind;
    CPSysShader shader;
    ShaderData data;
};

struct TestSystem final : IParticleSystemData {
    explicit TestSystem(bool& isReleased) : isReleased(isReleased) {}
    void* query(uint32_t) override { return nullptr; }
    void release() override {
        // Set before the delete, as the reference is itself a member of the object that ends. The
        // flag it leads to belongs to the fixture and lives on.
        isReleased = true;
        delete this;
    }

    bool& isReleased;
};

// Vectors are rows here, so the place is the last row; the other three stay as CMatrix makes them.
CMatrix at(const CVector3& place) {
    CMatrix matrix;
    matrix.rows[3] = place;
    return matrix;
}

constexpr D3DCOLOR red = 0xFFFF0000, blue = 0xFF0000FF, black = 0xFF000000;

class ParticleGeometry : public testing::Test {
protected:
    // The emitters outlive the scene that shows them, and their shaders end before the device.
    ~ParticleGeometry() override {
        // Left to themselves, members would end in reverse order of declaration: the emitters
        // first, while the scene still showed them.
        kit.view.reset();
        kit.scene.reset();
        emitters.clear();
    }

    TestEmitter& addEmitter(const CPSBEmmiterSimple& description, bool isLit = true) {
        // Holding the emitters by pointer keeps the returned reference valid when the vector
        // grows.
        emitters.push_back(std::make_unique<TestEmitter>(description, isLit));
        return static_cast<TestEmitter&>(*emitters.back());
    }
    CGeometryParticles& show() {
        // Takes the emitters as they are at this moment, so tests add all of theirs before they
        // call it.
        auto* const geometry = new CGeometryParticles(ReleasePtr<IParticleSystemData>(new TestSystem(isReleased)),
                                                      emitters, 0);  // ends with the scene
        kit.scene->addGeometry(static_cast<IGeometry*>(geometry), IScene::normal);
        return *geometry;
    }
    template <typename Light>
    Light* add(Light* light) {
        // The scene is given the light, and the caller gets the pointer back to change the light
        // or release it later.
        kit.scene->addLight(light);
        return light;
    }
    void setGrid(const GridFile& file) {
        // Goes through the bytes of a grid file, so that reading the format is tested along with
        // the lighting.
        const std::string bytes = file.bytes();
        CMemoryReadStream stream(bytes);
        kit.scene->setLightingGrid(new CLightingGrid(stream));
    }
    void expectLight(const TestEmitter& emitter, const ColorRGB& color) {
        // Light is handed over while a frame is rendered, so each check needs a new one after a
        // change.
        kit.render();
        ASSERT_FALSE(emitter.light.empty());
        // Compares the first particle's light, by the sum of the differences in all three
        // channels.
        const ColorRGB light = emitter.light.front(), difference = light - color;
        EXPECT_LT(std::abs(difference.r) + std::abs(difference.g) + std::abs(difference.b), 1e-4f)
            << light.r << " " << light.g << " " << light.b;
    }

    bool isReleased = false;
    FrameKit kit;
    std::vector<std::unique_ptr<CPSysEmmiterData>> emitters;
};

}  // namespace

// See GridFile: the middle of its first cell is at (11, 0.5, -2), the next one along x at 13.
TEST_F(ParticleGeometry, TakesTheLightOfItsPlace) {
    const TestEmitter& emitter = addEmitter(Still());
    CGeometryParticles& geometry = show();
    geometry.advance(0);
    geometry.setWorldMatrix(at({11, 0.5f, -2}));
    SceneKit::aim(*kit.createView().getCamera(), {13, 0.5f, -10}, {0, 0, 1});
    kit.scene->setAmbientColor({0, 0, 0.125f});
    expectLight(emitter, {0, 0, 0.125f});

    const GridFile file;
    setGrid(file);
    expectLight(emitter, {1, 0, 0.125f});
    geometry.setWorldMatrix(at({12, 0.5f, -2}));
    // At 12 the place is halfway between the middles at 11 and 13: the mean of (1, 0) and (0, 0.5)
    // is (0.5, 0.25). The ambient blue of 0.125 comes on top, here and in the other sums.
    expectLight(emitter, {0.5f, 0.25f, 0.125f});
    geometry.setWorldMatrix(at({17, 0.5f, -2}));
    expectLight(emitter, {0, 0.5f, 0.125f});
    geometry.setWorldMatrix(at({1, 0.5f, -2}));  // outside: as at the border
    SceneKit::aim(*kit.view->getCamera(), {5, 0.5f, -20}, {0, 0, 1});
    expectLight(emitter, {1, 0, 0.125f});

    // Differs from the sun below only in its last argument, 80 and not 70, and has to add nothing.
    ILightDirectional* const hidden = add(kit.scenes.createLightDirectional({0, -1, 0}, {0, 1, 0}, 80));
    expectLight(emitter, {1, 0, 0.125f});
    hidden->release();

    // Lights that the grid knows, and what has bounced: each as bright as its channel.
    ILightDirectional* const sun = add(kit.scenes.createLightDirectional({0, -1, 0}, {0, 1, 0}, 70));
    expectLight(emitter, {1, 1, 0.125f});
    add(kit.scenes.createLightGeneric(0))->setLightIndex(file.channel);
    // The generic light takes the grid's channel and brings 2 of red: 1 + 2 = 3.
    expectLight(emitter, {3, 1, 0.125f});
    kit.scene->setChannelColor(file.channel, {0.5f, 1, 1});
    kit.scene->setChannelColor(0, {1, 0.25f, 1});
    // Red is 1 from the cell plus 2 * 0.5 from the bounced light. The sun's green follows channel
    // 0, 1 * 0.25.
    expectLight(emitter, {2, 0.25f, 0.125f});
    sun->release();
    expectLight(emitter, {2, 0, 0.125f});

    // Stands on the particle itself, so its green arrives whole.
    ILightDynamicPoint* const lamp = add(kit.scenes.createLightDynamicPoint({1, 0.5f, -2}, {0, 1, 0}, 2, 0));
    expectLight(emitter, {2, 1, 0.125f});
    lamp->release();
    // Without a grid the cell's red and the bounced light go together, and just the ambient colour
    // is left.
    kit.scene->setLightingGrid(nullptr);
    expectLight(emitter, {0, 0, 0.125f});
}

// As in older grids whose host had added its lights twice.
TEST_F(ParticleGeometry, TakesTheLightOfALampOnceThatItsGridNamesTwice) {
    GridFile file;
    file.lightLists = {4, 0, 0, 0, 0, 1, 0, 255, 0, 0, 0, 1, 0, 255};
    // With blank leaves the grid has no light of its own to give, so the green is the sun's alone.
    // Counted twice it would be 2.
    file.leaves.assign(3, {});
    setGrid(file);
    add(kit.scenes.createLightDirectional({0, -1, 0}, {0, 1, 0}, 70));
    const TestEmitter& emitter = addEmitter(Still());
    CGeometryParticles& geometry = show();
    geometry.advance(0);
    geometry.setWorldMatrix(at({11, 0.5f, -2}));
    SceneKit::aim(*kit.createView().getCamera(), {11, 0.5f, -10}, {0, 0, 1});
    expectLight(emitter, {0, 1, 0});
}

// A hundred cells along each axis of a small cloud: nobody sees them, and they would take their time.
TEST_F(ParticleGeometry, TakesTheLightOfItsBoxWhereCellsAreTiny) {
    constexpr uint16_t parts = 50;
    GridFile file;
    // The grid still covers the same space: cells 50 times smaller, 50 times as many along each
    // axis, and the splits moved to match. That makes 125,000 cells out of each one.
    file.cellSize = file.cellSize / parts;
    for (uint32_t& count : file.cellCounts) count *= parts;
    for (auto* const nodes : {&file.nodes, &file.groupNodes})
        for (CLightingGrid::Node& node : *nodes) node.split *= parts;
    setGrid(file);
    add(kit.scenes.createLightDirectional({0, -1, 0}, {0, 1, 0}, 70));

    const TestEmitter& emitter = addEmitter(Still());
    TestEmitter& other = addEmitter(Still());
    CGeometryParticles& geometry = show();
    geometry.setWorldMatrix(at({10, 0, -4}));
    // Adds to the geometry's own place: (10, 0, -4) + (8, 2, 8) = (18, 2, 4). The two particles
    // thus span a box of 8 by 2 by 8, which takes in many cells.
    geometry.getEmitter(1)->setMatrix(at({8, 2, 8}));
    geometry.advance(0);
    SceneKit::aim(*kit.createView().getCamera(), {14, 1, -20}, {0, 0, 1});
    // A quarter of the grid is red, three eighths are green, as many blue; the sun reaches all of the first part.
    expectLight(emitter, {0.25f, 0.1875f + 1, 1.5f});
    // Both get the same average, although they are in opposite corners. Green is 3/8 of 0.5, or
    // 0.1875, and 1 from the sun.
    expectLight(other, {0.25f, 0.1875f + 1, 1.5f});

    // Brings the second particle onto the first. The box shrinks to a point, and the light is that
    // of this one place again: red 1 from the cell, green 1 from the sun.
    geometry.getEmitter(1)->setMatrix({});
    expectLight(emitter, {1, 1, 0});
}

TEST_F(ParticleGeometry, StandsInTheSceneWhileItHasParticles) {
    TestEmitter& emitter = addEmitter(Still(), false);
    // In milliseconds: 4,294,968,000 microseconds are 704 more than 32 bits can hold. Cut short,
    // the start would cover 704 microseconds and bear one particle, not leave the 100 expected
    // below.
    emitter.startup = 4'294'968;  // its microseconds need more than 32 bits
    emitter.place = at({0, 0, 3});
    CGeometryParticles& geometry = show();
    kit.render();
    // Nothing has been born yet, so the geometry takes up no room in the scene and counts as
    // finished.
    EXPECT_TRUE(kit.scene->entities().empty());
    EXPECT_TRUE(geometry.isFinished());

    geometry.advanceByDescriptionTime();
    // One birth a second and a life of 100 seconds keep 100 alive, however long the emitter has
    // run.
    EXPECT_EQ(geometry.getParticleCount(), 100u);
    geometry.setWorldMatrix(at({2, 0, 0}));
    kit.render();
    ASSERT_EQ(kit.scene->entities().size(), 1u);
    // All particles are at the emitter's origin, so the centre is the geometry's (2, 0, 0) plus
    // the description's placement (0, 0, 3).
    EXPECT_EQ(kit.scene->entities()[0]->box().center, (CVector3{2, 0, 3}));
    // Replaces the placement from the description and does not add to it: the 3 in z is gone
    // afterwards.
    geometry.getEmitter(0)->setMatrix(at({0, 1, 0}));
    kit.render();
    EXPECT_EQ(kit.scene->entities()[0]->box().center, (CVector3{2, 1, 0}));
    EXPECT_TRUE(emitter.light.empty());

    geometry.getEmitter(0)->setVisible(false);
    EXPECT_EQ(geometry.getVisibleParticleCount(), 0u);
    // Removal takes the geometry out of the scene but does not end it. From here on the test has
    // to release it, and that releases the system data too.
    kit.scene->removeGeometry(static_cast<IGeometry*>(&geometry));
    EXPECT_TRUE(kit.scene->entities().empty());
    EXPECT_FALSE(isReleased);
    geometry.release();
    EXPECT_TRUE(isReleased);
}

TEST_F(ParticleGeometry, StartsWithWhatHasFlownAsInShortFrames) {
    Still drops;
    drops.setSpeed("0 10 0");
    drops.getParticleParameter(1)->addAction(0, "quad 0 -1000 velY");  // 10 m/s less in each second
    TestEmitter& emitter = addEmitter(drops, false);
    // Births at 0, 1 and 2 seconds have ages of 2, 1 and 0 at the end. With y = 10t - 5t² they are
    // at 0, 5 and 0, so the highest is at 5 and the box, 0.5 wider, ends at 5.5.
    emitter.startup = 2'000;
    CGeometryParticles& geometry = show();
    geometry.advanceByDescriptionTime();
    kit.render();
    ASSERT_EQ(kit.scene->entities().size(), 1u);
    const CObb3D& box = kit.scene->entities()[0]->box();
    EXPECT_NEAR(box.center.y + box.extents.y, 5.5f, 0.2f);  // one is at the top of its way, half a metre wide
}

// Nobody waits for seven weeks of smoke.
TEST_F(ParticleGeometry, StartsWithTheLastHour) {
    Still smoke;
    // As long as the start-up time below, about 49.7 days, so that nobody dies and the count tells
    // how much time was really simulated: 3600 seconds.
    smoke.setLifetime("4294967295");
    addEmitter(smoke).startup = UINT32_MAX;
    CGeometryParticles& geometry = show();
    geometry.advanceByDescriptionTime();
    EXPECT_EQ(geometry.getParticleCount(), 3601u) << "one at once, then one a second";
}

TEST_F(ParticleGeometry, StartsEachEmitterWhateverOthersTake) {
    Still hopeless;
    // A birth each microsecond, which would be billions even within an hour. With no lifetime none
    // of them is left to be counted.
    hopeless.setPeriod("0.001");
    hopeless.setLifetime("0");
    addEmitter(hopeless).startup = UINT32_MAX;
    // Comes second, so it would start short if the first used up a limit common to both. Of its
    // 101 births in 100 seconds the first has just died, which leaves 100.
    addEmitter(Still()).startup = 100'000;
    CGeometryParticles& geometry = show();
    geometry.advanceByDescriptionTime();
    EXPECT_EQ(geometry.getParticleCount(), 100u);
}

TEST_F(ParticleGeometry, AdvancesWhatIsActive) {
    addEmitter(Still());
    addEmitter(Still());
    CGeometryParticles& geometry = show();
    geometry.getEmitter(0)->setActive(false);
    geometry.advance(2'500'000);
    // All from the second emitter, born at 0, 1 and 2 seconds; the inactive one has not even borne
    // its first.
    EXPECT_EQ(geometry.getParticleCount(), 3u);
    // Asking for one emitter by its index moves it even when it is inactive, and its first
    // particle comes at once. An index past the end gives false.
    EXPECT_TRUE(geometry.advanceEmitter(0, 500'000));
    EXPECT_EQ(geometry.getParticleCount(), 4u);
    EXPECT_FALSE(geometry.advanceEmitter(2, 500'000));
}

TEST_F(ParticleGeometry, HasTheParametersOfItsEmitters) {
    Still description;
    description.getParameters()->add("heat", ParticleValueType::number);
    description.getParameters()->setValue(0, "2");
    description.getParameters()->add("wind", ParticleValueType::vector3);
    description.getParameters()->setValue(1, "1 2 3");
    addEmitter(description);
    IGeomParticlesEmmiter& emitter = *show().getEmitter(0);
    // The second argument tells whether a vector is wanted. A name that exists with the other type
    // is not found, as the next check shows.
    const int32_t heat = emitter.findParameter("heat", false), wind = emitter.findParameter("wind", true);
    EXPECT_EQ(emitter.findParameter("heat", true), -1);
    EXPECT_EQ(emitter.findParameter("rain", false), -1);

    float number = 0;
    CVector3 vector;
    EXPECT_TRUE(emitter.getFloat(heat, &number));
    EXPECT_EQ(number, 2);
    EXPECT_TRUE(emitter.setFloat(heat, 5));
    EXPECT_TRUE(emitter.setVector(wind, {4, 5, 6}));
    // In turn: the answer for an unknown name, a parameter of the other type, and the first index
    // past the two that exist.
    for (const int32_t index : {-1, wind, 2}) {
        EXPECT_FALSE(emitter.setFloat(index, 7));
        EXPECT_FALSE(emitter.getFloat(index, &number));
    }
    EXPECT_FALSE(emitter.setVector(heat, {7, 7, 7}));
    // Reads both back to show that the refused calls above have left the values alone.
    EXPECT_TRUE(emitter.getFloat(heat, &number));
    EXPECT_TRUE(emitter.getVector(wind, &vector));
    EXPECT_EQ(number, 5);
    EXPECT_EQ(vector, (CVector3{4, 5, 6}));
}

TEST_F(ParticleGeometry, IsDrawnWhereItIsSeen) {
    emitters.push_back(std::make_unique<DrawnEmitter>(kit.core, Still()));
    CGeometryParticles& geometry = show();
    geometry.setWorldMatrix(at({0, 0, 5}));
    // Renders a new frame at each call, so that it sees what was changed just before.
    const auto middle = [&] { return colorAt(kit.render(), 32, 24); };
    EXPECT_EQ(middle(), black);
    geometry.advance(0);
    EXPECT_EQ(middle(), red);
    geometry.getEmitter(0)->setVisible(false);
    EXPECT_EQ(middle(), black);
    geometry.getEmitter(0)->setVisible(true);
    geometry.setVisible(false);
    EXPECT_EQ(middle(), black);
    geometry.setVisible(true);
    // Behind the eye, which looks along z from the origin.
    geometry.setWorldMatrix(at({0, 0, -5}));
    EXPECT_EQ(middle(), black);
}

TEST_F(ParticleGeometry, BendsThePictureBehindIt) {
    emitters.push_back(std::make_unique<DrawnEmitter>(kit.core, Still(), CPSysEmmiterRenderer::Kind::rBuffer));
    CGeometryParticles& geometry = show();
    geometry.setWorldMatrix(at({0, 0, 5}));
    geometry.advance(0);
    kit.add({{{{10, 0, 10}, {10, 20, 1}}, {0, 0, 1}}});  // from the middle to the right
    // Column 30 is just left of the box's edge in the middle of the picture, so nothing but a
    // shift can bring blue there. The particle covers it already, but does nothing yet.
    EXPECT_EQ(colorAt(kit.render(), 30, 24), black) << "not without a pattern";
    kit.scene->setRBufferTexture(kit.addTexture(kit.flatImage(0xFFFF8080)));  // to the right
    EXPECT_EQ(colorAt(kit.render(), 30, 24), red | blue) << "its own colour shines on top";
    // Near the upper edge, beyond the particle: the picture is left as it is.
    EXPECT_EQ(colorAt(kit.render(), 30, 2), black);
    geometry.setWorldMatrix(at({0, 0, 15}));  // behind the box, at its left half
    // The box is nearer and hides the particle, so its red must not appear.
    EXPECT_EQ(colorAt(kit.render(), 34, 24), blue);
}

TEST_F(ParticleGeometry, IsSeenInMirrorsThatWantIt) {
    // Declared before the instance that is given a reference to it, and therefore ends after it.
    MirrorViewer viewer;
    emitters.push_back(std::make_unique<DrawnEmitter>(kit.core, Still()));
    CGeometryParticles& geometry = show();
    geometry.setWorldMatrix(at({-2, 0, 4}));
    geometry.advance(0);
    constexpr uint32_t picture = 1;
    const ReleasePtr<ISceneRender> mirror(kit.scenes.createSceneRender(7));
    mirror->setFullPrecision(true);
    // The points with 6 - z = 0, so the plane is z = 6 and the particle at z = 4 is 2 before it.
    mirror->setPlane({0, 0, -1, 6});  // 6 before the eye, and turned to it
    kit.scene->addSceneRender(mirror.get());
    const ReleasePtr<ISceneRenderInst> shown(kit.createView().getSceneRenderInst(7, picture, viewer));
    const auto countRed = [](const Picture& seen) {
        int count = 0;
        for (uint32_t y = 0; y < seen.height; ++y)
            for (uint32_t x = 0; x < seen.width; ++x) count += colorAt(seen, x, y) == red;
        return count;
    };
    kit.render();
    // Planar views leave the particles out until the geometry is told to show itself there.
    EXPECT_EQ(countRed(takePicture(shown->getTexture(picture))), 0);
    geometry.setVisibleInPlanarViews(true);
    kit.render();
    const int inMirror = countRed(takePicture(shown->getTexture(picture)));
    // It is as large as the particle itself would be behind the mirror, and faces who looks.
    geometry.setWorldMatrix(at({-2, 0, 8}));
    const int behind = countRed(kit.render());
    // Makes sure that there is something to compare: two empty pictures would agree as well.
    EXPECT_GT(behind, 30);
    EXPECT_NEAR(inMirror, behind, 8);
}
