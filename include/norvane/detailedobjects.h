#pragma once

#include "norvane/geometry.h"
#include "norvane/prefabs.h"

// Meadows: thousands of small plants on a piece of ground. The host paints a picture over the ground; each of its
// texels that is not black becomes a plant, and the colour says which kind.
//
//     IGeneric* data = nullptr;
//     IGeometryDetailedObjectAnim* const meadow = renderer->createDetailedObjectAnim(true, &ground, &sink, &data);
//     const ReleasePtr<IGeneric> importData(data);
//     meadow->generatePlants(u"/home/me/meadow.png", &sink, importData.get());
//     meadow->setPlantTypePrefab(0, u"grass", importData.get());
//     scene->addGeometry(meadow, IScene::normal);
//
// Import data is the ground and where each kind of plant came from. Whoever edits or saves a meadow keeps it; data of
// another object changes nothing.

namespace renderer {

struct IGeometryDetailedObject : IGeometry {
    static constexpr uint32_t id = 0x91cb8a63;

    virtual void getName(ISafeStringW* name) = 0;
    virtual void setName(const WChar* name) = 0;
    virtual void update(uint32_t microseconds) = 0;  // moves textures, and plants that sway

    // Kinds of plants stand in the order of their colours, 0xFFRRGGBB. False, with the old plants in place, for a
    // picture that cannot be read or means more than four million plants. New plants have no prefabs yet.
    virtual bool generatePlants(const WChar* nativePicturePath, IErrorSink* sink, IGeneric* importData) = 0;
    virtual uint32_t getPlantTypeCount() = 0;
    virtual uint32_t getPlantTypeColor(uint32_t type, IGeneric* importData) = 0;
    virtual void getPlantTypeName(uint32_t type, ISafeStringW* name, IGeneric* importData) = 0;  // that of its prefab
    virtual void setPlantTypePrefab(uint32_t type, const WChar* name, IGeneric* importData) = 0;
    virtual void randomizePlantType(uint32_t type, IGeneric* importData) = 0;  // turns each plant anew
    virtual IGeometryPrefabPrimitive* getPlantTypePrefab(uint32_t type) = 0;   // null without one
    virtual uint32_t getPlantCount(uint32_t type) = 0;

    // The ground. Its box and the mesh to look at are in its own space, rays in the world; see IGeometryScenery.
    virtual void getWorldMatrix(CMatrix* matrix) = 0;
    virtual void getMeshBounds(CAabb3D* bounds, IGeneric* importData) = 0;
    virtual IAuxGeometry* createDensityMeshGeometry(IGeneric* importData) = 0;  // the caller releases it
    virtual bool intersectRay(const CRay3D& ray, bool edges, IGeneric* importData, float* distance) = 0;
    virtual bool intersectRayAny(const CRay3D& ray, bool edges, IGeneric* importData) = 0;

    // The description takes what the stream does not have.
    virtual bool save(IWOStream* stream, IXmlWriterNode* description, IErrorSink* sink, IGeneric* importData) = 0;

    // Baked light, a colour for each plant. A bake replaces the light that was stored for its channel. What is baked or
    // cleared shows when the lights change, or after `updatePlantColors`.
    virtual void clearLighting() = 0;
    virtual bool bakeLight(ILightmapBuilderScene* scene, uint32_t channel, float gatherRadius, IGeneric* importData,
                           IProgressCallback* progress) = 0;
    virtual void updatePlantColors() = 0;

    virtual void validate(engine::IValidator* validator, IUsageCollector* usage, IGeneric* importData) = 0;
};

struct IGeometryDetailedObjectStatic : IGeometryDetailedObject {
    static constexpr uint32_t id = 0xb3149315;
};

// Plants that sway.
struct IGeometryDetailedObjectAnim : IGeometryDetailedObject {
    static constexpr uint32_t id = 0xbbada15c;

    virtual float getAmplitude() = 0;  // radians
    virtual void setAmplitude(float amplitude) = 0;
    virtual float getSpeed() = 0;  // times a second
    virtual void setSpeed(float speed) = 0;
};

}  // namespace renderer
