#pragma once

#include "norvane/base.h"

// Meshes as one component shows them to another. The arrays belong to the object.

struct IBaseMesh : IGeneric {
    static constexpr uint32_t id = 0x4357b37e;
    virtual uint32_t getFaceCount() = 0;
    virtual const uint32_t* getFaces() = 0;  // three vertices each
    virtual uint32_t getVertexCount() = 0;
    virtual const CVector3* getVertices() = 0;
};

// Its faces form groups, one behind the other.
struct ISimpleMesh : IBaseMesh {
    static constexpr uint32_t id = 0x877ea7b2;
    virtual uint32_t getGroupCount() = 0;
    virtual const uint32_t* getGroupFaceCounts() = 0;
    virtual uint32_t getGroupOfFace(uint32_t face) = 0;  // 0xFFFFFFFF for a face that does not exist
};

// It has the identifier of IBaseMesh: no query tells the two apart.
struct IEdgeMesh : IGeneric {
    static constexpr uint32_t id = 0x4357b37e;
    virtual uint32_t getEdgeCount() = 0;
    virtual const uint32_t* getEdges() = 0;  // two points each; null without any
    virtual uint32_t getPointCount() = 0;
    virtual const CVector3* getPoints() = 0;  // null without any
};
