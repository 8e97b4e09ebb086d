/*
 * Runs each sample particle system for the time its description gives, then expects living
 * particles and an empty validator.
 */
#include "folders.h"
#include "host/reports.h"
#include "particles/geometryparticles.h"
#include "testrooms.h"

using namespace renderer;

// Their shaders compile, their textures are in the library, and they are there at once.
TEST(SampleParticleSystems, AreSound) {
    TestRooms rooms({.content = sampleDataFolder});
    size_t count = 0;
    for (const auto& file : std::filesystem::directory_iterator(std::string(sampleDataFolder) + "/psys")) {
        SCOPED_TRACE(file.path().filename());
        const ReleasePtr<IGeometryParticles> geometry(
            rooms.particles.createGeometryParticlesEx(file.path().filename().u16string(), 0));
        geometry->advanceByDescriptionTime();
        EXPECT_GT(geometry->getParticleCount(), 0u);
        host::Validator validator;
        rooms.particles.validateParticleSystemByName(file.path().filename().u16string().c_str(), &validator, nullptr);
        EXPECT_TRUE(validator.reports.empty());
        ++count;
    }
    // The loop checks nothing in a folder without files, and the test would pass, so at least five
    // must have been seen.
    EXPECT_GE(count, 5u);
}
