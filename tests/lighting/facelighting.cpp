/*
 * Checks how a triangle is laid into its own small grid of texels, and which triangles are refused
 * for having no area to speak of. The first edge comes to lie along y and the third corner beside
 * it in x; the size of the grid follows from that, and light is then gathered in its texels.
 */
#include "lighting/facelighting.h"

#include "foundation/errors.h"

#include <gtest/gtest.h>

using renderer::CFaceLighting;

namespace {

using Corners = std::array<CVector2, 3>;

}  // namespace

TEST(FaceLighting, LaysAFaceFlat) {
    // Width and height are the extents plus one, as texels lie on both ends: 3 by 4 becomes 4 by
    // 5. In the second case the third corner lies beyond the end of the first edge; there the
    // first two change places and it lands at 1, between them. The last case is smaller than the
    // minimum of 2 and is stretched to it.
    const struct {
        Corners corners;
        float minSize;
        Corners flat;
        uint32_t width, height;
    } cases[] = {
        {{{{0, 0}, {4, 0}, {1, 3}}}, 1, {{{0, 0}, {0, 4}, {3, 1}}}, 4, 5},
        {{{{0, 0}, {4, 0}, {-1, 3}}}, 1, {{{0, 4}, {0, 0}, {3, 1}}}, 4, 5},
        {{{{0, 0}, {0.5f, 0}, {0, 0.5f}}}, 2, {{{0, 0}, {0, 2}, {2, 0}}}, 3, 3},
    };
    for (const auto& [corners, minSize, flat, width, height] : cases) {
        CFaceLighting face(corners, minSize);
        EXPECT_EQ(face.corners(), flat);
        EXPECT_EQ(face.width(), width);
        EXPECT_EQ(face.height(), height);
        EXPECT_EQ(face.coverage().size(), width * height);

        // The row comes first, so (1, 2) and (2, 1) are different records.
        face.getTexel(1, 2).allColor[0].r = 7;
        EXPECT_EQ(face.getTexel(1, 2).allColor[0].r, 7) << "light is added up in the same record";
        EXPECT_EQ(face.getTexel(2, 1).allColor[0].r, 0);
    }
}

TEST(FaceLighting, RefusesFacesWithoutShape) {
    // Comparisons with it are false, so a check for "too small" alone would let it pass.
    constexpr float none = std::numeric_limits<float>::quiet_NaN();
    const Corners shapeless[] = {
        {{{0, 0}, {4, 0}, {4, 1e-7f}}},  // two corners in one place
        {{{0, 0}, {4, 0}, {2, 0}}},      // on one line
        {{{0, 0}, {4, 0}, {2, none}}},
    };
    for (const Corners& corners : shapeless) EXPECT_THROW(CFaceLighting(corners, 1), gen_exception);
    // With 1e-5 it is still a triangle, while 1e-7 above was too little. Its width grows to the
    // minimum of 1, which takes 2 texels.
    EXPECT_EQ(CFaceLighting({{{0, 0}, {4, 0}, {2, 1e-5f}}}, 1).width(), 2u) << "a thin one is stretched";
}
