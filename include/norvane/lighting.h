#pragma once

#include "norvane/host.h"
#include "norvane/mesh.h"

// Baked light. The host puts its level's meshes and lights into a bake scene, lets it compute, and gives the results to
// each geometry, which keeps them (`storeBakedLighting`). A lighting grid holds the light of the open space, for all
// that moves.
//
//     const ReleasePtr<ILightmapBuilder> builder(renderer->createLightmapBuilder());
//     const ReleasePtr<ILightmapBuilderScene> bake(builder->createScene(0.5f, 0, &sink));
//     for each geometry:
//         const ReleasePtr<ISimpleMesh> mesh(geometry->createSimpleMesh(0, nullptr, importData));
//         objects[i] = bake->addObject(mesh->getVertexCount(), mesh->getVertices(), mesh->getFaceCount(),
//                                      mesh->getFaces(), worldMatrix, geometry->createSampler(importData));
//     bake->addDirectionalLight("sun", direction, {1, 0.9f, 0.8f}, 1, 0, group);
//     bake->calculateGlobalLighting(group, {.photonsPerPower = 500000}, false, &progress);
//     for each geometry:
//         const std::vector<float> densities(mesh->getFaceCount(), 8);  // texels for a unit of the world
//         geometry->storeBakedLighting(bake.get(), objects[i], group, {.density = densities.data()}, 1, importData,
//                                      &progress, &sink);
//
// From `addObject` to the last bake the meshes stay as they are: lightmaps are reset before. Prefabs need coordinates
// for lightmaps (`setLightmapCoords`). Group 0 always shines, others while the scene has a static light of theirs.
//
// All of it takes minutes, and works in the calling thread; the rays use all cores. The sky costs most, the more texels
// the longer. The program needs the ray-tracing library Tarvix.so beside itself.

namespace renderer {

struct ILightmapBuilder;

// The surface of a geometry, face by face: `u` and `v` weigh the first and the second corner.
struct IGeomSampler : IGeneric {
    static constexpr uint32_t id = 0x11e187bb;

    virtual bool isVarying(uint32_t face) = 0;                        // whether light may pass somewhere
    virtual float sampleWeight(uint32_t face, float u, float v) = 0;  // the opacity
    virtual void sampleColor(ColorRGB* color, uint32_t face, float u, float v) = 0;
    virtual void sampleWeightAndNormal(uint32_t face, float u, float v, float* weight,
                                       CVector3* normal) = 0;  // or null
    virtual void sampleTangent(CVector3* tangent, uint32_t stream, uint32_t face, float u, float v) = 0;
    virtual void sampleBinormal(CVector3* binormal, uint32_t stream, uint32_t face, float u, float v) = 0;
    virtual void getCornerNormals(uint32_t face, CVector3* normals) = 0;  // three
    virtual float getGatherRadius() = 0;  // how far around a point photons count, in units of the world
};

// An object of a bake scene.
struct ILightmapObject : IBase {
    static constexpr uint32_t id = 0x1c4fbf83;

    struct Masks {
        uint32_t lighting, photons;
    };

    virtual void setValid(bool valid) = 0;  // one that is not valid is neither drawn nor hit
    virtual bool getNoPhotonFlag() = 0;
    virtual void setNoPhotonFlag(bool ignoresPhotons) = 0;
    // A light reaches an object when their masks share a bit; at first all are set.
    virtual void getMasks(Masks* masks) = 0;
    virtual void setMasks(const Masks& masks) = 0;
};

// A light of a bake scene. Its group is the lighting channel that its light is stored for, 0 to 31. The photon power
// says how much of it bounces, against that of the others.
struct ILightmapLight : IBase {
    static constexpr uint32_t id = 0x6a68a143;

    virtual void getName(ISafeString* name) = 0;
    virtual uint32_t getGroup() = 0;
    virtual void setAffectsLightmaps(bool affects) = 0;
    virtual void setAffectsGrid(bool affects) = 0;
    virtual void setBounceWeight(float weight) = 0;  // how much of its light goes on after the first surface
    virtual void getMasks(ILightmapObject::Masks* masks) = 0;
    virtual void setMasks(const ILightmapObject::Masks& masks) = 0;
};

// How the faces of a mesh are laid out on a lightmap page.
struct AtlasParams {
    const float* density = nullptr;  // for each face, the texels for a unit of the world
    float maxStretch = 0.16f;        // 0 to 1
    uint32_t border = 1;             // texels around each chart, at least 1
    uint32_t extraRotations = 0;     // how many more ways each chart is turned, to find a better place
    float minChartSize = 2;          // in texels
};

struct AtlasResult {
    uint32_t width, height;
    uint32_t chartCount;
    float maxStretch;
};

// What light a face has, as a small picture; faces without one get no room.
struct FaceSignal {
    uint32_t width, height;
    const float* signal;  // width x height colours, or null
    CVector2 coords[3];   // the corners, in texels
};

// A level's open space, divided into regions of even light.
struct ILightingGrid : IGeneric {
    static constexpr uint32_t id = 0xe1059767;

    virtual void write(IWOStream* stream) = 0;  // raises an exception when the stream refuses
    virtual void getCellCounts(uint32_t* x, uint32_t* y, uint32_t* z) = 0;
    virtual uint32_t getNodeCount() = 0;
    virtual uint32_t getLightCount() = 0;
    virtual uint32_t getLightListCount() = 0;
    virtual uint32_t getMemorySize() = 0;
    virtual uint32_t getGroupCount() = 0;
    virtual uint32_t getGroupId(uint32_t group) = 0;
    virtual uint32_t getGroupMemorySize(uint32_t group) = 0;
};

// What fails here raises an exception, unless the operation has a sink. Progress may be null; a host that throws from
// it ends the operation, and can go on with the scene.
struct ILightmapBuilderScene : IGeneric {
    static constexpr uint32_t id = 0x03889684;

    struct GIParams {
        uint32_t minGatherPhotons = 20;  // fewer around a point count as darkness
        uint32_t photonsPerPower = 0;
        uint32_t maxBounces = 4;
        float powerScale = 1;
        float bounceProbability = 0.5f;  // below 1
    };

    virtual ILightmapBuilder* getBuilder() = 0;
    virtual uint32_t getObjectCount() = 0;
    virtual ILightmapObject* getObject(uint32_t index) = 0;
    virtual uint32_t getLightCount() = 0;
    virtual ILightmapLight* getLight(uint32_t index) = 0;
    virtual uint32_t getLightGroupCount() = 0;  // of the lights, and 0 where there is a sky
    virtual uint32_t getLightGroup(uint32_t index) = 0;
    virtual uint32_t getPhotonCount(uint32_t index) = 0;  // 0 bounced, 1 direct

    // The sky lights group 0. Faces count as in `IScene::setSkyBoxTexture`. A white sky at scale 1 / 256 lights an open
    // place with 1.
    virtual void setSkyTexture(uint32_t face, uint64_t texture) = 0;
    virtual void setSkyScale(float scale) = 0;
    virtual void setSkyRotation(float angle) = 0;  // radians
    virtual void setDisplayLightsEnabled(bool enabled) = 0;
    virtual void setShadowsEnabled(bool enabled) = 0;

    // Objects and lights belong to the scene. The sampler does, too; null stands for a white, opaque surface. A light's
    // user value is the identifier of the scene's light that it stands for.
    virtual ILightmapObject* addObject(uint32_t vertexCount, const CVector3* positions, uint32_t faceCount,
                                       const uint32_t* indices, const CMatrix& placement, IGeomSampler* sampler) = 0;
    virtual void removeObject(ILightmapObject* object) = 0;
    virtual ILightmapLight* addPointLight(const char* name, const CVector3& position, const ColorRGB& color,
                                          float radius, float photonPower, uint32_t userValue, uint32_t group) = 0;
    virtual ILightmapLight* addCubemapLight(const char* name, const CMatrix& placement, const ColorRGB& color,
                                            float radius, float photonPower, uint64_t texture, uint32_t userValue,
                                            uint32_t group) = 0;
    virtual ILightmapLight* addDirectionalLight(const char* name, const CVector3& direction, const ColorRGB& color,
                                                float photonPower, uint32_t userValue, uint32_t group) = 0;
    // A mesh that glows. A displayed one is seen by the sky's light, as a bright window is.
    virtual ILightmapLight* addVolumeLight(const char* name, IBaseMesh* mesh, const CMatrix& placement,
                                           const ColorRGB& color, float photonRadius, float photonPower, bool displayed,
                                           uint32_t userValue, uint32_t group) = 0;
    virtual void removeLight(ILightmapLight* light) = 0;

    // Light that bounces: the photons of a group's lights, which the following passes gather. They replace those before
    // them, so each group takes its turn: photons, faces, grid. A sun spends its photons on the whole level and needs
    // millions, a lamp a hundred thousand; `getPhotonCount` tells how many stayed.
    virtual void releaseGlobalIllumination() = 0;
    virtual void calculateGlobalLighting(uint32_t group, const GIParams& params, bool storeDirectPhotons,
                                         IProgressCallbackMsg* progress) = 0;

    // The lighting grid, in this order. The polygons enclose the open space and face out of it. Any change of objects
    // or lights drops what was computed. The light that bounces is that of the photons: `group` says where it is kept,
    // as for `storeBakedLighting`.
    virtual bool createGridData(IPolygonSource* polygons, const CMatrix& placement, IErrorSink* sink) = 0;
    virtual void computeGridSky(IProgressCallback* progress) = 0;
    virtual void computeGridGlobalIllumination(uint32_t group, uint32_t rayCount, IProgressCallback* progress) = 0;
    virtual void addGridLights(IProgressCallback* progress) = 0;
    virtual ILightingGrid* createLightingGrid() = 0;  // the caller's; null without grid data
};

struct ILightmapBuilder : IGeneric {
    static constexpr uint32_t id = 0x5755bfb7;

    // Cuts a mesh into charts and packs them on one page of 32 to 1024 texels a side. The coordinates are in texels,
    // three for each face, `stride` bytes apart. False when no page is large enough; a mesh that cannot be cut raises
    // an exception. `faceMask` may be null.
    virtual bool buildAtlas(const AtlasParams& params, IBaseMesh* mesh, CVector2* coords, uint32_t stride,
                            const uint8_t* faceMask, AtlasResult* result) = 0;
    // Gives faces with more detail more room.
    virtual bool buildAtlasFromSignal(const AtlasParams& params, IBaseMesh* mesh, CVector2* coords, uint32_t stride,
                                      const FaceSignal* signals, AtlasResult* result) = 0;
    // `threads` is how many trace rays, 0 for all cores; the result does not depend on it.
    virtual ILightmapBuilderScene* createScene(float gridCellSize, uint32_t threads, IErrorSink* sink) = 0;
};

}  // namespace renderer
