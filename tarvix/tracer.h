#pragma once

#include "tarvix/system.h"

#include <tbb/task_arena.h>

#include <deque>
#include <memory>

namespace tarvix {

struct Batch;
struct Cast;

// Embree calls it for each hit of a ray.
void filterHit(const RTCFilterFunctionNArguments* arguments);

// Collects casts in batches, which other threads trace while the baking thread goes on queueing. It alone delivers the
// hits, in the order of the casts, so that nothing depends on the number of threads.
class Tracer final : public ITarvix {
public:
    Tracer(System& system, uint32_t threads);
    ~Tracer() override;

    void* query(uint32_t) override { return nullptr; }
    void castAny(IIntersectionResult* result, const CRay3D& ray, float maxDistance, uint32_t skipObject,
                 uint32_t skipFace, Mode mode) override;
    void castNearest(INearestIntersectionResult* result, const CRay3D& ray, float maxDistance) override;
    void flush(bool final) override;
    void* getUserObject() override { return userObject_; }
    void setUserObject(void* object) override { userObject_ = object; }
    void cancel() override;

private:
    void add(Cast cast);
    void submit();
    void deliverFirst();
    void deliver(Batch& batch);

    System& system_;
    tbb::task_arena arena_;
    void* userObject_ = nullptr;
    std::unique_ptr<Batch> filling_;
    std::deque<std::unique_ptr<Batch>> submitted_;
    bool delivering_ = false;
    CVector3 leaves_;  // the normal of the face whose hit is being delivered, or zeros
};

}  // namespace tarvix
