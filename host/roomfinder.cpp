#include "host/roomfinder.h"

#include "foundation/math.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <span>

// The level is filled with a grid of points. Two neighbours are connected unless a face or a portal lies between them;
// what is connected is a space. Spaces that faces look into and that portals lead to are rooms. All that is left, as
// the inside of walls, is given to the rooms around it: so that each is a few boxes, and nobody stands nowhere.

namespace host {

namespace {

constexpr float finestGrid = 0.1f;
constexpr double pointLimit = 16 << 20;
constexpr float wallThickness = 0.5f;  // as far may faces reach from one room into another

constexpr uint32_t unknown = RoomPlan::outside - 1;

using Corners = std::array<CVector3, 3>;

struct Grid {
    explicit Grid(const CBounds3D& bounds) {
        constexpr int free = 4;  // around the level, so that there is a way
        const CVector3 size = bounds.max - bounds.min;
        const auto count = [&](size_t axis) { return free + std::floor(double{size[axis]} / step); };
        while (count(0) * count(1) * count(2) > pointLimit) step *= 1.1f;
        for (size_t axis = 0; axis < 3; ++axis) counts[axis] = static_cast<uint32_t>(count(axis));
        strides = {1, counts[0], counts[0] * counts[1]};
        // People like round numbers: a wall should not lie just on the points.
        origin = bounds.min - CVector3{1.38f, 1.38f, 1.38f} * step;
    }

    uint32_t size() const { return strides[2] * counts[2]; }
    std::array<uint32_t, 3> coordinatesOf(uint32_t point) const {
        return {point % counts[0], point / strides[1] % counts[1], point / strides[2]};
    }
    CVector3 placeOf(uint32_t point) const {
        const auto [x, y, z] = coordinatesOf(point);
        return origin + CVector3{static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)} * step;
    }
    // The nearest point.
    uint32_t pointAt(const CVector3& place) const {
        uint32_t point = 0;
        for (int axis = 0; axis < 3; ++axis) {
            const float at = std::round((place[axis] - origin[axis]) / step);
            point += strides[axis] * static_cast<uint32_t>(std::clamp(at, 0.f, counts[axis] - 1.f));
        }
        return point;
    }
    // Until one of them answers false.
    template <typename Visit>
    bool visitBox(uint32_t first, const std::array<uint32_t, 3>& size, const Visit& visit) const {
        for (uint32_t z = 0; z < size[2]; ++z)
            for (uint32_t y = 0; y < size[1]; ++y)
                for (uint32_t x = 0; x < size[0]; ++x)
                    if (!visit(first + x + y * strides[1] + z * strides[2])) return false;
        return true;
    }

    CVector3 origin;
    float step = finestGrid;
    std::array<uint32_t, 3> counts, strides;
};

// A place where a surface lies between a point and the next one along an axis.
struct Crossing {
    uint32_t edge;    // three for each point
    uint8_t depth;    // on the way from the point to the next one
    bool looksAhead;  // its front is the side of the next one
    uint32_t surface;

    auto operator<=>(const Crossing&) const = default;
};

// Where the lines of the grid go through a triangle. Its edges belong to it, and a little more, so that nobody slips
// through between two of them.
void addCrossings(const Grid& grid, const Corners& triangle, uint32_t surface, std::vector<Crossing>& crossings) {
    constexpr float tolerance = 0.01f;
    Corners corners;
    for (int i = 0; i < 3; ++i) corners[i] = (triangle[i] - grid.origin) / grid.step;
    const CVector3 normal = cross(corners[1] - corners[0], corners[2] - corners[0]);
    const CVector3 low = minimum(minimum(corners[0], corners[1]), corners[2]);
    const CVector3 high = maximum(maximum(corners[0], corners[1]), corners[2]);

    const auto isInside = [&](size_t u, size_t v, float x, float y, float side) {
        for (int i = 0; i < 3; ++i) {
            const CVector3 &from = corners[i], edge = corners[(i + 1) % 3] - from;
            const float distance = edge[u] * (y - from[v]) - edge[v] * (x - from[u]);
            if (distance * side < -tolerance * std::hypot(edge[u], edge[v])) return false;
        }
        return true;
    };
    for (size_t axis = 0; axis < 3; ++axis) {
        constexpr float parallel = 1e-4f;
        if (!(std::abs(normal[axis]) > parallel * length(normal))) continue;
        const size_t u = (axis + 1) % 3, v = (axis + 2) % 3;
        const float firstX = std::max(std::ceil(low[u] - tolerance), 0.f),
                    firstY = std::max(std::ceil(low[v] - tolerance), 0.f);
        const float lastX = std::min(high[u] + tolerance, grid.counts[u] - 1.f),
                    lastY = std::min(high[v] + tolerance, grid.counts[v] - 1.f);
        for (float y = firstY; y <= lastY; ++y) {
            for (float x = firstX; x <= lastX; ++x) {
                if (!isInside(u, v, x, y, normal[axis] < 0 ? -1.f : 1.f)) continue;
                const float slope = (x - corners[0][u]) * normal[u] + (y - corners[0][v]) * normal[v];
                const float at = std::clamp(corners[0][axis] - slope / normal[axis], low[axis], high[axis]);
                const float before = std::floor(at);
                const uint32_t line =
                    static_cast<uint32_t>(x) * grid.strides[u] + static_cast<uint32_t>(y) * grid.strides[v];
                const auto add = [&](float point, float depth) {
                    if (point < 0 || point >= grid.counts[axis] - 1.f) return;
                    const uint32_t edge = 3 * (line + static_cast<uint32_t>(point) * grid.strides[axis]) + axis;
                    crossings.push_back({edge, static_cast<uint8_t>(depth * 255), normal[axis] > 0, surface});
                };
                const float nearest = std::round(at);
                if (std::abs(at - nearest) > tolerance) {
                    add(before, at - before);
                } else if (nearest > 0 && nearest < grid.counts[axis] - 1.f) {
                    // All faces of one plane must be on the same side of the point: so they are on both.
                    add(nearest - 1, 1);
                    add(nearest, 0);
                }
            }
        }
    }
}

// The smallest rectangle around points that lie in a plane, with all that lies before and behind it.
CObb3D fitRectangle(std::span<const CVector3> points, const CVector3& normal) {
    CObb3D best;
    float smallest = INFINITY;
    for (size_t i = 0; i < points.size(); ++i) {
        const CVector3 side = points[(i + 1) % points.size()] - points[i];
        const CVector3 across = cross(normal, side);
        if (!(length(across) > 0)) continue;
        CObb3D box;
        box.axes[1] = normalizeVector3(across);
        box.axes[0] = cross(box.axes[1], normal);
        box.axes[2] = normal;
        for (int axis = 0; axis < 3; ++axis) {
            const auto [low, high] =
                std::ranges::minmax(points, {}, [&](const CVector3& point) { return dot(point, box.axes[axis]); });
            const float from = dot(low, box.axes[axis]), to = dot(high, box.axes[axis]);
            box.center += box.axes[axis] * ((from + to) / 2);
            box.extents[axis] = (to - from) / 2;
        }
        if (box.extents.x * box.extents.y >= smallest) continue;
        smallest = box.extents.x * box.extents.y;
        best = box;
    }
    return best;
}

// Whichever way the polygon is bent.
CVector3 normalOf(std::span<const CVector3> polygon) {
    CVector3 area;
    for (size_t i = 2; i < polygon.size(); ++i) area += cross(polygon[i - 1] - polygon[0], polygon[i] - polygon[0]);
    return area == CVector3() ? area : normalizeVector3(area);
}

CBounds3D boundsOf(const engine::SectorBuild& build) {
    const CVector3& first = build.positions[build.indices[0]];
    CBounds3D bounds{first, first};
    for (const uint32_t index : std::span(build.indices, size_t{3} * (build.levelFaceCount + build.outFaceCount)))
        bounds = {minimum(bounds.min, build.positions[index]), maximum(bounds.max, build.positions[index])};
    return bounds;
}

class RoomFinder {
public:
    explicit RoomFinder(const engine::SectorBuild& build);

    RoomPlan plan;

private:
    // A portal, or outer faces that hang together.
    struct Opening {
        CObb3D box;
        bool isPortal;
        // How often there is one space in front of it and another one behind.
        std::map<std::pair<uint32_t, uint32_t>, uint32_t> sides;
    };
    struct View {  // what a space sees of the faces around it
        uint32_t fronts = 0, backs = 0;
    };
    struct Look {  // from a face to a point
        uint32_t face, point;
        auto operator<=>(const Look&) const = default;
    };

    Corners cornersOf(uint32_t face) const;
    void addPortals();
    void addOuterFaces();
    void findSpaces();
    void flood(uint32_t space, std::vector<uint32_t>& points);
    void lookAround();
    void joinRooms();
    void fillWalls();
    void collectBoxes();
    void assignFaces();
    uint32_t findRoomOf(uint32_t face, std::span<const Look> looks) const;

    const engine::SectorBuild& build_;
    const Grid grid_;
    std::vector<Opening> openings_;    // their surfaces stand behind those of the faces
    std::vector<Crossing> crossings_;  // in the order of their edges
    std::vector<uint8_t> closed_;      // the ways from each point to the next ones: a bit for each axis
    std::vector<uint32_t> spaces_;     // of each point; later its room. Space 0 is the world outside
    std::vector<View> views_;          // of each space
    std::vector<Look> looks_;
};

RoomFinder::RoomFinder(const engine::SectorBuild& build) : build_(build), grid_(boundsOf(build)) {
    for (uint32_t face = 0; face < build.levelFaceCount; ++face) addCrossings(grid_, cornersOf(face), face, crossings_);
    addPortals();
    addOuterFaces();
    std::ranges::sort(crossings_);
    findSpaces();
    lookAround();
    joinRooms();
    if (plan.roomCount == 0) return;
    fillWalls();
    collectBoxes();
    assignFaces();
}

Corners RoomFinder::cornersOf(uint32_t face) const {
    const uint32_t* const corners = build_.indices + size_t{3} * face;
    return {build_.positions[corners[0]], build_.positions[corners[1]], build_.positions[corners[2]]};
}

// Each closes its rectangle: that is what one looks through.
void RoomFinder::addPortals() {
    for (const engine::SectorBuild::Portal& portal : std::span(build_.portals, build_.portalCount)) {
        const std::span corners(portal.points, portal.pointCount);
        const CVector3 normal = normalOf(corners);
        if (normal == CVector3()) throw RoomFault("a portal has no area", corners.empty() ? CVector3() : corners[0]);
        const CObb3D box = fitRectangle(corners, normal);
        const CVector3 u = box.axes[0] * box.extents.x, v = box.axes[1] * box.extents.y;
        const CVector3 a = box.center - u - v, b = box.center + u - v, c = box.center + u + v, d = box.center - u + v;
        const auto surface = static_cast<uint32_t>(build_.levelFaceCount + openings_.size());
        addCrossings(grid_, {a, b, c}, surface, crossings_);
        addCrossings(grid_, {a, c, d}, surface, crossings_);
        openings_.push_back({box, true, {}});
    }
}

void RoomFinder::addOuterFaces() {
    const std::span indices(build_.indices + size_t{3} * build_.levelFaceCount, size_t{3} * build_.outFaceCount);
    std::map<uint32_t, uint32_t> linked;  // vertices of an opening, on the way to the one that stands for all
    const auto findFirst = [&](uint32_t vertex) {
        while (linked.at(vertex) != vertex) vertex = linked[vertex] = linked[linked[vertex]];
        return vertex;
    };
    for (const uint32_t vertex : indices) linked.emplace(vertex, vertex);
    for (size_t i = 0; i < indices.size(); ++i) linked[findFirst(indices[i])] = findFirst(indices[i - i % 3]);

    std::map<uint32_t, std::vector<CVector3>> parts;
    for (const uint32_t vertex : indices) parts[findFirst(vertex)].push_back(build_.positions[vertex]);
    for (const auto& [first, corners] : parts) {
        const auto surface = static_cast<uint32_t>(build_.levelFaceCount + openings_.size());
        CVector3 area;
        for (size_t i = 0; i < corners.size(); i += 3) {
            addCrossings(grid_, {corners[i], corners[i + 1], corners[i + 2]}, surface, crossings_);
            area += cross(corners[i + 1] - corners[i], corners[i + 2] - corners[i]);
        }
        constexpr CVector3 up = {0, 1, 0};
        openings_.push_back({fitRectangle(corners, length(area) > 0 ? normalizeVector3(area) : up), false, {}});
    }
}

void RoomFinder::findSpaces() {
    closed_.resize(grid_.size());
    for (const Crossing& crossing : crossings_) closed_[crossing.edge / 3] |= 1 << crossing.edge % 3;

    spaces_.assign(grid_.size(), unknown);
    std::vector<uint32_t> points;
    for (uint32_t point = 0; point < grid_.size(); ++point) {
        const auto at = grid_.coordinatesOf(point);
        for (int axis = 0; axis < 3; ++axis) {
            if (at[axis] > 0 && at[axis] + 1 < grid_.counts[axis]) continue;
            spaces_[point] = 0;
            points.push_back(point);
            break;
        }
    }
    flood(0, points);
    uint32_t count = 1;
    for (uint32_t point = 0; point < grid_.size(); ++point) {
        if (spaces_[point] != unknown) continue;
        spaces_[point] = count;
        points = {point};
        flood(count++, points);
    }
    views_.resize(count);
}

// The grid's border is known from the beginning: so nobody leaves it.
void RoomFinder::flood(uint32_t space, std::vector<uint32_t>& points) {
    const auto visit = [&](uint32_t point) {
        if (spaces_[point] != unknown) return;
        spaces_[point] = space;
        points.push_back(point);
    };
    while (!points.empty()) {
        const uint32_t point = points.back();
        points.pop_back();
        for (int axis = 0; axis < 3; ++axis) {
            const uint32_t next = point + grid_.strides[axis], before = point - grid_.strides[axis];
            if (next < grid_.size() && !(closed_[point] >> axis & 1)) visit(next);
            if (before < grid_.size() && !(closed_[before] >> axis & 1)) visit(before);
        }
    }
}

// What each point sees of the surfaces next to it.
void RoomFinder::lookAround() {
    const auto look = [&](uint32_t point, const Crossing& surface, bool isFront) {
        if (surface.surface >= build_.levelFaceCount) return;
        View& view = views_[spaces_[point]];
        ++(isFront ? view.fronts : view.backs);
        if (isFront) looks_.push_back({surface.surface, point});
    };
    for (size_t first = 0, last; first < crossings_.size(); first = last + 1) {
        for (last = first; last + 1 < crossings_.size() && crossings_[last + 1].edge == crossings_[first].edge;) ++last;
        const Crossing &near = crossings_[first], &far = crossings_[last];
        const uint32_t point = near.edge / 3, next = point + grid_.strides[near.edge % 3];
        look(point, near, !near.looksAhead);
        look(next, far, far.looksAhead);
        if (near.surface < build_.levelFaceCount || near.surface != far.surface) continue;
        // Where it lies on a point, what counts is behind that one.
        const uint32_t stride = next - point;
        const uint32_t before = spaces_[near.depth == 0 ? point - stride : point];
        const uint32_t after = spaces_[near.depth == 255 ? next + stride : next];
        const std::pair sides(near.looksAhead ? after : before, near.looksAhead ? before : after);
        ++openings_[near.surface - build_.levelFaceCount].sides[sides];
    }
}

// Points then know their rooms, or that they are outside.
void RoomFinder::joinRooms() {
    std::vector<uint32_t> rooms(views_.size(), unknown);
    const auto numberRoom = [&](uint32_t space) {
        if (rooms[space] == unknown) rooms[space] = plan.roomCount++;
        return rooms[space];
    };
    // Outside of a level that is only seen from inside there is nothing to draw, but for window sills and the like.
    constexpr uint32_t few = 10;
    const bool isSeenFromOutside = views_[0].fronts * few > views_[0].backs;
    if (!isSeenFromOutside) rooms[0] = RoomPlan::outside;

    for (const auto& [box, isPortal, sides] : openings_) {
        std::pair<uint32_t, uint32_t> spaces;
        uint32_t most = 0;
        bool isAround = false;
        for (const auto& [both, count] : sides) {
            const auto isOpen = [&](uint32_t space) {
                return space == 0 || views_[space].fronts > views_[space].backs;
            };
            if (!isOpen(both.first) || !isOpen(both.second)) continue;  // it reaches into a wall
            isAround |= both.first == both.second;
            if (both.first == both.second || count <= most) continue;
            most = count;
            spaces = both;
        }
        if (most == 0) {
            if (!isPortal) continue;
            throw RoomFault(isAround ? "a portal leads back into the same room: there is another way around it"
                                     : "a portal has no rooms on its sides",
                            box.center);
        }
        uint32_t front = numberRoom(spaces.first), back = numberRoom(spaces.second);
        CObb3D doorway = box;
        if (front == RoomPlan::outside) std::swap(front, back);
        doorway.extents.z += wallThickness;
        plan.openings.push_back({{front, back}, doorway});
    }
    const CVector3 margin = CVector3{1, 1, 1} * grid_.step;
    const CAabb3D all = aabbFromBounds({grid_.placeOf(0) - margin, grid_.placeOf(grid_.size() - 1) + margin});
    if (isSeenFromOutside) plan.openings.push_back({{numberRoom(0), RoomPlan::outside}, {all.center, all.extents}});
    for (uint32_t& space : spaces_) space = rooms[space];
    std::erase_if(looks_, [&](const Look& look) { return spaces_[look.point] >= unknown; });
}

// Each point that is in no room goes to the nearest one.
void RoomFinder::fillWalls() {
    std::vector<uint32_t> points, next;
    for (uint32_t point = 0; point < grid_.size(); ++point)
        if (spaces_[point] != unknown) points.push_back(point);
    for (; !points.empty(); points.swap(next)) {
        next.clear();
        for (const uint32_t point : points) {
            for (const uint32_t stride : grid_.strides) {
                for (const uint32_t neighbour : {point + stride, point - stride}) {
                    if (neighbour >= grid_.size() || spaces_[neighbour] != unknown) continue;
                    spaces_[neighbour] = spaces_[point];
                    next.push_back(neighbour);
                }
            }
        }
    }
}

// They overlap by a step: who stands near a thin wall may be nearest to a point behind it.
void RoomFinder::collectBoxes() {
    std::vector<bool> isTaken(grid_.size());
    for (uint32_t first = 0; first < grid_.size(); ++first) {
        const uint32_t room = spaces_[first];
        if (isTaken[first] || room >= unknown) continue;
        const auto isFree = [&](uint32_t point) { return !isTaken[point] && spaces_[point] == room; };
        const auto at = grid_.coordinatesOf(first);
        std::array<uint32_t, 3> size = {1, 1, 1};
        for (int axis = 0; axis < 3; ++axis) {
            std::array<uint32_t, 3> slice = size;
            slice[axis] = 1;
            while (at[axis] + size[axis] < grid_.counts[axis] &&
                   grid_.visitBox(first + size[axis] * grid_.strides[axis], slice, isFree))
                ++size[axis];
        }
        uint32_t last = first;
        grid_.visitBox(first, size, [&](uint32_t point) { return isTaken[last = point] = true; });
        const CVector3 margin = CVector3{1, 1, 1} * grid_.step;
        plan.spaces.push_back({room, aabbFromBounds({grid_.placeOf(first) - margin, grid_.placeOf(last) + margin})});
    }
}

void RoomFinder::assignFaces() {
    std::ranges::sort(looks_);
    auto first = looks_.begin();
    for (uint32_t face = 0; face < build_.levelFaceCount + build_.outFaceCount; ++face) {
        const auto last = std::find_if(first, looks_.end(), [&](const Look& look) { return look.face != face; });
        build_.faceSectors[face] = findRoomOf(face, {first, last});
        first = last;
    }
}

uint32_t RoomFinder::findRoomOf(uint32_t face, std::span<const Look> looks) const {
    if (looks.empty()) {  // a small one
        const Corners corners = cornersOf(face);
        const CVector3 before = (corners[0] + corners[1] + corners[2]) / 3 + normalOf(corners) * grid_.step;
        const uint32_t room = spaces_[grid_.pointAt(before)];
        return room < unknown ? room : plan.findNearestRoom(before);
    }
    std::map<uint32_t, std::pair<uint32_t, CBounds3D>> parts;  // in each room: how much, and where
    for (const Look& look : looks) {
        const CVector3 place = grid_.placeOf(look.point);
        auto& [count, bounds] = parts.try_emplace(spaces_[look.point], 0, CBounds3D{place, place}).first->second;
        ++count;
        bounds = {minimum(bounds.min, place), maximum(bounds.max, place)};
    }
    const auto& [room, main] = *std::ranges::max_element(parts, {}, [](const auto& part) { return part.second.first; });
    for (const Look& look : looks) {
        const CVector3 place = grid_.placeOf(look.point);
        const CVector3 away = absolute(place - maximum(main.second.min, minimum(place, main.second.max)));
        if (std::max({away.x, away.y, away.z}) > wallThickness + grid_.step)  // a roof has corners
            throw RoomFault("a face reaches from one room into another: cut it where the portal is", place);
    }
    return room;
}

}  // namespace

RoomPlan findRooms(const engine::SectorBuild& build) {
    if (build.portalCount + build.outFaceCount > 0) {
        RoomFinder finder(build);
        if (finder.plan.roomCount > 0) return std::move(finder.plan);
    }
    std::fill_n(build.faceSectors, size_t{build.levelFaceCount} + build.outFaceCount, 0);
    return RoomPlan::single(aabbFromBounds(boundsOf(build)));
}

}  // namespace host
