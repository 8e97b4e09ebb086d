/*
 * Computes the colour and height of stone, plaster, slate, wood and gravel at one place of a
 * picture. The place goes through layers and noise for irregularities and, where a surface has
 * separate pieces, through a step that finds the piece it lies in: findStone for squared stones, a
 * grid of its own for slates, pebbles for gravel. That step yields an id, from which trait draws
 * what all places of a piece must share, such as its tint. Nothing is kept between calls, so
 * places can be computed in any order.
 */
#include "noise.h"
#include "surfaces.h"

#include <algorithm>
#include <array>

// What the abbey of data/world is built of.

namespace {

// A place within a course of squared stones: where it is in its stone, from the middle, and half of the stone's size.
// Lengths are in pictures.
struct Stone {
    CVector2 from, half;
    // The same for all places of one stone, even where it runs over the picture's edge, so
    // whatever is drawn from it is even across the stone.
    uint32_t id;
};

// Rows of different heights, with stones of different lengths.
template <size_t count>
Stone findStone(const CVector2& at, const std::array<float, count>& rows, int columns, uint32_t seed) {
    const float y = split(at.y).rest;
    // The heights in rows must add up to 1. The last row takes whatever remains, because the loop
    // stops at count - 1, so rounding in the sum can't lead past the end of the array. With the
    // rows of ashlar, y = 0.2 passes 0.080 and 0.152 and stops in row 2.
    size_t row = 0;
    float top = 0;
    while (row + 1 < count && y >= top + rows[row]) top += rows[row++];
    const auto number = static_cast<int32_t>(row);
    // The left joint of a column, moved by up to 0.31 of a mean stone to either side, so
    // neighbouring joints stay at least 0.38 apart and never change places. The random number
    // comes from the wrapped column but the position from the plain one: column -1 has the joint
    // of the last column, exactly one picture further left.
    const auto jointAt = [&](int32_t column) {
        const int32_t wrapped = (column % columns + columns) % columns;
        return (static_cast<float>(column) + 0.62f * (random(wrapped, number, seed) - 0.5f)) /
               static_cast<float>(columns);
    };
    const float x = split(at.x + random(number, 0, seed + 1)).rest;
    // A first guess, as if joints were evenly spaced. One step to either side is enough to correct
    // it: with 7 columns, x = 0.30 gives column 2, but if that joint has moved to 2.2 / 7, the
    // place belongs to column 1. The result can be -1 or columns, hence the wrapping in the id.
    auto column = split(x * static_cast<float>(columns)).whole;
    if (x < jointAt(column)) --column;
    if (x >= jointAt(column + 1)) ++column;
    const float left = jointAt(column), right = jointAt(column + 1);
    return {{x - (left + right) / 2, y - top - rows[row] / 2},
            {(right - left) / 2, rows[row] / 2},
            hash((column % columns + columns) % columns, number, 0, seed + 2)};
}

}  // namespace

// Limestone, honey and grey by turns, in courses with thin joints. The picture shows four metres.
Texel ashlar(const CVector2& at) {
    constexpr std::array rows = {0.080f, 0.072f, 0.088f, 0.066f, 0.078f, 0.084f, 0.070f,
                                 0.076f, 0.086f, 0.068f, 0.080f, 0.074f, 0.078f};
    const float rough = layers(at, {40, 40}, 4, 301), grain = layers(at, {200, 200}, 2, 302);
    const Stone stone = findStone(at, rows, 7, 303);
    // 0.0016 of four metres is 6.4 mm, taken off all round, so joints are about 13 mm wide; rough
    // makes their edges uneven.
    const float inside = insideBox(stone.from, stone.half, 0.006f) - 0.0016f + 0.0011f * rough;
    const float isStone = smoothstep(0, 0.0016f, inside);

    const ColorRGB beds[] = {
        {0.69f, 0.61f, 0.49f}, {0.63f, 0.58f, 0.50f}, {0.73f, 0.64f, 0.49f}, {0.60f, 0.57f, 0.52f}};
    // Cells that are 36 across but 3 down are narrow and tall, which draws the noise out into
    // upright streaks.
    const float clouds = layers(at, {6, 6}, 5, 304), streaks = layers(at, {36, 3}, 3, 305);
    // Two base-four digits of the id choose the colours to mix: an id of 14 takes beds[2] and
    // beds[3]. If both digits agree, the stone has that one colour.
    ColorRGB color = mix(beds[stone.id % 4], beds[stone.id / 4 % 4], trait(stone.id, 0));
    color = color * (0.90f + 0.17f * trait(stone.id, 1) + 0.10f * clouds + 0.09f * rough + 0.08f * grain);
    color =
        mix(color, {0.47f, 0.44f, 0.40f}, 0.28f * smoothstep(0.1f, 0.8f, streaks + 0.5f * clouds));  // where rain runs
    color = mix(color, {0.72f, 0.68f, 0.52f}, 0.35f * smoothstep(0.55f, 0.7f, layers(at, {30, 30}, 3, 306)));  // lichen
    const float pit = smoothstep(0.5f, 0.75f, layers(at, {90, 90}, 2, 307));
    color = color * (1 - 0.22f * pit);

    const ColorRGB mortar = ColorRGB{0.57f, 0.52f, 0.44f} * (0.86f + 0.16f * grain + 0.12f * rough);
    const float face = 0.70f + 0.10f * (trait(stone.id, 2) - 0.5f) + 0.045f * rough + 0.02f * grain - 0.07f * pit;
    // The height climbs over 0.0045 but the colour changes within 0.0016, so the rounded edge
    // already looks like stone and not like mortar.
    return {mix(mortar, color, isStone), mix(0.44f + 0.03f * grain, face, smoothstep(0, 0.0045f, inside))};
}

// One stone, smoothed with a chisel. The picture shows one and a half metres.
Texel limestone(const CVector2& at) {
    const float clouds = layers(at, {4, 4}, 5, 311), rough = layers(at, {24, 24}, 4, 312);
    const float grain = layers(at, {140, 140}, 2, 313), marks = noise({at.x + at.y * 0.5f, at.y, 0}, {20, 90}, 314);
    // mix doesn't limit its share, and clouds adds up five layers, so the share is clamped to keep
    // the colour between the two given.
    ColorRGB color = mix(ColorRGB{0.70f, 0.63f, 0.52f}, ColorRGB{0.62f, 0.59f, 0.53f}, saturate(0.5f + 0.6f * clouds));
    color = color * (0.96f + 0.10f * rough + 0.07f * grain + 0.03f * marks);
    color = mix(color, {0.50f, 0.46f, 0.40f}, 0.3f * smoothstep(0.3f, 0.9f, clouds + 0.5f * rough));
    return {color, 0.5f + 0.16f * rough + 0.06f * grain + 0.09f * marks};
}

// Whitewash on an old wall. The picture shows three metres.
Texel plaster(const CVector2& at) {
    const float hills = layers(at, {5, 5}, 4, 321), rough = layers(at, {28, 28}, 4, 322);
    const float grain = layers(at, {180, 180}, 2, 323), brush = layers(at, {16, 60}, 2, 324);
    // The narrow span from 0.42 to 0.50 gives the patches a clear edge, and six layers make it
    // ragged.
    const float worn = smoothstep(0.42f, 0.50f, layers(at, {3, 3}, 6, 325));  // down to the coat below
    ColorRGB color = mix(ColorRGB{0.80f, 0.75f, 0.66f}, ColorRGB{0.73f, 0.69f, 0.62f}, saturate(0.5f + 0.7f * hills));
    color = color * (0.98f + 0.05f * rough + 0.04f * grain + 0.025f * brush);
    const ColorRGB below = ColorRGB{0.62f, 0.53f, 0.42f} * (0.95f + 0.14f * rough + 0.1f * grain);
    return {mix(color, below, 0.8f * worn),
            0.6f + 0.12f * hills + 0.06f * rough + 0.02f * brush - 0.07f * worn + 0.01f * grain};
}

// Slabs that many feet have worn. The picture shows four metres.
Texel flagstones(const CVector2& at) {
    constexpr std::array rows = {0.15f, 0.125f, 0.17f, 0.13f, 0.155f, 0.12f, 0.15f};
    const float rough = layers(at, {32, 32}, 4, 331), grain = layers(at, {200, 200}, 2, 332);
    const Stone stone = findStone(at, rows, 6, 333);
    const float inside = insideBox(stone.from, stone.half, 0.012f) - 0.0028f + 0.0018f * rough;
    const float dome = smoothstep(0, 0.02f, inside);

    const ColorRGB slabs[] = {
        {0.50f, 0.46f, 0.40f}, {0.45f, 0.44f, 0.42f}, {0.55f, 0.49f, 0.40f}, {0.42f, 0.40f, 0.37f}};
    const float clouds = layers(at, {7, 7}, 5, 334);
    ColorRGB color = mix(slabs[stone.id % 4], slabs[stone.id / 4 % 4], trait(stone.id, 0));
    color = color * (0.88f + 0.2f * trait(stone.id, 1) + 0.13f * clouds + 0.08f * rough + 0.08f * grain);
    // A crack follows the line where the noise crosses 0.05. The noise knows nothing of slabs; the
    // next line lets it show only on those whose trait is above 0.72, roughly a quarter.
    const float crack = 1 - smoothstep(0, 0.018f, std::abs(layers(at, {5, 5}, 4, 335) - 0.05f));
    const float isCracked = crack * smoothstep(0.72f, 0.8f, trait(stone.id, 2));
    color = color * (1 - 0.35f * isCracked);
    const ColorRGB gap = mix(ColorRGB{0.22f, 0.19f, 0.15f}, ColorRGB{0.20f, 0.23f, 0.12f},
                             smoothstep(-0.1f, 0.4f, layers(at, {6, 6}, 3, 336))) *
                         (0.9f + 0.3f * grain);
    // Zero in the middle of the slab and growing evenly towards one side. The longest half sizes
    // are 0.135 and 0.085, so tilt stays within 0.11 and moves the height by 0.1 at most.
    const float tilt = dot(stone.from, {trait(stone.id, 3) - 0.5f, trait(stone.id, 4) - 0.5f});
    return {mix(gap, color, smoothstep(0, 0.0035f, inside)),
            mix(0.40f, 0.66f + 0.06f * trait(stone.id, 5) + 0.9f * tilt + 0.05f * clouds + 0.025f * rough, dome) -
                0.06f * isCracked + 0.012f * grain};
}

// Each row covers the upper part of the one below. The picture shows two metres.
Texel slates(const CVector2& at) {
    constexpr int rows = 10, columns = 9;
    const float rough = layers(at, {40, 40}, 4, 341), grain = layers(at, {180, 180}, 2, 342);
    const Split row = split(at.y * rows);
    const int32_t number = (row.whole % rows + rows) % rows;
    // Odd rows are shifted by half a slate. The number of rows is even, so this also fits where
    // the last row meets the first. The shift can lead to column -1 or 9, which the id wraps.
    const Split column = split(at.x * columns + (number % 2 ? 0.5f : 0) + 0.12f * (random(number, 0, 343) - 0.5f));
    const uint32_t id = hash((column.whole % columns + columns) % columns, number, 0, 344);
    // They hang a little askew, and no lower edge is straight.
    const float edge = 0.93f + 0.05f * trait(id, 0) + 0.02f * rough + 0.06f * (trait(id, 1) - 0.5f) * column.rest;
    const float gap = std::min(column.rest, 1 - column.rest) / columns;
    // Past the lower edge, the slate underneath shows as a dark, low strip. Where edge comes to 1
    // or more, there is none.
    const bool isBelow = row.rest > edge;

    const ColorRGB kinds[] = {
        {0.30f, 0.32f, 0.36f}, {0.36f, 0.36f, 0.38f}, {0.27f, 0.29f, 0.31f}, {0.38f, 0.35f, 0.34f}};
    ColorRGB color = mix(kinds[id % 4], kinds[id / 4 % 4], trait(id, 2));
    color = color * (0.85f + 0.28f * trait(id, 3) + 0.12f * rough + 0.09f * grain);
    const float moss = smoothstep(0.12f, 0.6f, layers(at, {5, 5}, 5, 345) + 0.25f * row.rest);
    color = mix(color, ColorRGB{0.30f, 0.31f, 0.17f} * (0.8f + 0.5f * grain), 0.75f * moss);
    if (isBelow) color = color * 0.5f;
    const float side = smoothstep(0.0006f, 0.002f, gap);
    const float height = isBelow ? 0.15f : 0.35f + 0.4f * row.rest + 0.08f * (trait(id, 4) - 0.5f) + 0.05f * moss;
    return {color * (0.55f + 0.45f * side), height * (0.6f + 0.4f * side) + 0.025f * rough};
}

// Oak that has seen a few hundred winters: its grain runs down. The picture shows one and a half metres.
Texel oak(const CVector2& at) {
    const float wander = layers(at, {5, 1}, 3, 351), fibre = layers(at, {150, 5}, 3, 352);
    const float ring = split(9 * at.x + 1.4f * wander + 0.2f * layers(at, {40, 4}, 3, 353)).rest;
    // Rises slowly through the ring and falls back to 0 in its last twentieth, so it meets the
    // start of the next ring without a jump.
    const float late = smoothstep(0.3f, 0.95f, ring) * (1 - smoothstep(0.95f, 1, ring));
    const float split_ = std::abs(layers(at, {26, 2}, 3, 354));
    const float crack = (1 - smoothstep(0, 0.05f, split_)) * smoothstep(0.05f, 0.45f, layers(at, {6, 2}, 2, 355));
    ColorRGB color = mix(ColorRGB{0.39f, 0.28f, 0.19f}, ColorRGB{0.25f, 0.17f, 0.11f}, saturate(0.7f * late + 0.2f));
    color = mix(color, {0.40f, 0.35f, 0.29f}, 0.35f * smoothstep(-0.2f, 0.8f, layers(at, {3, 2}, 4, 356)));  // silver
    color = color * (0.95f + 0.2f * fibre) * (1 - 0.65f * crack);
    return {color, 0.6f + 0.12f * fibre - 0.08f * late - 0.35f * crack};
}

// A trodden path: earth with small stones. The picture shows two metres.
Texel gravel(const CVector2& at) {
    const float clouds = layers(at, {4, 4}, 5, 361), grain = layers(at, {180, 180}, 2, 362);
    Texel texel = {mix(ColorRGB{0.42f, 0.35f, 0.26f}, ColorRGB{0.33f, 0.28f, 0.21f}, saturate(0.5f + clouds)) *
                       (0.9f + 0.3f * grain),
                   0.25f + 0.1f * clouds + 0.05f * grain};
    // Small stones first: a later, coarser grid overwrites them, so big stones lie on top. Radii
    // run from 0.16 / 46 to 0.41 / 17 of a picture, about 7 to 48 mm.
    for (const int cells : {46, 28, 17}) {
        const Pebble pebble = pebbles(at, cells, 363 + static_cast<uint32_t>(cells));
        const float size = 0.16f + 0.25f * trait(pebble.id, 0), inside = size - pebble.distance;
        if (inside < 0 || trait(pebble.id, 1) < 0.45f) continue;
        const float dome = std::sqrt(saturate(inside / size));
        const ColorRGB stone = mix(ColorRGB{0.58f, 0.53f, 0.45f}, ColorRGB{0.42f, 0.41f, 0.39f}, trait(pebble.id, 2));
        texel = {stone * ((0.75f + 0.3f * trait(pebble.id, 3) + 0.12f * grain) * (0.7f + 0.35f * dome)),
                 0.35f + 0.5f * dome * size * 2};
    }
    return texel;
}
