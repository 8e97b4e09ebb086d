#pragma once

#include "norvane/base.h"

#include <cstdint>

// What the renderer asks of the program that loads it. The host implements these interfaces and passes them to
// `IFactory::createRenderer`, or to single operations; the folder host/ has an implementation of each, except
// for videos and for geometry of the host's own.
//
// Texts are zero-terminated. Pointers that the host hands over are borrowed, unless an operation returns a new object:
// that one belongs to the renderer, which ends it with `release`.

// Streams

struct IReadStream : IBase {
    static constexpr uint32_t id = 0xba189311;
    // Bytes delivered, fewer than asked only at the end or after a fault; `error` tells which of the two.
    virtual uint32_t read(void* buffer, uint32_t size, bool* error) = 0;
    virtual uint32_t read(void* buffer, uint32_t size) = 0;
    virtual bool skip(int32_t offset) = 0;  // from the current position; negative moves back
    virtual uint32_t tell() = 0;
};

struct IWOStream : IBase {
    static constexpr uint32_t id = 0xe0abb9ee;
    virtual bool write(const void* data, uint32_t size) = 0;  // false unless all of it was taken
};

struct ISeekableWOStream : IWOStream {
    static constexpr uint32_t id = 0x68b8a9db;
    virtual bool seek(uint32_t position) = 0;  // from the start
    virtual uint32_t tell() = 0;
};

// The virtual file system. Paths are relative to the host's data folder, with "/" or "\" between their parts; a path
// that would leave the folder names no file. Every opening operation gives null when the file cannot be had.

// Answers IReadStream by query.
struct IVfsReader : IGeneric {
    virtual uint32_t read(void* buffer, uint32_t size, bool* error) = 0;
    virtual uint32_t size() = 0;
};

// Answers ISeekableWOStream by query. `release` closes the file.
struct IVfsWriter : IGeneric {
    virtual bool write(const void* data, uint32_t size) = 0;
    // Ends every saving: only now does the new file take the place of the old one. False when something could not be
    // written. Released without it, as after an exception, a truncating writer leaves the old file as it was.
    virtual bool flush() = 0;
};

// A file's bytes in memory, as they were when it was opened.
struct IVfsMemory : IGeneric {
    virtual const void* data() = 0;
    virtual uint32_t size() = 0;
};

// A file that is read and written in place.
struct IVfsStream : IGeneric {
    virtual uint32_t read(void* buffer, uint32_t size, bool* error) = 0;
    virtual bool write(const void* data, uint32_t size) = 0;
    virtual bool seek(uint32_t position) = 0;
    virtual uint32_t tell() = 0;
    virtual uint32_t size() = 0;
    virtual bool flush() = 0;
};

struct IVfsFileList : IGeneric {
    virtual uint32_t count() = 0;
    virtual void getName(uint32_t index, ISafeStringW* name) = 0;  // without the folder
};

struct IVfs : IGeneric {
    virtual IVfsReader* openReader(const WChar* path) = 0;
    virtual IVfsWriter* openWriter(const WChar* path, bool truncate = true) = 0;
    // The whole file, where the host has it in memory anyway; null is no fault, `openReader` may still find it.
    virtual IVfsMemory* readWhole(const WChar* path) = 0;
    // Creates the file when it is missing and `truncate` is set.
    virtual IVfsStream* openStream(const WChar* path, bool truncate) = 0;
    virtual IVfsMemory* openView(const WChar* path) = 0;
    virtual bool exists(const WChar* path) = 0;
    // The files of a folder whose names match a pattern with "*"; null when there is no such folder.
    virtual IVfsFileList* list(const WChar* folder, const WChar* pattern) = 0;
    virtual bool remove(const WChar* path) = 0;
    // Where a file or folder lies on the disk, whether it exists or not. False for a path that leaves the data folder.
    // Databases ("cache/*.db") need an answer also where files are not on a disk: `openDatabase` receives it.
    virtual bool getNativePath(const WChar* path, ISafeStringW* nativePath) = 0;
};

// Reports

// What a line in the log is about. `setting` is one worth noticing, `shaderError` a generated shader that fails.
enum class LogLevel : uint32_t { statistics = 0, information = 1, setting = 2, error = 3, shaderError = 4 };

struct ILogger : IGeneric {
    virtual void log(const char* text, LogLevel level) = 0;
};

// Hears why an operation failed. Every operation accepts a null sink and is then silent.
struct IErrorSink : IGeneric {
    virtual void report(const WChar* text) = 0;
};

struct IProgressCallback : IBase {
    static constexpr uint32_t id = 0x6f3c8dc9;
    virtual void report(float fraction) = 0;      // 0 to 1
    virtual uint32_t notify(uint32_t value) = 0;  // the host's own business
};

// Of operations that take minutes, and say what they are at.
struct IProgressCallbackMsg : IProgressCallback {
    virtual void setMessage(const WChar* text) = 0;  // null takes the last one away
    virtual void setStage(const WChar* title) = 0;

private:
    using IProgressCallback::id;  // leads to the progress alone
};

struct ISyncPrimitive : IBase {
    static constexpr uint32_t id = 0x1149b3e1;
    virtual bool lock() = 0;
    virtual bool unlock() = 0;
};

// Told of each diffuse texture that imported geometry names and the texture library does not know.
struct IMissingTextureCallback : IBase {
    virtual void onMissingTexture(const WChar* name) = 0;
};

// An out-parameter for a value that may be absent.
template <typename T>
struct ISafeVar : IBase {
    static constexpr uint32_t id = 0xe1228bcc;  // of the one kind in use, for a CVector3
    virtual void assign(const T& value) = 0;
};

namespace engine {

// Where the checks of content report.
struct IValidator : IBase {
    static constexpr uint32_t id = 0xe3dc8327;
    enum Kind : uint32_t { warning = 1, error = 2 };

    virtual void getContext(ISafeStringW* context) = 0;
    virtual void report(uint32_t kind, const WChar* location, const WChar* message, const WChar* detail) = 0;
};

}  // namespace engine

// XML. The host's configuration nodes implement IXmlReaderNode as the renderer's own parser does.

struct IXmlReaderNode : IBase {
    static constexpr uint32_t id = 0x6513b1c0;

    // Reading a value gives false, and leaves `value` alone, when it is missing or cannot be converted. The operations
    // for a child read the text of the first one with that name.
    virtual void getName(ISafeStringW* name) = 0;
    virtual bool isName(const WChar* name) = 0;
    virtual uint32_t countChildren(const WChar* name) = 0;
    virtual uint32_t getChildCount() = 0;
    virtual IXmlReaderNode* getChild(int32_t index) = 0;  // null for -1; others must exist
    virtual int32_t findChildIndex(const WChar* name, int32_t after, bool caseSensitive) = 0;  // -1: none
    virtual IXmlReaderNode* findChild(const WChar* name, bool caseSensitive) = 0;
    virtual bool getChildUInt64(const WChar* name, uint64_t* value) = 0;  // base 36
    virtual bool getUInt64(uint64_t* value) = 0;
    virtual bool getChildColor(const WChar* name, ColorRGB* value) = 0;
    virtual bool getColor(ColorRGB* value) = 0;
    virtual bool getChildQuat(const WChar* name, CQuat* value) = 0;  // normalised
    virtual bool getQuat(CQuat* value) = 0;
    virtual bool getChildVector3(const WChar* name, CVector3* value) = 0;
    virtual bool getVector3(CVector3* value) = 0;
    virtual bool getChildVector2(const WChar* name, CVector2* value) = 0;
    virtual bool getVector2(CVector2* value) = 0;
    virtual bool getChildFloat(const WChar* name, float* value) = 0;
    virtual bool getFloat(float* value) = 0;
    virtual bool getChildULong(const WChar* name, uint32_t* value) = 0;
    virtual bool getULong(uint32_t* value) = 0;
    virtual bool getChildLong(const WChar* name, int32_t* value) = 0;
    virtual bool getLong(int32_t* value) = 0;
    virtual bool getChildBool(const WChar* name, bool* value) = 0;
    virtual bool getBool(bool* value) = 0;
    virtual bool getChildStringA(const WChar* name, ISafeString* value) = 0;
    virtual bool getStringA(ISafeString* value) = 0;
    virtual const WChar* getChildText(const WChar* name) = 0;  // null without such a child
    virtual const WChar* getText() = 0;                        // never null

    virtual uint32_t getAttributeCount() = 0;
    virtual void getAttributeName(uint32_t index, ISafeStringW* name) = 0;
    virtual int32_t findAttribute(const WChar* name, bool caseSensitive) = 0;  // -1: none
    virtual bool getAttributeUInt64(int32_t index, uint64_t* value) = 0;       // index -1 gives false, in all of these
    virtual bool getAttributeColor(int32_t index, ColorRGB* value) = 0;
    virtual bool getAttributeQuat(int32_t index, CQuat* value) = 0;
    virtual bool getAttributeVector3(int32_t index, CVector3* value) = 0;
    virtual bool getAttributeVector2(int32_t index, CVector2* value) = 0;
    virtual bool getAttributeFloat(int32_t index, float* value) = 0;
    virtual bool getAttributeULong(int32_t index, uint32_t* value) = 0;
    virtual bool getAttributeLong(int32_t index, int32_t* value) = 0;
    virtual bool getAttributeBool(int32_t index, bool* value) = 0;
    virtual bool getAttributeStringA(int32_t index, ISafeString* value) = 0;
    virtual bool getAttributeString(int32_t index, ISafeStringW* value) = 0;
};

struct IXmlReader : IBase {
    static constexpr uint32_t id = 0x6610957d;
    virtual IXmlReaderNode* getRoot() = 0;  // lives as long as the reader
};

// Opens the files that XML documents refer to.
struct IXmlResolver : IBase {
    static constexpr uint32_t id = 0xba5d8952;

    struct IXmlData : IGeneric {
        static constexpr uint32_t id = 0x54e9b781;
        virtual IXmlReader* getReader() = 0;
    };

    // `folder` and `reason` may be null. Null when the file cannot be read; `reason` then says why.
    virtual IXmlData* open(const WChar* fileName, const WChar* folder, ISafeStringW* reason) = 0;
    virtual void release() { delete this; }
};

// Takes the description of an object that the host saves.
struct IXmlWriterNode : IGeneric {
    virtual IXmlWriterNode* addChild(const WChar* name) = 0;  // the caller releases it
    virtual void setAttributeBool(const WChar* name, bool value) = 0;
    virtual void setAttributeULong(const WChar* name, uint32_t value) = 0;
    virtual void setAttributeUInt64(const WChar* name, uint64_t value) = 0;  // base 36
    virtual void setAttributeFloat(const WChar* name, float value) = 0;
    virtual void setAttributeVector3(const WChar* name, const CVector3& value) = 0;
    virtual void setAttributeColor(const WChar* name, const ColorRGB& value) = 0;
    virtual void setAttributeString(const WChar* name, const WChar* value) = 0;
    virtual void setText(const WChar* text) = 0;
};

// Databases. Parameters count from 1, columns from 0.

struct IDatabaseCursor : IGeneric {
    virtual bool next() = 0;  // to the first row, then to each further one; false after the last
    virtual int64_t getInteger(uint32_t column) = 0;
    virtual void getBytes(uint32_t column, ISafeString* bytes) = 0;
};

struct IDatabaseStatement : IGeneric {
    using IGeneric::query;
    virtual void reset() = 0;
    virtual bool bindBlob(uint32_t parameter, const void* data, uint32_t size) = 0;
    virtual bool bindInt64(uint32_t parameter, int64_t value) = 0;
    virtual bool bindInt32(uint32_t parameter, int32_t value) = 0;
    virtual bool bindNull(uint32_t parameter) = 0;
    // Never null. Releasing the cursor resets the statement; a statement has one cursor at a time.
    virtual IDatabaseCursor* query() = 0;
    virtual bool execute() = 0;
};

struct IDatabase : IGeneric {
    virtual bool execute(const char* sql) = 0;
    virtual IDatabaseStatement* prepare(const char* sql) = 0;  // null when the text is not valid
    virtual bool queryInteger(const char* sql, int64_t* value) = 0;
};

// Sectors: how a level is divided for visibility. The host decides; the renderer asks. Lengths and boxes are in the
// level's own space.
namespace engine {

struct ISector : IBase {
    virtual uint32_t getLinkCount() = 0;
    virtual uint32_t getLinkIndex(uint32_t index) = 0;
};

struct ILink : IBase {};

// An opening between two sectors: a rectangle.
struct IPortal : ILink {
    virtual uint32_t getSectorOnSide(uint32_t side) = 0;  // side 0 or 1
    virtual CVector3 getCenter() = 0;
    virtual void getAxes(CVector3* u, CVector3* v) = 0;  // of length 1; u x v points into the sector of side 0
    virtual CVector2 getHalfSizes() = 0;                 // along u and v
    // Around the opening, for somebody who looks through it to this side.
    virtual CObb3D getBoxFromSide(uint32_t side) = 0;
    virtual uint32_t getPortalPointCount() = 0;
    virtual void getPortalPoint(CVector3* point, uint32_t index) = 0;
};

// An opening from a sector to the world outside the level. From inside, nothing else shows what is out there.
struct IExteriorLink : ILink {
    virtual uint32_t getInnerSector() = 0;
    virtual CObb3D getBox() = 0;
};

struct ISectorData : IGeneric {
    struct IIntersectionCallback : IBase {
        static constexpr uint32_t id = 0x9c3da6fa;
        virtual bool onSector(uint32_t sector) = 0;  // true ends the query
    };

    virtual CAabb3D getBounds() = 0;
    virtual uint32_t getSectorCount() = 0;
    virtual ISector* getSector(uint32_t index) = 0;
    virtual uint32_t getPortalCount() = 0;
    virtual uint32_t getExteriorLinkCount() = 0;
    // Portals come first: exterior link i has the index portal count + i.
    virtual ILink* getLink(uint32_t index) = 0;
    virtual bool saveSectorData(IWOStream* stream, IErrorSink* sink) = 0;
    virtual void intersectMesh(const CObb3D& box, uint32_t vertexCount, const CVector3* vertices, uint32_t faceCount,
                               const uint32_t* indices, IIntersectionCallback* callback) = 0;
    virtual void intersectBox(const CObb3D& box, IIntersectionCallback* callback) = 0;
    virtual void findSectorsAt(const CVector3& point, IIntersectionCallback* callback) = 0;
};

// A level's mesh and openings, from which the host makes its sectors.
struct SectorBuild {
    struct Portal {
        uint32_t pointCount;
        const CVector3* points;
    };

    uint32_t vertexCount;
    const CVector3* positions;
    uint32_t levelFaceCount;  // faces that are drawn
    const uint32_t* indices;  // three a face: the drawn faces, then the outer ones
    uint32_t outFaceCount;    // faces that only close the level towards the outside
    uint32_t portalCount;
    const Portal* portals;
    uint32_t* faceSectors;  // the host fills it: the sector of each face, the outer ones included
};

}  // namespace engine

// The first argument of `IFactory::createRenderer`.
struct IHostServices : IGeneric {
    // Creates the file when it is missing. Null when it cannot be opened or is no database.
    virtual IDatabase* openDatabase(const WChar* nativePath) = 0;
    // Whether its content is what makes a database fail, and not that somebody has locked it or that the disk is full.
    virtual bool isDatabaseDamaged(const WChar* nativePath) = 0;
    virtual engine::ISectorData* createSectorData(const CAabb3D& box) = 0;  // one sector that fills the box
    // Null when the mesh cannot be divided; `error` and `position` (either may be null) then say why and where.
    virtual engine::ISectorData* buildSectorData(const engine::SectorBuild& build, ISafeStringW* error,
                                                 ISafeVar<CVector3>* position) = 0;
    virtual engine::ISectorData* loadSectorData(IReadStream* stream, ISafeStringW* error) = 0;
};

using IDatabaseService = IHostServices;

// Is told which content an object uses.
struct IUsageCollector : IBase {
    virtual void usesEffect(uint64_t effect, const WChar* user, float weight) = 0;
    virtual void usesTexture(uint64_t texture, const WChar* user, float weight) = 0;
    virtual void usesPrefab(const WChar* name) = 0;
};

// Geometry of the host's own

// The flat faces that enclose the open space of a level, each with three corners or more.
struct IPolygonSource : IGeneric {
    virtual uint32_t getFaceCount() = 0;
    virtual const uint32_t* getFace(uint32_t face) = 0;  // its vertices
    virtual uint32_t getCornerCount(uint32_t face) = 0;
    virtual uint32_t getVertexCount() = 0;
    virtual const CVector3* getVertices() = 0;
};

// What particles bounce off.
struct IParticleCollider : IBase {
    // The nearest surface along a ray with a direction of length 1. False when there is none up to that distance.
    virtual bool findNearest(const CRay3D& ray, float farthest, float* distance, CVector3* normal) = 0;
};

// Videos: the host decodes them, the renderer shows them as textures. The handler is given to `IRenderer::setHandler`.

struct IVideoStream : IGeneric {
    // The size may change with a new frame, and be 0 until the first.
    virtual uint32_t getWidth() = 0;
    virtual uint32_t getHeight() = 0;
    virtual bool advance(uint32_t nanoseconds) = 0;  // true when there is a new frame
    // Four bytes a pixel: luma from 16 to 235, blue-difference and red-difference chroma around 128, and one that is
    // not used. `pitch` is the bytes from one row to the next.
    virtual void copyFrame(void* pixels, uint32_t pitch) = 0;
};

struct IVideoHandler : IGeneric {
    static constexpr uint32_t id = 0x3be2a94d;

    virtual IVideoStream* openStream(const WChar* name) = 0;  // null when there is no such video
};
