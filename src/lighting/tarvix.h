#pragma once

#include "lighting/lightmapobject.h"
#include "system.h"
#include "tarvix/tarvix.h"

namespace renderer {

// The ray-tracing library for one bake scene. What becomes of a ray is told to a result object, which is made with
// `new` and ends itself:
//
//     struct Shadow : CTarvix::CIntersectionResult {
//         void finish(const CRay3D& ray, float opacity) override { ...; delete this; }
//     };
//     tarvix.castShadow(new Shadow, ray, 100, &receiver, face, tarvix::ITarvix::fromLight);
//     tarvix.flush();
//
// Results that point to what a pass owns must not outlive it: each pass has a `CancelOnExit`.
class CTarvix {
public:
    class CIntersectionResult;
    class CNearestIntersectionResult;

    // The objects are those of the scene, which makes and removes them. Throws gen_exception when the library cannot be
    // used. `threads` may be 0, for all cores.
    CTarvix(const LightmapObjects& objects, uint32_t threads);

    // Without shadows every receiver is lit, and no ray is cast.
    void setShadowsEnabled(bool enabled) { shadowsEnabled_ = enabled; }
    bool shadowsEnabled() const { return shadowsEnabled_; }

    // The face of the receiver casts no shadow on itself; `receiver` may be null.
    void castShadow(CIntersectionResult* result, const CRay3D& ray, float maxDistance, const CLightmapObject* receiver,
                    uint32_t face, tarvix::ITarvix::Mode mode);
    void castNearest(CNearestIntersectionResult* result, const CRay3D& ray, float maxDistance);
    void start() { tracer_->flush(false); }  // rays that wait are traced from now on, beside the caller
    void flush() { tracer_->flush(true); }   // afterwards all results are there

    tarvix::ISystem& system() const { return *system_; }

    struct CancelOnExit {
        explicit CancelOnExit(CTarvix& tarvix) : tarvix(tarvix) {}
        ~CancelOnExit() { tarvix.tracer_->cancel(); }
        CancelOnExit(const CancelOnExit&) = delete;
        CancelOnExit& operator=(const CancelOnExit&) = delete;

        CTarvix& tarvix;
    };

private:
    ReleasePtr<tarvix::ISystem> system_;
    ReleasePtr<tarvix::ITarvix> tracer_;
    bool shadowsEnabled_ = true;
};

// Millions of results live shortly. Between other things on the heap, the same rays take twice the time.
struct PooledResult {
    static void* operator new(size_t size);
    static void operator delete(void* result, size_t size);
};

// Adds up how much of the light is kept back.
class CTarvix::CIntersectionResult : public tarvix::ITarvix::IIntersectionResult, public PooledResult {
public:
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    bool onHit(tarvix::ITarvix* tracer, const CRay3D& ray, uint32_t object, uint32_t face, float u, float v,
               float distance) final;
    void onEnd(tarvix::ITarvix* tracer, const CRay3D& ray) final;

protected:
    virtual void finish(const CRay3D& ray, float opacity) = 0;  // 0 to 1. Ends the object

private:
    float total_ = 0;
};

// Sees the surface that a ray meets first. Each of the two operations ends the object or casts it again.
class CTarvix::CNearestIntersectionResult : public tarvix::ITarvix::INearestIntersectionResult, public PooledResult {
public:
    struct Surface {
        const CLightmapObject& object;
        uint32_t face;
        CVector3 point;  // where light goes on from there
        float distance;
        ColorRGB color;
        float opacity;
        CVector3 normal;  // in the world, on the side that the ray comes from
    };

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void onHit(tarvix::ITarvix* tracer, const CRay3D& ray, uint32_t object, uint32_t face, float distance, float u,
               float v) final;
    void onMiss(tarvix::ITarvix* tracer, const CRay3D& ray) final;

protected:
    virtual void hit(const CRay3D& ray, const Surface& surface) = 0;
    virtual void miss(const CRay3D& ray) = 0;
};

}  // namespace renderer
