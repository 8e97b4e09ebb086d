#pragma once

#include "norvane/host.h"

#include <string_view>
#include <vector>

namespace host {

// How a level is divided into rooms, so that what lies behind walls is not drawn. Rooms are boxes; one sees from one
// into another, or out of the level, through openings:
//
//     <Rooms>
//         <Room name="kitchen" from="0, 0, 0" to="4, 3, 5"/>
//         <Room name="hall" from="4, 0, 0" to="9, 3, 5"/>
//         <Room name="yard" from="4, 0, 5" to="20, 9, 12"/>
//
//         <Opening rooms="kitchen, hall" from="4, 0, 1" to="4, 2.1, 2"/>
//         <Opening rooms="hall, yard"/>
//         <Opening rooms="kitchen" from="0, 1, 2" to="0, 2, 4"/>
//         <Opening rooms="yard"/>
//     </Rooms>
//
// - `from` and `to` are any two opposite corners, in the units and axes of the level's mesh.
// - Rooms with an opening between them touch. Where a wall is thick, let both end in its middle.
// - An opening between two rooms is a rectangle in the wall that they have in common: a door that goes through the wall
//   may be given as thick as it is. Without corners there is no wall at all, as between the hall and the yard.
// - An opening that names a single room leads out of the level, like the kitchen's window. Without corners all of the
//   room lies open to the world, like the yard.
// - Make openings a little too large rather than too small: they hide nothing that is in view, and cost next to
// nothing.
//
// Everything that stands in no room belongs to the world outside.
struct RoomPlan {
    static constexpr uint32_t outside = ~0u;

    struct Opening {
        uint32_t rooms[2];  // the second one may be `outside`
        CAabb3D box;        // flat between two rooms
    };

    std::vector<CAabb3D> rooms;
    std::vector<Opening> openings;

    // Throws std::runtime_error, which says what is wrong where.
    static RoomPlan read(std::string_view description);
    // A level that is one room, and open all around.
    static RoomPlan single(const CAabb3D& box) { return {{box}, {{{0, outside}, box}}}; }
};

engine::ISectorData* createSectorData(RoomPlan plan);

// For a level's mesh; without a plan it is a single room. Each face goes to the room that it is in or next to. Null
// when the mesh is not valid; `error`, which may be null, then says why.
engine::ISectorData* buildSectorData(const engine::SectorBuild& build, const RoomPlan* plan, ISafeStringW* error);

// Null when the stream does not hold what `saveSectorData` wrote; `error`, which may be null, then says so.
engine::ISectorData* loadSectorData(IReadStream* stream, ISafeStringW* error);

}  // namespace host
