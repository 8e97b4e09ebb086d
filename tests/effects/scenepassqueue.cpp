/*
 * Renders the queue of a scene pass and compares the recorded calls, as text, with what is
 * expected. An entry draws a number that tells it from the others, and 99 stands for the scene's
 * own drawing, so a number's place in the trace is its place in the order of drawing. Faces reads
 * back the indices that the queue wrote for it instead. The queue outlives a single case, so the
 * tests with tables clear it after each one.
 */
#include "effects/queuekit.h"

using namespace renderer;

namespace {

// Faces with their middles on the z axis, the first vertex of each as its name. Drawn, it reads what it was given.
struct Faces final : IRenderSortedCallback {
    // A triangle takes the indices from name to name + 2 and a quad those up to name + 3, so names
    // four or more apart keep faces distinct.
    struct Face {
        uint16_t name;
        float z;
        bool isQuad = false;
    };

    Faces(Core& core, std::vector<Face> faces) : core(core), faces(std::move(faces)) {}

    void enumFaces(IRenderChunkView&, IFacesCallback& callback) override {
        for (const auto& [name, z, isQuad] : faces) {
            const auto corner = [&](int i) { return static_cast<uint16_t>(name + i); };
            const uint16_t indices[] = {name, corner(1), corner(2), corner(3)};
            const CVector3 center = {0, 0, z};
            if (isQuad)
                callback.addQuads(1, indices, &center);
            else
                callback.addTriangles(1, indices, &center);
        }
    }
    // Here first counts indices and count counts triangles: a quad and two triangles come as 4
    // triangles, which are 12 indices. They are copied before the unlock, as the pointer is good
    // no longer than the lock.
    void draw(IRenderChunkView&, CViewRenderInfo&, const void*, uint32_t first, uint32_t count) override {
        const auto shared = core.indexBuffers().getDynamicRef(0);
        const auto* indices = static_cast<const uint16_t*>(shared->buffer()->lock()) + first;
        drawn.assign(indices, indices + count * 3);
        shared->buffer()->unlock();
    }

    Core& core;
    std::vector<Face> faces;
    std::vector<uint16_t> drawn;
};

CObb3D boxAt(const CVector3& center, const CVector3& extents = {1, 1, 1}) {
    return {center, extents};
}

class ScenePassQueue : public testing::Test, protected QueueKit {
protected:
    // Gives the trace of a single render: calls recorded before it are taken out first.
    std::string drawPass(bool writesAlpha = false) {
        CViewRenderInfo view = viewFrom({0, 0, 0});
        takeCalls();
        queue.render(
            view, nullptr, [&] { core.device()->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 99); }, writesAlpha);
        std::string trace = takeTrace();
        // How large the bias is depends on the depth buffer.
        constexpr std::string_view bias = "DEPTHBIAS ";
        // Just the first bias is replaced. The one that sets it back stays in the text, so the
        // trace still proves that it returns to 0.
        if (const size_t at = trace.find(bias); at != std::string::npos) {
            const size_t value = at + bias.size();
            trace.replace(value, trace.find(' ', value) - value, "#");
        }
        return trace;
    }

    RenderKeys keys{core};
    RenderKeyPtr key = keys.get({.vertexShader = ComPtr(core.internals().simpleTransform()),
                                 .pixelShader = ComPtr(core.internals().simpleColor())});
    CScenePassQueue queue{core};
};

}  // namespace

// The buckets come before the scene's 99 and the sorted entries after it, and the states that were
// changed for them are set back afterwards. Colour writes of 7 leave out alpha and those of 15
// include it, so with writesAlpha the switch to 7 and back is missing.
TEST_F(ScenePassQueue, DrawsEachBucketInItsStates) {
    struct Case {
        std::function<void()> fill;
        bool writesAlpha;
        const char* trace;
    };
    // The bucket is captured by value, because the parameter is gone when the returned function
    // runs.
    const auto fill = [&](CScenePassQueue::Bucket bucket) {
        return [this, bucket] { queue.bucket(bucket).addItem(key, {}, chunk, draw, number(1)); };
    };
    const auto fillSorted = [&] { queue.sorted().addEntry(boxAt({}), chunk, draw, number(1)); };
    const Case cases[] = {
        {[] {}, false, "99"},
        {fill(CScenePassQueue::opaque), false, "V P TTTT 1 99"},
        {fill(CScenePassQueue::added), false,
         "SetRenderState DEPTHBIAS # SetRenderState ALPHABLENDENABLE 1 SetRenderState ZWRITEENABLE 0 V P TTTT 1 "
         "SetRenderState ZWRITEENABLE 1 SetRenderState ALPHABLENDENABLE 0 SetRenderState DEPTHBIAS 0 99"},
        {fill(CScenePassQueue::alphaTested), false,
         "SetRenderState ALPHATESTENABLE 1 SetRenderState ALPHAFUNC 7 SetRenderState COLORWRITEENABLE 7 V P TTTT 1 "
         "SetRenderState COLORWRITEENABLE 15 SetRenderState ALPHAFUNC 8 SetRenderState ALPHATESTENABLE 0 99"},
        {fill(CScenePassQueue::alphaTested), true,
         "SetRenderState ALPHATESTENABLE 1 SetRenderState ALPHAFUNC 7 V P TTTT 1 "
         "SetRenderState ALPHAFUNC 8 SetRenderState ALPHATESTENABLE 0 99"},
        {fill(CScenePassQueue::blended), false,
         "SetRenderState DEPTHBIAS # Apply ALPHATESTENABLE 1, ALPHAFUNC 7, ALPHABLENDENABLE 1, ZWRITEENABLE 0, "
         "COLORWRITEENABLE 7 V P TTTT 1 Apply ALPHATESTENABLE 0, ALPHAFUNC 8, ALPHABLENDENABLE 0, ZWRITEENABLE 1, "
         "COLORWRITEENABLE 15 SetRenderState DEPTHBIAS 0 99"},
        {fill(CScenePassQueue::blended), true,
         "SetRenderState DEPTHBIAS # Apply ALPHATESTENABLE 1, ALPHAFUNC 7, ALPHABLENDENABLE 1, ZWRITEENABLE 0 "
         "V P TTTT 1 Apply ALPHATESTENABLE 0, ALPHAFUNC 8, ALPHABLENDENABLE 0, ZWRITEENABLE 1 "
         "SetRenderState DEPTHBIAS 0 99"},
        {fillSorted, false,
         "99 Apply ALPHABLENDENABLE 1, ZWRITEENABLE 0, SRCBLEND 5, DESTBLEND 6, COLORWRITEENABLE 7 1 "
         "Apply ALPHABLENDENABLE 0, ZWRITEENABLE 1, SRCBLEND 2, DESTBLEND 2, COLORWRITEENABLE 15"},
    };
    for (const auto& [fillQueue, writesAlpha, trace] : cases) {
        fillQueue();
        EXPECT_EQ(drawPass(writesAlpha), trace);
        queue.clear();
    }
}

TEST_F(ScenePassQueue, DrawsWhatIsSeenThroughFromBehind) {
    struct Case {
        const char* what;
        std::vector<CObb3D> boxes;
        const char* drawn;
    };
    // Distances of the middles would not do for the last two cases. The long box reaches from z =
    // 2 to 38 and its middle is nearer than the small box at 36, yet the small one must come last
    // when it lies above, on the side of the eye, and first when it lies below.
    const Case cases[] = {
        {"one behind the other", {boxAt({0, 0, 5}), boxAt({0, 0, 20}), boxAt({0, 0, 10})}, "2 3 1"},
        {"equals as they were added", {boxAt({-5, 0, 5}), boxAt({5, 0, 5})}, "1 2"},
        {"a small one in front of a long one", {boxAt({0, -3, 20}, {10, 1, 18}), boxAt({0, 0, 36})}, "1 2"},
        {"a small one under a long one", {boxAt({0, -3, 20}, {10, 1, 18}), boxAt({0, -6, 36})}, "2 1"},
    };
    for (const auto& [what, boxes, drawn] : cases) {
        for (uint32_t i = 0; i < boxes.size(); ++i) queue.sorted().addEntry(boxes[i], chunk, draw, number(i + 1));
        CViewRenderInfo view = viewFrom({0, 0, 0});
        takeCalls();
        queue.sorted().render(view, nullptr);
        EXPECT_EQ(takeTrace(), drawn) << what;
        queue.clear();
    }
}

TEST_F(ScenePassQueue, SortsFacesForTheirOwnSpace) {
    const CMatrix behindAll = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, -100}}};
    Chunk moved(&behindAll);  // the eye is at z = 100 there
    // Seen from z = 0 the farthest face is 20, at 3, then come 30 and 10; seen from z = 100 the
    // order turns round. The quad arrives as two triangles, 20 21 22 and 20 22 23.
    Faces here(core, {{10, 1}, {20, 3, true}, {30, 2}}), there(core, {{10, 1}, {20, 3, true}, {30, 2}});
    Faces none(core, {}), listed(core, {{40, 1}, {50, 9}});
    queue.sorted().addSortedEntry(boxAt({}), chunk, here);
    queue.sorted().addSortedEntry(boxAt({}), moved, there);
    queue.sorted().addSortedEntry(boxAt({}), chunk, none);
    // Rendering sorts this chunk but does not draw it, so it is missing from the items counted
    // below. Its number fetches the indices afterwards.
    const uint32_t number = queue.sorted().addSortedChunk(chunk, listed);
    EXPECT_EQ(queue.sorted().writeSortedIndices(number).triangleCount, 0u) << "before it is sorted";

    SCENE_RENDER_STAT statistics;
    CViewRenderInfo view = viewFrom({0, 0, 0});
    queue.sorted().render(view, &statistics);
    EXPECT_EQ(here.drawn, (std::vector<uint16_t>{20, 21, 22, 20, 22, 23, 30, 31, 32, 10, 11, 12}));
    EXPECT_EQ(there.drawn, (std::vector<uint16_t>{10, 11, 12, 30, 31, 32, 20, 21, 22, 20, 22, 23}));
    EXPECT_EQ(statistics.items, 2u) << "one has no faces";

    const CSortedRenderList::IndexRange range = queue.sorted().writeSortedIndices(number);
    ASSERT_EQ(range.triangleCount, 2u);
    // Called by hand to read the range: the face at 9 must come before the one at 1.
    listed.draw(chunk, view, nullptr, range.first, range.triangleCount);
    EXPECT_EQ(listed.drawn, (std::vector<uint16_t>{50, 51, 52, 40, 41, 42}));

    // Without a buffer, nothing is drawn.
    core.discardDeviceObjects();
    EXPECT_EQ(queue.sorted().writeSortedIndices(number).triangleCount, 0u);
    core.restoreDeviceObjects();
}
