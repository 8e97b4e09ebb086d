/*
 * Checks in which order CRenderQueueSimple draws its items and which device calls it makes between
 * them. Items are added under keys made of shaders, a texture and states; drawFrom then renders
 * from a place on the z axis and returns a short trace of the calls. The queue keeps its items
 * from one render to the next until clear is called, so a test can look at the same items from
 * several places.
 */
#include "effects/queuekit.h"
#include "shaders/effectscache.h"

#include <random>

using namespace renderer;

namespace {

class RenderQueue : public testing::Test, protected QueueKit {
protected:
    RenderKeyPtr key(IDirect3DVertexShader9* vertexShader, IDirect3DPixelShader9* pixelShader,
                     IDirect3DTexture9* texture = nullptr, std::shared_ptr<const DBEffectData> states = nullptr) {
        return keys.get({.vertexShader = ComPtr(vertexShader),
                         .pixelShader = ComPtr(pixelShader),
                         .textures = {ComPtr<IDirect3DBaseTexture9>(texture)},
                         .states = std::move(states)});
    }
    // The queue gets a pointer to the number, which the kit keeps in a deque because adding to its
    // end leaves earlier elements where they are.
    void add(const RenderKeyPtr& key, uint32_t chunkNumber, float z) {
        queue.addItem(key, {0, 0, z}, chunk, draw, number(chunkNumber));
    }
    std::string drawFrom(float z, SCENE_RENDER_STAT* statistics = nullptr) {
        CViewRenderInfo view = viewFrom({0, 0, z});
        // Drops the calls recorded so far, so the trace holds only those of this render.
        takeCalls();
        queue.render(view, statistics);
        return takeTrace();
    }

    const InternalResources& have = core.internals();
    // Declared before the queue and so destroyed after it.
    RenderKeys keys{core};
    CRenderQueueSimple queue{core};
};

}  // namespace

TEST_F(RenderQueue, DrawsTheNearestFirstWithFewChanges) {
    const RenderKeyPtr plain = key(have.simpleTransform(), have.simpleColor());
    const RenderKeyPtr textured = key(have.simpleTransform(), have.textureColor(), have.black());
    const RenderKeyPtr grey = key(have.simpleTransform(), have.textureColor(), have.grey());
    const RenderKeyPtr lit = key(have.litDirectional(), have.simpleColor());
    add(lit, 1, 40);
    add(grey, 2, 9);
    add(textured, 3, 30);
    add(plain, 4, 12);
    add(textured, 5, 2);
    add(textured, 6, 2);  // as near as the one before
    add(lit, 7, 20);

    SCENE_RENDER_STAT statistics;
    // The order fits groups sorted by average distance: grey 9, textured (2 + 2 + 30) / 3 = 11.3,
    // plain 12, lit 30. Within a group the nearest comes first, and equals keep the order in which
    // they were added.
    EXPECT_EQ(drawFrom(0, &statistics), "V P TTTT 2 TTTT 5 6 3 P TTTT 4 V P TTTT 7 1");
    EXPECT_EQ(std::pair(statistics.stateGroups, statistics.items), std::pair(4u, 7u));
    // From here the averages are 20, 38, 38.7 and 41. Both shaders are set at the start although
    // the last render ended with the same ones.
    EXPECT_EQ(drawFrom(50), "V P TTTT 1 7 V P TTTT 4 P TTTT 3 5 6 TTTT 2") << "from the other side";

    queue.clear();
    EXPECT_EQ(drawFrom(0), "");
    add(lit, 8, 1);
    EXPECT_EQ(drawFrom(0), "V P TTTT 8");
}

TEST_F(RenderQueue, SetsTheStatesOfEffectsAroundTheirDraws) {
    EffectRecord record;
    record.renderStates = {{D3DRS_ALPHABLENDENABLE, TRUE}, {D3DRS_CULLMODE, D3DCULL_NONE}};
    const auto effect = std::make_shared<const DBEffectData>(core, record);
    add(key(have.simpleTransform(), have.simpleColor(), nullptr, effect), 1, 1);
    add(key(have.simpleTransform(), have.simpleColor()), 2, 2);

    const std::string trace = drawFrom(0);
    // Chunk 1 must be followed at once by another Apply, before chunk 2 ends the trace. If a
    // search finds nothing, npos makes the check below fail.
    const size_t first = trace.find(" 1 Apply "), second = trace.rfind(" 2");
    EXPECT_TRUE(trace.starts_with("V P TTTT Apply ") && first < second && second == trace.size() - 2) << trace;
}

// Keys that nobody else holds come and go, and their numbers are given again.
TEST_F(RenderQueue, ForgetsNothingAndMixesNothingUp) {
    IDirect3DVertexShader9* const vertexShaders[] = {have.simpleTransform(), have.litDirectional()};
    IDirect3DPixelShader9* const pixelShaders[] = {have.simpleColor(), have.textureColor()};
    IDirect3DTexture9* const textures[] = {have.black(), have.grey(), have.white()};
    // A fixed seed and a plain remainder give the same frames in every run.
    std::mt19937 generator(1);
    const auto below = [&](uint32_t limit) { return static_cast<uint32_t>(generator() % limit); };
    for (int frame = 0; frame < 100; ++frame) {
        std::set<std::array<uint32_t, 3>> groups;
        std::vector<uint32_t> expected, drawn;
        // Between 0 and 19 items, so some frames may be empty.
        for (uint32_t i = 1, last = below(20); i <= last; ++i) {
            const std::array<uint32_t, 3> group = {below(2), below(2), below(3)};
            groups.insert(group);
            // The key is a temporary, so after this statement the test itself no longer holds it.
            add(key(vertexShaders[group[0]], pixelShaders[group[1]], textures[group[2]]), i,
                static_cast<float>(below(100)));
            expected.push_back(i);
        }
        std::istringstream trace(drawFrom(50));
        size_t textureChanges = 0;
        for (std::string word; trace >> word;) {
            if (word == "TTTT") ++textureChanges;
            if (std::isdigit(word[0])) drawn.push_back(static_cast<uint32_t>(std::stoul(word)));
        }
        std::ranges::sort(drawn);
        ASSERT_EQ(drawn, expected);
        // Textures are set once for each group, so a higher count means a group was split and a
        // lower one that two were merged.
        ASSERT_EQ(textureChanges, groups.size());
        queue.clear();
    }
}

// Enough for the way that sorts many.
TEST_F(RenderQueue, SortsWhateverMatricesLeadTo) {
    const RenderKeyPtr plain = key(have.simpleTransform(), have.simpleColor());
    std::string expected = "V P TTTT";
    for (uint32_t i = 1; i <= 1000; ++i) {
        add(plain, i * 7 % 1009, static_cast<float>(i * 7 % 1009));  // 1009 is prime: a permutation with gaps
        // A NaN compares false with everything, which can upset a sort. It is added midway, and
        // only its presence is checked, not its place.
        if (i == 500) add(plain, 2000, std::numeric_limits<float>::quiet_NaN());
    }
    // Numbers equal distances here, so the ascending order of the set is the order expected from
    // 0.
    std::set<uint32_t> order;
    for (uint32_t i = 1; i <= 1000; ++i) order.insert(i * 7 % 1009);
    for (const uint32_t i : order) expected += " " + std::to_string(i);

    std::string trace = drawFrom(0);
    const size_t odd = trace.find(" 2000");
    ASSERT_NE(odd, std::string::npos);
    // Takes out the five characters of " 2000"; the rest must be in perfect order.
    EXPECT_EQ(trace.erase(odd, 5), expected);
}
