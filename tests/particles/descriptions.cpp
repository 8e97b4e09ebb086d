/*
 * Tests the descriptions of particle systems: editing emitters, writing them to bytes, reading
 * them back, and picking random points from the regions that emit. The file tests go in a circle:
 * a builder is filled and saved, a new builder parses the bytes in its constructor, and either its
 * own output or the text of its exception is checked. Old and damaged files are made by changing
 * the bytes of a saved one or written out by hand, so these tests depend on the exact layout. The
 * tests of sources seed their generator with fixed numbers.
 */
#include "particles/particlesystembuilder.h"

#include "damage.h"
#include "foundation/errors.h"
#include "foundation/math.h"
#include "foundation/streams.h"
#include "host/reports.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

// Stands in for the factory that every builder here is given. Describing, saving and loading must
// work without running anything, so a call to it shows up as an exception.
IParticleSystemData* noData(const EmitterDescriptions&, bool) {
    throw gen_exception("nothing runs here");
}

template <typename Read>
std::string textOf(Read read) {
    std::string text;
    CSafeString result(text);
    read(&result);
    return text;
}

// The steps are 5 (from 3 and 4) and 12 long, which gives exact lengths for the spline. As a
// triangle the points lie in the plane 4x = 3y.
constexpr CVector3 corners[] = {{0, 0, 0}, {3, 4, 0}, {3, 4, 12}};

// Something of everything that a file can hold.
void fill(CParticleSystemBuilder& builder) {
    IPSBEmmiterSimple* const fire = builder.addSimpleEmitter();
    fire->setName(u"fire");
    fire->setStartupTime(1500);
    fire->setSorted(true);
    fire->getTextures()->add();
    fire->getTextures()->setName(0, u"Tex");
    fire->getTextures()->setTextureId(0, 0x123456789abcdef0);
    fire->getParameters()->add("wind", ParticleValueType::vector3);
    fire->addParticleParameter("size", ParticleValueType::number)->addAction(500'000, "linear 1 0 0.5");
    // Parameter 0 is a built-in one, so the file also has to carry actions on parameters that
    // nobody added.
    fire->getParticleParameter(0)->addAction(0, "stop");
    fire->setShader(u"fire.psh");
    fire->setPeriod("20");
    fire->setLocalSpace(true);
    fire->getCollisions()->setMode(IPSBCollisions::bounce);
    constexpr uint16_t triangle[] = {0, 1, 2};
    // The four sources are added in the order of their type numbers, 0 to 3, which a test uses to
    // check them by index.
    fire->addOBBSource({{1, 2, 3}, {1, 2, 3}});
    fire->addSphereSource({4, 5, 6}, 2);
    fire->addSurfaceSource(3, corners, 1, triangle);
    fire->addSplineSource(3, corners);
    fire->getSource(1)->setWeight(0.5f);

    IPSBEmmiterTrajectory* const fireflies = builder.addTrajectoryEmitter();
    fireflies->setName(u"fireflies");
    fireflies->addTrajectory(3, corners);
    fireflies->addTrajectory(0, nullptr);
    fireflies->setTrajectoryPosition("rand 0 1");
    fireflies->setEndMode(IPSBEmmiterTrajectory::pingPong);
}

std::string saved(CParticleSystemBuilder& builder) {
    CMemoryWriteStream file;
    EXPECT_TRUE(builder.save(&file, nullptr));
    return file.bytes;
}

std::u16string names(CParticleSystemBuilder& builder) {
    std::u16string all;
    for (const auto& emitter : builder.emitters()) all += emitter->name;
    return all;
}

// An empty result means that the file was loaded without an exception.
std::string messageOf(const std::string& file) {
    try {
        CParticleSystemBuilder builder(file, noData);
    } catch (const std::exception& error) {
        return error.what();
    }
    return {};
}

}  // namespace

TEST(ParticleSystemFile, KeepsAllThatItIsGiven) {
    CParticleSystemBuilder builder(noData);
    fill(builder);
    const std::string file = saved(builder);

    CParticleSystemBuilder loaded(file, noData);
    // Equal bytes show that loading loses nothing that saving writes. A value missing from both
    // would go unnoticed here, which is why some are read through the interfaces below.
    EXPECT_EQ(saved(loaded), file);
    ASSERT_EQ(loaded.getEmitterCount(), 2u);
    auto* const fire = queryInterface<IPSBEmmiterSimple>(loaded.getEmitter(0));
    ASSERT_TRUE(fire);
    for (uint32_t kind = 0; kind < 4; ++kind) EXPECT_EQ(fire->getSource(kind)->getType(), kind);
    EXPECT_FLOAT_EQ(fire->getSource(1)->getWeight(), 0.5f);
    // An emitter starts with three built-in parameters, 0 to 2, so the first one added is number
    // 3.
    EXPECT_TRUE(fire->getParticleParameter(2)->isBuiltIn());
    EXPECT_FALSE(fire->getParticleParameter(3)->isBuiltIn());
    EXPECT_TRUE(fire->getLocalSpace());
    auto* const fireflies = queryInterface<IPSBEmmiterTrajectory>(loaded.getEmitter(1));
    ASSERT_TRUE(fireflies);
    EXPECT_EQ(fireflies->getTrajectoryPointCount(0), 3u);
    EXPECT_EQ(fireflies->getTrajectoryPointCount(1), 0u);
    EXPECT_EQ(fireflies->getEndMode(), IPSBEmmiterTrajectory::pingPong);
}

TEST(ParticleSystemFile, OlderOnesLackCollisionsAndLocalSpace) {
    CParticleSystemBuilder builder(noData);
    builder.addSimpleEmitter();
    const std::string newest = saved(builder);
    // The last chunk: two shaders, the margin, two bools, three texts, a bool, and 8 + 13 bytes of collisions.
    constexpr size_t collisionsSize = 8 + 13, contentSize = 1 + 1 + 4 + 2 + 3 + 1 + collisionsSize;
    // A chunk starts with 8 bytes, four for the version and four for the size of the content. The
    // content is 33 bytes here and ends the file, so the chunk starts 41 before the end.
    const size_t chunk = newest.size() - contentSize - 8;
    for (const char version : {0, 1}) {
        std::string file = newest.substr(0, newest.size() - collisionsSize);
        // Two shaders and the margin take 1 + 1 + 4 bytes and the first bool one more, so the
        // second bool, local space, is at 7. Version 0 lacks it besides the collisions.
        if (version == 0) file.erase(chunk + 8 + 7, 1);
        file[chunk] = version;
        // The content shrinks to 12 bytes in version 1 and to 11 in version 0, and the size of the
        // whole file has to follow. Only the lowest byte of either size is rewritten, which is
        // enough while the higher ones stay the same.
        file[chunk + 4] = static_cast<char>(file.size() - chunk - 8);
        file[4] = static_cast<char>(file.size() - 8);
        CParticleSystemBuilder loaded(file, noData);
        // Fields that an old file lacks get the values of a new emitter, so saving gives the
        // newest form.
        EXPECT_EQ(saved(loaded), newest) << int(version);
    }
}

TEST(ParticleSystemFile, DamageIsReported) {
    // The lengths are given because the texts contain zeros, at which a plain literal would end.
    // After the 8 bytes of the header comes the number of emitters, then the type of the first:
    // the second case has a bad type, the third promises an emitter and ends, and the last breaks
    // off within the number.
    const struct {
        std::string file;
        const char* message;
    } cases[] = {
        {std::string("\0\0\0\0\4\0\0\0\0\0\0\0", 12), ""},  // no emitters
        {std::string("\0\0\0\0\5\0\0\0\1\0\0\0\2", 13), "invalid emmiter type"},
        {std::string("\0\0\0\0\4\0\0\0\1\0\0\0", 12), "read error"},
        {std::string("\0\0\0\0\4\0\0\0\0\0", 10), "read error"},
    };
    for (const auto& [file, message] : cases) EXPECT_EQ(messageOf(file), message) << file.size();

    CParticleSystemBuilder builder(noData);
    fill(builder);
    // A damaged copy may load or throw a standard exception, and nothing else. One that loads must
    // also be fit to be saved.
    forEachDamagedCopy(saved(builder), 3000, [](const std::string& copy) {
        try {
            CParticleSystemBuilder loaded(copy, noData);
            saved(loaded);
        } catch (const std::exception&) {  // any message will do
        }
    });
}

TEST(ParticleSystemFile, TrianglesNeedTheirVertices) {
    CParticleSystemBuilder builder(noData);
    constexpr uint16_t triangle[] = {0, 1, 2};
    builder.addSimpleEmitter()->addSurfaceSource(3, corners, 1, triangle);
    std::string file = saved(builder);
    const size_t indices = file.find(std::string("\0\0\1\0\2\0", 6));
    ASSERT_NE(indices, std::string::npos);
    // The low byte of the third index, stored in 16 bits with the low byte first. Three vertices
    // allow 0 to 2, so 3 is the first that is out of range.
    file[indices + 4] = 3;
    EXPECT_EQ(messageOf(file), "read error");
}

TEST(ParticleSystemBuilder, MovesAndCopiesEmitters) {
    const struct {
        uint32_t from, to;
        const WChar* order;
    } cases[] = {{0, 2, u"BCA"}, {2, 0, u"CAB"}, {1, 1, u"ABC"}};
    for (const auto& [from, to, order] : cases) {
        CParticleSystemBuilder builder(noData);
        for (const WChar* name : {u"A", u"B", u"C"}) builder.addSimpleEmitter()->setName(name);
        // The second number is the place after the move: A taken from 0 to 2 lets B and C move up,
        // giving BCA.
        builder.moveEmitter(from, to);
        EXPECT_EQ(names(builder), order);
        // The copy goes to the end, and naming it must leave the original's name as it was.
        builder.duplicateEmitter(0)->setName(u"D");
        EXPECT_EQ(names(builder), std::u16string(order) + u"D");
    }
}

TEST(ParticleSystemBuilder, EmittersTravelAlone) {
    CParticleSystemBuilder builder(noData);
    fill(builder);
    CMemoryWriteStream record;
    ASSERT_TRUE(builder.getEmitter(1)->save(&record, nullptr));

    host::ErrorSink reports;
    CMemoryReadStream stream(record.bytes);
    ASSERT_TRUE(builder.loadEmitter(&stream, &reports));
    EXPECT_EQ(names(builder), u"firefirefliesfireflies");
    CMemoryReadStream broken(std::string_view("\7", 1));
    // A failed load reports its message and returns false without leaving half an emitter behind,
    // so the count stays at 3.
    EXPECT_FALSE(builder.loadEmitter(&broken, &reports));
    EXPECT_EQ(reports.lastText(), "invalid emmiter type");
    EXPECT_EQ(builder.getEmitterCount(), 3u);
}

TEST(EmitterDescription, ParametersHaveNamesOfTheirOwn) {
    CPSBEmmiterSimple emitter;
    EXPECT_FALSE(emitter.removeParticleParameter(0));
    EXPECT_FALSE(emitter.addParticleParameter("velX", ParticleValueType::number));
    const struct {
        const char* name;
        uint32_t type;
        const char* text;
    } cases[] = {{"VelX", 0, "0"}, {"offset", 1, "0 0"}, {"tint", 2, "0 0 0"}, {"newer", 5, "0 0 0"}};
    // Names differ by case, so VelX is free although velX is built in. An unknown type such as 5
    // is kept as it is and starts with three zeros. The emitter's own parameters are a separate
    // list, where the same name fits once more, but only once.
    for (const auto& [name, type, text] : cases) {
        IPSBPParameter* const added = emitter.addParticleParameter(name, static_cast<ParticleValueType>(type));
        ASSERT_TRUE(added) << name;
        EXPECT_EQ(textOf([&](ISafeString* to) { added->getInitialValue(to); }), text) << name;
        EXPECT_EQ(static_cast<uint32_t>(added->getKind()), type);
        EXPECT_TRUE(emitter.getParameters()->add(name, static_cast<ParticleValueType>(type)));
        EXPECT_FALSE(emitter.getParameters()->add(name, ParticleValueType::number));
    }
    EXPECT_TRUE(emitter.removeParticleParameter(3));
    // Three built-in ones and four added make 7, less the one removed.
    EXPECT_EQ(emitter.getParticleParameterCount(), 6u);
}

TEST(EmitterDescription, ActionsAreSortedByTime) {
    CPSBPParameter parameter;
    const std::pair<uint32_t, const char*> actions[] = {{500, "a"}, {0, "b"}, {500, "c"}, {100, "d"}};
    for (const auto& [time, text] : actions) parameter.addAction(time, text);
    parameter.sortActions();
    std::string order;
    for (const auto& action : parameter.actions) order += action.text;
    // Actions of the same time keep the order in which they were added: a stays before c at 500.
    EXPECT_EQ(order, "bdac");
}

TEST(EmissionSources, LargerAndHeavierOnesGetMore) {
    EmissionSource box{BoxRegion{{{0, 0, 0}, {1, 2, 3}}}, 0.5f};
    // The box holds half sizes, so its volume is 2 x 4 x 6 = 48, halved by the weight. A sphere
    // counts by volume too, a line by its length.
    EXPECT_FLOAT_EQ(box.effectiveWeight(), 24);
    EXPECT_FLOAT_EQ((EmissionSource{SphereRegion{{}, 2}}.effectiveWeight()), 33.510323f);
    const SplineRegion line({corners, corners + 3});
    EXPECT_EQ(line.lengths, (std::vector<float>{5, 12}));
    EXPECT_EQ(findPart(line.lengths, 4.9f), 0u);
    // A position on the border belongs to the next part, and one beyond the end to the last.
    EXPECT_EQ(findPart(line.lengths, 5), 1u);
    EXPECT_EQ(findPart(line.lengths, 99), 1u);

    // A box of 24 and a line of 8, far apart.
    RandomGenerator random({1, 2, 3, 4});
    const EmissionSources sources({box, {SplineRegion({{100, 0, 0}, {108, 0, 0}})}});
    int onLine = 0;
    for (int i = 0; i < 4000; ++i) onLine += sources.randomPoint(random).x > 50;
    // The line has 8 of 32, a quarter of 4000 points. The standard deviation is about 27, so 150
    // leaves ample room.
    EXPECT_NEAR(onLine, 1000, 150);
    box.weight = 0;
    // Without any weight there is nothing to choose from, and the point is the origin.
    EXPECT_EQ(EmissionSources({box}).randomPoint(random), CVector3());
}

TEST(EmissionSources, PointsLieInTheirRegions) {
    RandomGenerator random({1, 2, 3, 4});
    const BoxRegion box{{{5, 5, 5}, {1, 2, 3}}};
    const SphereRegion sphere{{5, 5, 5}, 2};
    const SurfaceRegion surface({corners, corners + 3}, {0, 1, 2});
    const SplineRegion spline({corners, corners + 3});
    for (int i = 0; i < 1000; ++i) {
        const CVector3 inBox = absolute(box.randomPoint(random) - box.box.center);
        EXPECT_TRUE(inBox.x <= 1 && inBox.y <= 2 && inBox.z <= 3);
        EXPECT_LE(length(sphere.randomPoint(random) - sphere.center), 2.0001f);
        const CVector3 onSurface = surface.randomPoint(random);
        EXPECT_NEAR(4 * onSurface.x, 3 * onSurface.y, 1e-4f);
        const CVector3 onLine = spline.randomPoint(random);
        // The first step stays at z = 0 and the second at x = 3, so each point has to fit one of
        // them exactly.
        EXPECT_TRUE(onLine.z == 0 || onLine.x == 3);
    }
    EXPECT_EQ(SurfaceRegion().randomPoint(random), CVector3());
    EXPECT_EQ(SplineRegion({{1, 2, 3}}).randomPoint(random), (CVector3{1, 2, 3}));
}
