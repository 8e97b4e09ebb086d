/*
 * Works out the faces of shapes, with normals and texture coordinates, and hands them to a
 * MeshBuilder. For a sweep, makeLines() gives the lines of the flat profile, makeSegments() the
 * directions across each piece of the path, and addSwept() spans faces between the two. A loft
 * lays its rings across a path made the same way and then takes mean normals over the whole grid.
 * Turned shapes need only makeLines(), while boxes and slabs are built straight from their
 * corners. Neighbouring lines or segments that meet at less than 40 degrees share their normals,
 * and others keep an edge.
 */
#include "shapes.h"

#include "foundation/math.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <stdexcept>

namespace shapes {

namespace {

constexpr float pi = std::numbers::pi_v<float>;

// Surfaces that meet at less than this go over into each other; more is an edge.
const float smoothCosine = std::cos(40 * pi / 180);

// The vector must not be zero. makeLines() sees to that by refusing a point that follows itself.
CVector2 unit(const CVector2& v) {
    return v / std::sqrt(dot(v, v));
}

// The lines of a profile with the normals at both of their ends. The area that its points go around lies behind it.
struct ProfileLine {
    CVector2 from, to;
    CVector2 fromNormal, toNormal;
    float fromLength, toLength;  // along the profile
};
// A line's normal is its way turned a quarter to the right, times side: a line that leads up, 0 1,
// gets 1 0 with a side of 1, and -1 0 with a side of -1.
std::vector<ProfileLine> makeLines(std::span<const CVector2> points, bool isSolid, float side) {
    std::vector<ProfileLine> lines;
    float length = 0;
    // A solid profile also has a line from its last point back to its first.
    const size_t count = isSolid ? points.size() : points.size() - 1;
    for (size_t i = 0; i < count; ++i) {
        const CVector2 from = points[i], to = points[(i + 1) % points.size()], way = to - from;
        if (way == CVector2()) throw std::runtime_error("a profile has a point twice");
        const CVector2 normal = unit(CVector2{way.y, -way.x} * side);
        const float end = length + std::sqrt(dot(way, way));
        lines.push_back({from, to, normal, normal, length, end});
        length = end;
    }
    // Corners are softened in a second pass, when all lines are known. The flat normals are worked
    // out again from the points, because those in the lines may already be means from another
    // corner. A bend of 30 degrees has a cosine of 0.87, above 0.77, and is smoothed; one of 45
    // degrees has 0.71 and stays an edge. The first line of an open profile has none before it, so
    // the loop starts at 1 there.
    for (size_t i = isSolid ? 0 : 1; i < lines.size(); ++i) {
        ProfileLine &line = lines[i], &before = lines[(i + lines.size() - 1) % lines.size()];
        const CVector2 normal = unit(CVector2{line.to.y - line.from.y, line.from.x - line.to.x} * side);
        const CVector2 other = unit(CVector2{before.to.y - before.from.y, before.from.x - before.to.x} * side);
        if (dot(normal, other) > smoothCosine) line.fromNormal = before.toNormal = unit(normal + other);
    }
    return lines;
}

// 1 for points that go around their area against the clock, else -1.
float sideOf(std::span<const CVector2> points) {
    // Adds up twice the area with its sign: the square 0 0, 1 0, 1 1, 0 1 gives 2, and the same
    // points backwards give -2. Open profiles are measured as if they were closed, and an area of
    // 0, as two points have, counts as 1.
    float area = 0;
    for (size_t i = 0; i < points.size(); ++i) {
        const CVector2 &a = points[i], &b = points[(i + 1) % points.size()];
        area += a.x * b.y - b.x * a.y;
    }
    return area < 0 ? -1.0f : 1.0f;
}

// How a profile stands at an end of a segment of its path: there it is cut so that neighbours meet.
struct Station {
    CVector3 place, right, up;
    float length;           // of the way there
    bool goesOver = false;  // into the next segment, without an edge
};
struct Segment {
    Station begin, end;
    // Of length 1 and across this segment alone, while those of its stations are slanted and
    // stretched where it meets a neighbour.
    CVector3 right, up;
};

// To the right of a path that stands upright here is what is to the right of it elsewhere.
CVector3 findRight(std::span<const CVector3> path, size_t segment) {
    // The way turned a quarter in plan: a way of 0 0 1 has 1 0 0 on its right. What is left of its
    // length tells how level the way is, and below 0.01 it is within about 0.6 degrees of upright.
    const auto rightOf = [&](size_t i) {
        const CVector3 way = path[i + 1] - path[i];
        return CVector3{way.z, 0, -way.x} / length(way);
    };
    const auto isUpright = [&](size_t i) { return length(rightOf(i)) < 0.01f; };
    // An upright segment borrows from the next one that is not upright, and if none follows, from
    // the nearest one towards the beginning. A path that is upright all along takes 1 0 0.
    size_t i = segment;
    while (i + 2 < path.size() && isUpright(i)) ++i;
    while (i > 0 && isUpright(i)) --i;
    return isUpright(i) ? CVector3{1, 0, 0} : normalizeVector3(rightOf(i));
}

// To the right of a body's way: to the east, as long as it does not lead there.
CVector3 findSide(std::span<const CVector3> path, size_t segment) {
    // Above 0.95 the way is within about 18 degrees of east or west. What remains of 1 0 0 without
    // its part along the way shrinks towards nothing there and would no longer give a steady
    // direction.
    const CVector3 way = normalizeVector3(path[segment + 1] - path[segment]);
    return std::abs(way.x) > 0.95f ? findRight(path, segment) : normalizeVector3(CVector3{1, 0, 0} - way * way.x);
}

// The parameter hides the function of the same name: addSwept() passes findRight, but layRings()
// passes findSide.
std::vector<Segment> makeSegments(const Sweep& sweep, CVector3 (*findRight)(std::span<const CVector3>, size_t)) {
    std::vector<CVector3> path = sweep.path;
    // The path then has as many segments as points. Its own list must not repeat the first point,
    // as that would make a segment without length.
    if (sweep.isClosed) path.push_back(path.front());
    std::vector<Segment> segments;
    float way = 0;
    for (size_t i = 0; i + 1 < path.size(); ++i) {
        CVector3 right = findRight(path, i);
        // The right of the segment before is turned just as far as the way turns, and the new
        // right is flipped if it points against that. A path that leads along 0 0 1, then up, then
        // back along 0 0 -1 would find 1 0 0, -1 0 0 and -1 0 0; the flip makes all three 1 0 0.
        // Without it the profile would be twisted by half a turn between two segments.
        if (i > 0) {  // where a path turns over, its right stays where it was
            const CVector3 &before = segments.back().right, wayBefore = normalizeVector3(path[i] - path[i - 1]);
            const CVector3 wayHere = normalizeVector3(path[i + 1] - path[i]);
            const CVector3 turned =
                before - (wayBefore + wayHere) * (dot(before, wayHere) / (1 + dot(wayBefore, wayHere)));
            if (dot(turned, right) < 0) right = -right;
        }
        const CVector3 up = normalizeVector3(cross(path[i + 1] - path[i], right));
        const float end = way + length(path[i + 1] - path[i]);
        segments.push_back({{path[i], right, up, way}, {path[i + 1], right, up, end}, right, up});
        way = end;
    }
    // On a closed path the first segment also meets the last one. On an open path the two outer
    // stations stay square to their segments.
    for (size_t i = sweep.isClosed ? 0 : 1; i < segments.size(); ++i) {
        Segment &before = segments[(i + segments.size() - 1) % segments.size()], &next = segments[i];
        // Since up was made from the way and the right, right cross up leads along the way again:
        // 1 0 0 and 0 1 0 give 0 0 1.
        const CVector3 wayBefore = cross(before.right, before.up), wayNext = cross(next.right, next.up);
        before.end.goesOver = next.begin.goesOver = dot(wayBefore, wayNext) > smoothCosine;
        // The sum is divided so that it gets longer the sharper the corner is, which keeps the
        // profile's full width on both sides of the slanted cut. Rights of 1 0 0 and 0 0 1 give 1
        // 0 1, about 1.41 long; two equal ones give themselves.
        before.end.right = next.begin.right = (before.right + next.right) / (1 + dot(before.right, next.right));
        before.end.up = next.begin.up = (before.up + next.up) / (1 + dot(before.up, next.up));
    }
    return segments;
}

bool isRound(const Loft& loft) {
    return loft.to - loft.from >= 360;
}

// Between the rings: a row for each of them. Where one closes, its first place is there again as its last.
struct Skin {
    Vertex& at(size_t row, size_t column) { return vertices[row * columns + column]; }

    size_t columns;
    std::vector<Vertex> vertices;
    CVector3 wayAtBegin, wayAtEnd;
};

Skin layRings(const Loft& loft) {
    Sweep path;
    float widest = 0;
    for (const Loft::Ring& ring : loft.rings) {
        path.path.push_back(ring.at);
        // The size of a ring is measured from its middle, so 1 makes it 2 wide. The widest one
        // sets the texture's width for all rows, so that its columns stay in line from ring to
        // ring.
        widest = std::max({widest, ring.size.x, ring.size.y});
    }
    if (path.path.size() < 2) throw std::runtime_error("a skin needs two rings or more");
    const std::vector<Segment> segments = makeSegments(path, findSide);
    Skin skin = {.columns = loft.sides + size_t{1},
                 .vertices = {},
                 .wayAtBegin = cross(segments.front().right, segments.front().up),
                 .wayAtEnd = cross(segments.back().right, segments.back().up)};
    for (size_t row = 0; row < loft.rings.size(); ++row) {
        const Loft::Ring& ring = loft.rings[row];
        // There is one segment less than there are rings, so the last ring stands at the end of
        // the last segment.
        const Station& station = row < segments.size() ? segments[row].begin : segments.back().end;
        for (size_t column = 0; column < skin.columns; ++column) {
            const float part = static_cast<float>(column) / static_cast<float>(loft.sides);
            const float angle = (loft.from + (loft.to - loft.from) * part) * pi / 180;
            // A depth of 0.1 lets the size swing between 0.9 and 1.1 of the ring's, as often in a
            // full turn as there are folds. Without folds the cosine is 1 throughout, and the same
            // depth just makes the ring 1.1 times as large.
            const CVector2 size = ring.size * (1 + ring.depth * std::cos(static_cast<float>(loft.folds) * angle));
            skin.vertices.push_back(
                {station.place + station.right * (size.x * std::sin(angle)) + station.up * (size.y * std::cos(angle)),
                 {},
                 {part * 2 * pi * widest, -station.length}});
        }
    }
    return skin;
}

// Each place gets the mean normal of the faces around it.
void smooth(Skin& skin, const Loft& loft) {
    for (size_t row = 0; row + 1 < loft.rings.size(); ++row)
        for (size_t column = 0; column < loft.sides; ++column) {
            Vertex &a = skin.at(row, column), &b = skin.at(row, column + 1), &c = skin.at(row + 1, column + 1),
                   &d = skin.at(row + 1, column);
            // The cross product of the diagonals is twice as long as the face is large, so larger
            // faces count for more in the mean. It also holds where one side shrinks to a point,
            // as at a tip.
            const CVector3 out = cross(d.position - b.position, c.position - a.position);
            for (Vertex* const corner : {&a, &b, &c, &d}) corner->normal += loft.showsInside ? -out : out;
        }
    for (size_t row = 0; row < loft.rings.size(); ++row) {
        Vertex &first = skin.at(row, 0), &last = skin.at(row, loft.sides);
        // Both ends of a closed ring are one place, kept twice for the texture, and each has met
        // only the faces on its own side. They are added up before they get a length of 1, or a
        // seam would show.
        if (isRound(loft)) first.normal = last.normal = first.normal + last.normal;
        for (size_t column = 0; column < skin.columns; ++column)
            skin.at(row, column).normal = normalizeVector3(skin.at(row, column).normal);
    }
}

}  // namespace

void addBox(MeshBuilder& builder, const CBounds3D& box, float soft) {
    const CVector3 size = box.max - box.min;
    // At 0.45 of the shortest side, a tenth of it stays flat between two soft edges and the inner
    // corners can't pass each other: a board 0.02 thick with a soft of 0.05 gets 0.009.
    const float radius = std::min(soft, std::min({size.x, size.y, size.z}) * 0.45f);
    const CVector3 inner[] = {box.min + CVector3{radius, radius, radius}, box.max - CVector3{radius, radius, radius}};
    const auto normalOf = [](size_t axis, int side) {
        CVector3 normal;
        normal[axis] = side ? 1.0f : -1.0f;
        return normal;
    };
    // Wood grows along a beam: textures run down a picture, and along whatever is long.
    const size_t longest = size.x > 2 * std::max(size.y, size.z) ? 0 : size.z > 2 * std::max(size.x, size.y) ? 2 : 1;
    // Swaps the two coordinates on faces where the picture would run across the beam: along x
    // these are all but its ends, along z those that face along x. A box counts as long only if it
    // is more than twice as long as it is wide in both other directions.
    const auto textureAt = [&](const CVector3& place, size_t axis, int side) {
        const CVector2 uv = layTexture(place, normalOf(axis, side));
        const bool runsAcross = longest == 0 ? axis != 0 : longest == 2 && axis == 0;
        return runsAcross ? CVector2{uv.y, uv.x} : uv;
    };
    // For each axis, sides tells which end is meant. The corner lies on the surface along the
    // given axis and is drawn in by the radius along the others, so a corner of the box becomes
    // three places. In a box from 0 to 1 with a radius of 0.1, the upper one for axis 0 is 1 0.9
    // 0.9.
    const auto cornerOf = [&](const std::array<int, 3>& sides, size_t axis) {
        CVector3 corner;
        for (size_t i = 0; i < 3; ++i) corner[i] = i == axis ? (sides[i] ? box.max : box.min)[i] : inner[sides[i]][i];
        return corner;
    };
    for (size_t axis = 0; axis < 3; ++axis) {
        const size_t u = (axis + 1) % 3, v = (axis + 2) % 3;
        for (const int side : {0, 1}) {
            std::vector<Vertex> corners;
            for (const auto& [a, b] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
                std::array<int, 3> sides = {};
                sides[axis] = side, sides[u] = a, sides[v] = b;
                const CVector3 place = cornerOf(sides, axis);
                corners.push_back({place, normalOf(axis, side), textureAt(place, axis, side)});
            }
            builder.addFace(corners);
        }
        if (radius <= 0) continue;
        // The four edges along this axis.
        for (const auto& [a, b] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
            std::array<int, 3> sides = {};
            sides[u] = a, sides[v] = b;
            const CVector3 first = normalOf(u, a), second = normalOf(v, b);
            std::vector<Vertex> corners;
            // One flat face fills the gap between two sides of the box. Each of its corners has
            // the normal of the side it touches, so light goes over from one to the other as on a
            // round edge.
            for (const auto& [end, face] : {std::pair{0, u}, {1, u}, {1, v}, {0, v}}) {
                sides[axis] = end;
                const CVector3 place = cornerOf(sides, face);
                corners.push_back({place, face == u ? first : second, textureAt(place, u, a)});
            }
            builder.addFace(corners);
        }
    }
    if (radius <= 0) return;
    for (int corner = 0; corner < 8; ++corner) {
        // The bits of the number are the three ends: 5 is 101 and gives 1, 0, 1. The small
        // triangle here closes the hole that three soft edges leave.
        const std::array<int, 3> sides = {corner & 1, corner >> 1 & 1, corner >> 2};
        std::vector<Vertex> corners;
        for (size_t axis = 0; axis < 3; ++axis) {
            const CVector3 place = cornerOf(sides, axis);
            corners.push_back({place, normalOf(axis, sides[axis]), textureAt(place, 0, sides[0])});
        }
        builder.addFace(corners);
    }
}

void addTurned(MeshBuilder& builder, std::span<const CVector2> profile, uint32_t sides) {
    float widest = 0;
    for (const CVector2& point : profile) widest = std::max(widest, point.x);
    const float around = 2 * pi * widest;
    // Seen along with the axis on its left, a profile from below has its outside on the right.
    for (const ProfileLine& line : makeLines(profile, false, 1)) {
        for (uint32_t side = 0; side < sides; ++side) {
            const auto vertex = [&](const CVector2& point, const CVector2& normal, float length, uint32_t at) {
                // The last side ends at part 1 and not at 0 again, though that is the same place:
                // the texture goes on to its full width and does not run backwards over that side.
                const float part = static_cast<float>(at) / static_cast<float>(sides), angle = 2 * pi * part;
                const CVector3 out = {std::sin(angle), 0, std::cos(angle)};
                return Vertex{out * point.x + CVector3{0, point.y, 0},
                              out * normal.x + CVector3{0, normal.y, 0},
                              {part * around, -length}};
            };
            const Vertex corners[] = {vertex(line.from, line.fromNormal, line.fromLength, side),
                                      vertex(line.from, line.fromNormal, line.fromLength, side + 1),
                                      vertex(line.to, line.toNormal, line.toLength, side + 1),
                                      vertex(line.to, line.toNormal, line.toLength, side)};
            builder.addFace(corners);
        }
    }
}

void addSwept(MeshBuilder& builder, const Sweep& sweep) {
    if (sweep.profile.size() < 2 || sweep.path.size() < 2) throw std::runtime_error("a profile or a path is too short");
    const std::vector<ProfileLine> lines = makeLines(sweep.profile, sweep.isSolid, sideOf(sweep.profile));
    const std::vector<Segment> segments = makeSegments(sweep, findRight);
    const auto placeOf = [](const Station& at, const CVector2& point) {
        return at.place + at.right * point.x + at.up * point.y;
    };
    for (const Segment& segment : segments) {
        const auto vertex = [&](const Station& at, const CVector2& point, const CVector2& normal, float length) {
            // Only normals choose between the two: shared with the neighbour where the path goes
            // over, the segment's own at an edge. Places use the station in both cases, so that no
            // gap opens at a corner.
            const CVector3 &x = at.goesOver ? at.right : segment.right, &y = at.goesOver ? at.up : segment.up;
            return Vertex{placeOf(at, point), normalizeVector3(x * normal.x + y * normal.y), {length, at.length}};
        };
        for (const ProfileLine& line : lines) {
            const Vertex corners[] = {vertex(segment.begin, line.from, line.fromNormal, line.fromLength),
                                      vertex(segment.end, line.from, line.fromNormal, line.fromLength),
                                      vertex(segment.end, line.to, line.toNormal, line.toLength),
                                      vertex(segment.begin, line.to, line.toNormal, line.toLength)};
            builder.addFace(corners);
        }
    }
    // A closed path has no ends, and two points enclose nothing. From three points on, the ends
    // are filled whether or not the profile is solid.
    if (sweep.isClosed || sweep.profile.size() < 3) return;
    // The ends face away from the path: against its way at the beginning, along it at the end.
    for (const auto& [at, side] : {std::pair{segments.front().begin, -1.0f}, {segments.back().end, 1.0f}}) {
        std::vector<CVector3> outline;
        for (const CVector2& point : sweep.profile) outline.push_back(placeOf(at, point));
        builder.addOutline(outline, cross(at.right, at.up) * side);
    }
}

void addLofted(MeshBuilder& builder, const Loft& loft) {
    Skin skin = layRings(loft);
    smooth(skin, loft);
    for (size_t row = 0; row + 1 < loft.rings.size(); ++row)
        for (size_t column = 0; column < loft.sides; ++column) {
            const Vertex corners[] = {skin.at(row, column), skin.at(row, column + 1), skin.at(row + 1, column + 1),
                                      skin.at(row + 1, column)};
            builder.addFace(corners);
        }
    if (!loft.showsEnds) return;
    for (const auto& [row, normal] : {std::pair{size_t{0}, -skin.wayAtBegin}, {loft.rings.size() - 1, skin.wayAtEnd}}) {
        std::vector<CVector3> outline;
        // The last column of a closed ring is its first place again and would put one point into
        // the outline twice: 12 sides have 13 columns but give 12 points. An open arc keeps them
        // all.
        for (size_t column = 0; column < skin.columns - (isRound(loft) ? 1 : 0); ++column)
            outline.push_back(skin.at(row, column).position);
        builder.addOutline(outline, normal);
    }
}

void addSlab(MeshBuilder& builder, std::span<const CVector3> corners, float thickness) {
    if (corners.size() < 3) throw std::runtime_error("a slab has three corners or more");
    CVector3 front;
    // Adds up the triangles that fan out from the first corner. Those that fold back in a hollow
    // outline count against the others, so the sum still points to the right side. Corners 0 0 0,
    // 1 0 0, 1 1 0 give a front of 0 0 1: they go against the clock as seen from there.
    for (size_t i = 2; i < corners.size(); ++i) front += cross(corners[i - 1] - corners[0], corners[i] - corners[0]);
    front = normalizeVector3(front);
    // The corners describe the front, and the body lies behind it. With a thickness of 0 only that
    // front is made.
    const CVector3 depth = front * -thickness;
    std::vector<CVector3> back;
    for (const CVector3& corner : corners) back.push_back(corner + depth);
    builder.addOutline(corners, front);
    if (thickness == 0) return;
    builder.addOutline(back, -front);
    for (size_t i = 0; i < corners.size(); ++i) {
        const size_t next = (i + 1) % corners.size();
        const CVector3 side[] = {corners[i], corners[next], back[next], back[i]};
        // Points out of the slab as long as the front comes from the same order of corners: an
        // edge along 1 0 0 with the front 0 0 1 gives 0 -1 0.
        builder.addFlatFace(side, normalizeVector3(cross(corners[next] - corners[i], front)));
    }
}

std::vector<CVector2> makeArch(float width, float rise, uint32_t segments) {
    std::vector<CVector2> points;
    if (rise <= 0) return {{0, 0}, {width, 0}};
    const float half = width / 2;
    if (rise <= half) {  // one arc
        // The circle goes through both feet and the top: a width of 2 and a rise of 0.5 give a
        // radius of 1.25. The angle runs from -opening to opening, and at both ends the height
        // comes to 0.
        const float radius = (half * half + rise * rise) / (2 * rise), opening = std::asin(half / radius);
        for (uint32_t i = 0; i <= segments; ++i) {
            const float angle = opening * (2 * static_cast<float>(i) / static_cast<float>(segments) - 1);
            points.push_back({half + radius * std::sin(angle), rise - radius + radius * std::cos(angle)});
        }
        return points;
    }
    // Each arc has its middle at the height of the feet, so it leaves its foot upright, and both
    // meet in a point at the top. A width of 2 and a rise of 1.5 give a radius of 1.625, and the
    // left arc ends at 1 1.5.
    const float radius = (half * half + rise * rise) / width;  // two, which begin upright
    const float opening = std::asin(rise / radius);
    // Rounded up, as both halves get the same number: 5 segments become 3 on each side, 6 in all.
    const uint32_t steps = (segments + 1) / 2;
    for (uint32_t i = 0; i <= steps; ++i) {
        const float angle = opening * static_cast<float>(i) / static_cast<float>(steps);
        points.push_back({radius - radius * std::cos(angle), radius * std::sin(angle)});
    }
    // Mirrors the left half from the top down. It starts one before the last point, or the top
    // would be there twice and leave a segment of the path without length.
    for (uint32_t i = steps; i-- > 0;) points.push_back({width - points[i].x, points[i].y});
    return points;
}

}  // namespace shapes
