#pragma once

#include "norvane/effects.h"

// The materials of a geometry. Each binds an effect to part of the faces and holds the values of its parameters.
//
// A mesh that was imported keeps its source in an object of its own, the import data, which the host may keep or let
// go. Operations that change or read the mesh itself take it; without it, or with that of another object, they change
// nothing and give false or null.

namespace renderer {

struct IMaterial : IBase {
    static constexpr uint32_t id = 0x81f2b6ee;

    virtual void getName(ISafeString* name) = 0;
    virtual uint32_t getVertexCount() = 0;
    virtual uint32_t getFaceCount() = 0;
    // Values that the new effect has by the same key names stay, textures too; those of single objects go. So does the
    // baked light of objects whose prefab has coordinates for lightmaps; all other baked light stays. The host writes
    // dynamic geometry anew (`IMaterialDynamic::isContentsLost`).
    virtual void setEffect(IBase* effect, IGeneric* importData) = 0;
    virtual IEffectBase* getEffect() = 0;  // null for one that the library no longer has
    virtual IEffectParameters* getParameters() = 0;
};

// Of an imported mesh.
//
// A stream is what vertices have beside their position: normals (0), texture coordinates (1000 and up), those with
// tangents for bump mapping (1100 and up), colours (2000 and up).
struct IMaterialStatic : IMaterial {
    static constexpr uint32_t id = 0x81febc6a;

    virtual uint32_t getStreamCount(IGeneric* importData) = 0;
    virtual uint32_t getStreamType(uint32_t index, ISafeString* typeName, IGeneric* importData) = 0;
    virtual void removeStream(uint32_t index, IGeneric* importData) = 0;
    // The texture and the factor by which light baking knows how opaque the material is.
    virtual bool getTextureId(uint64_t* texture, IGeneric* importData) = 0;        // false when its effect says it
    virtual void setTextureId(const uint64_t* texture, IGeneric* importData) = 0;  // null: as its effect says
    virtual float getTextureFactor(IGeneric* importData) = 0;
    virtual void setTextureFactor(float factor, IGeneric* importData) = 0;
};

// New streams for a material, for all corners of its faces anew. Query a material for it.
struct IStreamImport : IBase {
    static constexpr uint32_t id = 0xe9618c2d;

    struct Source {
        uint32_t faceCount;           // the material's own
        const uint32_t* positionIds;  // for each corner, the number of its vertex in the mesh description
        uint32_t streamCount;
        const uint32_t* streamTypes;
        // Each has a value for each corner; with tangents: coordinates, tangent, and a byte that is 255 where the
        // texture is mirrored, else 0; without gaps. `importTangents` in host/meshdescription.h computes them.
        const void* const* streamData;
        const char* const* streamNames;
        bool flip;  // turns the faces round
        // For each stream; 1 makes texture coordinates from the positions, as if wrapped around the origin. Null: none.
        const uint32_t* generationModes = nullptr;
    };

    // False, with the old streams in place, for another number of faces than the material has, for numbers of vertices
    // or types that there are not, and when that makes more than 65,536 vertices. Else the material's baked light goes,
    // with new faces all lightmaps of the geometry, with a prefab that of all objects: import streams before a bake.
    virtual bool importStreams(const Source& source, IGeneric* importData) = 0;
    virtual void getStreamName(uint32_t index, ISafeString* name, IGeneric* importData) = 0;
};

// Whether a material keeps its baked light at its vertices, and not on lightmap pages. Changing it drops the pages.
struct IMaterialPV : IBase {
    static constexpr uint32_t id = 0xf3baa96e;

    virtual bool isPerVertex() = 0;
    virtual void setPerVertex(bool perVertex, IGeneric* importData) = 0;
};

// Materials of static geometry with the same atlas group share lightmap pages; -1 keeps the light at the vertices.
struct IMaterialLGroup : IBase {
    static constexpr uint32_t id = 0xec90a215;

    virtual int32_t getAtlasGroup(IGeneric* importData) = 0;
    virtual void setAtlasGroup(int32_t group, IGeneric* importData) = 0;
};

// Of dynamic geometry: the host writes its vertices and faces, and may do so again at any time. What the lock
// operations give is to be written whole, and is null while the content is lost.
//
//     material->clearContentsLost();
//     if (auto* positions = material->lockPositions()) { ... ; material->unlockPositions(); }
//     ... normals, coordinates ...
//     if (auto* indices = material->lockIndices(faceCount)) { ... ; material->unlockIndices(); }
//     material->setBounds(box);
//
// Clockwise seen from outside is the front.
struct IMaterialDynamic : IMaterial {
    static constexpr uint32_t id = 0x5339a647;

    virtual void setName(const char* name) = 0;
    virtual void setVertexCount(uint32_t count) = 0;  // at most 65,536
    // Between the two, changes of normals and coordinates wait for each other. An effect is set there too, behind them:
    // else the log complains of what the old one or the new one misses for a moment.
    virtual void beginUpdate() = 0;
    virtual void endUpdate() = 0;
    virtual bool hasNormals() = 0;
    virtual void setNormals(bool hasNormals) = 0;
    // Each set of texture coordinates has a number, by which effects ask for it. At most 8.
    virtual uint32_t getCoordinateSetCount() = 0;
    virtual void setCoordinateSets(uint32_t count, const uint8_t* usages) = 0;
    virtual const uint8_t* getCoordinateSetUsages() = 0;
    // This many are drawn. Null for more than `addMaterial` made room for: of vertices alone there can be more later.
    virtual uint16_t* lockIndices(uint32_t faceCount) = 0;
    virtual void unlockIndices() = 0;
    virtual CVector3* lockPositions() = 0;
    virtual void unlockPositions() = 0;
    virtual CVector3* lockNormals() = 0;  // written as normal * 0.5 + 0.5
    virtual void unlockNormals() = 0;
    virtual CVector2* lockCoordinates(uint32_t set) = 0;
    virtual void unlockCoordinates(uint32_t set) = 0;
    virtual bool getBounds(CAabb3D* bounds) = 0;
    virtual void setBounds(const CAabb3D& bounds) = 0;  // without them nothing is drawn
    // After creation, after the loss of the device, and after a change of the effect, of the number of vertices or of
    // what they have: clear the mark behind that.
    virtual bool isContentsLost() = 0;
    virtual void clearContentsLost() = 0;
};

struct IMaterialEnum : IGeneric {
    static constexpr uint32_t id = 0x0b6e9781;

    virtual void reset() = 0;
    virtual IMaterial* next() = 0;  // null at the end
};

struct IMaterialList : IBase {
    static constexpr uint32_t id = 0x2a2580b3;

    virtual uint32_t getCount() = 0;
    virtual IMaterial* getMaterial(uint32_t index) = 0;
    virtual IMaterialEnum* createEnumerator() = 0;
};

struct IMaterialListDynamic : IMaterialList {
    static constexpr uint32_t id = 0x6905bbdc;

    virtual IMaterialDynamic* addMaterial(uint32_t vertexCount, uint32_t faceCount) = 0;  // null when that is too many
};

}  // namespace renderer
