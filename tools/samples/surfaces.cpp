/*
 * Computes what a surface looks like at one place of its picture, as a colour, a height and in
 * some cases an alpha that tells holes from matter. The usual path is the same: bend or split the
 * place into a piece and a position within it, measure how far inside the piece it lies, then
 * blend colours and heights by that distance, with layers of noise for wear. Things that lie over
 * each other are drawn in a loop that keeps the topmost hit. Water and ripples also take a time,
 * and the sky takes a direction instead of a place. Nothing is stored between calls.
 */
#include "surfaces.h"

#include "noise.h"

#include <numbers>

namespace {

constexpr float pi = std::numbers::pi_v<float>;

}  // namespace

Texel brick(const CVector2& at) {
    constexpr int rows = 8, columns = 4;
    const float rough = layers(at, {32, 32}, 3, 10);
    const Split row = split(at.y * rows);
    // Odd rows are moved by half a brick. At the right edge this gives column 4, which % columns
    // turns back into 0, so the brick cut by the edge has one id. Row numbers aren't wrapped, so
    // at.y has to stay from 0 to below 1.
    const Split column = split(at.x * columns + (row.whole % 2 ? 0.5f : 0.0f));
    const uint32_t id = hash(column.whole % columns, row.whole, 0, 1);

    // In heights of a row. No two bricks were laid quite alike.
    const CVector2 center = {(column.rest - 0.5f) * 2 + 0.03f * (trait(id, 0) - 0.5f),
                             row.rest - 0.5f + 0.03f * (trait(id, 1) - 0.5f)};
    // x was doubled above because a brick's cell is twice as wide as it is high, so both axes have
    // the same unit. Half sizes of 0.94 and 0.44 in a cell of 1 by 0.5 leave 0.06 of a row for the
    // joint on each side.
    const float inside = insideBox(center, {0.94f, 0.44f}, 0.07f) + 0.022f * rough;
    const float isBrick = smoothstep(0, 0.025f, inside);

    const ColorRGB clays[] = {
        {0.52f, 0.26f, 0.20f}, {0.60f, 0.33f, 0.24f}, {0.47f, 0.22f, 0.18f}, {0.57f, 0.36f, 0.28f}};
    const float grain = layers(at, {128, 128}, 2, 20), clouds = layers(at, {10, 20}, 4, 30);
    // Half of a trait is at most 0.5, so the first colour always has the greater share, or an
    // equal one at the limit.
    ColorRGB clay = mix(clays[id % 4], clays[id / 4 % 4], 0.5f * trait(id, 2));
    clay = clay * (0.88f + 0.26f * trait(id, 3) + 0.16f * clouds + 0.13f * grain);
    // Only bricks whose trait is above 0.86 are touched, about one in eight.
    clay = mix(clay, {0.24f, 0.13f, 0.12f}, 0.75f * smoothstep(0.86f, 0.9f, trait(id, 4)));           // burnt ones
    clay = mix(clay, {0.74f, 0.62f, 0.54f}, 0.35f * smoothstep(0.25f, 0.7f, clouds + 0.4f * grain));  // lime
    const float pit = smoothstep(0.55f, 0.75f, layers(at, {64, 64}, 2, 40));
    clay = clay * (1 - 0.35f * pit);

    const ColorRGB mortar = ColorRGB{0.66f, 0.62f, 0.55f} * (0.9f + 0.18f * grain + 0.10f * rough);
    const float face = 0.72f + 0.12f * trait(id, 5) + 0.05f * rough + 0.03f * grain - 0.12f * pit;
    // Height takes 0.09 to reach the face while colour takes 0.025, which rounds the edges without
    // smearing mortar over the brick.
    return {mix(mortar, clay, isBrick), mix(0.34f + 0.07f * grain + 0.05f * rough, face, smoothstep(0, 0.09f, inside))};
}

Texel cobbles(const CVector2& at) {
    // Moves the place a little before stones are looked up, so their outlines wave. The result may
    // leave the range from 0 to 1; pebbles wraps its cells, so this does no harm.
    const CVector2 bent = at + CVector2{layers(at, {8, 8}, 2, 11), layers(at, {8, 8}, 2, 12)} * 0.008f;
    const Pebble stone = pebbles(bent, 7, 5);
    const float rough = layers(at, {24, 24}, 4, 13), grain = layers(at, {128, 128}, 2, 14);
    // The border is 0 halfway between two points. Taking off 0.07 cells leaves a gap of about 0.14
    // between stones, with rough fraying its edges.
    const float inside = stone.border - 0.07f + 0.02f * rough;
    // The square root climbs steeply at first and then levels off, like the side of a round stone;
    // it is full at 0.34 cells inside. The clamp keeps negative values in the gap away from the
    // root.
    const float dome = std::sqrt(saturate(inside / 0.34f));

    const ColorRGB stones[] = {
        {0.50f, 0.49f, 0.47f}, {0.58f, 0.55f, 0.50f}, {0.44f, 0.45f, 0.46f}, {0.55f, 0.51f, 0.48f}};
    ColorRGB color = mix(stones[stone.id % 4], stones[stone.id / 4 % 4], trait(stone.id, 0));
    color = color * (0.86f + 0.22f * trait(stone.id, 1) + 0.17f * rough + 0.13f * grain) * (0.50f + 0.58f * dome);

    const float mossy = layers(at, {4, 4}, 3, 15) - 0.12f;
    const ColorRGB earth = ColorRGB{0.25f, 0.21f, 0.16f} * (0.85f + 0.35f * grain);
    const ColorRGB moss = ColorRGB{0.27f, 0.29f, 0.15f} * (0.85f + 0.45f * grain);
    const ColorRGB gap = mix(earth, moss, smoothstep(-0.25f, 0.25f, mossy));
    return {mix(gap, color, smoothstep(0, 0.05f, inside)),
            inside > 0 ? 0.25f + 0.6f * dome + 0.07f * rough + 0.02f * grain : 0.22f + 0.05f * grain};
}

Texel planks(const CVector2& at) {
    constexpr int count = 4;
    const Split plank = split(at.x * count);
    // Each plank ends somewhere else, where the next of its row begins.
    const float end = random(plank.whole, 0, 21);
    // A column holds one piece as long as the picture, cut at the random end.
    const Split piece = split(at.y + end);
    // Anything % 1 is 0, so the parts before and after the cut share an id. They are one piece
    // that runs over the picture's edge.
    const uint32_t id = hash(plank.whole, piece.whole % 1, 0, 22);
    // Both distances have to be in pictures: plank.rest counts in planks and is divided, while
    // piece.rest is in pictures already.
    const float gap = std::min(std::min(plank.rest, 1 - plank.rest) / count, std::min(piece.rest, 1 - piece.rest));

    // Growth rings, cut lengthwise: wide waves in the middle of the plank, narrow lines at its sides.
    const float bow = (plank.rest - 0.5f + 0.5f * (trait(id, 0) - 0.5f));
    const float wander = layers(at, {6, 2}, 2, id % 1000);
    // Squaring bow spreads the rings in the middle and crowds them at the sides: from 0 to 0.1 it
    // passes 0.34 of a ring, from 0 to 0.5 it passes 8.5.
    const float ring = split(34 * bow * bow + 2.6f * wander + 0.22f * layers(at, {48, 6}, 3, 23)).rest;
    const float late = std::pow(ring, 2.2f) * (1 - smoothstep(0.93f, 1, ring));  // the dark end of a year
    const float fibre = layers(at, {192, 6}, 2, 24),
                pores = smoothstep(0.5f, 0.8f, noise({at.x, at.y, 0}, {256, 24}, 25));

    const ColorRGB light = mix(ColorRGB{0.74f, 0.53f, 0.33f}, ColorRGB{0.66f, 0.44f, 0.26f}, trait(id, 1));
    const ColorRGB dark = mix(ColorRGB{0.50f, 0.30f, 0.16f}, ColorRGB{0.42f, 0.24f, 0.13f}, trait(id, 2));
    ColorRGB color = mix(light, dark, saturate(0.85f * late + 0.16f * fibre + 0.1f * wander + 0.05f));
    color = color * (0.9f + 0.16f * trait(id, 3) + 0.07f * fibre) * (1 - 0.3f * pores);
    const float edge = smoothstep(0.0012f, 0.0045f, gap);
    return {mix({0.13f, 0.08f, 0.05f}, color, edge),
            smoothstep(0, 0.008f, gap) * (0.8f + 0.05f * trait(id, 4)) + 0.03f * fibre - 0.05f * late - 0.04f * pores};
}

Texel marble(const CVector2& at) {
    const CVector2 bend = {layers(at, {3, 3}, 5, 31), layers(at, {3, 3}, 5, 32)};
    const CVector2 bent = at + bend * 0.11f;
    // Veins run where a hilly surface crosses the level of the sea.
    const auto vein = [&](int cells, uint32_t seed, float width) {
        // level is near 0 along the lines where the noise changes its sign. With a width of 0.28,
        // a level of 0.14 gives 0.5 squared, or 0.25, so veins fade quickly to their sides.
        const float level = std::abs(layers(bent, {cells, cells + 1}, 1, seed));
        return std::pow(saturate(1 - level / width), 2.0f);
    };
    const float presence = smoothstep(-0.5f, 0.6f, layers(at, {2, 2}, 2, 33));
    // Wide veins show where presence is high and hair veins, further down, where it is low, so the
    // two take turns across the slab.
    const float wide = vein(2, 34, 0.28f) * presence, thin = vein(4, 35, 0.07f), hair = vein(7, 36, 0.045f);
    const float clouds = layers(bent, {4, 4}, 5, 37);

    ColorRGB color = mix(ColorRGB{0.93f, 0.92f, 0.90f}, ColorRGB{0.80f, 0.81f, 0.82f}, saturate(0.4f + 0.6f * clouds));
    color = mix(color, {0.58f, 0.60f, 0.63f}, 0.75f * wide);
    color = mix(color, {0.42f, 0.43f, 0.46f}, 0.65f * thin * (0.35f + 0.65f * presence));
    color = mix(color, {0.62f, 0.55f, 0.45f}, 0.5f * hair * (1 - presence));
    return {color * (1 + 0.012f * noise({at.x, at.y, 0}, {256, 256}, 38)), 0.5f};
}

Texel treadPlate(const CVector2& at) {
    constexpr int cells = 8;
    // Bars that lean to the left and to the right by turns. They reach into their neighbours' cells.
    float height = -1;
    const Split column = split(at.x * cells), row = split(at.y * cells);
    for (int dy = -1; dy <= 1; ++dy) {
        for (int dx = -1; dx <= 1; ++dx) {
            const CVector2 center = {column.rest - 0.5f - static_cast<float>(dx),
                                     row.rest - 0.5f - static_cast<float>(dy)};
            // Comparing with 0 rather than 1 matters because the sum can be -1 at the left or
            // upper edge, and -1 % 2 is -1. The number of cells is even, so the alternation also
            // fits across the edges.
            const bool leansLeft = (column.whole + dx + row.whole + dy) % 2 != 0;
            // The position turned by 45 degrees and measured in half lengths of 0.58 cells; the
            // next line does the same across, in half widths of 0.145.
            const float along = (center.x + (leansLeft ? -center.y : center.y)) * 0.7071f / 0.58f;
            const float across = (center.x - (leansLeft ? -center.y : center.y)) * 0.7071f / 0.145f;
            // 1 at the middle of the bar and 0 at its outline. Squaring only along makes the bar
            // pointed like a lens. The largest value of the nine cells wins.
            height = std::max(height, 1 - along * along - std::abs(across));
        }
    }
    const float bar = smoothstep(0, 0.30f, height);
    const float brushed = layers(at, {4, 192}, 2, 41), spots = layers(at, {12, 12}, 4, 42);
    const float grain = noise({at.x, at.y, 0}, {256, 256}, 43);
    // Slanting scratches. The factors of x and y are whole numbers, so the turned grid still
    // repeats with the picture.
    const float scratch = smoothstep(0.62f, 0.75f, noise({at.x + at.y, at.y * 2 - at.x, 0}, {12, 96}, 44));

    ColorRGB floor = ColorRGB{0.43f, 0.45f, 0.47f} * (0.92f + 0.10f * brushed + 0.10f * grain + 0.16f * spots);
    // Strongest right at the foot of a bar, where height is 0, and gone on top of it.
    const float dirt = smoothstep(-0.55f, 0, height) * (1 - bar) * saturate(0.55f + 0.7f * spots);
    floor = mix(floor, {0.23f, 0.20f, 0.17f}, 0.65f * dirt);
    const ColorRGB worn = ColorRGB{0.70f, 0.71f, 0.72f} * (0.93f + 0.08f * brushed + 0.06f * grain + 0.08f * spots);
    ColorRGB color = mix(floor, worn, bar * (0.70f + 0.30f * smoothstep(0.25f, 0.6f, height)));
    color = mix(color, {0.78f, 0.79f, 0.80f}, 0.30f * scratch);
    return {color, 0.25f + 0.55f * bar + 0.02f * spots + 0.01f * brushed - 0.02f * scratch};
}

Texel peelingPaint(const CVector2& at) {
    const float rough = layers(at, {24, 24}, 4, 52), grain = layers(at, {128, 128}, 2, 53);
    // Paint comes off in flakes, most of them where others are gone already.
    const CVector2 bent = at + CVector2{layers(at, {12, 12}, 3, 56), layers(at, {12, 12}, 3, 57)} * 0.02f;
    const Pebble flake = pebbles(bent, 26, 58);
    // The share from the flake is the same all over it, so whole flakes go or stay. With a noise
    // of 0.2, a trait of 0.9 gives 0.42 and bare metal, while a trait of 0.3 gives 0.09 and leaves
    // the paint.
    const float worn = layers(at, {3, 3}, 4, 51) + 0.55f * (trait(flake.id, 0) - 0.5f);
    const float left = 0.30f - worn - 0.06f * rough;  // how far inside the paint that is left
    const float paint = smoothstep(0, 0.02f, left);
    const float streak = layers(at, {24, 2}, 3, 54);

    ColorRGB rust = mix(ColorRGB{0.27f, 0.15f, 0.10f}, ColorRGB{0.55f, 0.31f, 0.16f}, saturate(0.45f + 0.9f * rough));
    rust = rust * (0.92f + 0.30f * grain);
    ColorRGB coat = ColorRGB{0.30f, 0.47f, 0.46f} * (0.96f + 0.10f * streak + 0.05f * grain + 0.08f * rough);
    // With its first bound above the second, smoothstep falls instead of rising: full cracks up to
    // 0.05 inside the paint, none from 0.45 on. stain below works the same way.
    const float crack = (1 - smoothstep(0, 0.05f, flake.border)) * smoothstep(0.45f, 0.05f, left);
    coat = mix(coat, {0.25f, 0.20f, 0.16f}, 0.65f * crack);
    const float stain = smoothstep(0.35f, 0, left) * saturate(0.45f + 0.9f * streak);  // rust that ran over the paint
    coat = mix(coat, {0.45f, 0.34f, 0.23f}, 0.55f * stain);
    const float blister = smoothstep(0.35f, 0.6f, layers(at, {16, 16}, 2, 55));
    return {mix(rust, coat, paint),
            mix(0.40f + 0.12f * rough + 0.07f * grain, 0.68f + 0.08f * blister - 0.12f * crack, paint)};
}

Texel grass(const CVector2& at) {
    constexpr int cells = 22, depth = 5;
    const float tuft = layers(at, {5, 5}, 3, 61);
    // The bare ground. Its height of 0.05 is lower than any blade, which begins at 0.1, so the
    // first blade that covers the place replaces it.
    Texel top = {ColorRGB{0.13f, 0.13f, 0.06f} * (0.9f + 0.4f * layers(at, {64, 64}, 2, 62)), 0.05f};
    for (int layer = 0; layer < depth; ++layer) {
        const float level = static_cast<float>(layer) / depth;
        // Layers are shifted against each other so that their cells don't line up.
        const Split column = split(at.x * cells + 0.37f * static_cast<float>(layer));
        const Split row = split(at.y * cells + 0.61f * static_cast<float>(layer));
        // A blade is up to 1.8 cells long and may start anywhere in its cell, so two cells to each
        // side have to be searched.
        for (int y = -2; y <= 2; ++y) {
            for (int x = -2; x <= 2; ++x) {
                // cells is added before the % because column.whole + x can be as low as -2.
                const int32_t cellX = (column.whole + x + cells) % cells, cellY = (row.whole + y + cells) % cells;
                const uint32_t id = hash(cellX, cellY, layer, 63);
                const CVector2 root = {static_cast<float>(x) + trait(id, 0) - column.rest,
                                       static_cast<float>(y) + trait(id, 1) - row.rest};
                const float angle = 2 * pi * trait(id, 2);
                const CVector2 direction = {std::cos(angle), std::sin(angle)};
                // 0 at the root and 1 at the tip. root points from the place to the root, hence
                // the minus.
                const float along = -dot(root, direction) / (1.1f + 0.7f * trait(id, 3));
                if (along < 0 || along > 1) continue;
                const float bend = 0.7f * (trait(id, 4) - 0.5f) * along * along;
                const float across = root.x * direction.y - root.y * direction.x - bend;
                // Half the width, greatest a third of the way up, at about 0.125 cells. The 0.01
                // keeps it above 0, so the division for fold is sound even at the ends.
                const float width = 0.30f * std::sqrt(along) * (1 - along) + 0.01f;
                const float height = 0.1f + 0.6f * level + 0.3f * along;
                // Height decides, not the order of the layers: a tip in layer 0 reaches 0.4 and
                // covers a root in layer 1, which starts at 0.22.
                if (std::abs(across) > width || height < top.height) continue;

                ColorRGB color =
                    mix(ColorRGB{0.16f, 0.27f, 0.06f}, ColorRGB{0.42f, 0.56f, 0.16f}, 0.25f + 0.6f * along);
                color = mix(color, {0.60f, 0.58f, 0.28f}, 0.5f * smoothstep(0.8f, 1, trait(id, 5)));  // dry ones
                const float fold = 0.82f + 0.25f * saturate(across / width + 0.5f);
                top = {color * (fold * (0.50f + 0.55f * level + 0.18f * trait(id, 6) + 0.14f * tuft)), height};
            }
        }
    }
    return top;
}

Texel tartan(const CVector2& at) {
    // The colours of the threads from one corner of the pattern to its middle; they return in the reverse order.
    enum Wool { red, green, navy, black, yellow, white };
    static constexpr ColorRGB wools[] = {{0.62f, 0.09f, 0.10f}, {0.08f, 0.27f, 0.17f}, {0.10f, 0.13f, 0.30f},
                                         {0.06f, 0.06f, 0.07f}, {0.85f, 0.66f, 0.18f}, {0.88f, 0.86f, 0.80f}};
    struct Stripe {
        Wool wool;
        int threads;
    };
    static constexpr Stripe stripes[] = {{red, 12},  {navy, 4},  {red, 3},   {green, 14}, {yellow, 2},
                                         {green, 3}, {black, 6}, {white, 2}, {black, 4},  {navy, 14}};  // 64 threads
    constexpr int threads = 128;
    const auto wool = [](int32_t thread) {
        // Threads 64 to 127 are mirrored onto 63 to 0. Thread 100 becomes 27; taking off 12, 4 and
        // 3 leaves 8, which lies in the 14 green ones. The loop has no check for the end, so the
        // stripes must add up to half of threads.
        int32_t rest = thread < threads / 2 ? thread : threads - 1 - thread;
        const Stripe* stripe = stripes;
        while (rest >= stripe->threads) rest -= stripe++->threads;
        return wools[stripe->wool];
    };

    const Split column = split(at.x * threads), row = split(at.y * threads);
    const bool upright = (column.whole + row.whole) % 4 < 2;  // two over, two under: the lines of a twill
    const float across = upright ? column.rest : row.rest;
    // Runs from 0 to 2 over the two threads that a thread passes on top, so that arch is highest
    // in the middle and 0 where the thread dives under.
    const float along = static_cast<float>((column.whole + row.whole) % 2) + (upright ? row.rest : column.rest);
    const float roundness = std::sqrt(saturate(1 - (2 * across - 1) * (2 * across - 1)));
    const float arch = std::sin(pi * saturate(along / 2));
    const float fuzz = layers(at, {96, 96}, 3, 71), worn = layers(at, {6, 6}, 4, 72);
    const float height = 0.25f + 0.45f * roundness * (0.5f + 0.5f * arch) + 0.08f * fuzz;
    const ColorRGB color = wool(upright ? column.whole : row.whole) + ColorRGB{0.03f, 0.03f, 0.03f};
    return {color * (0.62f + 0.62f * roundness * (0.55f + 0.45f * arch) + 0.20f * fuzz + 0.08f * worn), height};
}

Texel sand(const CVector2& at) {
    const float wander = layers(at, {3, 2}, 4, 81), grain = layers(at, {256, 256}, 1, 82);
    const float coarse = layers(at, {96, 96}, 2, 83);
    // The wind blows down the picture: ripples rise slowly and fall off steeply.
    const float ripple = split(at.y * 11 + 1.5f * wander + 0.25f * layers(at, {9, 9}, 2, 84)).rest;
    // The rise takes 0.72 of a ripple and the fall the other 0.28. Both branches give 1 at the
    // crest, and both ends are 0, so there is no step between ripples.
    const float rise = ripple < 0.72f ? smoothstep(0, 0.72f, ripple) : 1 - smoothstep(0.72f, 1, ripple);
    const float strength = 0.55f + 0.45f * smoothstep(-0.5f, 0.5f, layers(at, {3, 3}, 2, 85));
    const float height = rise * strength;

    ColorRGB color = mix(ColorRGB{0.68f, 0.54f, 0.37f}, ColorRGB{0.89f, 0.77f, 0.57f}, 0.15f + 0.75f * height);
    color = color * (0.97f + 0.11f * grain + 0.07f * coarse + 0.05f * wander);
    color = mix(color, {0.38f, 0.29f, 0.22f}, 0.55f * smoothstep(0.72f, 0.85f, noise({at.x, at.y, 0}, {200, 200}, 86)));
    return {color, 0.2f + 0.6f * height + 0.03f * grain + 0.02f * coarse};
}

Texel fence(const CVector2& at) {
    constexpr int meshes = 6;
    // Two sets of wires, each leaning to its own side; where they cross, they lie over each other by turns.
    const float lean[] = {(at.x + at.y) * meshes, (at.x - at.y) * meshes};
    // Adding a half puts the middle of a wire, where rest is 0.5, on whole numbers of lean.
    const Split falling = split(lean[0] + 0.5f), rising = split(lean[1] + 0.5f);
    constexpr float radius = 0.085f;
    Texel top = {{0.40f, 0.42f, 0.43f}, 0, 0};
    for (int wire = 0; wire < 2; ++wire) {
        const Split& own = wire ? rising : falling;
        const float other = lean[1 - wire];
        // At a crossing both leans are whole, and both wires have the same sum except for the 1
        // added for the second. Their cosines are therefore 1 and -1: the upper wire reaches 0.93
        // and the lower one 0.57.
        const float wave = std::cos(pi * (other + static_cast<float>(own.whole + wire)));
        const float across = (own.rest - 0.5f) / radius;
        // Outside the wire. It also keeps the square root below from getting a negative number.
        if (std::abs(across) > 1) continue;
        const float roundness = std::sqrt(1 - across * across);
        const float height = 0.45f + 0.18f * wave + 0.3f * roundness;
        // The first wire found is taken without comparison; a second one replaces it only if it is
        // at least as high. Where neither is hit, alpha stays 0 and the place is a hole.
        if (top.alpha > 0 && height < top.height) continue;
        const float zinc = layers(at, {24, 24}, 4, 91), rust = smoothstep(0.35f, 0.75f, layers(at, {5, 5}, 4, 92));
        const float light = 0.45f + 0.50f * roundness + 0.20f * saturate(-across) + 0.12f * wave + 0.15f * zinc;
        top = {mix(ColorRGB{0.62f, 0.65f, 0.67f}, ColorRGB{0.50f, 0.29f, 0.16f}, rust) * light, height, 1};
    }
    return top;
}

Texel leaves(const CVector2& at) {
    constexpr int cells = 4, depth = 8;  // leaves lie over each other
    const float fine = layers(at, {48, 48}, 3, 201);
    Texel top = {{0.20f, 0.30f, 0.08f}, 0, 0};
    for (int layer = 0; layer < depth; ++layer) {
        const Split x = split(at.x * cells + 0.37f * static_cast<float>(layer)),
                    y = split(at.y * cells + 0.61f * static_cast<float>(layer));
        // One cell to each side is enough: a leaf's middle lies from 0.3 to 0.7 in its cell and
        // half its length is 0.43 at most, so it reaches no more than 0.13 beyond.
        for (int neighbour = 0; neighbour < 9; ++neighbour) {
            const int dx = neighbour % 3 - 1, dy = neighbour / 3 - 1;
            const uint32_t id = hash((x.whole + dx + cells) % cells, (y.whole + dy + cells) % cells, layer, 202);
            // Leaves out about a fifth of the leaves, which opens gaps down to lower layers or
            // right through.
            if (trait(id, 0) < 0.22f) continue;
            const float angle = 2 * pi * trait(id, 1), length = 0.62f + 0.24f * trait(id, 2);
            const CVector2 from = {x.rest - static_cast<float>(dx) - 0.3f - 0.4f * trait(id, 3),
                                   y.rest - static_cast<float>(dy) - 0.3f - 0.4f * trait(id, 4)};
            const float along = (from.x * std::cos(angle) + from.y * std::sin(angle)) / length + 0.5f;
            const float side = (from.y * std::cos(angle) - from.x * std::sin(angle)) / length;
            // The ends are left out because width goes to 0 there and across is divided by it.
            if (along <= 0 || along >= 1) continue;
            // Widest behind the stem, with a long tip.
            const float width = 0.27f * std::sin(pi * std::pow(along, 0.72f)) * (1 + 0.05f * std::sin(70 * along));
            const float across = std::abs(side) / width;
            if (across > 1) continue;

            const float rib = smoothstep(0.10f, 0.03f, across) * (1 - 0.5f * along);
            // Bright where the phase is near a whole number. Going outwards, the same phase is met
            // further along, so side veins sweep towards the tip.
            const float vein = smoothstep(0.80f, 1, std::cos(2 * pi * (9 * along - 2.2f * across))) * (1 - across);
            const ColorRGB young = {0.42f, 0.56f, 0.16f}, old = {0.15f, 0.32f, 0.09f};
            // Deeper layers are older: the lowest adds 1.12 and the top one nothing, before 0.4 is
            // taken off.
            const float age = saturate(trait(id, 5) + 0.16f * static_cast<float>(depth - 1 - layer) - 0.4f);
            ColorRGB color = mix(young, old, age) * (0.92f + 0.14f * fine + (side > 0 ? 0.10f : -0.04f));
            color = mix(color, {0.62f, 0.70f, 0.36f}, 0.45f * rib + 0.18f * vein);
            color = mix(color, {0.50f, 0.36f, 0.14f}, 0.5f * smoothstep(0.86f, 1, across) * trait(id, 6));
            // No comparison of heights is needed. Layers are 0.1 apart and a leaf adds at most
            // 0.05, so a later hit is always higher.
            top = {color, 0.15f + 0.1f * static_cast<float>(layer) + 0.05f * (1 - across), 1};
        }
    }
    return top;
}

Texel window(const CVector2& at) {
    const float grain = layers(at, {128, 128}, 2, 211), rough = layers(at, {24, 24}, 4, 212);
    const CVector2 from = {at.x - 0.5f, at.y - 0.5f};
    const ColorRGB plaster = ColorRGB{0.72f, 0.66f, 0.55f} * (0.94f + 0.10f * rough + 0.05f * grain);

    // From the wall to the glass: a stone frame, and a wooden one with bars.
    const float stone = insideBox(from, {0.33f, 0.40f}, 0.01f), wood = insideBox(from, {0.26f, 0.33f}, 0.005f);
    const float sill = insideBox({from.x, from.y - 0.405f}, {0.37f, 0.028f}, 0.008f);
    // The order of the tests matters. The sill goes first because it overlaps both frame and wall;
    // after this, a place outside the wood can only be wall.
    if (sill > 0 || (stone > 0 && wood < 0)) {
        const ColorRGB color = ColorRGB{0.60f, 0.58f, 0.54f} * (0.92f + 0.16f * rough + 0.08f * grain);
        return {color, (sill > 0 ? 0.9f : 0.7f) + 0.04f * rough, 0};
    }
    if (wood < 0) return {plaster, 0.5f + 0.05f * rough, 0};

    // Folds all panes onto one: two columns with middles 0.1225 from the centre, and three rows of
    // 0.22 that fill the 0.66 of the wooden frame.
    const CVector2 pane = {std::abs(std::abs(from.x) - 0.1225f), std::abs(split((from.y + 0.33f) / 0.22f).rest - 0.5f)};
    // The row part is turned from rows into pictures to match the other one. Bars come out 0.035
    // wide both ways: 2 * (0.1225 - 0.105), and 2 * 0.08 * 0.22.
    const float glass = std::min(0.105f - pane.x, (0.42f - pane.y) * 0.22f);
    if (wood < 0.018f || glass < 0) {
        const ColorRGB color = ColorRGB{0.30f, 0.20f, 0.13f} * (0.9f + 0.2f * layers(at, {160, 8}, 2, 213));
        return {color, 0.55f + 0.08f * smoothstep(0, -0.008f, glass), 0};
    }
    // A lamp behind curtains that hang at both sides.
    const float fold = 0.5f + 0.5f * std::sin(70 * from.x + 3 * noise({at.x, at.y, 0}, {6, 3}, 214));
    // The slanted term makes the opening narrower at small y: the curtain begins 0.07 from the
    // middle at from.y = -0.3, and 0.10 at 0.3.
    const float curtain = smoothstep(0.10f, 0.14f, std::abs(from.x) + 0.05f * (0.3f - from.y));
    const CVector2 toLamp = {from.x * 2.2f, (from.y + 0.05f) * 2.2f};
    const float lamp = std::exp(-3 * dot(toLamp, toLamp));
    const ColorRGB room = mix(ColorRGB{0.55f, 0.28f, 0.08f}, ColorRGB{1, 0.86f, 0.52f}, lamp);
    const ColorRGB cloth = mix(ColorRGB{0.62f, 0.30f, 0.10f}, ColorRGB{0.95f, 0.62f, 0.28f}, 0.6f * fold + 0.4f * lamp);
    // Only the panes return an alpha of 1; wall, frames and sill return 0.
    return {mix(room, cloth, curtain), 0.25f, 1};
}

Texel ripples(const CVector2& at, float time) {
    float height = 0.42f, strength = 0.6f;
    for (int layer = 0; layer < 3; ++layer, strength *= 0.45f) {
        const int cells = 3 << layer;
        // The third count of cells is a whole number, so the waves return after a time of 1. Finer
        // layers go through more changes in that time.
        const float wave = noise({at.x, at.y, time}, {cells, cells + 1, 1 + layer}, 221 + static_cast<uint32_t>(layer));
        // Highest where wave is 0: 0.5 minus the root of 0.04 gives 0.3. The 0.04 rounds the
        // crest, which would otherwise be a sharp fold. With all three layers at their crest,
        // height is about 0.72.
        height += strength * (0.5f - std::sqrt(2 * wave * wave + 0.04f));  // crests are sharper than valleys
    }
    return {ColorRGB{1, 1, 1} * height, height};
}

Texel water(const CVector2& at, float time) {
    // The surface bends what is seen through it, and gathers the light in a net of bright lines.
    const auto sway = [&](uint32_t seed) {
        return noise({at.x, at.y, time}, {4, 4, 1}, seed) + 0.45f * noise({at.x, at.y, time}, {9, 9, 2}, seed + 1);
    };
    const CVector2 bent = at + CVector2{sway(101), sway(103)} * 0.055f;
    const auto net = [&](int cells, uint32_t seed, float width) {
        // Bright on the borders between moving points. The fourth power thins the lines: half a
        // width away only a sixteenth is left.
        return std::pow(saturate(1 - pebbles(bent, cells, seed, time).border / width), 4.0f);
    };
    const float gathered = 0.65f + 0.55f * noise({at.x, at.y, time}, {5, 5, 1}, 105);
    // Two nets of different fineness are added, the coarse one about three times as strong. The
    // sum is returned as the height too.
    const float light = gathered * (0.95f * net(5, 107, 0.36f) + 0.30f * net(8, 117, 0.36f));
    const float deep = 0.5f + 0.5f * noise({at.x, at.y, time}, {3, 3, 1}, 111);
    const ColorRGB color = mix(ColorRGB{0.05f, 0.33f, 0.45f}, ColorRGB{0.09f, 0.47f, 0.56f}, deep);
    return {color + ColorRGB{0.62f, 0.72f, 0.62f} * light, light};
}

ColorRGB sky(const CVector3& direction) {
    const CVector3 sun = normalizeVector3({0.45f, 0.42f, 0.79f});
    // Both vectors need a length of 1 for this to be the cosine of the angle between them. Without
    // the max, the even powers below would put a second glow opposite the sun.
    const float toSun = std::max(dot(direction, sun), 0.0f), up = direction.y;

    // Thick air near the horizon, warm towards the sun.
    const float haze = std::exp(-std::max(up, 0.0f) * 5);
    ColorRGB color =
        mix(ColorRGB{0.16f, 0.36f, 0.70f}, ColorRGB{0.40f, 0.63f, 0.88f}, std::exp(-std::max(up, 0.0f) * 2));
    color = mix(color, mix(ColorRGB{0.74f, 0.83f, 0.91f}, ColorRGB{0.98f, 0.88f, 0.72f}, std::pow(toSun, 4.0f)), haze);
    color += ColorRGB{1, 0.86f, 0.62f} * (0.30f * std::pow(toSun, 24.0f) + 0.5f * std::pow(toSun, 400.0f));
    // These cosines stand for 2.2 and 1.6 degrees from the sun's middle.
    const float disc = smoothstep(0.99925f, 0.9996f, toSun);

    // Clouds lie on a plane above; a second look towards the sun tells how much of its light arrives.
    if (up > 0.01f) {
        const auto density = [](const CVector2& place) {
            const float shape = layers(place, {64, 64}, 6, 121) + 0.35f * layers(place, {24, 24}, 2, 131);
            return smoothstep(0.02f, 0.75f, shape);
        };
        // The 0.12 keeps the plane from running off to infinity at the horizon: at up = 0.01 the
        // place is still only 0.23 from the middle, well inside one repeat of the noise.
        const CVector2 place = CVector2{direction.x, direction.z} / (up + 0.12f) * 0.03f + CVector2{0.5f, 0.5f};
        const float cloud = density(place);
        // If it is dense a little further towards the sun, less light gets here and the cloud
        // turns greyer.
        const float shadow = density(place + CVector2{sun.x, sun.z} * 0.006f);
        const ColorRGB lit = mix(ColorRGB{1, 0.98f, 0.94f}, ColorRGB{0.60f, 0.66f, 0.75f}, 0.85f * shadow);
        // Clouds sink into the haze and fade out entirely between 0.10 and 0.01, so the edge of
        // this branch can't be seen.
        color = mix(color, mix(lit, color, 0.65f * haze), cloud * smoothstep(0.01f, 0.10f, up));
        color = mix(color, {1, 0.98f, 0.9f}, disc * (1 - cloud));
    }

    // Hills all around, the nearer ones lower and darker, and meadows down to the feet.
    const float around = std::atan2(direction.x, direction.z) / (2 * pi) + 0.5f;
    const ColorRGB air = mix(ColorRGB{0.66f, 0.76f, 0.86f}, ColorRGB{0.90f, 0.84f, 0.74f}, std::pow(toSun, 4.0f));
    // From far to near, since a later hill is painted over the earlier ones.
    for (int hill = 0; hill < 3; ++hill) {
        const float nearness = static_cast<float>(hill + 1) / 4;
        const float skyline =
            0.075f - 0.085f * nearness +
            0.045f * layers({around, 0}, {7 + 4 * hill, 1}, 5, 141 + 10 * static_cast<uint32_t>(hill));
        const ColorRGB slope = mix(air, {0.17f, 0.25f, 0.20f}, 0.25f + 0.6f * nearness);
        color = mix(color, slope, smoothstep(0.003f, -0.003f, up - skyline));
    }
    if (up < 0) {
        const CVector2 place = CVector2{direction.x, direction.z} / (0.06f - up) * 0.03f + CVector2{0.5f, 0.5f};
        const float patches = layers(place, {24, 24}, 5, 181);
        const ColorRGB meadow =
            mix(ColorRGB{0.20f, 0.27f, 0.13f}, ColorRGB{0.42f, 0.43f, 0.22f}, smoothstep(-0.4f, 0.6f, patches));
        // Starts softly below the horizon, and takes on the colour of the air the closer it is to
        // it.
        color = mix(color, mix(meadow, air, 0.55f * std::exp(up * 10)), smoothstep(0.03f, 0.06f, -up));
    }
    // The glow is added on top of the sky and can push a channel over 1.
    return minimum(color, ColorRGB{1, 1, 1});
}

ColorRGB corona(int number, const CVector2& at) {
    const CVector2 place = {2 * at.x - 1, 2 * at.y - 1};
    // The distance from the middle, 1 at the middle of each side. inside falls to 0 there, so a
    // disc never touches the picture's border.
    const float away = std::sqrt(dot(place, place)), inside = smoothstep(1, 0.9f, away);
    switch (number) {
        case 0: {
            const float around = std::atan2(place.y, place.x) / (2 * pi) + 0.5f;
            // The absolute cosine peaks six times around, and the 40th power leaves six thin rays;
            // noise along the angle adds irregular ones.
            const float ray = std::pow(std::abs(std::cos(around * 6 * pi)), 40.0f) +
                              0.5f * smoothstep(0.1f, 0.9f, layers({around, 0.5f}, {48, 1}, 2, 201));
            const float glow = std::exp(-14 * away) + 0.28f * std::exp(-5 * away) + 0.12f * ray * std::exp(-3 * away);
            return ColorRGB{1, 0.86f, 0.66f} * (glow * smoothstep(1, 0.4f, away));
        }
        case 1: {
            // A thin rainbow, blue inside.
            const auto band = [&](float radius) { return std::exp(-900 * (away - radius) * (away - radius)); };
            return ColorRGB{band(0.88f), band(0.84f), band(0.79f)} * 0.5f;
        }
        case 2: {
            const float rim = smoothstep(0.6f, 0.9f, away);
            return mix(ColorRGB{0.10f, 0.16f, 0.24f}, ColorRGB{0.24f, 0.40f, 0.50f}, rim) * inside;
        }
        default: return ColorRGB{0.50f, 0.62f, 0.30f} * std::exp(-4 * away * away) * inside;
    }
}

Texel ridge(const CVector2& at) {
    constexpr int count = 4;
    Texel result = {{}, 0, 0};
    for (int i = 0; i < count; ++i) {
        const float nearness = static_cast<float>(i) / (count - 1);
        // Nearer ridges start further down, from 0.50 to 0.76, before the noise shifts them.
        const float top = 0.50f + 0.26f * nearness -
                          0.17f * layers({at.x, 0.5f}, {3 + 2 * i, 1}, 6, 211 + 10 * static_cast<uint32_t>(i));
        // Above this ridge, so what a farther one painted stays. Above all four, alpha remains 0.
        if (at.y < top) continue;
        const ColorRGB rock = mix(ColorRGB{0.52f, 0.38f, 0.46f}, ColorRGB{0.07f, 0.09f, 0.15f}, std::sqrt(nearness));
        const ColorRGB haze = mix(rock, ColorRGB{0.86f, 0.58f, 0.46f}, 0.45f * (1 - nearness));
        // Haze thickens from the ridge line downwards over 0.22 of the picture. The nearest ridge
        // gets none, as 1 - nearness is 0.
        result = {mix(rock, haze, smoothstep(top, top + 0.22f, at.y)), 0, 1};
    }
    return result;
}

Texel shimmer(const CVector2& at) {
    const auto bend = [&](uint32_t seed) { return 0.5f + 0.5f * layers(at, {9, 5}, 3, seed); };
    // Red and green hold two independent fields around a middle of 0.5, with the clamp for peaks
    // beyond 0 and 1; blue stays at 0.5.
    return {{saturate(bend(251)), saturate(bend(261)), 0.5f}};
}

Texel wisps(const CVector2& at) {
    const auto density = [](const CVector2& place) {
        constexpr float curl = 0.05f;
        // Shifting the place by other noise first curls the shapes. Places past the edge are fine,
        // because layers repeats.
        const CVector2 drift = {layers(place, {4, 4}, 3, 271), layers(place, {4, 4}, 3, 281)};
        return smoothstep(-0.75f, 0.75f, layers(place + drift * curl, {4, 4}, 5, 291));
    };
    constexpr float step = 1.0f / 256, steepness = 5;
    const float here = density(at);
    // The density's slope, from one more look to the right and one downwards.
    const float right = density({at.x + step, at.y}) - here, down = density({at.x, at.y + step}) - here;
    const float other = smoothstep(-0.8f, 0.8f, layers(at, {5, 5}, 4, 301));
    // Red and green store the slopes around 0.5: a difference of 0.02 over one step gives 0.6, and
    // anything beyond 0.1 is cut off. The density itself goes into alpha.
    return {{saturate(0.5f + steepness * right), saturate(0.5f + steepness * down), other}, 0, here};
}
