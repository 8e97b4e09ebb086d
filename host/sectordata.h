#pragma once

#include "norvane/host.h"

#include <string_view>
#include <vector>

namespace host {

// How a level is divided into rooms, so that what lies behind walls is not drawn. Usually its portals say that;
// docs/levels.md tells how. Where all rooms are boxes, a text does it without any:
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
// - Make openings a little too large rather than too small: they hide nothing that is in view, and cost
//   next to nothing.
//
// Everything that stands in no room belongs to the world outside.
struct RoomPlan {
    static constexpr uint32_t outside = ~0u;

    // A room is all of its boxes together. Boxes of different rooms may overlap.
    struct Space {
        uint32_t room;
        CAabb3D box;
    };
    // Between two rooms, a rectangle along the first two axes, whose third axis points into the first room; whoever
    // sees a part of the box sees both rooms. Out of the level, any box.
    struct Opening {
        uint32_t rooms[2];  // the second one may be `outside`
        CObb3D box;
    };

    uint32_t roomCount = 0;
    std::vector<Space> spaces;  // at least one
    std::vector<Opening> openings;

    // Throws std::runtime_error, which says what is wrong where.
    static RoomPlan read(std::string_view description);
    // A level that is one room, and open all around.
    static RoomPlan single(const CAabb3D& box) { return {1, {{0, box}}, {{{0, outside}, {box.center, box.extents}}}}; }
    uint32_t findNearestRoom(const CVector3& place) const;
};

engine::ISectorData* createSectorData(RoomPlan plan);

// From a level's mesh. Without a plan its portals and outer faces divide it; without these it is a single room. Null
// when the level cannot be divided; `error` and `position`, which may be null, then say why and where.
engine::ISectorData* buildSectorData(const engine::SectorBuild& build, const RoomPlan* plan, ISafeStringW* error,
                                     ISafeVar<CVector3>* position);

// Null when the stream does not hold what `saveSectorData` wrote; `error`, which may be null, then says so.
engine::ISectorData* loadSectorData(IReadStream* stream, ISafeStringW* error);

}  // namespace host
