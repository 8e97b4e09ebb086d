/*
 * Makes a square of hilly meadow in three forms that have to fit each other: a mesh, the surface
 * of its ground, and a picture of what grows where. They share formulas instead of state, so the
 * order of calls does not matter. heightAt shapes the mesh and tells the sowing what lies high,
 * while toPath leads the path through both the surface and the plants. A change to either one
 * therefore moves everything that depends on it.
 */
#include "hill.h"

#include "foundation/math.h"
#include "samples/noise.h"

namespace {

constexpr float extent = 60;  // metres

// In metres from the middle. The picture's rows run south, as on a map.
CVector2 placeOf(const CVector2& at) {
    // Places run from -30 to 30, x to the east and y to the north. pictureOf is the way back, so
    // the two must change together.
    return {(at.x - 0.5f) * extent, (0.5f - at.y) * extent};
}
CVector2 pictureOf(const CVector2& place) {
    return {place.x / extent + 0.5f, 0.5f - place.y / extent};
}

float mound(const CVector2& place, const CVector2& top, float radius) {
    // This gives 1 at the top, 0.37 one radius away and 0.02 at two.
    const CVector2 away = (place - top) / radius;
    return std::exp(-dot(away, away));
}

float heightAt(const CVector2& place) {
    const float rough = layers(pictureOf(place), {7, 7}, 3, 301);
    // The square of x raises both sides to a valley that runs north: 30 m from the middle it adds
    // 4.95 m.
    return 5.5f * mound(place, {7, 13}, 11) + 4.2f * mound(place, {-15, 17}, 11) + 0.0055f * place.x * place.x +
           0.7f * rough;
}

// How far it is to the middle of the path.
float toPath(const CVector2& place) {
    const float middle = 0.6f + 2.6f * std::sin(0.17f * place.y + 1.1f) + 0.04f * (place.y + 20);
    // Measured due east or west, so where the path slants this is more than the shortest way to
    // it.
    return std::abs(place.x - middle);
}

struct Sort {
    float density;  // share of the places that it takes
    uint32_t color;
};

// The colours stand for prefabs in demo/meadow.cpp.
uint32_t choosePlant(const CVector2& place, float chance) {
    constexpr uint32_t grass = 0x5A8F3C, turf = 0x9CC45F, oatgrass = 0xE0C878, poppy = 0xD8402C, daisy = 0xFFFFFF,
                       cornflower = 0x4A5FD0, lavender = 0xA184DA, fern = 0x1F6B34, dock = 0x2F9E6E, pebble = 0x8C8C8C;
    const CVector2 at = pictureOf(place);
    const float away = toPath(place) + 0.35f * layers(at, {40, 40}, 2, 311);
    const auto drift = [&](int cells, uint32_t seed, float from) {
        return smoothstep(from, from + 0.35f, layers(at, {cells, cells}, 3, seed));
    };
    const float trodden = smoothstep(2.2f, 0.7f, away), high = smoothstep(1.5f, 4.5f, heightAt(place));
    // The order counts, as each density is a share of what the sorts above leave over. In the
    // middle of the path the first one takes everything, so that only a few pebbles lie there;
    // grass at the end takes the rest.
    const Sort sorts[] = {
        {away < 0.55f ? 1.0f : 0.0f, away > 0.3f && chance < 0.1f ? pebble : 0},
        {0.12f * trodden, pebble},
        {0.85f * trodden, turf},
        {0.30f * drift(9, 321, 0.1f), poppy},
        {0.30f * drift(11, 331, 0.1f), daisy},
        {0.26f * drift(8, 341, 0.15f), cornflower},
        {0.45f * drift(6, 351, 0.4f), lavender},
        {0.08f * drift(7, 361, 0.2f) * (1 - high), fern},
        {0.05f * (1 - high), dock},
        {0.10f + 0.45f * high * drift(5, 371, -0.2f), oatgrass},
        {0.5f * smoothstep(9, 18, away), 0},  // nobody comes here, and the ground is green
        {0.25f, turf},
        {1, grass},
    };
    for (const auto& [density, color] : sorts) {
        if (chance < density) return color;
        // Stretches what is left to the range from 0 to 1 again: 0.5 misses a density of 0.3 and
        // goes on as 0.2 / 0.7 = 0.29. A chance below 1 returns at a density of 1, before this
        // would divide by 0.
        chance = (chance - density) / (1 - density);  // as likely as before
    }
    return 0;
}

}  // namespace

MeshSource shapeHill() {
    constexpr uint32_t cells = 36;
    MeshSource mesh;
    for (uint32_t row = 0; row <= cells; ++row) {
        for (uint32_t column = 0; column <= cells; ++column) {
            const CVector2 at = {static_cast<float>(column) / cells, static_cast<float>(row) / cells};
            const CVector2 place = placeOf(at);
            constexpr float step = 0.5f;
            // Both differences span 2 * step, which is why that is the upward part of the normal
            // and nothing needs dividing. Vertices at the rim ask for heights half a metre outside
            // the picture.
            const float east = heightAt(place + CVector2{step, 0}) - heightAt(place - CVector2{step, 0});
            const float north = heightAt(place + CVector2{0, step}) - heightAt(place - CVector2{0, step});
            mesh.vertices.push_back(
                {{place.x, heightAt(place), place.y}, at, normalizeVector3({-east, 2 * step, -north})});
            // The last row and column only close the cells before them. Every other vertex starts
            // a cell of two faces, wound so that the cross product of their sides points up.
            if (row == cells || column == cells) continue;
            const uint32_t corner = row * (cells + 1) + column, below = corner + cells + 1;
            mesh.faces.push_back({corner, corner + 1, below});
            mesh.faces.push_back({corner + 1, below + 1, below});
        }
    }
    return mesh;
}

Texel hillSurface(const CVector2& at) {
    const float patches = layers(at, {6, 6}, 4, 381), fine = layers(at, {90, 90}, 2, 391);
    const float away = toPath(placeOf(at)) + 0.25f * layers(at, {60, 60}, 2, 311);
    // Full up to 0.45 m from the middle and gone from 0.95 m on.
    const float path = smoothstep(0.95f, 0.45f, away);
    const ColorRGB green = mix(ColorRGB{0.50f, 0.62f, 0.36f}, ColorRGB{0.66f, 0.66f, 0.42f}, saturate(0.5f + patches));
    return {mix(green, ColorRGB{0.78f, 0.80f, 0.80f}, path) * (0.92f + 0.16f * fine), 0, path};
}

image::Picture sowHill() {
    constexpr uint32_t edge = 800, square = 4;
    image::Picture picture = {edge, edge, std::vector<uint8_t>(size_t{edge} * edge * 4)};
    for (size_t i = 3; i < picture.rgba.size(); i += 4) picture.rgba[i] = 255;
    for (uint32_t row = 0; row < edge; row += square) {
        for (uint32_t column = 0; column < edge; column += square) {
            // Each square of 4 by 4 texels, 0.3 m wide on the ground, has one place for a plant.
            // The lowest two bits of the id move it right and the next two down: 14 gives 2 and 3.
            // The upper 24 bits become the chance, so that place and choice share no bits, and the
            // factor keeps it below 1.
            const uint32_t id = hash(static_cast<int32_t>(column), static_cast<int32_t>(row), 0, 401);
            const uint32_t x = column + id % square, y = row + id / square % square;
            const CVector2 place = placeOf({static_cast<float>(x) / edge, static_cast<float>(y) / edge});
            const uint32_t color = choosePlant(place, static_cast<float>(id >> 8) * 0x1p-24f);
            // Red comes first: 0xD8402C is written as D8, 40, 2C.
            for (const uint32_t channel : {0, 1, 2})
                picture.rgba[(size_t{y} * edge + x) * 4 + channel] = static_cast<uint8_t>(color >> (16 - 8 * channel));
        }
    }
    return picture;
}
