/*
 * Fills a mesh with rows of books and with crowns of square, textured cards. Both take their sizes
 * and places from a Random started with the caller's seed, so one draw added, dropped or moved
 * changes all that is drawn after it. A book is built upright about its own origin and put in its
 * place by a matrix, while the corners of a crown's cards are worked out where they stand.
 */
#include "furnishing.h"

#include "foundation/math.h"
#include "random.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace shapes {

namespace {

constexpr float pi = std::numbers::pi_v<float>;

// Upright on the ground, with its back at z = 0.
void addBook(MeshBuilder& builder, const CVector3& size, uint32_t look) {
    // The picture holds two rows of eight backs, with a strip of pages below from 0.9 to 1. Looks
    // repeat after 16: look 13 gives column 5 in row 1, so its back starts at (0.625, 0.45).
    constexpr uint32_t columns = 8;  // of backs in the picture
    constexpr float width = 1.0f / columns, height = 0.45f;
    const CVector2 back = {static_cast<float>(look % columns) * width, static_cast<float>(look / columns % 2) * height};
    const CVector2 leather = {width, height}, pages = {1, 0.1f}, wholeCover = {0.4f * width, height};
    const float x = size.x / 2, y = size.y, z = size.z;
    struct Side {
        CVector3 normal;
        std::array<CVector3, 4> corners;  // from the left upper one, clockwise
        CVector2 at, extent;              // in the picture
    };
    // Only the back, both covers and the top are made, so a book has no underside or far side. The
    // covers reuse the middle 0.4 of the back's width.
    const Side sides[] = {
        {{0, 0, -1}, {{{-x, y, 0}, {x, y, 0}, {x, 0, 0}, {-x, 0, 0}}}, back, leather},
        {{-1, 0, 0}, {{{-x, y, z}, {-x, y, 0}, {-x, 0, 0}, {-x, 0, z}}}, back + CVector2{0.3f * width, 0}, wholeCover},
        {{1, 0, 0}, {{{x, y, 0}, {x, y, z}, {x, 0, z}, {x, 0, 0}}}, back + CVector2{0.3f * width, 0}, wholeCover},
        {{0, 1, 0}, {{{-x, y, z}, {x, y, z}, {x, y, 0}, {-x, y, 0}}}, {0, 0.9f}, pages},
    };
    for (const Side& side : sides) {
        std::array<Vertex, 4> corners;
        for (size_t i = 0; i < corners.size(); ++i) {
            const CVector2 part = {i == 1 || i == 2 ? 1.0f : 0.0f, i >= 2 ? 1.0f : 0.0f};
            corners[i] = {side.corners[i], side.normal,
                          side.at + CVector2{part.x * side.extent.x, part.y * side.extent.y}};
        }
        builder.addFace(corners);
    }
}

CMatrix lean(const CVector3& at, float angle) {
    const float sine = std::sin(angle), cosine = std::cos(angle);
    return {{{cosine, sine, 0}, {-sine, cosine, 0}, {0, 0, 1}, at}};
}

}  // namespace

// Goes along x until the thickest book might no longer fit; a space narrower than that stays
// empty.
void addBooks(MeshBuilder& builder, const CBounds3D& space, uint32_t seed) {
    constexpr float thinnest = 0.022f, thickest = 0.062f;
    Random random(seed);
    const float height = space.max.y - space.min.y, depth = space.max.z - space.min.z;
    float x = space.min.x;
    while (x + thickest < space.max.x) {
        const float thickness = random.between(thinnest, thickest);
        const CVector3 size = {thickness, height * random.between(0.62f, 0.96f), depth * random.between(0.72f, 0.95f)};
        const auto look = static_cast<uint32_t>(random.between(0, 1000));
        const float front = space.min.z + random.between(0, 0.08f) * depth;
        const float chance = random.between(0, 1);
        if (chance > 0.94f) {  // somebody reads the next ones
            x += random.between(0.04f, 0.12f);
            continue;
        }
        const float angle = chance > 0.86f ? random.between(0.08f, 0.24f) : 0;
        // The width a tilted book takes up: 0.04 thick, 0.3 high and tilted by 0.2, it needs 0.039
        // + 0.060 = 0.099. An upright one needs just its thickness, which the loop's condition has
        // already allowed for, so the break below is for leaning ones.
        const float room = size.x * std::cos(angle) + size.y * std::sin(angle);
        if (x + room > space.max.x) break;
        // One that leans stands on its right lower edge.
        const CVector3 foot = {x + room - size.x / 2 * std::cos(angle), space.min.y + size.x / 2 * std::sin(angle),
                               front};
        const MeshBuilder::Moved moved(builder, lean(foot, angle));
        addBook(builder, size, look);
        x += room + 0.001f;
    }
}

void addCrown(MeshBuilder& builder, const Crown& crown) {
    Random random(crown.seed);
    const CVector3 size = crown.space.max - crown.space.min, middle = (crown.space.min + crown.space.max) / 2;
    // The direction straight out of an ellipsoid as wide, high and deep in proportion as the
    // space, centred at the crown's widest height. The sizes are divisors, so none may be 0.
    const auto normalAt = [&](const CVector3& place) {
        const CVector3 from = place - CVector3{middle.x, crown.space.min.y + size.y * crown.widest, middle.z};
        return normalizeVector3({from.x / (size.x * size.x), from.y / (size.y * size.y), from.z / (size.z * size.z)});
    };
    for (uint32_t i = 0; i < crown.twigs; ++i) {
        // Evenly around an egg.
        const float height = (static_cast<float>(i) + 0.5f) / static_cast<float>(crown.twigs);
        // Below and above the widest height are scaled apart, so rise runs from -1 to 1. With
        // widest at 0.4, heights 0.2 and 0.7 give -0.5 and 0.5, and both the same root of 0.87.
        const float side = height < crown.widest ? crown.widest : 1 - crown.widest,
                    rise = (height - crown.widest) / side;
        const float radius = std::sqrt(1 - rise * rise) * random.between(0.3f, 0.55f);
        const float around = 2.39996f * static_cast<float>(i) + random.stray(0.4f);
        const CVector3 place = {middle.x + size.x * radius * std::sin(around), crown.space.min.y + size.y * height,
                                middle.z + size.z * radius * std::cos(around)};

        const CVector3 out = normalAt(place);
        const CVector3 front =
            normalizeVector3(out + CVector3{random.stray(0.7f), random.stray(0.7f), random.stray(0.7f)});
        // A front close to upright would leave almost nothing of its cross product with the y
        // axis, so the x axis steps in.
        const CVector3 any = std::abs(front.y) < 0.9f ? CVector3{0, 1, 0} : CVector3{1, 0, 0};
        const CVector3 right = normalizeVector3(cross(any, front)), up = cross(front, right);
        const float turn = random.between(0, 2 * pi), half = crown.size * random.between(0.35f, 0.6f);
        std::array<Vertex, 4> corners;
        for (size_t corner = 0; corner < corners.size(); ++corner) {
            const float angle = turn + pi / 2 * static_cast<float>(corner);
            // Corners lie half a diagonal from the middle: a half of 0.1 puts them 0.141 away and
            // makes sides of 0.2.
            const CVector3 at =
                place + (right * std::cos(angle) + up * std::sin(angle)) * (half * std::numbers::sqrt2_v<float>);
            // The normals follow the round crown and not the tilted card, so light changes
            // smoothly from card to card.
            corners[corner] = {at,
                               normalizeVector3(normalAt(at) + out),
                               {corner == 1 || corner == 2 ? 1.0f : 0.0f, corner >= 2 ? 1.0f : 0.0f}};
        }
        builder.addFace(corners);
    }
}

}  // namespace shapes
