/*
 * Casts shadow and sight rays through panes and checks the opacity, surface and messages that come
 * back. A ray is handed over together with a result object, and flush makes the calls to these
 * objects, which write the answer into a local of the test and delete themselves. So a test has to
 * flush while that local still exists, or cancel what is pending. One test runs this program again
 * from another folder to see how a failure to load the library is reported.
 */
#include "lighting/bakescene.h"

#include "foundation/math.h"
#include "scratch.h"

#include <gtest/gtest.h>
#include <system.h>

#include <fstream>
#include <optional>

using renderer::CTarvix;
using tarvix::ITarvix;

namespace {

// Must be created with new, as it deletes itself once the total is in. The float it refers to has
// to outlive the call.
struct Shadow : CTarvix::CIntersectionResult {
    explicit Shadow(float& opacity) : opacity(opacity) {}
    void finish(const CRay3D&, float total) override {
        opacity = total;
        delete this;
    }
    float& opacity;
};

// A ray ends in either hit or miss, and both delete the object. After a miss the optional stays
// empty.
struct Sight : CTarvix::CNearestIntersectionResult {
    explicit Sight(std::optional<Surface>& seen) : seen(seen) {}
    void hit(const CRay3D&, const Surface& surface) override {
        seen.emplace(surface);
        delete this;
    }
    void miss(const CRay3D&) override { delete this; }
    std::optional<Surface>& seen;
};

float castShadow(BakeScene& scene, const renderer::CLightmapObject* receiver = nullptr, uint32_t face = ITarvix::none) {
    // No real opacity is negative, so -1 coming back would mean that finish was not called.
    float opacity = -1;
    scene.tarvix.castShadow(new Shadow(opacity), {{1, 0, 2}, {0, 1, 0}}, 100, receiver, face, ITarvix::fromLight);
    scene.tarvix.flush();
    return opacity;
}

// What one of the tests prints when this program lies in another folder.
std::string runIn(const std::filesystem::path& folder, const std::string& test) {
    const std::filesystem::path program = folder / "game";
    // A symbolic link would not do, as /proc/self/exe leads to the file behind it. The second run
    // finds the link already there.
    if (!exists(program)) create_hard_link(std::filesystem::read_symlink("/proc/self/exe"), program);
    platform::ChildProcess child(
        "/usr/bin/env",
        {"LD_LIBRARY_PATH=" + platform::programFolder().string(), program.string(), "--gtest_filter=" + test}, folder,
        true);
    std::string output;
    char part[4096];
    while (const size_t size = child.read(part, sizeof part)) output.append(part, size);
    return output;
}

}  // namespace

TEST(Tarvix, SaysWhereItIsLookedFor) {
    const std::filesystem::path folder = scratchFolder(), library = folder / "Tarvix.so";
    const auto expectMessage = [&](const std::string& message) {
        // The filter names another test that loads the library. Naming this one would start
        // programs without end.
        const std::string output = runIn(folder, "Tarvix.AddsUpTheOpacityInTheWay");
        EXPECT_NE(output.find("can't load ray-tracing library" + message), output.npos) << output;
    };
    expectMessage(": there is no Tarvix.so in " + folder.string());
    // The temporary stream closes at the end of the statement, so the bogus library is on disk
    // before the next run.
    std::ofstream(library) << "no library";
    expectMessage(" " + library.string() + ": ");
}

TEST(Tarvix, AddsUpTheOpacityInTheWay) {
    BakeScene scene;
    EXPECT_EQ(castShadow(scene), 0);
    const auto& first = scene.addPane(1, 0.3f);
    EXPECT_FLOAT_EQ(castShadow(scene), 0.3f);
    scene.addPane(2, 0.3f);
    // Opacities are added, not multiplied through: the latter would give 1 - 0.7 * 0.7 = 0.51. The
    // third pane makes 1.2, which is capped at 1.
    EXPECT_FLOAT_EQ(castShadow(scene), 0.6f);
    EXPECT_FLOAT_EQ(castShadow(scene, &first, 1), 0.3f) << "the receiver's own face does not count";
    scene.addPane(3, 0.6f);
    EXPECT_EQ(castShadow(scene), 1) << "no more than all of it";
    scene.tarvix.setShadowsEnabled(false);
    EXPECT_EQ(castShadow(scene), 0);
}

TEST(Tarvix, ShowsTheSideOfASurfaceThatARayMeets) {
    BakeScene scene;
    const auto& pane = scene.addPane(3, 0.5f, {1, 0.5f, 0});
    for (const float side : {1.0f, -1.0f}) {
        std::optional<CTarvix::CNearestIntersectionResult::Surface> seen;
        // The ray starts at y = 5 going down, then at y = 1 going up. Both meet the pane after 2,
        // and the normal has to point back to the start.
        scene.tarvix.castNearest(new Sight(seen), {{1, 3 + 2 * side, 2}, {0, -side, 0}}, 100);
        scene.tarvix.flush();
        ASSERT_TRUE(seen);
        EXPECT_EQ(&seen->object, &pane);
        EXPECT_FLOAT_EQ(seen->distance, 2);
        EXPECT_EQ(seen->color, (ColorRGB{1, 0.5f, 0}));
        EXPECT_EQ(seen->opacity, 0.5f);
        EXPECT_EQ(seen->normal, (CVector3{0, side, 0}));
    }
}

TEST(Tarvix, DropsWhatAPassLeavesBehind) {
    BakeScene scene;
    {
        float opacity = -1;
        // Declared after the float, so it is destroyed first and cancels the pending ray while its
        // target still exists. The flush in the next cast would otherwise write to a float that is
        // gone.
        const CTarvix::CancelOnExit guard(scene.tarvix);
        scene.tarvix.castShadow(new Shadow(opacity), {{}, {0, 1, 0}}, 100, nullptr, 0, ITarvix::fromLight);
    }
    EXPECT_EQ(castShadow(scene), 0) << "without a call for what is gone";
}
