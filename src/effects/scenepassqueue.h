#pragma once

#include "effects/polygonsorter.h"
#include "effects/renderqueue.h"

#include <functional>

namespace renderer {

// What is seen through, the farthest first, each entry drawn as a whole.
class CSortedRenderList {
public:
    struct IndexRange {
        uint32_t first, triangleCount;
    };

    explicit CSortedRenderList(Core& core);
    CSortedRenderList(CSortedRenderList&&) noexcept;
    ~CSortedRenderList();

    // Everything is borrowed until the list is cleared.
    void addEntry(const CObb3D& box, IRenderChunkView& chunk, IRenderNormalCallback& callback,
                  const void* data = nullptr);
    // Its faces are sorted, too.
    void addSortedEntry(const CObb3D& box, IRenderChunkView& chunk, IRenderSortedCallback& callback,
                        const void* data = nullptr);
    // For whatever draws within an entry: sorts the faces of a chunk, and hands them out then. The number is for
    // `writeSortedIndices`, which leaves the indices set on the device; an empty range draws nothing.
    uint32_t addSortedChunk(IRenderChunkView& chunk, ISortedCallback& callback);
    IndexRange writeSortedIndices(uint32_t sortedChunk);

    bool isEmpty() const;
    void render(CViewRenderInfo& view, SCENE_RENDER_STAT* statistics);
    void clear();

private:
    struct State;
    std::unique_ptr<State> state_;
};

// Everything that one pass draws, in the order in which it is drawn.
class CScenePassQueue {
public:
    enum Bucket : uint32_t { opaque = 0, added = 1, alphaTested = 2, blended = 3 };

    explicit CScenePassQueue(Core& core);

    CRenderQueueSimple& bucket(Bucket bucket) { return buckets_[bucket]; }
    CSortedRenderList& sorted() { return sorted_; }

    // The host draws in between: behind all that is seen through. With `writesAlpha` the target's alpha is part of the
    // picture.
    void render(CViewRenderInfo& view, SCENE_RENDER_STAT* statistics, const std::function<void()>& host = nullptr,
                bool writesAlpha = false);
    bool isEmpty() const;
    void clear();

private:
    Core& core_;
    std::array<CRenderQueueSimple, 4> buckets_;
    CSortedRenderList sorted_;
};

}  // namespace renderer
