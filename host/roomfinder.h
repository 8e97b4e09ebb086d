#pragma once

#include "host/sectordata.h"

#include <stdexcept>

namespace host {

struct RoomFault : std::runtime_error {
    RoomFault(const char* reason, const CVector3& place) : std::runtime_error(reason), place(place) {}
    CVector3 place;
};

// Finds the rooms of a level: what its walls, portals and outer faces divide. Fills in the rooms of its faces. Throws
// RoomFault.
RoomPlan findRooms(const engine::SectorBuild& build);

}  // namespace host
