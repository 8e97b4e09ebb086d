/*
 * Multiplies three invertible matrices by what invertMatrix4 gives for them and expects the
 * identity within 1e-5.
 */
#include "geomath/invertmatrix4.h"

#include "foundation/math.h"

#include <gtest/gtest.h>

TEST(InvertMatrix4, UndoesTheMatrix) {
    const CMatrix4 cases[] = {
        {{{0, 0, 1, 0}, {1, 0, 0, 0}, {0, 0, 0, 1}, {0, 1, 0, 0}}},            // nothing on the diagonal
        {{{1.5f, 0, 0, 0}, {0, 2, 0, 0}, {0, 0, 1.1f, 1}, {0, 0, -1.1f, 0}}},  // a perspective
        {{{1, 2, 3, 4}, {-2, 1, 5, 0.5f}, {0, 3, -1, 2}, {7, 0, 1, 1}}},
    };
    for (const CMatrix4& matrix : cases) {
        const CMatrix4 product = multiplyMatrix4(matrix, invertMatrix4(matrix));
        for (int row = 0; row < 4; ++row) {
            // row == column converts to 1 on the diagonal and 0 elsewhere, which are the entries
            // of the identity.
            for (int column = 0; column < 4; ++column) EXPECT_NEAR(product.m[row][column], row == column, 1e-5f);
        }
    }
}
