#pragma once

#include "norvane/host.h"

// Prefabs: shapes that stand in many places. They lie in "prefab/", made by `IRenderer::importPrefab...`; each is
// loaded once, and stays while something uses it or while it has changes that are not saved.

namespace renderer {

struct IGeometryPrefab : IBase {
    static constexpr uint32_t id = 0xd91bbbfe;

    virtual void getName(ISafeStringW* name) = 0;
    virtual void validate(engine::IValidator* validator, IUsageCollector* usage) = 0;
};

// Changes reach all instances at once. Those that touch the mesh take the import data of one of the instances.
struct IGeometryPrefabRigid : IGeometryPrefab {
    static constexpr uint32_t id = 0xe298b2a9;

    virtual void getTransform(CMatrix* transform) = 0;  // with which it was imported
    // Coordinates for lightmaps. Without them an instance keeps baked light at its vertices alone.
    virtual bool hasLightmapCoords() = 0;
    virtual void setLightmapCoords(bool on, IGeneric* importData) = 0;
    virtual float getLightmapStretch() = 0;
    virtual void generateLightmapCoords(float stretch, IGeneric* importData) = 0;
    // Where instances that move take their light from.
    virtual void getLightingBox(CAabb3D* box) = 0;
    virtual void setLightingBox(const CAabb3D& box) = 0;
};

struct IGeometryPrefabBAnim : IGeometryPrefab {
    static constexpr uint32_t id = 0x4cdbad6c;

    virtual bool getBoneBox(uint32_t bone, CObb3D* box) = 0;  // false for a bone that no vertex follows
    virtual void getBounds(CAabb3D* bounds, const CMatrix* boneMatrices) = 0;
};

struct IGeometryPrefabPrimitive : IGeometryPrefab {
    static constexpr uint32_t id = 0x2535b4b3;

    virtual uint32_t getVertexCount() = 0;
    virtual uint32_t getFaceCount() = 0;
    virtual uint64_t getTextureId() = 0;
};

struct IPrefabManager : IBase {
    static constexpr uint32_t id = 0x30b0a0e3;

    // Keeps the meshes of prefabs that are loaded from now on: saving, baking, picking and checking need them.
    virtual void setKeepInitData(bool keep) = 0;
    virtual bool isAnyPrefabModified() = 0;
    virtual uint32_t getPrefabCount() = 0;
    virtual bool isPrefabLoaded(const WChar* name) = 0;
    virtual bool savePrefabs(bool onlyModified, IErrorSink* sink) = 0;
    // Whoever gets one gives it back with `releasePrefab`.
    virtual IGeometryPrefabRigid* acquireRigidPrefab(const WChar* name, IErrorSink* sink) = 0;
    virtual IGeometryPrefabBAnim* acquireBAnimPrefab(const WChar* name, IErrorSink* sink) = 0;
    virtual bool releasePrefab(IGeometryPrefab* prefab) = 0;
    virtual void validateRigidPrefab(const WChar* name, engine::IValidator* validator, IUsageCollector* usage) = 0;
    virtual void validateBAnimPrefab(const WChar* name, engine::IValidator* validator, IUsageCollector* usage) = 0;
    virtual void validatePrimitivePrefab(const WChar* name, engine::IValidator* validator, IUsageCollector* usage) = 0;
    virtual void validateParticleSystemByName(const WChar* name, engine::IValidator* validator,
                                              IUsageCollector* usage) = 0;
};

// What makes a face too thin to be imported, and the optimisers for the host's own meshes. These write for each face or
// vertex its new place; -1 for a vertex that no face uses. False when the mesh is not valid.
struct IImportSystem : IBase {
    static constexpr uint32_t id = 0xf94f893c;

    virtual float getMinEdgeLength() = 0;
    virtual void setMinEdgeLength(float length) = 0;
    virtual float getMinFaceArea() = 0;
    virtual void setMinFaceArea(float area) = 0;
    virtual bool optimizeFaces32(uint32_t* remap, uint32_t vertexCount, uint32_t faceCount,
                                 const uint32_t* indices) = 0;
    virtual bool optimizeFaces16(uint32_t* remap, uint32_t vertexCount, uint32_t faceCount,
                                 const uint16_t* indices) = 0;
    virtual bool optimizeVertices32(uint32_t* remap, uint32_t vertexCount, uint32_t faceCount,
                                    const uint32_t* indices) = 0;
    virtual bool optimizeVertices16(uint32_t* remap, uint32_t vertexCount, uint32_t faceCount,
                                    const uint16_t* indices) = 0;
};

}  // namespace renderer
