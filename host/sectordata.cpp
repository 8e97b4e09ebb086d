/*
 * Divides a level into rooms made of boxes along the axes, joined by openings, and tells which
 * rooms a point, a box or a mesh touches. A `RoomPlan` comes from an XML text, from a level's mesh
 * or from a stream, and `createSectorData` wraps it in `Rooms`, which answers the engine. `Rooms`
 * splits the openings into portals between two rooms and links to the outside, and numbers both in
 * one sequence that its sectors refer to. Room numbers serve as indexes there, so a plan from a
 * stream is checked first. The geometry at the top serves both the queries and the XML reader.
 */
#include "host/sectordata.h"

#include "foundation/binarystreams.h"
#include "foundation/errors.h"
#include "foundation/math.h"
#include "foundation/text.h"
#include "foundation/xmlparser.h"
#include "host/roomfinder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <span>

namespace host {

namespace {

constexpr CVector3 boxAxes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

// Whether a plane across this axis lies between the box and the points.
bool separates(const CVector3& axis, const CAabb3D& box, std::span<const CVector3> points) {
    // Half the length of the box's shadow on the axis. The axis need not have length 1, since it
    // stretches the points' shadow just as much: along (0, 2, 0) a half height of 3 reaches 6, and
    // a point 4 above the center lies at 8.
    const float reach =
        std::abs(axis.x) * box.extents.x + std::abs(axis.y) * box.extents.y + std::abs(axis.z) * box.extents.z;
    float low = INFINITY;
    float high = -INFINITY;
    for (const CVector3& point : points) {
        const float at = dot(axis, point - box.center);
        low = std::min(low, at);
        high = std::max(high, at);
    }
    // Strict, so bodies that just meet are not separated. An axis of length zero gives 0 for all
    // three values and separates nothing.
    return low > reach || high < -reach;
}

// Whether a box and a convex body touch. Two such bodies are apart only if a face of one of them, or an edge of each,
// shows the direction.
bool touches(const CAabb3D& box, std::span<const CVector3> corners, std::span<const CVector3> normals,
             std::span<const CVector3> edges) {
    // Tries the cheap directions first, the box's own axes and the body's normals, and stops at
    // the first that separates. For two boxes that makes 3 + 3 directions, and 9 more from the
    // pairs of edges below.
    const auto separating = [&](const CVector3& axis) { return separates(axis, box, corners); };
    if (std::ranges::any_of(boxAxes, separating) || std::ranges::any_of(normals, separating)) return false;
    return std::ranges::none_of(boxAxes, [&](const CVector3& boxAxis) {
        // Parallel edges have a zero cross product, which separates nothing, so they need no
        // special case.
        return std::ranges::any_of(edges, [&](const CVector3& edge) { return separating(cross(boxAxis, edge)); });
    });
}

// Each bit of `i` picks the sign for one axis: corner 5, binary 101, is center + u - v + w. The
// axes are passed twice because a box's edges run along its normals.
bool touches(const CAabb3D& box, const CObb3D& other) {
    const CVector3 u = other.axes[0] * other.extents.x;
    const CVector3 v = other.axes[1] * other.extents.y;
    const CVector3 w = other.axes[2] * other.extents.z;
    std::array<CVector3, 8> corners;
    for (int i = 0; i < 8; ++i) {
        corners[i] = other.center + u * (i & 1 ? 1.f : -1.f) + v * (i & 2 ? 1.f : -1.f) + w * (i & 4 ? 1.f : -1.f);
    }
    return touches(box, corners, other.axes, other.axes);
}

// A triangle is a flat convex body with a single normal, whose length doesn't matter to
// `separates`. If the corners lie on one line the normal is zero and rules nothing out; the edges
// still do.
bool touches(const CAabb3D& box, const CVector3& a, const CVector3& b, const CVector3& c) {
    const CVector3 corners[] = {a, b, c};
    const CVector3 edges[] = {b - a, c - b, a - c};
    const CVector3 normal[] = {cross(edges[0], edges[1])};
    return touches(box, corners, normal, edges);
}

// The space that two boxes have in common, or the gap between them: then it is turned inside out there.
CBounds3D intersect(const CBounds3D& a, const CBounds3D& b) {
    // For 0..4 and 5..9 this gives min 5 and max 4, a size of -1; `cutOpening` reads such a
    // negative size as the width of the gap.
    return {maximum(a.min, b.min), minimum(a.max, b.max)};
}

// Zero inside the box, because a negative excess is raised to zero on its own axis. With half
// sizes of 1, a point at (3, 0.5, 0) from the center exceeds by (2, 0, 0), which gives 4.
float squaredDistance(const CAabb3D& box, const CVector3& point) {
    const CVector3 excess = maximum(absolute(point - box.center) - box.extents, {});
    return dot(excess, excess);
}

// On a tie the earlier axis wins. A negative size counts as thinner than zero, so a small gap
// between two rooms decides the axis, too.
size_t thinnestAxis(const CVector3& size) {
    return size.x <= size.y && size.x <= size.z ? 0 : size.y <= size.z ? 1 : 2;
}

// Rooms that lie so near to each other touch: nobody gets lost between them.
constexpr float gap = 0.001f;

// A room as the engine sees it: a list of link numbers that are valid for `Rooms::getLink`. The
// constructor of `Rooms` fills the list.
struct Sector final : engine::ISector {
    void* query(uint32_t) override { return nullptr; }
    uint32_t getLinkCount() override { return static_cast<uint32_t>(links.size()); }
    uint32_t getLinkIndex(uint32_t index) override { return links[index]; }

    std::vector<uint32_t> links;
};

// An opening with a room on both sides. Side 0 is the room that the box's third axis points into,
// side 1 the other one; `side` indexes the pair directly and must be 0 or 1.
class Portal final : public engine::IPortal {
public:
    explicit Portal(const RoomPlan::Opening& opening) : opening_(opening) {}

    void* query(uint32_t) override { return nullptr; }
    uint32_t getSectorOnSide(uint32_t side) override { return opening_.rooms[side]; }
    CVector3 getCenter() override { return opening_.box.center; }
    void getAxes(CVector3* u, CVector3* v) override {
        *u = opening_.box.axes[0];
        *v = opening_.box.axes[1];
    }
    CVector2 getHalfSizes() override { return {opening_.box.extents.x, opening_.box.extents.y}; }
    // Both sides get the same box. From `cutOpening` it has no thickness, so there is nothing to
    // tell apart.
    CObb3D getBoxFromSide(uint32_t) override { return opening_.box; }
    uint32_t getPortalPointCount() override { return 4; }
    void getPortalPoint(CVector3* point, uint32_t index) override {
        const auto& [center, extents, axes] = opening_.box;
        const CVector3 u = axes[0] * extents.x, v = axes[1] * extents.y;
        // In order around the rectangle, so that consecutive points share an edge. `index` must be
        // below 4.
        const CVector3 corners[] = {u + v, v - u, -u - v, u - v};
        *point = center + corners[index];
    }

private:
    RoomPlan::Opening opening_;
};

// An opening out of the level. Its second room is `outside`, which is no index, so just the first
// one is handed out. Unlike a portal's rectangle, the box may be thick, even as large as the room.
class ExteriorLink final : public engine::IExteriorLink {
public:
    explicit ExteriorLink(const RoomPlan::Opening& opening) : opening_(opening) {}

    void* query(uint32_t) override { return nullptr; }
    uint32_t getInnerSector() override { return opening_.rooms[0]; }
    CObb3D getBox() override { return opening_.box; }

private:
    RoomPlan::Opening opening_;
};

// What `saveSectorData` writes: signature, numbers of rooms, spaces and openings, then these.
constexpr uint32_t currentSignature = 0x324d4f52;  // "ROM2"
// These structs go to the stream as they lie in memory, so their sizes are part of the format: 4 +
// 6 * 4 bytes for a space, 2 * 4 + 15 * 4 for an opening. Whoever changes them needs a new
// signature, or old data would be misread.
static_assert(sizeof(RoomPlan::Space) == 28 && sizeof(RoomPlan::Opening) == 68);

// Keeps the plan for saving and for the queries, and builds sectors and links from it once. The
// vectors don't change after the constructor, so the pointers that `getSector` and `getLink` give
// stay valid as long as this object lives.
class Rooms final : public engine::ISectorData {
public:
    // The plan must have at least one space, and its room numbers must be below `roomCount`, as
    // they index `sectors_` here.
    explicit Rooms(RoomPlan plan) : plan_(std::move(plan)), sectors_(plan_.roomCount) {
        // Brings the boxes of a room next to each other; `report` relies on that to name a room
        // once.
        std::ranges::stable_sort(plan_.spaces, {}, &RoomPlan::Space::room);
        for (const RoomPlan::Opening& opening : plan_.openings) {
            if (opening.rooms[1] == RoomPlan::outside)
                exteriorLinks_.emplace_back(opening);
            else
                portals_.emplace_back(opening);
        }
        // Both rooms of a portal list the same link number.
        for (uint32_t i = 0; i < portals_.size(); ++i)
            for (const uint32_t side : {0, 1}) sectors_[portals_[i].getSectorOnSide(side)].links.push_back(i);
        // Links to the outside are numbered after the portals: with 3 portals, the second of them
        // is link 4. This has to wait until all portals are known, and `getLink` must count the
        // same way.
        for (size_t i = 0; i < exteriorLinks_.size(); ++i)
            sectors_[exteriorLinks_[i].getInnerSector()].links.push_back(static_cast<uint32_t>(portals_.size() + i));
    }

    void* query(uint32_t) override { return nullptr; }
    CAabb3D getBounds() override {
        // Starts from a real box rather than from zero, which would pull the origin into the
        // bounds.
        CBounds3D bounds = boundsFromAabb(plan_.spaces.front().box);
        for (const auto& [room, box] : plan_.spaces) {
            const CBounds3D space = boundsFromAabb(box);
            bounds = {minimum(bounds.min, space.min), maximum(bounds.max, space.max)};
        }
        return aabbFromBounds(bounds);
    }
    uint32_t getSectorCount() override { return static_cast<uint32_t>(sectors_.size()); }
    engine::ISector* getSector(uint32_t index) override { return index < sectors_.size() ? &sectors_[index] : nullptr; }
    uint32_t getPortalCount() override { return static_cast<uint32_t>(portals_.size()); }
    uint32_t getExteriorLinkCount() override { return static_cast<uint32_t>(exteriorLinks_.size()); }
    engine::ILink* getLink(uint32_t index) override {
        if (index < portals_.size()) return &portals_[index];
        // Undoes the numbering of the constructor: with 3 portals and 2 links to the outside, 4
        // becomes 1, and 5 becomes 2, which is past the end and gives null.
        index -= getPortalCount();
        return index < exteriorLinks_.size() ? &exteriorLinks_[index] : nullptr;
    }

    // Writes what `loadSectorData` reads, in the same order. The openings keep their order in the
    // plan, so links have the same numbers after loading. On a failure the stream may already hold
    // a part of the data.
    bool saveSectorData(IWOStream* stream, IErrorSink* sink) override {
        try {
            CSStreamWriter writer(*stream);
            writer.writeValue<uint32_t>(currentSignature);
            writer.writeValue<uint32_t>(plan_.roomCount);
            // The counts go ahead of both arrays, since the reader needs them to know how much to
            // take.
            writer.writeValue<uint32_t>(static_cast<uint32_t>(plan_.spaces.size()));
            writer.writeValue<uint32_t>(static_cast<uint32_t>(plan_.openings.size()));
            writer.writeArray(plan_.spaces);
            writer.writeArray(plan_.openings);
            return true;
        } catch (const write_error&) {
            if (sink) sink->report(u"can't write the level's sectors");
            return false;
        }
    }

    void intersectMesh(const CObb3D& box, uint32_t, const CVector3* vertices, uint32_t faceCount,
                       const uint32_t* indices, IIntersectionCallback* callback) override {
        // Widened before the multiplication, so that a large face count doesn't wrap around in 32
        // bits.
        const std::span corners(indices, size_t{faceCount} * 3);
        report(callback, [&](const CAabb3D& space) {
            // A cheap test that spares the triangles of a mesh far from this space. It requires
            // that `box` encloses the mesh, in the same coordinates as `vertices`.
            if (!touches(space, box)) return false;
            for (size_t i = 0; i < corners.size(); i += 3) {
                if (touches(space, vertices[corners[i]], vertices[corners[i + 1]], vertices[corners[i + 2]]))
                    return true;
            }
            return false;
        });
    }

    void intersectBox(const CObb3D& box, IIntersectionCallback* callback) override {
        report(callback, [&](const CAabb3D& space) { return touches(space, box); });
    }

    // A point on the wall between two rooms belongs to both, and so does one up to `gap` beside
    // it. Comparing squares saves the root.
    void findSectorsAt(const CVector3& point, IIntersectionCallback* callback) override {
        report(callback, [&](const CAabb3D& space) { return squaredDistance(space, point) <= gap * gap; });
    }

private:
    // Tells of each room once.
    template <typename IsTouched>
    void report(IIntersectionCallback* callback, const IsTouched& isTouched) {
        // No room has this number, so the first box is not skipped.
        uint32_t last = RoomPlan::outside;
        for (const auto& [room, box] : plan_.spaces) {
            // `last` changes only when a box is touched. A room whose first box is missed still
            // gets its other boxes tested, and one that was told of skips the rest.
            if (room == last || !isTouched(box)) continue;
            last = room;
            // The callback ends the search by returning true.
            if (callback->onSector(room)) return;
        }
    }

    // Must stay ahead of `sectors_`: members are initialized in this order, and `sectors_` takes
    // its size from the plan.
    RoomPlan plan_;
    std::vector<Sector> sectors_;
    std::vector<Portal> portals_;
    std::vector<ExteriorLink> exteriorLinks_;
};

// Corners as somebody writes them: any two that lie opposite.
std::optional<CBounds3D> readCorners(IXmlReaderNode& node) {
    // Sorted axis by axis: from (4, 0, 5) to (0, 3, 0) gives min (0, 0, 0) and max (4, 3, 5).
    // Empty if either corner can't be read.
    CVector3 from, to;
    if (!node.getAttributeVector3(node.findAttribute(u"from", true), &from)) return {};
    if (!node.getAttributeVector3(node.findAttribute(u"to", true), &to)) return {};
    return CBounds3D{minimum(from, to), maximum(from, to)};
}

WText readAttribute(IXmlReaderNode& node, const WChar* name) {
    WText text;
    CSafeStringW safe(text);
    node.getAttributeString(node.findAttribute(name, true), &safe);
    return text;
}

// Turns the XML description into a plan, all within its constructor; the result is then taken from
// `plan`. Rooms are numbered as they appear. Mistakes end the reading with an exception that names
// the room or opening.
class PlanReader {
public:
    // All rooms come before all openings, whatever their order in the text, because an opening
    // looks up the names and boxes of its rooms.
    explicit PlanReader(IXmlReaderNode& description) {
        forEachChild(description, u"Room", [this](IXmlReaderNode& node) { addRoom(node); });
        forEachChild(description, u"Opening", [this](IXmlReaderNode& node) { addOpening(node); });
        if (plan.spaces.empty()) fail(u"there are no rooms");
    }

    RoomPlan plan;

private:
    [[noreturn]] static void fail(const WText& reason) { throw xml::document_error(reason); }

    template <typename Read>
    static void forEachChild(IXmlReaderNode& parent, const WChar* name, const Read& read) {
        // Starts before the first child and continues behind the last match, until -1 says that
        // there is none left.
        for (int32_t i = parent.findChildIndex(name, -1, true); i != -1; i = parent.findChildIndex(name, i, true)) {
            read(*parent.getChild(i));
        }
    }

    void addRoom(IXmlReaderNode& node) {
        const WText name = readAttribute(node, u"name");
        const auto space = readCorners(node);
        if (!space) fail(u"room '" + name + u"' needs its corners, from=\"x, y, z\" to=\"x, y, z\"");
        // `emplace` leaves an existing entry alone and reports false, which is how a name given
        // twice shows. The count goes up only below, once the name is accepted.
        if (!numbers_.emplace(name, plan.roomCount).second) {
            fail(u"there are two rooms with the name '" + name + u"'");
        }
        plan.spaces.push_back({plan.roomCount++, aabbFromBounds(*space)});
    }

    void addOpening(IXmlReaderNode& node) {
        const WText names = readAttribute(node, u"rooms");
        const auto corners = readCorners(node);
        const size_t comma = names.find(u',');
        // Without a comma this takes the whole text, since `substr` stops at its end. With more
        // than one, all that follows the first counts as the second name.
        const uint32_t room = findRoom(names.substr(0, comma));
        if (comma == WText::npos) {
            // Without corners the opening is the room's whole box. The box is not cut to the room;
            // it just has to touch it.
            const CAabb3D box = corners ? aabbFromBounds(*corners) : boxOf(room);
            if (!touches(boxOf(room), CObb3D{box.center, box.extents}))
                fail(u"the opening lies outside of '" + names + u"'");
            plan.openings.push_back({{room, RoomPlan::outside}, {box.center, box.extents}});
            return;
        }
        cutOpening(names, room, findRoom(names.substr(comma + 1)), corners);
    }

    // Takes a copy to trim, so that both "kitchen,hall" and "kitchen, hall" work.
    uint32_t findRoom(WText name) const {
        name.erase(0, name.find_first_not_of(u' '));
        name.erase(name.find_last_not_of(u' ') + 1);
        const auto found = numbers_.find(name);
        if (found == numbers_.end()) fail(u"an opening leads to '" + name + u"', which is no room");
        return found->second;
    }

    // A room's number is also the index of its box, because `addRoom` adds exactly one box for
    // each room.
    const CAabb3D& boxOf(uint32_t room) const { return plan.spaces[room].box; }

    // Finds the wall that two rooms share, flattens it, and narrows it to the given corners, if
    // any. Order matters: the wall's axis must be known before the corners can be fitted to it.
    void cutOpening(const WText& names, uint32_t room, uint32_t other, const std::optional<CBounds3D>& corners) {
        CBounds3D wall = intersect(boundsFromAabb(boxOf(room)), boundsFromAabb(boxOf(other)));
        const CVector3 size = wall.max - wall.min;
        // Rooms at 0..4 and 4..9 have size 0 here and touch; 0..4 and 4.2..9 give -0.2 and fail.
        // Up to `gap` is forgiven, as corners are seldom exact.
        if (std::min({size.x, size.y, size.z}) < -gap) fail(u"the rooms '" + names + u"' do not touch");
        const size_t normal = thinnestAxis(size);
        // Puts the rectangle midway, whether the rooms overlap or leave a tiny gap: 3.9..4.1
        // becomes 4.
        wall.min[normal] = wall.max[normal] = (wall.min[normal] + wall.max[normal]) / 2;
        if (corners) {
            CBounds3D place = *corners;
            place.min[normal] = place.max[normal] = wall.min[normal];  // it may be as thick as the wall
            wall = intersect(wall, place);
        }
        const auto& [center, extents] = aabbFromBounds(wall);
        // Taken in a cycle (0 to 1, 2; 1 to 2, 0; 2 to 0, 1), so that u x v points along the
        // normal whichever axis that is.
        const size_t u = (normal + 1) % 3, v = (normal + 2) % 3;
        // Negative when the corners lie beside the wall, zero when no area is left. This also
        // catches rooms that share just an edge: with sizes of (0, 3, 0) the normal is x, and
        // nothing remains along z.
        if (extents[u] <= 0 || extents[v] <= 0) {
            fail(u"the opening between '" + names + u"' does not lie in their common wall");
        }
        // The third axis points towards larger coordinates, and the first room must lie there.
        // With a kitchen at 0..4 and a hall at 4..9, the centers are 2 and 6.5, so the hall
        // becomes the first.
        if (boxOf(room).center[normal] < boxOf(other).center[normal]) std::swap(room, other);
        plan.openings.push_back(
            {{room, other}, {center, {extents[u], extents[v], 0}, {boxAxes[u], boxAxes[v], boxAxes[normal]}}});
    }

    std::map<WText, uint32_t> numbers_;
};

// Returns null so that callers can report and leave in one statement.
engine::ISectorData* fail(ISafeStringW* error, const WChar* reason) {
    if (error) error->assign(reason);
    return nullptr;
}

// One test for six numbers: an infinity or NaN in any of them makes the sum infinite or NaN.
// Values so large that the sum overflows are refused as well.
bool isSound(const CVector3& center, const CVector3& extents) {
    return std::isfinite(center.x + center.y + center.z + extents.x + extents.y + extents.z) && extents.x >= 0 &&
           extents.y >= 0 && extents.z >= 0;
}

// What `Rooms` needs from a plan out of a stream. As there may not be more rooms than boxes, the
// room count can't demand more sectors than the data accounts for.
bool isSound(const RoomPlan& plan) {
    return !plan.spaces.empty() && plan.roomCount <= plan.spaces.size() &&
           std::ranges::all_of(plan.spaces,
                               [&](const RoomPlan::Space& space) {
                                   return space.room < plan.roomCount && isSound(space.box.center, space.box.extents);
                               }) &&
           std::ranges::all_of(plan.openings, [&](const RoomPlan::Opening& opening) {
               // Just the second room may be `outside`; the first one always serves as an index.
               const auto& [room, other] = opening.rooms;
               // Lengths may be off by about half a percent, as the square may differ from 1 by
               // 0.01. NaN fails the comparison and is refused.
               const auto isUnit = [](const CVector3& axis) { return std::abs(dot(axis, axis) - 1) < 0.01f; };
               return room < plan.roomCount && (other < plan.roomCount || other == RoomPlan::outside) &&
                      isSound(opening.box.center, opening.box.extents) && std::ranges::all_of(opening.box.axes, isUnit);
           });
}

}  // namespace

RoomPlan RoomPlan::read(std::string_view description) {
    // The parser lives until the end of this statement, which is long enough: the reader is done
    // with the nodes when its constructor returns.
    return PlanReader(*CXmlParser(description).getRoot()).plan;
}

// A place inside a box is at distance 0; where boxes overlap, the first in the list wins. `spaces`
// must not be empty, or there would be no element to take the room from.
uint32_t RoomPlan::findNearestRoom(const CVector3& place) const {
    return std::ranges::min_element(spaces, {}, [&](const Space& space) { return squaredDistance(space.box, place); })
        ->room;
}

engine::ISectorData* createSectorData(RoomPlan plan) {
    return new Rooms(std::move(plan));
}

engine::ISectorData* buildSectorData(const engine::SectorBuild& build, const RoomPlan* plan, ISafeStringW* error,
                                     ISafeVar<CVector3>* position) {
    // Has to come first, as the largest of no indices is undefined below.
    if (build.levelFaceCount == 0) return fail(error, u"the level has no faces");
    const std::span indices(build.indices, size_t{3} * (build.levelFaceCount + build.outFaceCount));
    // Tested for the level's faces and the outer ones together, before any position is read
    // through an index.
    if (std::ranges::max(indices) >= build.vertexCount) return fail(error, u"a face of the level has no such vertex");
    if (plan) {
        // Gives each face the room nearest to the mean of its corners, so a face that spans two
        // rooms counts for one, and a face in no room still gets one. Corners at x = 3, 4 and 8
        // have their mean at 5.
        for (size_t face = 0; face < indices.size() / 3; ++face) {
            const uint32_t* const corners = &indices[face * 3];
            build.faceSectors[face] = plan->findNearestRoom(
                (build.positions[corners[0]] + build.positions[corners[1]] + build.positions[corners[2]]) / 3);
        }
        // A copy: the caller's plan may serve for further levels.
        return createSectorData(*plan);
    }
    try {
        // `findRooms` fills in the rooms of the faces itself, so there is no loop for them here.
        return createSectorData(findRooms(build));
    } catch (const RoomFault& fault) {
        if (position) position->assign(fault.place);
        return fail(error, utf8ToWide(fault.what()).c_str());
    }
}

engine::ISectorData* loadSectorData(IReadStream* stream, ISafeStringW* error) {
    try {
        CStreamReader reader(*stream);
        // Caught at the end of this function, like any other failure to read, so that the caller
        // gets the same message for all of them.
        if (reader.readValue<uint32_t>() != currentSignature) throw read_error();
        RoomPlan plan;
        plan.roomCount = reader.readValue<uint32_t>();
        const auto spaceCount = reader.readValue<uint32_t>();
        const auto openingCount = reader.readValue<uint32_t>();
        plan.spaces = reader.readArray<RoomPlan::Space>(spaceCount);
        plan.openings = reader.readArray<RoomPlan::Opening>(openingCount);
        // Must precede `createSectorData`, whose object uses the room numbers as indexes.
        if (!isSound(plan)) throw read_error();
        return createSectorData(std::move(plan));
    } catch (const std::exception&) {
        return fail(error, u"the level's sectors can't be read");
    }
}

}  // namespace host
