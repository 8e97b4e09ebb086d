/*
 * Tests that plant shaders compile for each of five fogs and three passes on a weak and a strong
 * profile, and that the custom cache keeps them between starts. getPlantShaders takes what the
 * cache has and fills it when it has to compile, so a test that asks whether a record is there
 * must do so before it asks for the shaders. keyOf has to build the same key as the code under
 * test.
 */
#include "detailed/plantshaders.h"

#include "effects/fogproviders.h"
#include "shaders/cachekeys.h"
#include "shaders/shaders.h"
#include "testrooms.h"

using namespace renderer;

namespace {

constexpr PlantShaderKind swayingInFog = {FogType::linear, 0, 1, true};

// Where the cache has the pair of a pass.
std::string keyOf(const TestRooms& rooms, PlantPass pass) {
    // The codes follow the first three fields of swayingInFog in their order, so a change to that
    // kind needs one here. Only alpha raises the flag; the other passes would share one key.
    CEffectIDB key(rooms.core.getProfile(), true);
    key.addCode(static_cast<uint8_t>(FogType::linear));
    key.addCode(0);
    key.addCode(1);
    key.appendFlag(pass == PlantPass::alpha);
    return std::string(key.text());
}

constexpr uint32_t cacheKind = 10;

std::string configure(const std::string& profile) {
    return "<renderer><NullDev/><HDR/><Profile force='" + profile + "'/></renderer>";
}

}  // namespace

TEST(PlantShaders, CompileInEveryFogForWeakAndStrongCards) {
    for (const char* profile : {"fx_2_0", "fx_3_0hf"}) {
        TestRooms rooms({.configuration = configure(profile)});
        rooms.openCaches();
        for (uint8_t fog = 0; fog < 5; ++fog) {
            for (const bool sways : {false, true}) {
                for (const PlantPass pass : {PlantPass::colors, PlantPass::alpha, PlantPass::fogDepth}) {
                    const PlantShaderKind kind = {static_cast<FogType>(fog), 1, sways, sways};
                    const PlantShaders shaders = getPlantShaders(rooms.effects, kind, pass);
                    EXPECT_TRUE(shaders.vertexShader && shaders.pixelShader) << profile << int{fog} << sways;
                }
            }
        }
    }
}

TEST(PlantShaders, AreThereAtTheNextStartWithTheSameProfile) {
    struct Start {
        const char* profile;
        bool isWarm;
    };
    TestFolderHost::Files caches;
    for (const auto& [profile, isWarm] : {Start{"fx_3_0", false}, {"fx_3_0", true}, {"fx_2_0", false}}) {
        std::filesystem::path folder;
        {
            TestRooms rooms({.configuration = configure(profile), .files = caches});
            rooms.openCaches();
            folder = rooms.host.folder / "cache";
            for (const PlantPass pass : {PlantPass::colors, PlantPass::alpha}) {
                // The third start gets the files of both earlier ones and still finds nothing,
                // because its profile gives another key.
                EXPECT_EQ(rooms.shaders.customCache().find(cacheKind, keyOf(rooms, pass)) != nullptr, isWarm)
                    << profile;
                getPlantShaders(rooms.effects, swayingInFog, pass);
            }
        }
        // The rooms are destroyed before their files are read, so whatever they write while
        // closing is in the copy that the next start gets.
        for (const auto& file : std::filesystem::directory_iterator(folder)) {
            std::ifstream stream(file.path(), std::ios::binary);
            caches["cache/" + file.path().filename().string()] = {std::istreambuf_iterator<char>(stream), {}};
        }
    }
}

TEST(PlantShaders, ComeFromTheCacheUnlessItIsDamaged) {
    TestRooms rooms;
    rooms.openCaches();
    const PlantShaders colors = getPlantShaders(rooms.effects, swayingInFog, PlantPass::colors);
    const PlantShaders alpha = getPlantShaders(rooms.effects, swayingInFog, PlantPass::alpha);
    EXPECT_NE(colors.pixelShader, alpha.pixelShader);

    CDBCustom& cache = rooms.shaders.customCache();
    const std::string key = keyOf(rooms, PlantPass::colors);
    ASSERT_TRUE(cache.find(cacheKind, key));
    const std::string record = *cache.find(cacheKind, key);
    // What stands there is taken, whatever it is: nothing is compiled.
    cache.replaceEntry(cacheKind, key, *cache.find(cacheKind, keyOf(rooms, PlantPass::alpha)));
    EXPECT_EQ(getPlantShaders(rooms.effects, swayingInFog, PlantPass::colors).pixelShader, alpha.pixelShader);

    // Among these are a record cut after 7 bytes, one with another first byte, and one whose bytes
    // 2 to 5 are 0x7fffffff, lowest byte first. Each has to lead to a new compilation that puts
    // the same bytes into the cache as the first one did.
    const std::string damaged[] = {"", record.substr(0, 7), "\7" + record.substr(1),
                                   record.substr(0, 2) + "\xff\xff\xff\x7f" + record.substr(6)};
    for (const std::string& bad : damaged) {
        cache.replaceEntry(cacheKind, key, bad);
        EXPECT_EQ(getPlantShaders(rooms.effects, swayingInFog, PlantPass::colors).program, colors.program);
        EXPECT_EQ(*cache.find(cacheKind, key), record);
    }
}
