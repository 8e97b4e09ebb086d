/*
 * Draws one pass of a view: four buckets of chunks, each under its own device states, then
 * whatever the host draws, then a list of transparent entries from far to near. Callers fill the
 * queues, render them and clear them. Rendering the list first sorts the faces of its sorted
 * chunks for the eye, then the entries by depth, and then sizes one index buffer. Only after these
 * three steps can `writeSortedIndices` hand out faces, because it reads the sorters and the buffer
 * that they leave in the shared `State`.
 */
#include "effects/scenepassqueue.h"

#include "core/core.h"
#include "core/scopedrenderstate.h"
#include "geomath/boxtests.h"

#include <algorithm>

namespace renderer {

struct CSortedRenderList::State {
    struct Entry {
        CObb3D box;
        IRenderChunkView* chunk;
        IRenderNormalCallback* whole;  // one of the two is null
        IRenderSortedCallback* sorted;
        uint32_t sortedChunk;  // of the latter
        const void* data;
        float near = 0, far = 0;  // along the view
    };
    struct SortedChunk {
        IRenderChunkView* chunk;
        ISortedCallback* callback;
    };

    explicit State(Core& core) : core(core) {}

    void sortFaces(const CVector3& eye);
    void sortEntries(const CViewRenderInfo& view);
    void swapWhereOneHidesTheOther(const CVector3& eye);
    void reserveIndices();

    Core& core;
    std::vector<Entry> entries;
    std::vector<DistanceEntry> order, scratch;  // of the entries
    std::vector<SortedChunk> sortedChunks;
    std::vector<CPolygonSorter> sorters;  // for the chunks; there may be more, left from other frames
    size_t sortedCount = 0;               // chunks whose faces are sorted
    std::unique_ptr<CIBManager::CDynamicRef> indices;
};

// Runs at each render, because the order of faces depends on the eye. A chunk with a world matrix
// gets the eye in its own space, and `invertRigidMatrix` presupposes a matrix of rotation and
// translation alone. Without a matrix the eye is used as it is, in the world.
void CSortedRenderList::State::sortFaces(const CVector3& eye) {
    sorters.resize(std::max(sorters.size(), sortedChunks.size()));
    for (size_t i = 0; i < sortedChunks.size(); ++i) {
        const auto [chunk, callback] = sortedChunks[i];
        CMatrix world;
        const bool isPlaced = chunk->getWorldMatrix(&world);
        sorters[i].sort(*callback, *chunk, isPlaced ? transformPoint(eye, invertRigidMatrix(world)) : eye);
    }
    // Set last: the numbers below it have their faces sorted. A chunk that is added later gets an
    // empty range until the next render.
    sortedCount = sortedChunks.size();
}

void CSortedRenderList::State::sortEntries(const CViewRenderInfo& view) {
    order.clear();
    for (Entry& entry : entries) {
        const AxisExtent depth = projectObbOnAxis(entry.box, view.forward());
        entry.near = depth.center - depth.radius;
        entry.far = depth.center + depth.radius;
        // Negated, so that the farthest comes first: far depths of 30 and 12 become -30 and -12.
        // The eye's own depth is not subtracted, since it would shift all entries alike.
        order.push_back(distanceEntry(-entry.far, static_cast<uint32_t>(order.size())));
    }
    sortByDistance(order, scratch);
    swapWhereOneHidesTheOther(view.eye());
}

// Of two boxes at overlapping depths, the one on the eye's side of the plane between them is drawn later.
void CSortedRenderList::State::swapWhereOneHidesTheOther(const CVector3& eye) {
    // One pass over neighbours, not a full sort. An entry that was moved back is compared again in
    // the next step and may move on, while the one that it passes gains a single place.
    for (size_t i = 1; i < order.size(); ++i) {
        const Entry& first = entries[numberOf(order[i - 1])];
        const Entry& second = entries[numberOf(order[i])];
        // If the second box ends at 12 and the first begins at 15, depth alone has settled their
        // order.
        if (!(second.far > first.near)) continue;
        const CPlane3D plane = findObbObbSeparation(second.box, first.box).plane;
        const auto isBehind = [&](const CVector3& point) { return dot(plane.normal, point) + plane.d < 0; };
        // With the normal (1, 0, 0) and d = -5, an eye at x = 0 is behind the plane. A first box
        // centred at x = 2 is behind it too, so it is on the eye's side and must come later: swap.
        // With the eye in front, a second box behind the plane is the one farther away, which
        // calls for a swap as well.
        if (isBehind(isBehind(eye) ? first.box.center : second.box.center)) std::swap(order[i - 1], order[i]);
    }
}

// One buffer with room for the longest list serves all chunks, because each write discards the one
// before. 100 triangles take 100 * 3 * 2 = 600 bytes. Sorters from `sortedCount` on hold lists of
// other frames and do not count.
void CSortedRenderList::State::reserveIndices() {
    uint32_t triangles = 0;
    for (size_t i = 0; i < sortedCount; ++i) triangles = std::max(triangles, sorters[i].triangleCount());
    if (triangles == 0) return;
    const auto size = static_cast<uint32_t>(triangles * 3 * sizeof(uint16_t));
    if (indices)
        indices->resize(size);
    else
        indices = core.indexBuffers().getDynamicRef(size);
}

CSortedRenderList::CSortedRenderList(Core& core) : state_(std::make_unique<State>(core)) {}
CSortedRenderList::CSortedRenderList(CSortedRenderList&&) noexcept = default;
CSortedRenderList::~CSortedRenderList() = default;

void CSortedRenderList::addEntry(const CObb3D& box, IRenderChunkView& chunk, IRenderNormalCallback& callback,
                                 const void* data) {
    state_->entries.push_back({box, &chunk, &callback, nullptr, 0, data});
}

void CSortedRenderList::addSortedEntry(const CObb3D& box, IRenderChunkView& chunk, IRenderSortedCallback& callback,
                                       const void* data) {
    state_->entries.push_back({box, &chunk, nullptr, &callback, addSortedChunk(chunk, callback), data});
}

uint32_t CSortedRenderList::addSortedChunk(IRenderChunkView& chunk, ISortedCallback& callback) {
    state_->sortedChunks.push_back({&chunk, &callback});
    return static_cast<uint32_t>(state_->sortedChunks.size() - 1);
}

// Each call overwrites the buffer, so a range has to be drawn before the next one is asked for. An
// unsorted number, a chunk without triangles or a failed lock gives an empty range and leaves the
// device's indices as they were.
CSortedRenderList::IndexRange CSortedRenderList::writeSortedIndices(uint32_t sortedChunk) {
    if (sortedChunk >= state_->sortedCount) return {0, 0};
    const CPolygonSorter& sorter = state_->sorters[sortedChunk];
    if (sorter.triangleCount() == 0) return {0, 0};
    CIndexBufferDynamic* buffer = state_->indices ? state_->indices->buffer() : nullptr;
    void* data = buffer ? buffer->lockDiscard() : nullptr;
    if (!data) return {0, 0};
    sorter.writeIndices(static_cast<uint16_t*>(data));
    buffer->unlock();
    state_->core.device()->SetIndices(buffer->get());
    return {0, sorter.triangleCount()};
}

bool CSortedRenderList::isEmpty() const {
    return state_->entries.empty();
}

void CSortedRenderList::render(CViewRenderInfo& view, SCENE_RENDER_STAT* statistics) {
    state_->sortFaces(view.eye());
    state_->sortEntries(view);
    state_->reserveIndices();

    for (const DistanceEntry place : state_->order) {
        const State::Entry& entry = state_->entries[numberOf(place)];
        if (entry.whole) {
            entry.whole->draw(*entry.chunk, view, entry.data, statistics);
        } else {
            const IndexRange range = writeSortedIndices(entry.sortedChunk);
            if (range.triangleCount == 0) continue;
            entry.sorted->draw(*entry.chunk, view, entry.data, range.first, range.triangleCount);
        }
        if (statistics) ++statistics->items;
    }
}

void CSortedRenderList::clear() {
    state_->entries.clear();
    state_->sortedChunks.clear();
    // Makes all numbers handed out so far yield empty ranges. The sorters and the index buffer
    // stay for the next frame.
    state_->sortedCount = 0;
}

// The pass

CScenePassQueue::CScenePassQueue(Core& core)
    : core_(core),
      buckets_{CRenderQueueSimple(core), CRenderQueueSimple(core), CRenderQueueSimple(core), CRenderQueueSimple(core)},
      sorted_(core) {}

void CScenePassQueue::render(CViewRenderInfo& view, SCENE_RENDER_STAT* statistics, const std::function<void()>& host,
                             bool writesAlpha) {
    // Bits 0 to 2 of this mask are red, green and blue, and bit 3 is alpha, so 0x7 leaves the
    // target's alpha alone.
    constexpr DWORD colors = 0x7, allChannels = 0xF;
    IDirect3DDevice9& device = *core_.device();

    buckets_[opaque].render(view, statistics);
    if (!buckets_[added].isEmpty()) {
        const ScopedDepthBias bias(core_);
        const ScopedRenderState blend(device, D3DRS_ALPHABLENDENABLE, TRUE, FALSE);
        // Without depth writes, the draws of this bucket hide neither each other nor what follows.
        const ScopedRenderState depth(device, D3DRS_ZWRITEENABLE, FALSE, TRUE);
        buckets_[added].render(view, statistics);
    }
    if (!buckets_[alphaTested].isEmpty()) {
        const ScopedAlphaTest test(device);
        const ScopedRenderState channels(device, D3DRS_COLORWRITEENABLE, colors, allChannels, !writesAlpha);
        buckets_[alphaTested].render(view, statistics);
    }
    if (!buckets_[blended].isEmpty()) {
        const ScopedDepthBias bias(core_);
        const ScopedStateGroup states(core_.stateBlocks(),
                                      writesAlpha ? StateGroup::alphaTested : StateGroup::alphaTestedColor);
        buckets_[blended].render(view, statistics);
    }
    // Called even when nothing transparent follows. The scopes of the buckets have ended by now,
    // so their states do not reach the host.
    if (host) host();
    if (!sorted_.isEmpty()) {
        const ScopedStateGroup states(core_.stateBlocks(), StateGroup::blended);
        sorted_.render(view, statistics);
    }
}

bool CScenePassQueue::isEmpty() const {
    return sorted_.isEmpty() && std::ranges::all_of(buckets_, &CRenderQueueSimple::isEmpty);
}

void CScenePassQueue::clear() {
    for (CRenderQueueSimple& bucket : buckets_) bucket.clear();
    sorted_.clear();
}

}  // namespace renderer
