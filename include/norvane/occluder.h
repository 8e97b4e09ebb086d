#pragma once

#include "norvane/host.h"

// Closed bodies that hide what lies behind them, so that it is not drawn. They are never seen themselves.

struct IEdgeMesh;

namespace renderer {

struct IOccluder : IGeneric {
    static constexpr uint32_t id = 0x21a0a946;

    virtual void getTransform(CMatrix* transform) = 0;
    virtual void setTransform(const CMatrix& transform) = 0;  // to the world
    virtual uint32_t getFaceCount() = 0;
    virtual void getBox(CObb3D* box) = 0;  // in its own space
    virtual void getName(ISafeString* name) = 0;
    virtual void setName(const char* name) = 0;
    virtual bool save(IWOStream* stream, IErrorSink* sink) = 0;
    virtual IEdgeMesh* createEdgeMesh() = 0;  // to look at; the caller releases it
};

// Those of a level. They hide nothing that stands in the level itself.
struct IOccluderList : IBase {
    static constexpr uint32_t id = 0x7940baa6;

    virtual uint32_t getOccluderCount() = 0;
    virtual uint32_t getFaceCount(uint32_t index) = 0;
    virtual bool addOccluder(IPolygonSource* mesh, const CMatrix& placement, IErrorSink* sink) = 0;
    virtual void getName(uint32_t index, ISafeString* name) = 0;
    virtual void setName(uint32_t index, const char* name) = 0;
    virtual void removeOccluder(uint32_t index) = 0;
    virtual void clear() = 0;
    virtual IEdgeMesh* createEdgeMesh(uint32_t index) = 0;
};

}  // namespace renderer
