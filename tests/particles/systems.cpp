/*
 * Follows particle systems from a builder through their data to a geometry that runs them. The
 * builder turns its emitters into data or reports what is wrong with them; a saved system can be
 * loaded by name and is then shared among its users. References decide how long these objects
 * live, so the tests drop them in a set order. Files come from the host in `TestRooms`, which the
 * tests fill themselves.
 */
#include "particles/particles.h"

#include "foundation/streams.h"
#include "host/reports.h"
#include "testrooms.h"

using namespace renderer;

namespace {

constexpr const char* shader = R"(VS_OUTPUT main(const VS_INPUT inp) {
VS_OUTPUT r; r.Position = mul(float4(inp.Position.xyz, 1), FullTransform); return r; }
#
half4 calcColor(const PS_INPUT inp) { return 1; }
)";

void describe(IParticleSystemBuilder& builder) {
    // An emitter without a period is refused, as the first test shows. The name of the shader
    // leaves out effect/, the folder where the fixture puts the file.
    IPSBEmmiterSimple* const emitter = builder.addSimpleEmitter();
    emitter->setPeriod("20");
    emitter->setLifetime("500");
    emitter->setSpeed("0 1 0");
    emitter->setShader(u"plain.psh");
}

struct ParticleSystems : testing::Test {
    // Stands first and so is destroyed last: `particles` refers into it, and `builder` comes from
    // there.
    TestRooms rooms{{.files = {{"effect/plain.psh", shader}}}};
    Particles& particles = rooms.particles;
    ReleasePtr<IParticleSystemBuilder> builder{particles.createParticleSystemBuilder()};
    host::ErrorSink reports;
};

}  // namespace

TEST_F(ParticleSystems, FaultsNameTheirEmitter) {
    EXPECT_FALSE(builder->createParticleSystemData(false, &reports));
    EXPECT_TRUE(reports.lastText().starts_with("no emmiters found for current profile 'fx_"));
    describe(*builder);
    const ReleasePtr<IParticleSystemData> data(builder->createParticleSystemData(false, &reports));
    EXPECT_TRUE(data);

    describe(*builder);
    // Follows two sound emitters, and has a name but no period.
    builder->addSimpleEmitter()->setName(u"smoke");
    EXPECT_FALSE(builder->createParticleSystemData(false, &reports));
    EXPECT_EQ(reports.lastText(), "emmiter 'smoke': invalid floating point value in \"Period\"");
    // An emitter without a name goes by its number, which counts from 1 in messages and from 0 in
    // `getEmitter`. The fault of smoke is still there but is no longer the last one reported,
    // since the first faulty emitter ends the work.
    queryInterface<IPSBEmmiterSimple>(builder->getEmitter(1))->setShader(u"missing.psh");
    EXPECT_FALSE(builder->createParticleSystemData(false, &reports));
    EXPECT_EQ(reports.lastText(), "emmiter '#2': can't create shader \"missing.psh\" (can't open shader file)");
}

TEST_F(ParticleSystems, AreSharedWhileSomebodyUsesThem) {
    describe(*builder);
    CMemoryWriteStream file;
    ASSERT_TRUE(builder->save(&file, nullptr));
    rooms.host.write("psys/fire", file.bytes);

    ReleasePtr<CParticleSystemData> first(particles.getParticleSystem(u"fire"));
    ReleasePtr<CParticleSystemData> second(particles.getParticleSystem(u"fire"));
    EXPECT_EQ(first, second);
    // One user is left, and that is enough: the name still gives the same object, and the damaged
    // file is not read.
    first.reset();
    rooms.host.write("psys/fire", "damaged");
    EXPECT_EQ(ReleasePtr<CParticleSystemData>(particles.getParticleSystem(u"fire")), second);
    // With the last user gone, the next request has to read the file and fails. The temporary
    // pointer above has let go of its own reference by now.
    second.reset();
    EXPECT_THROW(particles.getParticleSystem(u"fire"), std::exception);
    EXPECT_THROW(particles.getParticleSystem(u"smoke"), std::exception);
}

TEST_F(ParticleSystems, ShareTheirShaders) {
    const auto shared = particles.loadShaderFile(u"plain.psh", false);
    EXPECT_EQ(particles.loadShaderFile(u"plain.psh", false), shared);
    // The flag counts as well as the name: the same file with the other flag is another shader.
    EXPECT_NE(particles.loadShaderFile(u"plain.psh", true), shared);
}

TEST_F(ParticleSystems, TellWhichTexturesAreMissing) {
    describe(*builder);
    builder->getEmitter(0)->getTextures()->add();
    // An id that the library lacks doesn't keep the data from being made, and comes out only in
    // `validate`.
    builder->getEmitter(0)->getTextures()->setTextureId(0, 77);
    const ReleasePtr<IParticleSystemData> data(builder->createParticleSystemData(false, &reports));
    ASSERT_TRUE(data);
    host::Validator validator;
    static_cast<CParticleSystemData&>(*data).validate(&validator, nullptr);
    // Hosts ask the manager of prefabs.
    rooms.geometry.prefabs().validateParticleSystemByName(u"smoke", &validator, nullptr);
    using Report = host::Validator::Report;
    // Both calls add to the same validator, so the reports stand in the order of the calls.
    EXPECT_EQ(validator.reports, (std::vector<Report>{{2, u"#1|Custom Textures", u"Invalid assigned texture", u""},
                                                      {2, u"Particle system", u"Can't load particle system",
                                                       u"can't open file \"psys/smoke\""}}));
}

TEST_F(ParticleSystems, OutliveTheirBuilderInAGeometry) {
    describe(*builder);
    ReleasePtr<IParticleSystemData> data(builder->createParticleSystemData(false, &reports));
    ASSERT_TRUE(data);
    // A geometry is given back through `release`, not `delete`.
    struct End {
        void operator()(IGeometryParticles* geometry) const { geometry->release(); }
    };
    const std::unique_ptr<IGeometryParticles, End> geometry(particles.createGeometryParticles(*data, 0));
    // From here on the geometry alone keeps alive what it needs to run.
    data.reset();
    builder.reset();
    geometry->advance(1'000'000);
    // The living are 0 to 480 ms old, in steps of 20; at 500 a life is over.
    EXPECT_EQ(geometry->getParticleCount(), 25u);  // one in 20 ms, for half a second
}
