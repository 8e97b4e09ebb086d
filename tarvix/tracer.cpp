#include "tarvix/tracer.h"

#include "foundation/math.h"

#include <tbb/parallel_for.h>
#include <tbb/task_group.h>

#include <algorithm>
#include <array>
#include <span>
#include <tuple>

namespace tarvix {

namespace {

// Casts. Batches are large, for tracing is faster than queueing: threads that wait for the next one burn their time.
constexpr size_t batchSize = 131072, chunkSize = 256;
constexpr size_t maxWaitingBatches = 1;

// Rays that start on a surface pass whatever lies in its plane up to here.
constexpr float surfaceDistance = 0.001f;

struct Hit {
    const Mesh* mesh;
    uint32_t face;
    float distance;
    float u, v;       // the weights of the first and the second corner
    CVector3 normal;  // of the nearest hit alone
};

// Faces with one or two common corners meet there, and both report a ray that passes through the place. With three
// they are the two sides of a leaf. Their places count: meshes have a vertex more where texture coordinates break.
bool meetAtEdge(const Hit& a, const Hit& b) {
    if (a.mesh != b.mesh || std::abs(a.distance - b.distance) > 1e-5f * a.distance) return false;
    const auto corners = a.mesh->corners(a.face), others = b.mesh->corners(b.face);
    const auto common = std::ranges::count_if(
        corners, [&](const CVector3& corner) { return std::ranges::find(others, corner) != others.end(); });
    return common == 1 || common == 2;
}

// Embree finds hits in whatever order its tree has. One that is fixed makes sums of them equal to the bit.
size_t tidyHits(std::span<Hit> hits) {
    std::ranges::sort(hits, {}, [](const Hit& hit) { return std::tuple(hit.mesh->index(), hit.face); });
    size_t kept = 0;
    for (const Hit& hit : hits) {
        const auto known = hits.first(kept);
        if (std::ranges::none_of(known, [&](const Hit& other) { return meetAtEdge(other, hit); })) hits[kept++] = hit;
    }
    return kept;
}

}  // namespace

struct Cast {
    std::unique_ptr<IBase> result;
    CRay3D ray;
    float start, end;  // distances
    bool nearest;
    uint32_t skipObject = ITarvix::none, skipFace = ITarvix::none;
    CVector3 leaves;                      // the normal of the surface that a nearest ray starts on, or zeros
    uint32_t firstHit = 0, hitCount = 0;  // in its chunk

    bool isFinite() const {
        const CVector3 sum = absolute(ray.origin) + absolute(ray.direction);
        return sum.x + sum.y + sum.z < maxCoordinate && end >= start;  // false for NaN
    }
};

struct Batch {
    std::vector<Cast> casts;
    std::array<std::vector<Hit>, batchSize / chunkSize> hits;  // of each chunk
    tbb::task_group group;
};

namespace {

// What the filter knows of the ray.
struct Context : RayContext {
    const Cast* cast;
    std::vector<Hit>* hits;
};

bool isParallel(const CVector3& a, const CVector3& b) {
    const float cosine = dot(a, b);
    return cosine * cosine > 0.9999f * dot(a, a) * dot(b, b);  // to half a degree
}

void trace(RTCScene scene, Cast& cast, std::vector<Hit>& hits) {
    cast.firstHit = static_cast<uint32_t>(hits.size());
    if (!cast.isFinite()) return;
    Context context;
    initialize(context);
    context.cast = &cast;
    context.hits = &hits;
    const auto& [origin, direction] = cast.ray;
    RTCRayHit query = {};
    query.ray = {origin.x,    origin.y, origin.z, cast.start, direction.x, direction.y,
                 direction.z, 0,        cast.end, 0xffffffff, 0,           0};
    query.hit.geomID = RTC_INVALID_GEOMETRY_ID;
    if (cast.nearest) {
        findNearest(scene, context, query);
        const RTCHit& hit = query.hit;
        if (hit.geomID == RTC_INVALID_GEOMETRY_ID) return;
        const auto* mesh = static_cast<const Mesh*>(rtcGetGeometryUserData(rtcGetGeometry(scene, hit.geomID)));
        hits.push_back({mesh, hit.primID, query.ray.tfar, 1 - hit.u - hit.v, hit.u, {hit.Ng_x, hit.Ng_y, hit.Ng_z}});
    } else {
        findAny(scene, context, query.ray);
        hits.resize(cast.firstHit + tidyHits(std::span(hits).subspan(cast.firstHit)));
    }
    cast.hitCount = static_cast<uint32_t>(hits.size()) - cast.firstHit;
}

}  // namespace

// A cleared `valid` lets the ray go on.
void filterHit(const RTCFilterFunctionNArguments* arguments) {
    const auto& context = static_cast<const Context&>(*arguments->context);
    const Cast& cast = *context.cast;
    RTCHitN* const hit = arguments->hit;
    const float distance = RTCRayN_tfar(arguments->ray, 1, 0);
    if (cast.nearest) {
        const CVector3 normal = {RTCHitN_Ng_x(hit, 1, 0), RTCHitN_Ng_y(hit, 1, 0), RTCHitN_Ng_z(hit, 1, 0)};
        if (distance < surfaceDistance && isParallel(normal, cast.leaves)) arguments->valid[0] = 0;
        return;
    }
    const Mesh& mesh = *static_cast<const Mesh*>(arguments->geometryUserPtr);
    const uint32_t face = RTCHitN_primID(hit, 1, 0);
    const float u = RTCHitN_u(hit, 1, 0), v = RTCHitN_v(hit, 1, 0);  // Embree weighs the second and the third corner
    const bool skip = face == cast.skipFace && mesh.index() == cast.skipObject;
    if (!skip) context.hits->push_back({&mesh, face, distance, 1 - u - v, u, {}});
    if (skip || mesh.letsLightThrough(face)) arguments->valid[0] = 0;
}

Tracer::Tracer(System& system, uint32_t threads)
    : system_(system), arena_(threads ? static_cast<int>(threads) : tbb::task_arena::automatic) {}

Tracer::~Tracer() {
    cancel();
}

void Tracer::castAny(IIntersectionResult* result, const CRay3D& ray, float maxDistance, uint32_t skipObject,
                     uint32_t skipFace, Mode mode) {
    // Far from the origin, floats are too coarse for a small distance.
    const CVector3 place = absolute(ray.origin);
    const float start =
        mode == fromSurface ? std::max(surfaceDistance, std::max({place.x, place.y, place.z}) * 1e-6f) : 0;
    add({std::unique_ptr<IBase>(result), ray, start, maxDistance, false, skipObject, skipFace, {}});
}

void Tracer::castNearest(INearestIntersectionResult* result, const CRay3D& ray, float maxDistance) {
    add({.result = std::unique_ptr<IBase>(result),
         .ray = ray,
         .start = 0,
         .end = maxDistance,
         .nearest = true,
         .leaves = leaves_});
}

void Tracer::flush(bool final) {
    submit();
    if (!final || delivering_) return;
    for (; !submitted_.empty(); submit()) deliverFirst();
}

void Tracer::cancel() {
    filling_.reset();
    for (const auto& batch : submitted_) {
        batch->group.cancel();
        try {
            arena_.execute([&] { batch->group.wait(); });
        } catch (...) {
            // Nobody wants to know any more why it failed.
        }
    }
    submitted_.clear();
}

void Tracer::add(Cast cast) {
    if (!filling_) {
        filling_ = std::make_unique<Batch>();
        filling_->casts.reserve(batchSize);
    }
    filling_->casts.push_back(std::move(cast));
    if (filling_->casts.size() < batchSize) return;
    submit();
    // Callbacks only queue, or they would run within each other.
    while (!delivering_ && submitted_.size() > maxWaitingBatches) deliverFirst();
}

void Tracer::submit() {
    if (!filling_) return;
    const RTCScene scene = system_.scene();
    Batch& batch = *submitted_.emplace_back(std::move(filling_));
    const auto traceChunk = [scene, &batch](size_t chunk) {
        const size_t first = chunk * chunkSize, last = std::min(batch.casts.size(), first + chunkSize);
        for (size_t i = first; i < last; ++i) trace(scene, batch.casts[i], batch.hits[chunk]);
    };
    const size_t chunkCount = (batch.casts.size() + chunkSize - 1) / chunkSize;
    arena_.execute(
        [&] { batch.group.run([traceChunk, chunkCount] { tbb::parallel_for(size_t{0}, chunkCount, traceChunk); }); });
}

void Tracer::deliverFirst() {
    const std::unique_ptr<Batch> batch = std::move(submitted_.front());
    submitted_.pop_front();
    delivering_ = true;
    try {
        arena_.execute([&] { batch->group.wait(); });
        deliver(*batch);
    } catch (...) {
        delivering_ = false;
        leaves_ = {};
        cancel();
        throw;
    }
    delivering_ = false;
    leaves_ = {};
}

void Tracer::deliver(Batch& batch) {
    for (size_t i = 0; i < batch.casts.size(); ++i) {
        Cast& cast = batch.casts[i];
        const std::span hits = std::span(batch.hits[i / chunkSize]).subspan(cast.firstHit, cast.hitCount);
        if (cast.nearest) {
            auto* const result = static_cast<INearestIntersectionResult*>(cast.result.release());
            leaves_ = hits.empty() ? CVector3() : hits[0].normal;
            if (hits.empty()) {
                result->onMiss(this, cast.ray);
            } else {
                const Hit& hit = hits[0];
                result->onHit(this, cast.ray, hit.mesh->index(), hit.face, hit.distance, hit.u, hit.v);
            }
        } else {
            auto* const result = static_cast<IIntersectionResult*>(cast.result.get());
            leaves_ = {};
            std::ranges::find_if(hits, [&](const Hit& hit) {
                return result->onHit(this, cast.ray, hit.mesh->index(), hit.face, hit.u, hit.v, hit.distance);
            });
            cast.result.release();
            result->onEnd(this, cast.ray);
        }
    }
}

}  // namespace tarvix
