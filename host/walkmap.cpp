/*
 * Works out where a person can walk in a level, as a grid of squares that hold a floor height or
 * `blocked`, and moves people over it. Building sorts the triangles into the squares they cross,
 * spreads out from the start over floors within a step of each other, blocks what is too near to a
 * wall, and spreads out again over what is left. The result can be saved and read back without the
 * triangles. `walk`, `heightAt` and `findFloor` use nothing but the grid.
 */
#include "host/walkmap.h"

#include "foundation/binarystreams.h"
#include "foundation/errors.h"
#include "foundation/math.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <deque>
#include <stdexcept>

namespace host {

namespace {

// Of people, in metres.
constexpr float step = 0.36f, size = 1.75f, girth = 0.28f;
// Equals a slope of about 45 degrees: at exactly 45 the normal's height is 0.707, which still is a
// floor.
constexpr float steepest = 0.7f;  // the height of a floor's normal

constexpr float border = 1e-4f;  // of a square: walls that stand just there belong to both sides

constexpr float centimetres = 100;
// 36 + 1 centimetres. Heights are rounded one by one, so a step that was allowed may come out a
// little higher.
constexpr auto highestStep = static_cast<int>(step * centimetres) + 1;  // as heights are rounded

// What lies over a square.
struct Column {
    // The range of heights that a wall, a steep slope or the underside of something takes up over
    // the square.
    struct Solid {
        float low, high;
    };
    std::vector<float> floors;
    std::vector<Solid> solids;
};

// The part of a polygon on one side of a line across an axis.
void cut(std::vector<CVector3>& polygon, size_t axis, float limit, float side) {
    // Keeps what lies above the limit if `side` is 1, and below it if it is -1. An empty polygon
    // stays empty.
    std::vector<CVector3> rest;
    for (size_t i = 0; i < polygon.size(); ++i) {
        const CVector3 &a = polygon[i], &b = polygon[(i + 1) % polygon.size()];
        const float fromA = (a[axis] - limit) * side, fromB = (b[axis] - limit) * side;
        if (fromA >= 0) rest.push_back(a);
        // The edge crosses the line, so the crossing becomes a corner: with 1 and -3 it lies a
        // quarter of the way from a to b. A corner right on the line gives a product of 0 and is
        // not added twice.
        if (fromA * fromB < 0) rest.push_back(a + (b - a) * (fromA / (fromA - fromB)));
    }
    polygon = std::move(rest);
}

}  // namespace

WalkMap::WalkMap(std::span<const CVector3> triangles, const Area& area) : square_(area.square) {
    const CVector3 low = minimum(area.from, area.to), high = maximum(area.from, area.to);
    // The middle of the first square, not its corner; `isFree`, `heightAt` and `findFloor` count
    // from there.
    corner_ = low + CVector3{square_ / 2, 0, square_ / 2};
    // A remainder at the far side is dropped: 10.3 metres in squares of 0.25 make 41 columns.
    columns_ = truncToInt((high.x - low.x) / square_);
    rows_ = truncToInt((high.z - low.z) / square_);
    // `walkFrom` enters blocked squares only, so all have to start that way.
    heights_.assign(static_cast<size_t>(columns_) * rows_, blocked);

    std::vector<Column> columns(heights_.size());
    for (size_t i = 0; i + 2 < triangles.size(); i += 3) {
        const std::span corners = triangles.subspan(i, 3);
        // The order of the corners matters: a floor's normal must point up. Faces that look down
        // have a negative height here and count as solid, which makes ceilings obstacles.
        const CVector3 normal = normalizeVector3(cross(corners[1] - corners[0], corners[2] - corners[0]));
        const CVector3 from = minimum(minimum(corners[0], corners[1]), corners[2]) - low - CVector3{border, 0, border};
        const CVector3 to = maximum(maximum(corners[0], corners[1]), corners[2]) - low + CVector3{border, 0, border};
        for (int32_t row = std::max(0, truncToInt(from.z / square_)); row < rows_ && row * square_ <= to.z; ++row) {
            // Cut to the row once, then copied and cut to each column, so that the cuts along z
            // are not repeated for every square.
            std::vector<CVector3> strip(corners.begin(), corners.end());
            cut(strip, 2, low.z + static_cast<float>(row) * square_ - border, 1);
            cut(strip, 2, low.z + static_cast<float>(row + 1) * square_ + border, -1);
            const int32_t first = std::max(0, truncToInt(from.x / square_));
            for (int32_t column = first; column < columns_ && column * square_ <= to.x; ++column) {
                std::vector<CVector3> part = strip;
                cut(part, 0, low.x + static_cast<float>(column) * square_ - border, 1);
                cut(part, 0, low.x + static_cast<float>(column + 1) * square_ + border, -1);
                // The loops run over the rectangle around the triangle, and a slanted one misses
                // some of its squares.
                if (part.empty()) continue;
                const auto [least, most] = std::ranges::minmax(part, {}, &CVector3::y);
                Column& here = columns[static_cast<size_t>(row) * columns_ + column];
                const auto [left, right] = std::ranges::minmax(part, {}, &CVector3::x);
                const auto [near, far] = std::ranges::minmax(part, {}, &CVector3::z);
                // Because of `border`, a floor that ends at a line leaves a sliver in the next
                // square, which must not become floor there. Steep faces are kept however thin, as
                // an upright wall has no width.
                const bool isEdge = right.x - left.x < 0.001f || far.z - near.z < 0.001f;  // only touches the square
                if (normal.y > steepest && !isEdge)
                    here.floors.push_back(most.y);
                else if (normal.y <= steepest)
                    here.solids.push_back({least.y, most.y});
            }
        }
    }

    // Floors that lie above each other are ceilings, too.
    const auto findFloor = [&](int32_t column, int32_t row, float height) {
        const Column& here = columns[static_cast<size_t>(row) * columns_ + column];
        // Takes the highest floor within a step: from 1.0, with floors at 0.9, 1.2 and 2.0, it is
        // 1.2. Without any, the infinity fails the test against `low.y`, and the square is
        // blocked.
        float best = -INFINITY;
        for (const float floor : here.floors)
            if (std::abs(floor - height) <= step) best = std::max(best, floor);
        // Whatever ends within a step above the floor can be stepped over, and whatever starts
        // above the head is passed below. Over a floor at 0, a board from 0.7 to 0.8 is in the
        // way, a sill up to 0.2 or a lamp from 2.0 is not.
        const auto isInTheWay = [&](float from, float to) { return to > best + step && from < best + size; };
        const bool isFree =
            best > low.y && best < high.y &&
            std::ranges::none_of(here.solids, [&](const auto& solid) { return isInTheWay(solid.low, solid.high); }) &&
            std::ranges::none_of(here.floors, [&](float floor) { return isInTheWay(floor, floor); });
        return isFree ? static_cast<int16_t>(std::lround(best * centimetres)) : blocked;
    };
    // No diagonals, so that the way never slips between two blocked squares that meet at a corner.
    constexpr std::array<std::array<int32_t, 2>, 4> ways = {{{1, 0}, {-1, 0}, {0, 1}, {0, -1}}};
    // Spreads from square to square, with `floorAt` deciding on the height. The first height found
    // for a square stays; a blocked one may be tried again from another neighbour, whose height
    // may suit it better.
    const auto walkFrom = [&](const CVector3& start, const auto& floorAt) {
        std::deque<std::array<int32_t, 2>> edge;
        const auto enter = [&](int32_t column, int32_t row, float height) {
            if (column < 0 || row < 0 || column >= columns_ || row >= rows_ || at(column, row) != blocked) return;
            at(column, row) = floorAt(column, row, height);
            if (at(column, row) != blocked) edge.push_back({column, row});
        };
        enter(truncToInt((start.x - low.x) / square_), truncToInt((start.z - low.z) / square_), start.y);
        while (!edge.empty()) {
            const auto [column, row] = edge.front();
            edge.pop_front();
            // The neighbour's floor is sought from the height of this square, not of the start,
            // and so stairs are climbed step by step.
            for (const auto& [x, z] : ways) enter(column + x, row + z, at(column, row) / centimetres);
        }
    };
    walkFrom(area.start, findFloor);

    // Two ways can lead to neighbours of which one lies far above the other, as on a terrace and below it. Up there it
    // is like any other edge, and below like a wall.
    const WalkMap& map = *this;
    // Blocks the lower square of the two: with 0 beside 300, the difference is 300 as seen from 0,
    // but -300 as seen from above.
    for (int32_t row = 0; row < rows_; ++row)
        for (int32_t column = 0; column < columns_; ++column)
            for (const auto& [x, z] : ways)
                if (map.at(column + x, row + z) - map.at(column, row) > highestStep) at(column, row) = blocked;

    // People are not thin.
    const WalkMap thin = *this;
    // Rounded up so that no square within `girth` is missed; the distance below sorts out the
    // rest. With squares of 0.1 this is 3: a wall 2 and 1 squares away is at 0.22 and blocks, one
    // 3 away is at 0.3 and doesn't. The test reads the copy, since walls would otherwise grow
    // again from squares that were just blocked.
    const int32_t reach = truncToInt(std::ceil(girth / square_));
    for (int32_t row = 0; row < rows_; ++row)
        for (int32_t column = 0; column < columns_; ++column)
            for (int32_t z = -reach; z <= reach; ++z)
                for (int32_t x = -reach; x <= reach; ++x) {
                    const float distance = square_ * std::sqrt(static_cast<float>(x * x + z * z));
                    if (distance <= girth && thin.at(column + x, row + z) == blocked) at(column, row) = blocked;
                }

    // Parts between edges, as on a hedge, are out of reach now.
    const WalkMap parted = *this;
    std::ranges::fill(heights_, blocked);
    // The start itself may be too near to a wall by now, so this begins at the nearest square
    // left. Heights come from the copy and are not sought anew.
    walkFrom(parted.findFloor(area.start), [&](int32_t column, int32_t row, float) { return parted.at(column, row); });
    if (std::ranges::count(heights_, blocked) == std::ssize(heights_))
        throw std::runtime_error("nobody can walk from the start: it must lie on a floor, away from walls");
}

//      12 the middle of the first square
//      4  its side
//      8  numbers of columns and rows
//         a height for each, 2 bytes
WalkMap::WalkMap(IReadStream& stream) {
    CStreamReader reader(stream);
    corner_ = reader.readValue<CVector3>();
    square_ = reader.readValue<float>();
    columns_ = reader.readValue<int32_t>();
    rows_ = reader.readValue<int32_t>();
    constexpr int32_t mostSquares = 1 << 15;  // along a side
    constexpr float leastSquare = 0.01f;      // a way is walked square by square
    // The sum is finite only if all of its parts are. This must hold before anything is divided by
    // the side.
    if (!std::isfinite(corner_.x + corner_.y + corner_.z + square_) || square_ < leastSquare) throw read_error();
    // Keeps the product below within 2^30, which fits into 32 bits.
    if (columns_ < 0 || rows_ < 0 || columns_ > mostSquares || rows_ > mostSquares) throw read_error();
    heights_ = reader.readArray<int16_t>(static_cast<uint32_t>(columns_) * static_cast<uint32_t>(rows_));
}

// In the order in which the constructor from a stream reads.
void WalkMap::save(IWOStream& stream) const {
    CSStreamWriter writer(stream);
    writer.writeValue<CVector3>(corner_);
    writer.writeValue<float>(square_);
    writer.writeValue<int32_t>(columns_);
    writer.writeValue<int32_t>(rows_);
    writer.writeArray(heights_);
}

// Rounds to the nearest middle, which is the square around the place. Its height plays no part.
bool WalkMap::isFree(const CVector3& place) const {
    return at(static_cast<int32_t>(std::lround((place.x - corner_.x) / square_)),
              static_cast<int32_t>(std::lround((place.z - corner_.z) / square_))) != blocked;
}

// Between the middles of the four squares around it, as far as they are free.
float WalkMap::heightAt(const CVector3& place) const {
    const float x = (place.x - corner_.x) / square_, z = (place.z - corner_.z) / square_;
    // Rounded down rather than towards zero: a place before the first middle has its left
    // neighbour in column -1.
    const auto column = static_cast<int32_t>(std::floor(x)), row = static_cast<int32_t>(std::floor(z));
    float sum = 0, weights = 0;
    for (const int32_t right : {0, 1})
        for (const int32_t up : {0, 1}) {
            const int16_t height = at(column + right, row + up);
            // Left out of both sums, so that blocked squares don't drag the height down. A quarter
            // of the way from 100 to 120 gives 105; if the second one is blocked, 75 / 0.75 gives
            // 100.
            if (height == blocked) continue;
            const float weight = (1 - std::abs(x - static_cast<float>(column + right))) *
                                 (1 - std::abs(z - static_cast<float>(row + up)));
            sum += weight * height;
            weights += weight;
        }
    // With no free square around, the place keeps its height.
    return weights > 0 ? sum / weights / centimetres : place.y;
}

CVector3 WalkMap::walk(const CVector3& from, const CVector3& way) const {
    // No further at a time than half a square: nobody jumps over a wall.
    const auto count = std::max(1, truncToInt(std::ceil(2 * std::hypot(way.x, way.z) / square_)));
    const CVector3 part = way / static_cast<float>(count);
    CVector3 place = from;
    // Tries the whole part, then its share along x, then along z, which lets people slide along a
    // wall. If none is free the place stays, and the next part is tried from there.
    for (int32_t i = 0; i < count; ++i)
        for (const CVector3& attempt : {CVector3{part.x, 0, part.z}, {part.x, 0, 0}, {0, 0, part.z}}) {
            if (!isFree(place + attempt)) continue;
            place += attempt;
            break;
        }
    // Needed just once at the end, as `isFree` doesn't look at the height.
    place.y = heightAt(place);
    return place;
}

// Looks at all squares and measures in three dimensions, so a floor at the right height may win
// over one that is nearer on the map. Returns `near` itself if nothing is free.
CVector3 WalkMap::findFloor(const CVector3& near) const {
    CVector3 best = near;
    float nearest = INFINITY;
    for (int32_t row = 0; row < rows_; ++row)
        for (int32_t column = 0; column < columns_; ++column) {
            if (at(column, row) == blocked) continue;
            const CVector3 place = {corner_.x + static_cast<float>(column) * square_, at(column, row) / centimetres,
                                    corner_.z + static_cast<float>(row) * square_};
            const CVector3 away = place - near;
            if (const float distance = dot(away, away); distance < nearest) {
                nearest = distance;
                best = place;
            }
        }
    return best;
}

}  // namespace host
