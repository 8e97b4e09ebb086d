#pragma once

#include "norvane/geometry.h"
#include "norvane/mesh.h"
#include "scene/sceneobjects.h"

#include <vector>

class CChunkReader;
class CChunkWriter;

namespace renderer {

// The scene finds by their boxes which sectors its things touch, and which stand in no level at all. Here that is done
// by their meshes, which takes longer and is therefore kept in files.

struct PlacedMesh {
    uint32_t vertexCount;
    const void* vertices;  // each begins with its position
    uint32_t stride;
    std::span<const uint32_t> indices;
};

void calculatePlacement(CGeomEntity& entity, const PlacedMesh& mesh, const CMatrix& world);

//      chunk 0
//      1  whether it is outside of all levels
//      4  number of levels, and for each:
//         4  identifier of the level's geometry
//         4  number of sectors
//         4  for each sector, its number
class CGEPlacementInfo final : public IPlacementInfo {
public:
    explicit CGEPlacementInfo(CChunkReader& reader);

    static void write(CChunkWriter& writer, const CGeomEntity& entity);
    static void writeHeader(CChunkWriter& writer);  // of what stands in no scene

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    // Levels that the scene does not have are left out, and so are sectors that a level no longer has.
    void setEntries(CGeomEntity& entity) const;

private:
    struct Entry {
        uint32_t level;
        std::vector<uint32_t> sectors;
    };

    bool outside_;
    std::vector<Entry> entries_;
};

// The part of a geometry that places it so.
class CSimplePlaceableGeom : public IPlaceableGeometry {
public:
    void resetPlacement() final;
    void computePlacement(IGeneric* importData) final;
    bool writePlacement(IWOStream* stream, IErrorSink* sink) final;
    IPlacementInfo* readPlacement(IReadStream* stream, IErrorSink* sink) final;
    void setPlacement(IPlacementInfo* placement) final;

protected:
    virtual CGeomEntity* getEntity() = 0;  // null while it is in no scene
    // Null when the import data is not that of the geometry.
    virtual ReleasePtr<IBaseMesh> getPlacementSource(IGeneric* importData, CMatrix* world) = 0;
};

}  // namespace renderer
