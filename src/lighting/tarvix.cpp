/*
 * Loads the ray-tracing library, casts rays through it and turns its callbacks into results for
 * the bake. The constructor sets up a system and a tracer; the cast methods hand a result object
 * to the tracer, which calls it back with the index of an object in the scene's list. Shadow
 * results add up opacity, nearest results describe the surface that was met. A result may be gone
 * once it has been cast, so callers must not touch it afterwards.
 */
#include "lighting/tarvix.h"

#include "foundation/errors.h"
#include "lighting/placedface.h"

#include <memory_resource>

namespace renderer {

using tarvix::ITarvix;

namespace {

// The list is the scene's own, not a copy, so the index must be a position in it as it stands when
// the callback comes.
const CLightmapObject& findObject(ITarvix& tracer, uint32_t index) {
    return *(*static_cast<const LightmapObjects*>(tracer.getUserObject()))[index];
}

// Results come and go on the baking thread alone.
std::pmr::memory_resource& resultPool() {
    // Each thread has its own pool without locks, so a result must be deleted on the thread that
    // made it.
    thread_local std::pmr::unsynchronized_pool_resource pool;
    return pool;
}

}  // namespace

CTarvix::CTarvix(const LightmapObjects& objects, uint32_t threads) {
    const std::filesystem::path path = platform::findProgramFile("Tarvix.dll");
    if (path.empty())
        throw gen_exception("can't load ray-tracing library: there is no Tarvix.so in " +
                            platform::programFolder().string());
    // Its threads outlive its objects.
    std::string reason;
    // The handle is a local that goes when the constructor returns, while system_ and tracer_ go
    // on running the library's code.
    const platform::SharedLibrary library(path, &reason, platform::SharedLibrary::Unloading::never);
    if (!library) throw gen_exception("can't load ray-tracing library " + path.string() + ": " + reason);
    const auto createFactory = reinterpret_cast<tarvix::IFactory* (*)()>(library.find("_createFactory@0"));
    if (!createFactory) throw gen_exception("factory function not found in ray-tracing library " + path.string());
    const ReleasePtr<tarvix::IFactory> factory(createFactory());
    if (!factory) throw gen_exception("can't create factory from ray-tracing library " + path.string());
    system_.reset(factory->createSystem());
    tracer_.reset(factory->createTracer(system_.get(), &threads));
    tracer_->setUserObject(const_cast<LightmapObjects*>(&objects));
}

void CTarvix::castShadow(CIntersectionResult* result, const CRay3D& ray, float maxDistance,
                         const CLightmapObject* receiver, uint32_t face, ITarvix::Mode mode) {
    // The result ends before this call returns, with a total of 0: finish() hears that no light is
    // kept back.
    if (!shadowsEnabled_) return result->onEnd(tracer_.get(), ray);
    tracer_->castAny(result, ray, maxDistance, receiver ? receiver->mesh().getIndex() : ITarvix::none, face, mode);
}

void CTarvix::castNearest(CNearestIntersectionResult* result, const CRay3D& ray, float maxDistance) {
    tracer_->castNearest(result, ray, maxDistance);
}

void* PooledResult::operator new(size_t size) {
    return resultPool().allocate(size);
}

void PooledResult::operator delete(void* result, size_t size) {
    resultPool().deallocate(result, size);
}

bool CTarvix::CIntersectionResult::onHit(ITarvix* tracer, const CRay3D&, uint32_t object, uint32_t face, float u,
                                         float v, float) {
    // Opacities are added, not multiplied: 0.5 and 0.3 make 0.8 and return false; 0.4 and 0.7 make
    // 1.1 and return true, and onEnd() cuts that to 1.
    total_ += findObject(*tracer, object).getOpacity(face, u, v);
    return total_ >= 1;
}

void CTarvix::CIntersectionResult::onEnd(ITarvix*, const CRay3D& ray) {
    finish(ray, std::min(total_, 1.0f));
}

void CTarvix::CNearestIntersectionResult::onHit(ITarvix* tracer, const CRay3D& ray, uint32_t index, uint32_t face,
                                                float distance, float u, float v) {
    std::unique_ptr<CNearestIntersectionResult> self(this);  // until the surface is known: samplers may throw
    const CLightmapObject& object = findObject(*tracer, index);
    const CVector3 normal = transformDirection(object.getNormal(face, u, v), object.placement());
    // The face decides, for the normal between its corners may lean away from the ray.
    const CVector3 faceNormal = transformDirection(object.getFaceNormal(face), object.placement());
    // Above 0 the face looks the way the ray travels: for a ray along (0, 0, -1), a face normal of
    // (0, 0, 1) gives -1, the front, and (0, 0, -1) gives 1, the back.
    const bool fromBehind = dot(faceNormal, ray.direction) > 0;
    const Surface surface = {object,
                             face,
                             PlacedFace(object, face).pointAt(u, v),
                             distance,
                             object.sampleAt(face, u, v),
                             object.getOpacity(face, u, v),
                             fromBehind ? -normal : normal};
    // hit() deletes the result or casts it again, so self must let go first, or the result would
    // be deleted twice.
    self.release();
    hit(ray, surface);
}

void CTarvix::CNearestIntersectionResult::onMiss(ITarvix*, const CRay3D& ray) {
    miss(ray);
}

}  // namespace renderer
