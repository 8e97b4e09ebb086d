#pragma once

#include "geometry/import/importpolygons.h"
#include "geometry/scenery.h"

namespace renderer {

// What the host may keep of a level.
struct CLevelImportData final : CSceneryImportData {
    using CSceneryImportData::CSceneryImportData;

    void write(CChunkWriter& writer) const;
    void read(CChunkReader& reader);

    CSimpleMesh outside;  // faces that only close the level, for whoever divides it
    Portals portals;
    PolygonMesh bound;
};

}  // namespace renderer
