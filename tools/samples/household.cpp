/*
 * Computes household materials as functions from a place in the picture, with coordinates from 0
 * to 1, to a colour and a height, and for the twigs an alpha too. They keep no state and look at
 * no neighbouring texel, so Canvas can call them from several threads and in any order. Noise
 * gives stains and grain, split cuts a picture into threads, lines or books, and smoothstep turns
 * distances into soft shapes; where its edges are given in falling order, it is 1 near zero and
 * fades outwards.
 */
#include "noise.h"
#include "surfaces.h"

#include <array>
#include <numbers>

// What things in a house are made of.

namespace {

constexpr float pi = std::numbers::pi_v<float>;

// Hammered while it was hot.
Texel forge(const CVector2& at, const ColorRGB& bright, const ColorRGB& dull, uint32_t seed) {
    // Uses `seed` and the two after it, so callers must choose seeds at least three apart to get
    // patterns of their own.
    const Pebble blow = pebbles(at, 14, seed);
    const float clouds = layers(at, {4, 4}, 5, seed + 1), grain = layers(at, {90, 90}, 2, seed + 2);
    // The same value drives brightness and height, so what lies low is also dark, before
    // darkenHollows adds to it.
    const float dent = smoothstep(0, 0.5f, blow.distance);
    const ColorRGB color = mix(bright, dull, smoothstep(-0.2f, 0.5f, clouds + 0.3f * grain));
    return {color * (0.86f + 0.2f * dent + 0.16f * grain + 0.1f * trait(blow.id, 0)),
            0.4f + 0.35f * dent + 0.05f * grain + 0.1f * clouds};
}

}  // namespace

Texel iron(const CVector2& at) {
    return forge(at, {0.17f, 0.165f, 0.165f}, {0.20f, 0.155f, 0.125f}, 401);
}

Texel bronze(const CVector2& at) {
    // Seeds 411 to 413 stay clear of the 401 to 403 of iron; otherwise both metals would have the
    // same dents and stains.
    return forge(at, {0.44f, 0.31f, 0.15f}, {0.24f, 0.27f, 0.20f}, 411);
}

// Fired earth, with the lines of the potter's fingers. The picture shows one metre.
Texel clay(const CVector2& at) {
    const float clouds = layers(at, {5, 5}, 5, 421), grain = layers(at, {120, 120}, 2, 422);
    // The first part has a fixed x, so its lines run straight across the whole picture. The second
    // depends on x as well and makes them waver a little.
    const float lines = noise({0.5f, at.y, 0}, {1, 70}, 423) + 0.5f * noise({at.x, at.y, 0}, {3, 130}, 424);
    const float lime = smoothstep(0.25f, 0.7f, layers(at, {7, 7}, 5, 425));
    ColorRGB color = mix(ColorRGB{0.50f, 0.35f, 0.25f}, ColorRGB{0.39f, 0.28f, 0.20f}, saturate(0.5f + clouds));
    color = mix(color, {0.62f, 0.52f, 0.42f}, 0.55f * lime);
    return {color * (0.96f + 0.12f * grain + 0.07f * lines), 0.5f + 0.14f * lines + 0.05f * grain + 0.08f * clouds};
}

// Undyed, and coarsely woven. The picture shows one metre.
Texel wool(const CVector2& at) {
    constexpr int threads = 96;
    const Split column = split(at.x * threads), row = split(at.y * threads);
    // Two threads over, two under, moved by one with each row, which gives the slanting ribs of a
    // twill. The number of threads must stay a multiple of 4, or the ribs would break where the
    // picture repeats.
    const bool upright = (column.whole + row.whole) % 4 < 2;
    const float across = 2 * (upright ? column.rest : row.rest) - 1;
    // A half circle across the thread: 1 in its middle, where `across` is 0, and 0 at both sides.
    const float round = std::sqrt(saturate(1 - across * across));
    const float clouds = layers(at, {4, 4}, 5, 431), fuzz = layers(at, {130, 130}, 2, 432);
    // Rows count down from -1 and columns up from 0, so that a row and a column of the same number
    // don't get the same shade.
    const float thread = 0.12f * (random(upright ? column.whole : -1 - row.whole, 0, 433) - 0.5f);
    const ColorRGB color = mix(ColorRGB{0.33f, 0.26f, 0.20f}, ColorRGB{0.25f, 0.20f, 0.16f}, saturate(0.5f + clouds));
    return {color * (0.78f + 0.3f * round + thread + 0.2f * fuzz), 0.4f + 0.3f * round + 0.1f * fuzz};
}

// The backs of books beside each other in two rows, and below them the pages of all.
Texel books(const CVector2& at) {
    constexpr int columns = 8;
    constexpr float rowHeight = 0.45f;
    const float grain = layers(at, {160, 160}, 2, 441), rough = layers(at, {20, 20}, 4, 442);
    // Two rows of 0.45 fill the upper 0.9 of the picture; the pages get the last tenth.
    if (at.y >= 2 * rowHeight) {
        const float sheet = noise({at.x, 0.5f, 0}, {200, 1}, 443) + 0.4f * noise({at.x, at.y, 0}, {90, 8}, 444);
        return {ColorRGB{0.66f, 0.58f, 0.44f} * (0.86f + 0.22f * sheet + 0.1f * rough), 0.5f};
    }
    const Split column = split(at.x * columns), row = split(at.y / rowHeight);
    // One number for each book, from which its leather, its cords and its title are derived. It
    // depends on the cell alone, so the whole back of a book agrees on them.
    const uint32_t book = hash(column.whole, row.whole, 0, 445);
    constexpr std::array<ColorRGB, 7> leathers = {{{0.27f, 0.20f, 0.14f},
                                                   {0.37f, 0.29f, 0.20f},
                                                   {0.21f, 0.16f, 0.13f},
                                                   {0.50f, 0.43f, 0.32f},
                                                   {0.20f, 0.21f, 0.16f},
                                                   {0.21f, 0.21f, 0.22f},
                                                   {0.31f, 0.16f, 0.12f}}};
    ColorRGB color = leathers[book % leathers.size()] * (0.9f + 0.25f * rough + 0.16f * grain);
    // `side` is 0 along the middle of a back and 1 at its edges; `end` is 0 at its top and bottom.
    const float side = std::abs(2 * column.rest - 1), end = std::min(row.rest, 1 - row.rest);
    color = mix(color, color * 1.7f, 0.5f * smoothstep(0.12f, 0, end + 0.05f * rough));  // where hands pull them out
    // The cube keeps the middle flat and lets only the edges fall off, from 1.05 down to 0.6, so
    // the back looks round.
    color = color * (1.05f - 0.45f * side * side * side);

    // Cords under the leather, and here and there a title between lines of gold.
    const int cords = 3 + static_cast<int>(book / 8 % 3);
    // The distance to the nearest cord, where 1 is the space between two. With 3 cords it is 0 at
    // 0, 1/3 and 2/3 of the height.
    const float cord = std::abs(split(row.rest * static_cast<float>(cords) + 0.5f).rest - 0.5f);
    const float ridge = smoothstep(0.07f, 0.02f, cord);
    color = color * (1 + 0.45f * ridge - 0.35f * smoothstep(0.03f, 0, std::abs(cord - 0.085f)));
    const ColorRGB gold = ColorRGB{0.62f, 0.47f, 0.20f} * (0.9f + 0.5f * rough);
    if (trait(book, 1) > 0.45f) {
        const float line = smoothstep(0.012f, 0.005f, std::abs(cord - 0.14f));
        // Slightly above the middle between the first and the second cord below the top one: 0.48
        // of the height for 3 cords, 0.28 for 5.
        const float from = std::abs(row.rest - 1.5f / static_cast<float>(cords) + 0.02f);
        const bool isTitle = from < 0.055f && side < 0.62f && trait(book, 2) > 0.3f;
        const float letters =
            isTitle ? smoothstep(0.05f, 0.3f, noise({at.x, at.y, 0}, {140, 75}, 446)) * smoothstep(0.055f, 0.04f, from)
                    : 0;
        // The noise takes the gold away in places, as if it were worn.
        color = mix(color, gold, 0.75f * std::max(line, letters) * smoothstep(-0.5f, 0.1f, rough));
    }
    return {color, 0.5f + 0.3f * ridge};
}

// A page that somebody wrote by hand. The picture shows a quarter of a metre.
Texel script(const CVector2& at) {
    constexpr int lines = 17;
    const float clouds = layers(at, {4, 4}, 5, 471), grain = layers(at, {90, 90}, 2, 472);
    ColorRGB color = mix(ColorRGB{0.74f, 0.66f, 0.50f}, ColorRGB{0.62f, 0.52f, 0.37f}, saturate(0.4f + clouds));
    color = color * (0.97f + 0.08f * grain);
    const Split line = split(at.y * lines);
    const float end = 0.86f - 0.05f * random(line.whole, 0, 473);
    const bool isInitial = at.x > 0.14f && at.x < 0.30f && line.whole >= 1 && line.whole < 4;
    if (isInitial) {
        const CVector2 from = {at.x - 0.22f, at.y - 2.5f / lines};
        const float away = std::sqrt(dot(from, from));
        const float letter =
            smoothstep(0.012f, 0.006f, std::abs(away - 0.045f)) + smoothstep(0.009f, 0.005f, std::abs(from.x));
        color = mix(mix(color, {0.20f, 0.25f, 0.36f}, 0.75f), {0.72f, 0.52f, 0.22f}, saturate(letter));
        return {color, 0.5f};
    }
    // The lines beside the initial begin to the right of it, the others at the left margin.
    const float begin = line.whole >= 1 && line.whole < 4 ? 0.32f : 0.14f;
    if (at.x > begin && at.x < end && line.rest > 0.3f && line.rest < 0.85f) {
        // Both noises get a y that is fixed within a line, so strokes stand upright over its
        // height. The coarser one opens the gaps between words.
        const float strokes = noise({at.x, static_cast<float>(line.whole) / lines, 0}, {110, lines}, 474);
        const float words = noise({at.x, (static_cast<float>(line.whole) + 0.5f) / lines, 0}, {22, lines}, 475);
        const float ink = smoothstep(0, 0.25f, strokes) * smoothstep(-0.28f, -0.2f, words);
        const ColorRGB colors[] = {{0.17f, 0.12f, 0.09f}, {0.42f, 0.10f, 0.07f}};
        color = mix(color, colors[line.whole == 8], 0.8f * ink);
    }
    return {color, 0.5f};
}

// The sign of the house: the sun above the water.
Texel banner(const CVector2& at) {
    constexpr int threads = 190;
    const Split column = split(at.x * threads), row = split(at.y * threads);
    // Neighbouring cells take turns in showing the upright and the level thread, each brightest in
    // its middle.
    const float weave = std::sin(pi * ((column.whole + row.whole) % 2 ? column.rest : row.rest));
    const float clouds = layers(at, {4, 4}, 5, 451), fuzz = layers(at, {120, 120}, 2, 452);
    const ColorRGB red = mix(ColorRGB{0.42f, 0.08f, 0.07f}, ColorRGB{0.31f, 0.06f, 0.055f}, saturate(0.5f + clouds));
    const ColorRGB gold = mix(ColorRGB{0.74f, 0.55f, 0.24f}, ColorRGB{0.58f, 0.42f, 0.18f}, saturate(0.5f + clouds));

    // After this, a distance means the same in both directions on the cloth, so the sun comes out
    // round although the picture is square.
    const CVector2 from = {at.x - 0.5f, (at.y - 0.5f) * 1.6f};  // the cloth is that much higher than wide
    const auto line = [](float distance, float width) { return smoothstep(width, width - 0.006f, std::abs(distance)); };
    const CVector2 toSun = {from.x, from.y + 0.16f};
    const float away = std::sqrt(dot(toSun, toSun)), angle = std::atan2(toSun.x, toSun.y);
    // The angle to the nearest of 12 rays, times the distance from the centre: the width of a ray
    // is thus measured as a length and does not grow with the angle.
    const float ray = std::abs(split(angle * 12 / (2 * pi) + 0.5f).rest - 0.5f) * 2 * pi / 12 * away;
    // Long and short rays take turns. The 0.25 puts the change halfway between two rays; without
    // it, the change would run along a ray.
    const float length = split(angle * 6 / (2 * pi) + 0.25f).rest > 0.5f ? 0.27f : 0.23f;
    float sign = std::max(smoothstep(0.125f, 0.119f, away),
                          line(ray, 0.5f * std::max(0.0f, 0.062f - 0.2f * (away - 0.15f))) *
                              smoothstep(0.148f, 0.154f, away) * smoothstep(length, length - 0.006f, away));
    // Each wave lies 0.085 lower than the one before and ends 0.05 earlier on both sides.
    for (int wave = 0; wave < 3; ++wave) {
        const float height = 0.21f + 0.085f * static_cast<float>(wave);
        const float within = 0.33f - 0.05f * static_cast<float>(wave);
        sign = std::max(sign, line(from.y - height - 0.018f * std::sin(from.x * 2 * pi / 0.17f), 0.017f) *
                                  smoothstep(within, within - 0.008f, std::abs(from.x)));
    }
    const float border = insideBox(from, {0.5f, 0.8f}, 0.002f);
    sign = std::max(sign, line(border - 0.045f, 0.013f));
    return {mix(red, gold, sign) * (0.86f + 0.16f * weave + 0.12f * fuzz), 0.5f};
}

// A twig with small leaves that point away from its middle; crowns and hedges are made of many.
Texel twigs(const CVector2& at) {
    constexpr int count = 230;
    const CVector2 from = {at.x - 0.5f, at.y - 0.5f};
    const float fine = layers(at, {60, 60}, 2, 461);
    // Transparent, but with the green of leaves: Canvas keeps this colour for texels that no leaf
    // touches, so it is what filtering mixes into the edges.
    Texel top = {{0.13f, 0.16f, 0.08f}, 0, 0};
    for (int i = 0; i < count; ++i) {
        const auto leaf = static_cast<uint32_t>(i);
        const float part = static_cast<float>(i) / count;  // the inner ones lie on top
        // The root spreads the leaves evenly over the area: the half with a `part` above 0.5 lies
        // within about 0.71 of the radius.
        const float away = 0.40f * std::sqrt(1 - part) * (0.75f + 0.25f * trait(leaf, 460));
        // Each leaf goes about 137.5 degrees further round than the last, which keeps them from
        // lining up in spokes.
        const float place = 2.39996f * static_cast<float>(i) + trait(leaf, 461);
        // Leaves point outwards with some scatter; the innermost scatter four times as much, as
        // there is hardly an outward direction in the middle.
        const float turn = place + (part > 0.93f ? 6 : 1.5f) * (trait(leaf, 462) - 0.5f);
        const CVector2 way = {std::sin(turn), std::cos(turn)};
        const CVector2 stem = {from.x - away * std::sin(place), from.y - away * std::cos(place)};
        const float length = 0.085f + 0.045f * trait(leaf, 463), along = dot(stem, way) / length;
        if (along <= 0 || along >= 1) continue;
        // The width is zero at stem and tip. The power moves the widest place from the middle to
        // about 0.42 of the length, nearer to the stem.
        const float width = 0.30f * length * std::sin(pi * std::pow(along, 0.8f));
        const float side = way.x * stem.y - way.y * stem.x;
        if (std::abs(side) > width) continue;
        const ColorRGB young = {0.29f, 0.33f, 0.17f}, old = {0.14f, 0.20f, 0.11f};
        ColorRGB color = mix(old, young, saturate(0.25f + 0.5f * trait(leaf, 464) + 0.35f * along));
        color = color * ((0.55f + 0.5f * part) * (0.95f + 0.2f * fine + (side > 0 ? 0.12f : -0.06f)));
        color = mix(color, {0.36f, 0.39f, 0.23f}, 0.35f * smoothstep(0.2f * width, 0, std::abs(side)));
        // Later leaves replace earlier ones and stand higher, so darkenHollows shades the outer
        // ones beside them.
        top = {color, 0.2f + 0.6f * part, 1};
    }
    return top;
}
