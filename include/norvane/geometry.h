#pragma once

#include "norvane/lighting.h"
#include "norvane/materials.h"
#include "norvane/prefabs.h"

// Everything that a scene shows. The host creates a geometry through the renderer, adds it to a scene, and ends it with
// `release`, which takes it out again.
//
// clang-format off
// | kind                 | what it is                                       | made by                                   |
// |----------------------|--------------------------------------------------|-------------------------------------------|
// | IGeometryStatic      | scenery that stands still                        | createGeometryStatic, loadGeometryStatic  |
// | IGeometryLevel       | rooms with portals, drawn only where one sees in | createGeometryLevel, loadGeometryLevel    |
// | IGeometryRigid       | a prefab in one place                            | createGeometryRigid..., loadGeometryRigid |
// | IGeometryBAnim       | a character, moved by its bones                  | createGeometryBAnim                       |
// | ICompositeGeometry   | rigid and skinned ones that belong together      | ...CompositeGeometry...                   |
// | IGeometryDynamic     | vertices that the host writes                    | createGeometryDynamicEx                   |
// | IGeometryBillboard   | a picture that faces the camera                  | createGeometryBillboard                   |
// | IGeometryParticles   | fire, smoke and sparks, see particles.h          | createGeometryParticles...                |
// | IGeometryDetailed... | meadows, see detailedobjects.h                   | ...DetailedObject...                      |
// clang-format on
//
// Import data is the source of an imported mesh. The host may keep it; see materials.h.

namespace renderer {

struct IAuxGeometry;
struct IDrawing;
struct IOccluderList;

struct IGeometry : IGeneric {
    static constexpr uint32_t id = 0xd7bd9919;

    virtual uint32_t getId() = 0;
    virtual void setId(uint32_t identifier) = 0;  // 0 is none; nobody checks that identifiers differ
    // A composite is hidden by hiding each of its members.
    virtual bool isVisible() = 0;
    virtual void setVisible(bool visible) = 0;  // its shadow stays: `setCast(false)` ends it
    // Whether mirrors and water show it; particles only once this is set. Members of a composite answer for themselves.
    // Billboards and plants are never shown there; dynamic geometry and characters always.
    virtual bool isVisibleInPlanarViews() = 0;
    virtual void setVisibleInPlanarViews(bool visible) = 0;
};

// Parts that kinds of geometry have in common; query a geometry for them.

// Which sectors of the scene's levels a geometry touches. The scene finds that out by its box; this does so exactly, by
// its mesh, and keeps the result in a file.
struct IPlacementInfo : IGeneric {
    static constexpr uint32_t id = 0x87a185bf;
};

struct IPlaceableGeometry : IBase {
    static constexpr uint32_t id = 0x34089ee0;

    virtual void resetPlacement() = 0;  // by its box again
    virtual void computePlacement(IGeneric* importData) = 0;
    virtual bool writePlacement(IWOStream* stream, IErrorSink* sink) = 0;
    virtual IPlacementInfo* readPlacement(IReadStream* stream, IErrorSink* sink) = 0;  // the caller releases it
    virtual void setPlacement(IPlacementInfo* placement) = 0;
};

// How a geometry takes part in shadows. A shadow falls on the first surface behind the caster: away from the static
// lights that reach it, and straight down without any. Under a dynamic sun, an ILightFake directs it. Rigid geometry
// has to be a dynamic receiver for either. Where shadows overlap, their intensities add up: from 1 on no light is left.
struct IShadowsParams : IBase {
    static constexpr uint32_t id = 0x88d1a5bb;

    virtual bool getCast() = 0;
    virtual void setCast(bool on) = 0;
    virtual bool getReceive() = 0;
    virtual void setReceive(bool on) = 0;  // stored, without effect
    virtual bool getSelf() = 0;            // whether its own shadow falls on it
    virtual void setSelf(bool on) = 0;
    virtual bool getOcclude() = 0;
    virtual void setOcclude(bool on) = 0;  // stored, without effect
    // Of its own shadow. Instances of a prefab share these.
    virtual float getSolidLength() = 0;  // how far it reaches at full strength; 1 at first, too short for a house
    virtual void setSolidLength(float length) = 0;
    virtual float getFadeLength() = 0;  // and how much further until it is gone; 2 at first
    virtual void setFadeLength(float length) = 0;
    virtual float getIntensity() = 0;
    virtual void setIntensity(float intensity) = 0;  // 0.5 at first, which is faint in bright sun
    // 0.01 at first, with which long shadows leave dark stripes on the shady sides of stacked things. With 0 these are
    // half as high, but all that has its own shadow on it (`getSelf`) is speckled.
    virtual float getDepthBias() = 0;
    virtual void setDepthBias(float bias) = 0;
    virtual float getResolution() = 0;  // 1 stands for 128 texels for a unit of the world
    virtual void setResolution(float resolution) = 0;
};

// The geometry as a whole: none of its inner sides show through. Each costs some time, and neither casts nor receives
// shadows.
struct IGeomTransparency : IBase {
    static constexpr uint32_t id = 0xecbda458;

    virtual float getTransparency() = 0;
    virtual void setTransparency(float transparency) = 0;  // 0 opaque to 1 gone
};

// The scene renders, by their identifiers, that the effects of a geometry show: "Projection" n is entry n - 1.
struct ISceneRenderList : IBase {
    static constexpr uint32_t id = 0x61128282;

    virtual uint32_t getSceneRenderCount() = 0;
    virtual void setSceneRenderCount(uint32_t count) = 0;
    virtual uint32_t getSceneRender(uint32_t index) = 0;  // 0 for an entry that does not exist
    virtual void setSceneRender(uint32_t index, uint32_t identifier) = 0;
    virtual void removeSceneRender(uint32_t index) = 0;
    virtual uint32_t getUses(uint32_t index) = 0;  // bits: 1 its picture, 2 a reflection, 4 a refraction
};

// Static geometry and levels

// Both have all of this and the same identifier; IOccluderList tells a level, IPlaceableGeometry a static one.
//
// Rays are in the world. Distances are in lengths of the ray's direction. With `edges`, a ray finds the edges of faces
// that it passes closely, and not the faces: for picking in wireframe.
struct IGeometryScenery : IGeometry {
    static constexpr uint32_t id = 0x87d0af0a;

    virtual void getName(ISafeStringW* name) = 0;
    virtual void setName(const WChar* name) = 0;
    virtual void getWorldMatrix(CMatrix* matrix) = 0;
    virtual void setWorldMatrix(const CMatrix& matrix) = 0;  // turns and moves; one that scales gives wrong light
    virtual void advanceTextures(uint32_t nanoseconds) = 0;  // that effects offer to materials; all others stand still
    virtual void getLocalBox(CAabb3D* box) = 0;
    virtual bool intersectRay(const CRay3D& ray, bool edges, IGeneric* importData, float* distance) = 0;
    virtual bool intersectRayAny(const CRay3D& ray, bool edges, IGeneric* importData) = 0;
    virtual IMaterialList* getMaterials() = 0;
    // The description takes what the stream does not have. Matrix, name, visibility, fog and transparency are stored in
    // neither.
    virtual bool save(IWOStream* stream, IXmlWriterNode* description, IErrorSink* sink, IGeneric* importData) = 0;

    // For bakes, and for the host's own use; the caller releases both. A `count` of 0 takes all materials.
    virtual ISimpleMesh* createSimpleMesh(uint32_t count, const uint32_t* materials, IGeneric* importData) = 0;
    virtual IGeomSampler* createSampler(IGeneric* importData) = 0;

    // Baked light; see lighting.h. `channel` is the lighting channel, 0 to 31, that the light belongs to; a bake
    // replaces the light that was stored for it. Without densities all light is kept at the vertices. Each texel stands
    // for `detail` x `detail` points of the surface. A group of materials, or a sector of a level, that needs more than
    // a page of 1024 x 1024 texels stays dark, and all others have their light. The report names them, "groups: 0, 2"
    // or "sectors: 5": give them smaller densities, or their materials other groups (IMaterialLGroup).
    virtual void resetLightmaps(IGeneric* importData) = 0;
    virtual bool storeBakedLighting(ILightmapBuilderScene* scene, ILightmapObject* object, uint32_t channel,
                                    const AtlasParams& atlas, uint32_t detail, IGeneric* importData,
                                    IProgressCallback* progress, IErrorSink* sink) = 0;
    virtual void rebuildBuffers(IGeneric* importData) = 0;
    virtual uint32_t getMemorySize(IGeneric* importData) = 0;                           // bytes of baked light
    virtual bool exportLightmaps(const WChar* nativePrefix, IGeneric* importData) = 0;  // as DDS files
    virtual bool isPerVertexLighting() = 0;
    virtual void setPerVertexLighting(bool on) = 0;
    virtual void validate(engine::IValidator* validator, IUsageCollector* usage, IGeneric* importData) = 0;
};

struct IGeometryStatic : IGeometryScenery {
    virtual IPlaceableGeometry* getPlaceable() = 0;
    virtual bool receivesFogVolumes() = 0;  // see IGeometryRigid
    virtual void setReceivesFogVolumes(bool receives) = 0;
    virtual void drawTreeBoxes(IDrawing* drawing, uint32_t depth, const ColorRGB& color) = 0;

private:
    using IGeometryScenery::id;  // leads to what it has in common with a level
};

struct IGeometryLevel : IGeometryScenery {
    // A level made from a description shows all of itself until this is switched off; one that was loaded does not.
    virtual bool isAllVisible() = 0;
    virtual void setAllVisible(bool allVisible) = 0;
    virtual engine::ISectorData* getSectorData() = 0;
    // From mesh descriptions whose "PolyFaces" are the openings between rooms, or the faces that enclose the level.
    // Both report and change nothing when they fail. The baked light goes with the old portals.
    virtual engine::ISectorData* importPortals(IReadStream* source, IGeneric* importData, IErrorSink* sink) = 0;
    virtual bool importBound(IReadStream* source, IGeneric* importData, IErrorSink* sink) = 0;
    virtual IOccluderList* getOccluderList() = 0;
    // The portals as a shape to draw: as the host cut them, or as they were imported. The caller releases it.
    virtual IAuxGeometry* createPortalOverlay(bool fromSectorData, IGeneric* importData) = 0;

private:
    using IGeometryScenery::id;
};

// Instances of prefabs

struct IGeometryRigid : IGeometry {
    static constexpr uint32_t id = 0x917ca907;

    // Hears when the prefab's lighting box has changed.
    struct IListener : IBase {
        virtual void onLightingBoxChanged() = 0;
    };

    virtual IGeometryPrefabRigid* getPrefab() = 0;
    virtual void getPrefabName(ISafeStringW* name) = 0;
    virtual void getWorldMatrix(CMatrix* matrix) = 0;        // of a member: in its composite
    virtual void setWorldMatrix(const CMatrix& matrix) = 0;  // turns and moves; one that scales gives wrong light
    virtual void advanceTextures(uint32_t nanoseconds) = 0;  // that effects offer to materials; all others stand still
    virtual bool isDynamicReceiver() = 0;  // takes its light from the lighting grid, as what moves does
    virtual void setDynamicReceiver(bool on) = 0;
    // Whether it vanishes in mist: in objects that the node "Fog" of an effect fills. Dynamic receivers always do.
    virtual bool receivesFogVolumes() = 0;  // false at first
    virtual void setReceivesFogVolumes(bool receives) = 0;
    virtual void getLocalBox(CAabb3D* box) = 0;
    virtual bool intersectRay(const CRay3D& ray, bool edges, IGeneric* importData, float* distance) = 0;
    virtual bool intersectRayAny(const CRay3D& ray, bool edges, IGeneric* importData) = 0;
    virtual IMaterialList* getMaterials() = 0;  // the prefab's
    virtual IMaterialPV* getMaterialPV(uint32_t material) = 0;
    virtual ILocalEffectParameters* getMaterialParameters(uint32_t material) = 0;
    virtual ISceneRenderList* getSceneRenderList() = 0;
    // Its shadows, scene renders and baked light. The host keeps the rest, the values of `getMaterialParameters` too.
    virtual bool save(IWOStream* stream, IXmlWriterNode* description, IErrorSink* sink, IGeneric* importData) = 0;
    virtual ISimpleMesh* createSimpleMesh(uint32_t count, const uint32_t* materials, IGeneric* importData) = 0;
    virtual IGeomSampler* createSampler(IGeneric* importData) = 0;
    virtual void resetLightmaps(IGeneric* importData) = 0;
    virtual bool storeBakedLighting(ILightmapBuilderScene* scene, ILightmapObject* object, uint32_t channel,
                                    const AtlasParams& atlas, uint32_t detail, IGeneric* importData,
                                    IProgressCallback* progress, IErrorSink* sink) = 0;
    virtual uint32_t getMemorySize(IGeneric* importData) = 0;
    virtual bool exportLightmaps(const WChar* nativePrefix, IGeneric* importData) = 0;
    virtual bool isPerVertexLighting() = 0;
    virtual void setPerVertexLighting(bool on) = 0;
    virtual IGeometryRigid* clone(IGeneric** importData) = 0;  // in no scene, without baked light and own values
    virtual void setListener(IListener* listener) = 0;
};

// What a ray of the host's physics can hit. The direction has a length of 1.
struct IGeomIntersectable : IBase {
    static constexpr uint32_t id = 0xbbf3af5b;

    virtual bool intersectAny(const CRay3D& ray, float farthest) = 0;
    virtual bool intersectNearest(const CRay3D& ray, float* distance) = 0;  // only what is nearer than `distance` was
};

// A character. The host sets a matrix for each bone in every frame: how the bone has moved from the pose of the prefab.
struct IGeometryBAnim : IGeometry {
    static constexpr uint32_t id = 0x9e29898a;

    virtual IGeometryPrefabBAnim* getPrefab() = 0;
    virtual void getPrefabName(ISafeStringW* name) = 0;
    virtual void getWorldMatrix(CMatrix* matrix) = 0;  // in its composite
    virtual void setWorldMatrix(const CMatrix& matrix) = 0;
    virtual void advanceTextures(uint32_t nanoseconds) = 0;
    virtual float getScale() = 0;
    virtual void setScale(float scale) = 0;
    virtual uint32_t getBoneCount() = 0;
    // The bone of that name, else the first whose name is the beginning of it or begins with it; 0xFFFFFFFF for none.
    virtual uint32_t findBone(const char* name) = 0;
    virtual void getBoneName(uint32_t bone, ISafeString* name) = 0;
    virtual void resetBoneMatrices() = 0;
    virtual void getBoneMatrix(uint32_t bone, CMatrix* matrix) = 0;
    virtual void setBoneMatrix(uint32_t bone, const CMatrix& matrix) = 0;  // a rotation with a translation
    virtual void getWorldBox(CObb3D* box) = 0;
    virtual bool intersectRay(const CRay3D& ray, bool edges, IGeneric* importData, float* distance) = 0;
    virtual bool intersectRayAny(const CRay3D& ray, bool edges, IGeneric* importData) = 0;
    virtual IMaterialList* getMaterials() = 0;
    virtual bool isMaterialVisible(uint32_t material) = 0;
    virtual void setMaterialVisible(uint32_t material, bool visible) = 0;
    virtual ILocalEffectParameters* getMaterialParameters(uint32_t material) = 0;
    virtual ISceneRenderList* getSceneRenderList() = 0;
};

// One object for the scene: its members are lit and cast their shadow as one. They enter and leave scenes with it. A
// host that releases it while the scene goes on releases them, too.
struct ICompositeGeometry : IGeometry {
    static constexpr uint32_t id = 0x4a9a8f95;

    virtual void getWorldMatrix(CMatrix* matrix) = 0;
    virtual void setWorldMatrix(const CMatrix& matrix) = 0;
    virtual void getLightingEnvelope(CAabb3D* envelope) = 0;  // where its light is taken from, in its own space
    virtual void setLightingEnvelope(const CAabb3D& envelope) = 0;
    virtual void getBounds(CAabb3D* bounds) = 0;  // in the world
    virtual bool writeXml(IXmlWriterNode* description) = 0;
};

// Others

// The host writes its vertices; see IMaterialDynamic.
struct IGeometryDynamic : IGeometry {
    static constexpr uint32_t id = 0xdeef9bb0;

    virtual void getName(ISafeStringW* name) = 0;
    virtual void setName(const WChar* name) = 0;
    virtual void getWorldMatrix(CMatrix* matrix) = 0;
    virtual void setWorldMatrix(const CMatrix& matrix) = 0;
    virtual bool getBounds(CAabb3D* bounds) = 0;  // false as long as no material has any
    virtual void setBounds(const CAabb3D& bounds) = 0;
    virtual IMaterialListDynamic* getMaterials() = 0;
    virtual bool save(IWOStream* stream, IXmlWriterNode* description, IErrorSink* sink) = 0;  // without vertices
    virtual void validate(engine::IValidator* validator, IUsageCollector* usage) = 0;
};

// Drawn without a test of depth, so that it shines through walls. In the background layer of a scene its position
// counts from the camera, as for a moon.
struct IGeometryBillboard : IGeometry {
    static constexpr uint32_t id = 0x50af8947;

    virtual void getPosition(CVector3* position) = 0;
    virtual void setPosition(const CVector3& position) = 0;
    virtual void setAxis(const CVector3& axis) = 0;  // which way is up; without one, the camera's
    virtual void clearAxis() = 0;
    virtual void getSize(float* width, float* height) = 0;  // half of each
    virtual void setSize(float width, float height) = 0;
    virtual bool isScreenSized() = 0;  // the size is for a distance of 1, and grows with it
    virtual void setScreenSized(bool on) = 0;
    virtual uint64_t getTexture() = 0;
    virtual void setTexture(uint64_t texture) = 0;
    virtual void advanceTextures(uint32_t nanoseconds) = 0;
};

}  // namespace renderer
