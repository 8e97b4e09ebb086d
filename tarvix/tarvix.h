#pragma once

#include "norvane/base.h"

// The ray-tracing library, which bakes of light load at run time. It works on all cores, yet the result is the same on
// one: callbacks come on the thread that casts, in the order of the casts.
//
//     factory->createSystem(), then createTracer(system, &threads); release them in the opposite order.
namespace tarvix {

// A mesh of triangles. Its index is its place among the meshes that live, in the order of creation. Meshes may change
// only while no casts wait.
struct IMesh : IGeneric {
    virtual uint32_t getIndex() = 0;
    virtual bool isValid() = 0;
    // A mesh that is not valid keeps its index, but nothing hits it. One made of wrong data stays so.
    virtual void setValid(bool valid) = 0;
    virtual void getMatrix(CMatrix* placement) = 0;
    virtual uint32_t getVertexCount() = 0;
    virtual const CVector3* getVertices() = 0;  // as they were given, before the placement
    virtual uint32_t getFaceCount() = 0;
    virtual const uint32_t* getFaces() = 0;  // three indices each
    // A byte for each face, to be written by the caller: 0 for one that lets no light through anywhere.
    virtual uint8_t* getFaceFlags() = 0;
    virtual void getBounds(CAabb3D* bounds) = 0;  // before the placement
};

struct ISystem : IGeneric {
    // Indices beyond the vertices, or positions that are not finite, give an empty mesh that is not valid.
    virtual IMesh* createMesh(uint32_t vertexCount, const CVector3* positions, uint32_t faceCount,
                              const uint32_t* indices, const CMatrix& placement) = 0;
    // Whether any face lies in the box or touches it. `size` are the lengths of its edges.
    virtual bool testBox(const CVector3& center, const CVector3& size) = 0;
};

// Casts rays. They are queued; a result hears of its ray during a later cast, or in `flush(true)` at the latest. From
// the cast to its last call a result belongs to the tracer. In its last call it ends itself, or is cast again.
// What a callback throws reaches whoever casts or flushes, and all other casts are dropped with their results.
struct ITarvix : IGeneric {
    static constexpr uint32_t none = 0xffffffff;

    // `u` and `v` weigh the first and the second corner of the face.
    struct IIntersectionResult : IBase {
        static constexpr uint32_t id = 0x54d8876e;
        // For each face in the ray's way, in no order that has a meaning, until it answers true.
        virtual bool onHit(ITarvix* tracer, const CRay3D& ray, uint32_t object, uint32_t face, float u, float v,
                           float distance) = 0;
        virtual void onEnd(ITarvix* tracer, const CRay3D& ray) = 0;  // the last call
    };
    struct INearestIntersectionResult : IBase {
        static constexpr uint32_t id = 0x99cf8008;
        // One of these is the last call. A ray that is cast from within `onHit` leaves the surface that was hit.
        virtual void onHit(ITarvix* tracer, const CRay3D& ray, uint32_t object, uint32_t face, float distance, float u,
                           float v) = 0;
        virtual void onMiss(ITarvix* tracer, const CRay3D& ray) = 0;
    };

    enum Mode : uint32_t {
        fromLight = 0,    // from a light to the receiver
        fromSurface = 1,  // from the receiver towards a light: it starts a little off the surface
    };

    // Directions are unit vectors. Rays that are not finite hit nothing. A face can be left out: that of the receiver.
    virtual void castAny(IIntersectionResult* result, const CRay3D& ray, float maxDistance, uint32_t skipObject,
                         uint32_t skipFace, Mode mode) = 0;
    virtual void castNearest(INearestIntersectionResult* result, const CRay3D& ray, float maxDistance) = 0;
    // Starts what is queued. With `final` it returns when every result has had its last call.
    virtual void flush(bool final) = 0;
    virtual void* getUserObject() = 0;
    virtual void setUserObject(void* object) = 0;
    // Drops all casts with their results, which hear nothing of it.
    virtual void cancel() = 0;
};

struct IFactory : IGeneric {
    virtual ISystem* createSystem() = 0;
    // `threads` is how many trace rays, 0 for all cores.
    virtual ITarvix* createTracer(ISystem* system, const uint32_t* threads) = 0;
};

}  // namespace tarvix
