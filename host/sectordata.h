#pragma once

#include "norvane/host.h"

namespace host {

// Levels of one sector, which fills the level's box, without portals. They load, draw and hold their entities; a host
// with large buildings divides them, so that what lies behind walls is not drawn.

engine::ISectorData* createSectorData(const CAabb3D& box);

// Null when the mesh is not valid; `error`, which may be null, then says why.
engine::ISectorData* buildSectorData(const engine::SectorBuild& build, ISafeStringW* error);

// Null when the stream does not hold what `saveSectorData` wrote; `error`, which may be null, then says so.
engine::ISectorData* loadSectorData(IReadStream* stream, ISafeStringW* error);

}  // namespace host
